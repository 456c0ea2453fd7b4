// When clients hear that a file has changed, and that what they keep of it still holds. The times of the application's files
// stand still: as within one step of a file system's clock.
#include "nfs/state/change_number.h"

#include <doctest/doctest.h>

#include <map>
#include <set>

#include "nfs/client.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

struct Server : TestServer {
  Server() : TestServer({{"/dir", {TestApplication::kFolder}}, {"/file", {TestApplication::kFile, "text"}}}) {
    application.files["/file"].id = 5;
    application.files["/dir"].id = 6;
    application.add_entry = [&](const std::string& name, int64_t cookie, const TestApplication::File& file) {
      int32_t result = 0;  // less than GetAttr tells
      DirEntry entry{name, cookie, static_cast<uint64_t>(file.id), file.mode};
      entry.modification_time = file.modification_time;
      return client.session.Context().AddDirEntry(entry, &result);
    };
  }
  std::string NumberOf(const std::string& name) {
    REQUIRE(client.Run({PutRoot(), Lookup(name), GetAttr({FATTR4_CHANGE})}) == Statuses{0, 0, 0});
    return client.Values();
  }
  Client client{service};
};

}  // namespace

TEST_CASE("whatever a client changes gets a number that it never had, though all its times stay") {
  Server server;
  Client other(server.service, 2);
  struct {
    const char* changed;
    std::vector<Op> ops;
  } cases[] = {
      {"file", {Lookup("file"), Write(0, "next")}},
      {"file", {Lookup("file"), Write(0, "last")}},
      {"file", {Lookup("file"), SetAttr(Attributes({Size(4)}))}},
      {"file", {Lookup("file"), SaveFh(), PutRoot(), Lookup("dir"), Link("hard")}},
      {"dir", {Lookup("dir"), MakeDir("new")}},
      {"dir", {Lookup("dir"), Create("made")}},
      {"dir", {Lookup("dir"), SaveFh(), Rename("made", "moved")}},
      {"dir", {Lookup("dir"), Remove("moved")}},
      {"dir", {Lookup("file"), SaveFh(), PutRoot(), Lookup("dir"), Link("harder")}},
  };
  std::set<std::string> numbers = {"file" + server.NumberOf("file"), "dir" + server.NumberOf("dir")};
  for (auto& c : cases) {
    CAPTURE(&c - cases);
    std::vector<Op> ops = {PutRoot()};
    ops.insert(ops.end(), c.ops.begin(), c.ops.end());
    REQUIRE(other.Run(ops) == Statuses(ops.size(), 0));
    const std::string number = server.NumberOf(c.changed);
    CHECK(numbers.insert(c.changed + number).second);
    CHECK(server.client.Run({PutRoot(), ReadDir(0, 5000, {FATTR4_CHANGE})}) == Statuses{0, 0});
    server.NumberOf(c.changed);  // which may count once more what that told otherwise
    const std::string settled = server.NumberOf(c.changed);
    CHECK(server.client.Run({PutRoot(), ReadDir(0, 5000, {FATTR4_CHANGE})}) == Statuses{0, 0});
    CHECK(server.NumberOf(c.changed) == settled);
    numbers.insert(c.changed + settled);
  }
}

TEST_CASE("a file that nobody changes has its number again after a restart, and no other") {
  std::string number, changed;
  {
    Server server;
    number = server.NumberOf("file");
    // Beside the server, and with the time put back
    TestApplication::File& file = server.application.files["/file"];
    file.modification_time += 10;  // less than clients see of it
    changed = server.NumberOf("file");
    CHECK(changed != number);
    file.modification_time -= 10;
    CHECK(server.NumberOf("file") != number);
  }
  Server next;
  CHECK(next.NumberOf("file") == number);

  // One that has just changed may do so again within the same step of the clock.
  Server busy;
  busy.application.files["/file"].modification_time =
      static_cast<int64_t>(platform::GetSystemTimeAsFileTime()) - 10'000'000;
  const std::string first = busy.NumberOf("file");
  REQUIRE(busy.client.Run({PutRoot(), Lookup("file"), Write(0, "next")}) == Statuses{0, 0, 0});
  Server later;
  later.clock.Advance(60'000);
  later.application.files["/file"] = busy.application.files["/file"];
  CHECK(later.NumberOf("file") != first);
}

TEST_CASE("a file that is put back as it was, with its time, isn't taken for what was there in between") {
  Server server;
  const Op list = ReadDir(0, 5000, {FATTR4_CHANGE});
  server.application.add_entry = [&](const std::string& name, int64_t cookie,
                                     const TestApplication::File& file) {
    int32_t result = 0;  // all that GetAttr tells
    DirEntry entry{name, cookie, static_cast<uint64_t>(file.id), file.mode, file.user};
    entry.size = static_cast<int64_t>(file.data.size());
    entry.modification_time = file.modification_time;
    return server.client.session.Context().AddDirEntry(entry, &result);
  };
  TestApplication::File& file = server.application.files["/file"];
  const int64_t begin = file.modification_time;
  std::map<std::string, int> versions;  // by their numbers
  for (int step = 0; step < 200; ++step) {
    const int version = 1 + step % 7 % 2;
    file.modification_time = begin + version;
    if (step % 3 != 0) CHECK(server.client.Run({PutRoot(), list}) == Statuses{0, 0});
    if (step % 5 < 3) CHECK(versions.emplace(server.NumberOf("file"), version).first->second == version);
  }
}

// Or what a program at the server's machine writes next doesn't show, as the last photos that somebody copies to a FAT disk.
TEST_CASE("what was heard within a step of the file system's clock counts once more when that is over") {
  constexpr int64_t kSecond = 10'000'000;
  struct {
    const char* what;
    int64_t age;
    bool is_counted;
  } cases[] = {
      {"by a clock that may count seconds", kSecond, true},
      {"half a second ago", kSecond / 2, false},
      {"just now", 1, true},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Server server;
    server.clock.Advance(1'000);
    server.application.files["/dir"].modification_time =
        static_cast<int64_t>(platform::GetSystemTimeAsFileTime()) - c.age;
    const std::string first = server.NumberOf("dir");
    CHECK(server.NumberOf("dir") == first);
    server.clock.Advance(5'000);
    const std::string later = server.NumberOf("dir");
    CHECK((later != first) == c.is_counted);
    server.clock.Advance(5'000);
    CHECK(server.NumberOf("dir") == later);
  }
}
