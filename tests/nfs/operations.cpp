// What operations answer, one row each; the calls and replies are libnfs'.
#include <doctest/doctest.h>

#include "nfs/client.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

using Events = std::vector<std::string>;

struct Server : TestServer {
  Server()
      : TestServer({{"/dir", {TestApplication::kFolder}},
                    {"/dir/inner", {TestApplication::kFile, "inside"}},
                    {"/file", {TestApplication::kFile, "text"}},
                    {"/link", {TestApplication::kLink, "file"}},
                    {"/pipe", {0x11A4}}}) {}
  Client client{service};
};

// With which no path fits into a handle.
const std::string kLongName =
    "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-_=+"
    "qazwsxedcrfvtgbyhnujmikolpPLOKMIJNUHBYGVTFCRDXESZWAQ"
    "mnbvcxzlkjhgfdsapoiuytrewq0918273645";

void ListNames(Server& server) {
  server.application.add_entry = [&](const std::string& name, int64_t cookie, const auto& file) {
    int32_t result = 0;
    return server.client.session.Context().AddDirEntry({name, cookie, static_cast<uint64_t>(file.id)},
                                                       &result);
  };
}

}  // namespace

TEST_CASE("each call is answered with its status, and asks what it has to") {
  const fattr4 acl = Attributes({{FATTR4_ACL, 0, 4}});
  struct {
    const char* what;
    std::vector<Op> ops;
    Statuses statuses;
    Events events;
  } cases[] = {
      {"a file that is there",
       {PutRoot(), Lookup("file"), GetFh()},
       {0, 0, 0},
       {"Lookup /file", "GetAttr /file"}},
      {"one that isn't", {PutRoot(), Lookup("no"), GetFh()}, {0, 2}, {"Lookup /no"}},
      {"no current file", {GetFh()}, {22}, {}},
      {"an operation that nobody serves ends the call",
       {PutRoot(), MakeOp(OP_LOOKUPP), GetFh()},
       {0, 10004},
       {}},

      {"a client that has said who it is", {MakeOp(OP_SETCLIENTID_CONFIRM)}, {0}, {"Connected 0OK"}},

      // Names never leave the tree, whichever operation they come with.
      {"an empty name", {PutRoot(), Lookup("")}, {0, 22}, {}},
      {"the parent", {PutRoot(), Lookup("..")}, {0, 10041}, {}},
      {"a path", {PutRoot(), MakeDir("a/../../x")}, {0, 10040}, {}},
      {"a zero in a name", {PutRoot(), Remove(std::string("a\0b", 3))}, {0, 10040}, {}},
      {"broken UTF-8", {PutRoot(), Create("\xFF")}, {0, 22}, {}},
      {"an overlong slash", {PutRoot(), SaveFh(), Rename("file", "\xC0\xAF")}, {0, 0, 22}, {}},

      // What a client may look for below which kind of file
      {"below a link",
       {PutRoot(), Lookup("link"), Lookup("x")},
       {0, 0, 10029},
       {"Lookup /link", "GetAttr /link"}},
      {"below a file",
       {PutRoot(), Lookup("file"), Lookup("x")},
       {0, 0, 20},
       {"Lookup /file", "GetAttr /file"}},

      // Making
      {"a folder that is there", {PutRoot(), MakeDir("dir")}, {0, 17}, {"Lookup /dir"}},
      {"a folder with a mode",
       {PutRoot(), MakeDir("new", Attributes({Mode(0700)}))},
       {0, 0},
       {"Lookup /new", "MkDir /new", "Chmod /new"}},
      {"an unknown attribute, before anything is done", {PutRoot(), MakeDir("new", acl)}, {0, 10032}, {}},
      {"a hard link over a file",
       {PutRoot(), Lookup("file"), SaveFh(), PutRoot(), Link("dir")},
       {0, 0, 0, 0, 17},
       {"Lookup /file", "Lookup /dir"}},
      {"a lock file", {PutRoot(), Create("file", GUARDED4)}, {0, 17}, {"Lookup /file", "GetAttr /file"}},
      {"an exclusive lock file",
       {PutRoot(), Create("file", EXCLUSIVE4, {}, "v")},
       {0, 17},
       {"Lookup /file", "GetAttr /file"}},
      {"a new file gets its mode",
       {PutRoot(), Create("new", GUARDED4, Attributes({Size(0), Mode(0600)}))},
       {0, 0},
       {"Lookup /new", "Open /new", "Truncate /new", "Chmod /new"}},
      {"an existing one is only emptied",
       {PutRoot(), Create("file", UNCHECKED4, Attributes({Size(0), Mode(0600)}))},
       {0, 0},
       {"Lookup /file", "GetAttr /file", "Open /file", "Truncate /file"}},

      // Opening
      {"a folder", {PutRoot(), Open("dir")}, {0, 21}, {"Lookup /dir", "GetAttr /dir"}},
      {"a pipe, which would hang", {PutRoot(), Open("pipe")}, {0, 10029}, {"Lookup /pipe", "GetAttr /pipe"}},
      {"a pipe's data",
       {PutRoot(), Lookup("pipe"), Read(0, 1)},
       {0, 0, 22},
       {"Lookup /pipe", "GetAttr /pipe"}},
      {"a pipe's size",
       {PutRoot(), Lookup("pipe"), SetAttr(Attributes({Size(0)}))},
       {0, 0, 10029},
       {"Lookup /pipe", "GetAttr /pipe"}},
      {"without any access", {PutRoot(), Open("file", 0)}, {0, 22}, {}},

      // Removing and renaming
      {"a folder that nobody has looked up",
       {PutRoot(), Remove("dir")},
       {0, 0},
       {"Lookup /dir", "GetAttr /dir", "RmDir /dir"}},
      {"a name that isn't there", {PutRoot(), Remove("no")}, {0, 2}, {"Lookup /no"}},
      {"to itself", {PutRoot(), SaveFh(), Rename("file", "file")}, {0, 0, 0}, {"Lookup /file"}},
      {"below itself",
       {PutRoot(), SaveFh(), Lookup("dir"), Rename("dir", "x")},
       {0, 0, 0, 22},
       {"Lookup /dir", "GetAttr /dir"}},
      {"without a source folder", {PutRoot(), Rename("file", "x")}, {0, 10001}, {}},

      // Ranges that an application would see as negative
      {"a read", {PutRoot(), Lookup("file"), Read(1ull << 63, 1)}, {0, 0, 22}, {"Lookup /file"}},
      {"a write", {PutRoot(), Lookup("file"), Write((1ull << 63) - 1, "ab")}, {0, 0, 22}, {"Lookup /file"}},
      {"a size",
       {PutRoot(), Lookup("file"), SetAttr(Attributes({Size(1ull << 63)}))},
       {0, 0, 22},
       {"Lookup /file"}},

      // Attributes that guard what follows
      {"the same size",
       {PutRoot(), Lookup("file"), Verify(Attributes({Size(4)}))},
       {0, 0, 0},
       {"Lookup /file", "GetAttr /file"}},
      {"another size",
       {PutRoot(), Lookup("file"), Verify(Attributes({Size(5)}))},
       {0, 0, 10027},
       {"Lookup /file", "GetAttr /file"}},
      {"no other size",
       {PutRoot(), Lookup("file"), Verify(Attributes({Size(4)}), true)},
       {0, 0, 10009},
       {"Lookup /file", "GetAttr /file"}},
      {"an unknown attribute", {PutRoot(), Lookup("file"), Verify(acl)}, {0, 0, 10032}, {"Lookup /file"}},

      {"a listing that is too short for any name",
       {PutRoot(), ReadDir(0, 20, {})},
       {0, 10005},
       {"ReadDir /"}},
      {"a range of locks that ends beyond it",
       {PutRoot(), Lookup("file"), Lock({}, true, 100, UINT64_MAX - 1)},
       {0, 0, 22},
       {"Lookup /file"}},
      {"one that has no end",
       {PutRoot(), Lookup("file"), Lock({}, true, 100, UINT64_MAX)},
       {0, 0, 0},
       {"Lookup /file", "Lock /file"}},
      {"a range of locks without a length",
       {PutRoot(), Lookup("file"), Lock({}, true, 0, 0)},
       {0, 0, 22},
       {"Lookup /file"}},
      {"the end of such a range, which is the application's to judge",
       {PutRoot(), Lookup("file"), Unlock({}, 0)},
       {0, 0, 0},
       {"Lookup /file", "Unlock /file"}},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Server server;
    server.application.add_entry = [&](const std::string& name, int64_t cookie, const auto&) {
      int32_t result = 0;
      CHECK(server.client.session.Context().AddDirEntry({name, cookie}, &result));
      return result == 0;
    };
    CHECK(server.client.Run(c.ops) == c.statuses);
    CHECK(server.application.TakeEvents() == c.events);
  }
}

TEST_CASE("a handle never comes to mean another file") {
  Server server;
  Client& client = server.client;
  auto handle_of = [&](const std::string& name) {
    REQUIRE(client.Run({PutRoot(), Lookup(name), GetFh()}) == Statuses{0, 0, 0});
    return client.Handle();
  };
  auto create = [&](const std::string& name) {
    REQUIRE(client.Run({PutRoot(), Create(name), GetFh()}) == Statuses{0, 0, 0});
    return client.Handle();
  };
  auto id_of = [&](const std::string& handle) {
    REQUIRE(client.Run({PutFh(handle), GetAttr({FATTR4_FILEID})}) == Statuses{0, 0});
    return client.Values();
  };

  const std::string first = handle_of("file");
  const std::string first_id = id_of(first);
  REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("file", "file.bak")}) == Statuses{0, 0, 0});
  const std::string second = create("file");
  CHECK(second != first);
  CHECK(id_of(second) != first_id);
  CHECK(id_of(first) == first_id);
  CHECK(client.Run({PutFh(first), Write(0, "late")}) == Statuses{0, 0});
  CHECK(server.application.files["/file.bak"].data == "late");
  CHECK(server.application.files["/file"].data.empty());

  SUBCASE("removed by a client") {
    REQUIRE(client.Run({PutRoot(), Remove("file")}) == Statuses{0, 0});
  }
  SUBCASE("replaced") {
    REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("dir", "file")}) == Statuses{0, 0, 0});
  }
  SUBCASE("gone without the server") {
    server.application.files.erase("/file");
    CHECK(client.Run({PutRoot(), Lookup("file")}) == Statuses{0, 2});
  }
  CHECK(client.Run({PutFh(second), Write(0, "late")}) == Statuses{70});
  server.application.files.erase("/file");
  CHECK(create("file") != second);
  CHECK(client.Run({PutFh(second)}) == Statuses{70});
}

TEST_CASE("a handle never comes to mean a file that was put in its file's place beside the server") {
  Server server;
  Client& client = server.client;
  TestApplication& application = server.application;
  application.files["/file"].id = 5;
  application.add_entry = [&](const std::string& name, int64_t cookie, const TestApplication::File& file) {
    int32_t result = 0;
    return client.session.Context().AddDirEntry({name, cookie, static_cast<uint64_t>(file.id), file.mode},
                                                &result);
  };
  auto look_up = [&] {
    REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
    return client.Handle();
  };
  std::string handle, path = "/new";
  SUBCASE("and then renamed by a client") {
    handle = look_up();
    application.files["/file"].id = 6;
    REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("file", "new")}) == Statuses{0, 0, 0});
  }
  SUBCASE("after a client had renamed it") {
    handle = look_up();
    REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("file", "new")}) == Statuses{0, 0, 0});
    application.files["/new"].id = 6;
  }
  SUBCASE("when it had only been listed") {
    REQUIRE(client.Run({PutRoot(), ReadDir(0, 5000, {FATTR4_FILEHANDLE})}) == Statuses{0, 0});
    handle = look_up();
    path = "/file";
    application.files[path].id = 6;
    REQUIRE(client.Run({PutRoot(), ReadDir(0, 5000, {FATTR4_FILEHANDLE})}) == Statuses{0, 0});
  }
  CHECK(client.Run({PutFh(handle), Write(0, "late")}).back() == 70);
  CHECK(application.files[path].data == "text");
}

TEST_CASE("a server that starts anew finds files by the handles of the last one") {
  const std::string long_name(300, 'x');
  std::string handle, long_handle;
  {
    Server server;
    server.application.files["/dir/ blank "] = {};
    server.application.files["/" + long_name + kLongName] = {};
    REQUIRE(server.client.Run({PutRoot(), Lookup("dir"), Lookup(" blank "), GetFh()}) ==
            Statuses{0, 0, 0, 0});
    handle = server.client.Handle();
    REQUIRE(
        server.client.Run({PutRoot(), Lookup(std::prev(server.application.files.end(), 1)->first.substr(1)),
                           GetFh()}) == Statuses{0, 0, 0});
    long_handle = server.client.Handle();
  }
  CHECK(handle.size() < 30);
  CHECK(long_handle.size() == 43);
  Server server;
  server.application.files["/dir/ blank "] = {};
  CHECK(server.client.Run({PutFh(handle), Write(0, "x")}) == Statuses{0, 0});
  CHECK(server.application.TakeEvents() == Events{"Lookup /dir", "GetAttr /dir", "Lookup /dir/ blank ",
                                                  "GetAttr /dir/ blank ", "Write /dir/ blank "});
  CHECK(server.client.Run({PutFh(long_handle)}) == Statuses{70});
  CHECK(server.client.Run({PutFh(handle.substr(0, handle.size() - 5))}) ==
        Statuses{70});  // the path of another
  CHECK(server.application.TakeEvents().empty());

  Server linked;  // applications may follow it, out of their folder
  linked.application.files["/dir"] = {TestApplication::kLink, "/elsewhere"};
  linked.application.files["/dir/ blank "] = {};
  CHECK(linked.client.Run({PutFh(handle)}) == Statuses{70});
}

// Or `rm -r old` would go on in the new folder that has its name.
TEST_CASE(
    "after a restart the handle of a folder that was renamed doesn't lead to the next one of its name") {
  std::string looked_up, listed;
  {
    Server server;
    server.application.files["/dir"].id = 1;
    server.application.files["/file"].id = 2;
    server.application.add_entry = [&](const std::string& name, int64_t cookie,
                                       const TestApplication::File& file) {
      int32_t result = 0;
      return server.client.session.Context().AddDirEntry(
          {name, cookie, static_cast<uint64_t>(file.id), file.mode}, &result);
    };
    REQUIRE(server.client.Run({PutRoot(), Lookup("dir"), GetFh()}) == Statuses{0, 0, 0});
    looked_up = server.client.Handle();
    REQUIRE(server.client.Run({PutRoot(), ReadDir(0, 5000, {}), Lookup("file"), GetFh()}) ==
            Statuses{0, 0, 0, 0});
    listed = server.client.Handle();
    REQUIRE(server.client.Run({PutFh(looked_up), GetFh()}) == Statuses{0, 0});
    CHECK(server.client.Handle() == looked_up);
  }
  Server server;
  server.application.files["/dir"].id = 1;
  server.application.files["/file"].id = 3;
  CHECK(server.client.Run({PutFh(looked_up), GetFh()}) == Statuses{0, 0});
  CHECK(server.client.Handle() == looked_up);
  server.application.TakeEvents();
  CHECK(server.client.Run({PutFh(looked_up)}) == Statuses{0});
  CHECK(server.application.TakeEvents().empty());  // it is known now
  CHECK(server.client.Run({PutFh(listed)}) == Statuses{70});

  Server next;  // where it is renamed before anybody has come with its handle
  next.application.files["/file"].id = 2;
  REQUIRE(next.client.Run({PutRoot(), SaveFh(), Rename("file", "new")}) == Statuses{0, 0, 0});
  next.application.files["/file"].id = 3;
  CHECK(next.client.Run({PutFh(listed), Write(0, "x")}) == Statuses{0, 0});
  CHECK(next.application.files["/new"].data.starts_with("x"));
}

TEST_CASE("after a restart a handle leads to the same file, whatever had its name before") {
  constexpr int64_t kMade = platform::kUnixEpoch + 50'000, kLater = kMade + 70'000;
  std::string handle;
  auto prepare = [](Server& server, int64_t creation_time, int64_t modification_time) {
    TestApplication::File& file = server.application.files["/file"];
    file.id = 5;
    file.creation_time = creation_time;
    file.modification_time = modification_time;
  };
  {
    Server server;
    prepare(server, kMade, kLater);
    REQUIRE(server.client.Run({PutRoot(), Lookup("file"), GetFh(), PutRoot(), Remove("file")}) ==
            Statuses{0, 0, 0, 0, 0});
    handle = server.client.Handle(2);
    // With the same id, and within the same tick of the clock
    server.application.files["/file"] = {};
    prepare(server, kMade, kLater);
    REQUIRE(server.client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
    const std::string former = std::exchange(handle, server.client.Handle());
    CHECK(handle != former);
    CHECK(server.client.Run({PutFh(former)}) == Statuses{70});
  }
  {
    Server server;  // where the path alone says nothing
    prepare(server, kMade, kLater);
    const std::string path = handle.substr(0, handle.size() - 16);
    CHECK(server.client.Run({PutRoot(), Lookup("file"), GetFh(), PutFh(path)}) == Statuses{0, 0, 0, 70});
  }
  struct {
    const char* what;
    int64_t creation_time;
    int64_t modification_time;
    uint32_t status;
  } cases[] = {
      {"the same file", kMade, kLater, 0},
      {"another one with its id", kMade + 20'000, kLater, 70},
      {"changed, where the application tells the last change for the creation", kLater, kLater, 0},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Server server;
    prepare(server, c.creation_time, c.modification_time);
    CHECK(server.client.Run({PutFh(handle)}) == Statuses{c.status});
  }
}

TEST_CASE(
    "after a restart files are found by their folders' lists where their paths don't fit into a handle") {
  const std::string folder = "/dir/" + kLongName;
  std::vector<std::string> handles;
  const auto prepare = [&](Server& server) {
    int64_t next_id = 10;
    for (const std::string& path :
         {std::string("/dir"), folder, folder + "/a", folder + "/b", folder + "/c"}) {
      server.application.files[path].id = next_id++;
      server.application.files[path].creation_time = platform::kUnixEpoch + 10'000;
    }
    server.application.files[folder].mode = TestApplication::kFolder;
    ListNames(server);
  };
  {
    Server server;
    prepare(server);
    for (const char* name : {"a", "b", "c"}) {
      REQUIRE(server.client.Run({PutRoot(), Lookup("dir"), Lookup(kLongName), Lookup(name), GetFh()}) ==
              Statuses{0, 0, 0, 0, 0});
      handles.push_back(server.client.Handle());
    }
  }
  Server server;
  prepare(server);
  server.application.files.erase(folder + "/b");
  server.application.files[folder + "/c"].id = 99;
  CHECK(server.client.Run({PutFh(handles[0]), Write(0, "a")}) == Statuses{0, 0});
  CHECK(server.application.files[folder + "/a"].data == "a");
  CHECK(server.client.Run({PutFh(handles[1])}) == Statuses{70});
  CHECK(server.client.Run({PutFh(handles[2])}) == Statuses{70});
  const Events events = server.application.TakeEvents();
  CHECK(std::ranges::count(events, "ReadDir " + folder) == 1);
}

TEST_CASE("after a restart a file is found that has another name in its folder since a client first saw it") {
  std::string name = "file";
  SUBCASE("its path is short") {}
  SUBCASE("its path doesn't fit into a handle") {
    name = kLongName;
  }
  const auto prepare = [&](Server& server, const std::string& path, int64_t id) {
    server.application.files["/dir"].id = 10;
    server.application.files[path].id = id;
    server.application.files[path].creation_time = platform::kUnixEpoch + 10'000;
    ListNames(server);
  };
  std::string handle, second, third, gone;
  {
    Server server;
    int64_t next_id = 11;
    for (std::string* each : {&handle, &second, &third, &gone}) {
      const std::string own = name + std::to_string(next_id);
      prepare(server, "/dir/" + own, next_id++);
      REQUIRE(server.client.Run({PutRoot(), Lookup("dir"), Lookup(own), GetFh()}) == Statuses{0, 0, 0, 0});
      *each = server.client.Handle();
    }
  }
  Server server;
  prepare(server, "/dir/new", 11);
  prepare(server, "/dir/" + name + "11", 20);
  prepare(server, "/dir/second", 12);
  prepare(server, "/dir/third", 13);
  CHECK(server.client.Run({PutFh(handle), Write(0, "x")}) == Statuses{0, 0});
  CHECK(server.application.files["/dir/new"].data == "x");
  // The folder's list is known now.
  CHECK(server.client.Run({PutRoot(), Lookup("dir"), SaveFh(), Rename("second", "last")}) ==
        Statuses{0, 0, 0, 0});
  CHECK(server.client.Run({PutFh(second)}) == Statuses{0});
  // Programs go on changing names. Who comes with many that are gone doesn't have the list read each time.
  constexpr int kMany = 1000;
  server.application.TakeEvents();
  for (int i = 0; i < kMany; ++i) {
    ++server.application.files["/dir"].modification_time;
    CHECK(server.client.Run({PutFh(gone)}) == Statuses{70});
  }
  CHECK(std::ranges::count(server.application.TakeEvents(), "ReadDir /dir") < kMany / 2);
  server.clock.Advance(1000);
  server.application.files.erase("/dir/third");
  prepare(server, "/dir/renamed by a program", 13);
  CHECK(server.client.Run({PutFh(third)}) == Statuses{0});
  for (const auto& [id, creation_time] : {std::pair(13, 10'000), {11, 20'000}, {11, 0}}) {
    Server other;
    prepare(other, "/dir/new", id);
    other.application.files["/dir/new"].creation_time = platform::kUnixEpoch + creation_time;
    CHECK(other.client.Run({PutFh(handle)}) == Statuses{70});
  }
}

TEST_CASE(
    "after a restart a file is found whose folder a client has renamed, as often as the server restarts") {
  platform::TempFolder folder;
  std::string handle;
  for (const char* name : {"dir", "new", "last"}) {
    Server server;
    server.application.files[std::string("/") + name] = {TestApplication::kFolder};
    server.application.files[std::string("/") + name + "/file"].id = 11;
    server.service.files.KeepMoves(folder.Host("moves"));
    if (handle.empty())
      REQUIRE(server.client.Run({PutRoot(), Lookup(name), Lookup("file"), GetFh()}) == Statuses{0, 0, 0, 0});
    if (handle.empty()) handle = server.client.Handle();
    CHECK(server.client.Run({PutFh(handle), Write(0, "x")}) == Statuses{0, 0});
    const char* next = *name == 'd' ? "new" : "last";
    REQUIRE(server.client.Run({PutRoot(), SaveFh(), Rename(name, next)}) == Statuses{0, 0, 0});
  }
}

TEST_CASE("after a restart a file is found that a client has moved to another folder") {
  std::string folder = "dir";
  SUBCASE("its path is short") {}
  SUBCASE("its path doesn't fit into a handle") {
    folder = kLongName;
  }
  platform::TempFolder state;
  std::map<std::string, TestApplication::File> files = {{"/", {TestApplication::kFolder}},
                                                        {"/" + folder, {TestApplication::kFolder}},
                                                        {"/" + folder + "/file", {}},
                                                        {"/other", {TestApplication::kFolder}}};
  int64_t next_id = 10;
  for (auto& [path, file] : files) file.id = next_id++, file.creation_time = platform::kUnixEpoch + 10'000;
  std::string handle;
  const auto run = [&](std::vector<Op> ops) {  // each by a server that starts anew
    Server server;
    server.application.files = files;
    ListNames(server);
    server.service.files.KeepMoves(state.Host("moves"));
    const uint32_t status = server.client.Run(std::move(ops)).back();
    if (handle.empty()) handle = server.client.Handle();
    files = server.application.files;
    return status;
  };
  REQUIRE(run({PutRoot(), Lookup(folder), Lookup("file"), GetFh()}) == 0);
  REQUIRE(run({PutRoot(), Lookup(folder), SaveFh(), Lookup("file"), GetFh(), PutRoot(), Lookup("other"),
               Rename("file", "a")}) == 0);
  REQUIRE(run({PutRoot(), Lookup("other"), SaveFh(), Rename("a", "b")}) == 0);
  REQUIRE(run({PutRoot(), Remove(folder)}) == 0);
  CHECK(run({PutFh(handle), Write(0, "x")}) == 0);
  CHECK(files["/other/b"].data == "x");
}

TEST_CASE("what a client writes arrives, no more and no less") {
  Server server;
  server.application.write_limit = 3;
  REQUIRE(server.client.Run({PutRoot(), Lookup("file"), Write(1, "12345")}) == Statuses{0, 0, 0});
  const WRITE4resok& answer = server.client.Result().nfs_resop4_u.opwrite.WRITE4res_u.resok4;
  CHECK(answer.count == 3);
  CHECK(server.application.files["/file"].data == "t123");
  CHECK(LoadBig<uint64_t>(answer.writeverf) == server.service.Run());
  server.application.write_limit = INT32_MAX;

  // One that arrives in two pieces becomes two events, unless each would wait for the disk.
  for (auto& [stable, events] : std::map<stable_how4, Events>{{UNSTABLE4, {"Write /file", "Write /file"}},
                                                              {FILE_SYNC4, {"Write /file"}}}) {
    server.application.TakeEvents();
    server.application.files["/file"].data.clear();
    Op write = Write(0, std::string(4000, 'a') + std::string(3001, 'b'));
    write.nfs_argop4_u.opwrite.stable = stable;
    const std::string call = MakeCall({write});
    CHECK(server.client.session.Receive(BytesOf(call).first(4000)));
    CHECK(server.client.session.Receive(BytesOf(call).subspan(4000)));
    CHECK(server.application.TakeEvents() == events);
    CHECK(server.application.files["/file"].data == std::string(4000, 'a') + std::string(3001, 'b'));
  }

  REQUIRE(server.client.Run({PutRoot(), Lookup("file"), Read(6999, 5000)}) == Statuses{0, 0, 0});
  const READ4resok& read = server.client.Result().nfs_resop4_u.opread.READ4res_u.resok4;
  CHECK(read.eof == 1);
  CHECK(std::string(read.data.data_val, read.data.data_len) == "bb");
}

TEST_CASE("clients see that a server has started anew, though its clock begins with the same time again") {
  CHECK(Server().service.Run() != Server().service.Run());
}

TEST_CASE("who has written to a file whose disk has failed sends that again, whoever heard of the failure") {
  Server server;
  const auto sync = [&] {
    REQUIRE(server.client.Run({PutRoot(), Lookup("file"), MakeOp(OP_COMMIT)}) == Statuses{0, 0, 0});
    return LoadBig<uint64_t>(server.client.Result().nfs_resop4_u.opcommit.COMMIT4res_u.resok4.writeverf);
  };
  for (const Op& failing : {MakeOp(OP_COMMIT), SetAttr(Attributes({Size(0)}))}) {
    CAPTURE(failing.argop);
    const uint64_t before = sync();
    CHECK(sync() == before);
    server.application.answers = {{"Commit /file", 5}, {"Truncate /file", 5}};
    CHECK(server.client.Run({PutRoot(), Lookup("file"), failing}) == Statuses{0, 0, 5});
    server.application.answers.clear();
    CHECK(sync() != before);
  }
}

TEST_CASE("attributes are what the application says now, and times before 1970 too") {
  Server server;
  TestApplication::File& file = server.application.files["/file"];
  file.modification_time = platform::kUnixEpoch - 5'000'000;  // half a second
  file.mode = 0x8180;
  REQUIRE(server.client.Run({PutRoot(), Lookup("file"),
                             GetAttr({FATTR4_TYPE, FATTR4_MODE, FATTR4_TIME_MODIFY})}) == Statuses{0, 0, 0});
  XdrReader in(server.client.Values());
  const std::string values = server.client.Values();
  XdrReader attributes(values);
  CHECK(attributes.UInt32() == NF4REG);
  CHECK(attributes.UInt32() == 0600);
  CHECK(static_cast<int64_t>(attributes.UInt64()) == -1);
  CHECK(attributes.UInt32() == 500'000'000);

  REQUIRE(server.client.Run({GetAttr({FATTR4_LEASE_TIME})}) == Statuses{0});
  CHECK(server.client.Values().size() == 4);  // a client without it never renews

  REQUIRE(server.client.Run({GetAttr({FATTR4_CHANGE})}) == Statuses{0});
  const std::string before = server.client.Values();
  file.modification_time += 10'000;
  REQUIRE(server.client.Run({GetAttr({FATTR4_CHANGE})}) == Statuses{0});
  CHECK(server.client.Values() != before);
}

TEST_CASE("a file's number and handle are the same whatever else is asked") {
  Server server, next;
  server.application.files["/file"].id = next.application.files["/file"].id = 5;
  REQUIRE(server.client.Run({PutRoot(), Lookup("file"), GetAttr({FATTR4_FILEID})}) == Statuses{0, 0, 0});
  CHECK(server.client.Values() == std::string("\0\0\0\0\0\0\0\5", 8));
  REQUIRE(server.client.Run({GetFh()}) == Statuses{0});
  REQUIRE(next.client.Run({PutRoot(), Lookup("file"), GetAttr({FATTR4_FILEHANDLE})}) == Statuses{0, 0, 0});
  CHECK(next.client.Values().find(server.client.Handle()) == sizeof(uint32_t));
}

TEST_CASE("a folder that was replaced by a file beside the server can be removed, and the other way round") {
  Server server;
  for (int64_t id : {0, 7}) {
    CAPTURE(id);
    auto& files = server.application.files;
    files["/dir"] = {TestApplication::kFolder};
    files["/file"] = {};
    files["/dir"].id = id;
    files["/file"].id = 2 * id;
    for (const char* name : {"dir", "file"})
      REQUIRE(server.client.Run({PutRoot(), Lookup(name), GetAttr({FATTR4_TYPE})}) == Statuses{0, 0, 0});
    std::swap(files["/dir"], files["/file"]);
    server.application.answers = {{"RmDir /dir", 20}, {"Unlink /file", 21}};
    CHECK(server.client.Run({PutRoot(), Remove("dir"), Remove("file")}) == Statuses{0, 0, 0});
  }
}

TEST_CASE("setting attributes stops at the first failure and says what was set") {
  Server server;
  server.application.answers["Chmod /file"] = 13;
  CHECK(server.client.Run({PutRoot(), Lookup("file"), SetAttr(Attributes({Size(2), Mode(0600)}))}) ==
        Statuses{0, 0, 13});
  const bitmap4& applied = server.client.Result().nfs_resop4_u.opsetattr.attrsset;
  REQUIRE(applied.bitmap4_len == 1);
  CHECK(applied.bitmap4_val[0] == 1u << FATTR4_SIZE);
  CHECK(server.application.files["/file"].data == "te");

  // The epoch as a time to set would say "none" to the application.
  const fattr4 epoch = Attributes(
      {{FATTR4_TIME_MODIFY_SET, 1, 4}, {FATTR4_TIME_MODIFY_SET, 0, 8}, {FATTR4_TIME_MODIFY_SET, 0, 4}});
  server.application.files["/file"].modification_time = 1;
  CHECK(server.client.Run({SetAttr(epoch)}) == Statuses{0});
  CHECK(server.application.files["/file"].modification_time == platform::kUnixEpoch + 1);
}

TEST_CASE("a call whose reply is long enough ends, and its reply can be read") {
  Server server;
  server.application.files["/file"].data.resize(1 << 20);
  const Op read = Read(0, 1 << 20);
  CHECK(server.client.Run({PutRoot(), Lookup("file"), read, read, SetAttr(Attributes({Size(2)}))}) ==
        Statuses{0, 0, 0, 0, 10018});
}

TEST_CASE("a long folder is listed in pages, without a gap") {
  Server server;
  for (int i = 0; i < 300; ++i)
    server.application.files["/dir/" + std::to_string(i) + std::string(i % 50, 'x')] = {};
  bool goes_on = false;  // as an application may that doesn't look at the result
  SUBCASE("") {}
  SUBCASE("the application goes on after a refusal") {
    goes_on = true;
  }
  server.application.add_entry = [&](const std::string& name, int64_t cookie,
                                     const TestApplication::File& file) {
    int32_t result = 0;
    server.client.session.Context().AddDirEntry({name, cookie, 0, file.mode}, &result);
    return result == 0 || goes_on;
  };
  size_t count = 0;
  uint64_t cookie = 0;
  for (bool eof = false; !eof;) {
    REQUIRE(server.client.Run(
                {PutRoot(), Lookup("dir"), ReadDir(cookie, 1000, {FATTR4_TYPE, FATTR4_FILEID}, 300)}) ==
            Statuses{0, 0, 0});
    const dirlist4& page = server.client.Result().nfs_resop4_u.opreaddir.READDIR4res_u.resok4.reply;
    eof = page.eof != 0;
    REQUIRE(page.entries != nullptr);
    for (const entry4* next = page.entries; next != nullptr; ++count) {
      const entry4 entry = Client::Aligned(next);
      cookie = entry.cookie;
      next = entry.nextentry;
    }
  }
  CHECK(count == 301);
  int32_t result = 0;
  CHECK_FALSE(server.client.session.Context().AddDirEntry({"late", 5}, &result));
}

TEST_CASE("links") {
  Server server;
  CHECK(server.client.Run({PutRoot(), MakeLink("new", "some/where"), ReadLink()}) == Statuses{0, 0, 0});
  const linktext4& target = server.client.Result().nfs_resop4_u.opreadlink.READLINK4res_u.resok4.link;
  CHECK(std::string(target.utf8string_val, target.utf8string_len) == "some/where");
  CHECK(server.client.Run({PutRoot(), Lookup("file"), SaveFh(), PutRoot(), Link("hard"), Lookup("hard")}) ==
        Statuses{0, 0, 0, 0, 0, 0});

  // An application may say that two names are one file. What was known by another handle before stays known.
  REQUIRE(server.client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string before = server.client.Handle();
  server.application.handles = {{"/file", "inode 5"}, {"/hard", "inode 5"}};
  for (const char* name : {"file", "hard"}) {
    REQUIRE(server.client.Run({PutRoot(), Lookup(name), GetAttr({FATTR4_SIZE}), GetFh()}) ==
            Statuses{0, 0, 0, 0});
    CHECK(server.client.Handle() == "inode 5");
  }
  CHECK(server.client.Run({PutFh(before), Remove("x"), GetFh()}) == Statuses{0, 2});
  CHECK(server.client.Run({PutRoot(), Remove("file"), PutFh("inode 5"), Read(0, 1)}) == Statuses{0, 0, 0, 0});
  CHECK(server.client.Run({PutFh(before)}) == Statuses{0});
}

TEST_CASE("names of one file have one handle, and share what clients do with it, until the last is gone") {
  Server server;
  TestApplication& application = server.application;
  for (const char* path : {"/file", "/hard", "/third"}) {
    application.files[path].id = 5;
    application.files[path].links = 3;
  }
  Client other(server.service, 2);
  REQUIRE(server.client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = server.client.Handle();
  REQUIRE(server.client.Run({PutRoot(), Open("hard", 3, 2), GetFh()}) == Statuses{0, 0, 0});
  CHECK(server.client.Handle() == handle);
  const stateid4 open = server.client.Opened(1);
  CHECK(other.Run({PutRoot(), Open("third", 2, 0, "o", 8)}) == Statuses{0, 10015});

  Server next;  // after a restart
  next.application.files = application.files;
  CHECK(next.client.Run({PutFh(handle), PutRoot(), Lookup("hard"), GetFh()}) == Statuses{0, 0, 0, 0});
  CHECK(next.client.Handle() == handle);

  SUBCASE("a client removes the first name") {
    REQUIRE(other.Run({PutRoot(), Remove("file")}) == Statuses{0, 0});
  }
  SUBCASE("it is removed beside the server") {
    application.files.erase("/file");
  }
  SUBCASE("it is replaced beside the server") {
    application.files["/file"].id = 6;
  }
  CHECK(server.client.Run({PutFh(handle), Write(0, "late", open), GetAttr({FATTR4_SIZE})}) ==
        Statuses{0, 0, 0});
  CHECK(application.files["/hard"].data == "late");
  CHECK(other.Run({PutRoot(), Open("hard", 2, 0, "o", 8)}) == Statuses{0, 10015});
  CHECK(server.client.Run({PutFh(handle), Close(open)}) == Statuses{0, 0});
  CHECK(other.Run({PutRoot(), Remove("hard"), Remove("third"), PutFh(handle)}) == Statuses{0, 0, 0, 70});
}

TEST_CASE("names of one file have one handle, whatever happened to the first") {
  Server server;
  TestApplication& application = server.application;
  Client& client = server.client;
  TestApplication::File& file = application.files["/hard"];
  file = {TestApplication::kFile, "text"};
  file.id = 5;
  file.links = 2;
  application.files["/dir/inner"] = file;
  REQUIRE(client.Run({PutRoot(), Lookup("dir"), Open("inner", 3, 2), GetFh()}) == Statuses{0, 0, 0, 0});
  const std::string handle = client.Handle();

  SUBCASE("its folder is removed beside the server") {
    REQUIRE(client.Run({PutRoot(), Lookup("hard"), GetFh()}) == Statuses{0, 0, 0});
    std::erase_if(application.files, [](auto& entry) { return entry.first.starts_with("/dir"); });
    REQUIRE(client.Run({PutRoot(), Lookup("dir")}) == Statuses{0, 2});
  }
  SUBCASE("its last change is told for its creation") {
    file.creation_time += 10'000'000;
    application.files["/dir/inner"] = file;
  }
  SUBCASE("a client renames it, and it is replaced beside the server") {
    REQUIRE(client.Run({PutRoot(), Lookup("hard"), GetFh()}) == Statuses{0, 0, 0});
    REQUIRE(client.Run({PutRoot(), Lookup("dir"), SaveFh(), PutRoot(), Rename("inner", "moved")}) ==
            Statuses{0, 0, 0, 0, 0});
    application.files["/moved"] = {};
    application.files["/moved"].id = 6;
  }
  CHECK(client.Run({PutRoot(), Open("hard", 3, 0, "p")}) == Statuses{0, 10015});
  CHECK(client.Run({PutFh(handle), Write(0, "late")}) == Statuses{0, 0});
  CHECK(application.files["/moved"].data.empty());

  Server next;  // after a restart
  file.links = 2;
  next.application.files = application.files;
  next.application.files["/dir"] = {TestApplication::kFolder};
  next.application.files["/dir/inner"] = file;
  REQUIRE(next.client.Run({PutRoot(), Lookup("hard"), GetFh()}) == Statuses{0, 0, 0});
  const std::string later = next.client.Handle();
  CHECK(next.client.Run({PutFh(handle), GetFh()}) == Statuses{0, 0});
  CHECK(next.client.Handle() == later);
}

TEST_CASE("a file that is replaced beside the server after its folder was renamed is another one") {
  struct {
    const char* ids;
    int64_t folder, file;  // after the renaming; they were 10 and 11
    uint32_t status;
    bool is_new = false;  // the folder: nobody has asked about it
  } cases[] = {
      {"the files' own", 10, 12, 70}, {"made of paths", 20, 21, 0}, {"the files' own", 10, 12, 70, true}};
  for (auto& c : cases) {
    CAPTURE(c.ids);
    Server server;
    TestApplication& application = server.application;
    Client& client = server.client;
    if (c.is_new) {
      application.files.erase("/dir");
      REQUIRE(client.Run({PutRoot(), MakeDir("dir")}) == Statuses{0, 0});
    }
    application.files["/dir"].id = 10;
    application.files["/dir/inner"].id = 11;
    REQUIRE(client.Run({PutRoot(), Lookup("dir"), Lookup("inner"), GetFh()}) == Statuses{0, 0, 0, 0});
    const std::string handle = client.Handle();
    application.hook = [&](const std::string& event) {
      if (event == "GetAttr /new") application.files["/new"].id = c.folder;
    };
    REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("dir", "new")}) == Statuses{0, 0, 0});
    application.files["/new/inner"].id = c.file;
    CHECK(client.Run({PutFh(handle), Write(0, "late")}).back() == c.status);
  }
}

TEST_CASE("of many files the server forgets those that are gone, and those that it finds again") {
  constexpr int64_t kMade = platform::kUnixEpoch + 10'000;
  Server server;
  Client& client = server.client;
  server.service.known_files = 4;
  TestApplication& application = server.application;
  auto make = [&](const std::string& name, int64_t id) {
    TestApplication::File& file = application.files["/" + name];
    file.id = id;
    file.creation_time = name == "without time" ? platform::kUnixEpoch : kMade;
    file.modification_time = kMade + 10'000;
    REQUIRE(client.Run({PutRoot(), Lookup(name), GetFh()}) == Statuses{0, 0, 0});
    return client.Handle();
  };
  struct {
    std::string name;
    int64_t id;
    bool is_gone, is_forgotten;
    std::string handle = {};
  } files[] = {
      {"found", 10, false, true},        {"gone", 11, true, true},        {"open", 12, false, false},
      {"renamed", 13, false, false},     {"without id", 0, false, false}, {"without id, gone", 0, true, true},
      {"without time", 14, false, true},
  };
  for (auto& file : files) {
    file.handle = make(file.name, file.id);
    if (file.is_gone) application.files.erase("/" + file.name);
  }
  REQUIRE(client.Run({PutRoot(), Open("open"), PutRoot(), SaveFh(), Rename("renamed", "new")}) ==
          Statuses{0, 0, 0, 0, 0});
  for (int i = 0; i < 20; ++i) make(std::to_string(i), 20 + i);
  const NfsFileHandles& known = server.service.files;
  for (auto& file : files) {
    CAPTURE(file.name);
    const std::string name = file.name == "renamed" ? "new" : file.name;
    CHECK((known.FindChildHandle(known.Root(), name) == nullptr) == file.is_forgotten);
    CHECK(client.Run({PutFh(file.handle)}) == Statuses{file.is_gone ? 70u : 0u});
  }
}

TEST_CASE("a forgotten file is found again after folders above it were renamed, and no other in its place") {
  Server server;
  Client& client = server.client;
  server.service.known_files = 4;
  TestApplication& application = server.application;
  int64_t next_id = 10;
  std::string name = "file";
  SUBCASE("its path is short") {}
  SUBCASE("its path doesn't fit into a handle") {
    name = kLongName;
    ListNames(server);
  }
  const auto make = [&](const std::string& path, int32_t mode) {
    TestApplication::File& file = application.files[path] = {mode};
    file.id = next_id++;
    file.creation_time = platform::kUnixEpoch + 10'000;
    file.modification_time = file.creation_time + 10'000;
  };
  const auto make_tree = [&] {
    make("/top", TestApplication::kFolder);
    make("/top/in", TestApplication::kFolder);
    make("/top/in/" + name, TestApplication::kFile);
    REQUIRE(client.Run({PutRoot(), Lookup("top"), Lookup("in"), Lookup(name), GetFh()}) ==
            Statuses{0, 0, 0, 0, 0});
    const std::string handle = client.Handle();
    for (int i = 0; i < 20; ++i) {
      make("/" + std::to_string(i), TestApplication::kFile);
      REQUIRE(client.Run({PutRoot(), Lookup(std::to_string(i)), GetFh()}) == Statuses{0, 0, 0});
    }
    return handle;
  };
  const std::string first = make_tree();
  REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("top", "moved")}) == Statuses{0, 0, 0});
  REQUIRE(client.Run({PutRoot(), Lookup("moved"), SaveFh(), Rename("in", "here")}) == Statuses{0, 0, 0, 0});
  for (int i = 0; i < 100; ++i) {  // as programs do that put a new folder in the place of the last
    make("/top", TestApplication::kFolder);
    REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("top", "current")}) == Statuses{0, 0, 0});
  }
  const std::string second = make_tree();
  REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("top", "next")}) == Statuses{0, 0, 0});
  REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("next", "last")}) == Statuses{0, 0, 0});
  CHECK(client.Run({PutFh(first), Write(0, "first")}) == Statuses{0, 0});
  CHECK(client.Run({PutFh(second), Write(0, "second")}) == Statuses{0, 0});
  CHECK(application.files["/moved/here/" + name].data == "first");
  CHECK(application.files["/last/in/" + name].data == "second");
}

TEST_CASE("a handle that leads nowhere costs one question for each place where its folder may be") {
  constexpr size_t kPlaces = 20;
  Server server, former;
  for (Server* each : {&former, &server}) {
    each->application.files["/dir"].id = 10;
    each->application.files["/dir/inner"].id = 11;
  }
  REQUIRE(former.client.Run({PutRoot(), Lookup("dir"), Lookup("inner"), GetFh()}) == Statuses{0, 0, 0, 0});
  const std::string handle = former.client.Handle();
  TestApplication& application = server.application;
  application.files.erase("/dir/inner");
  for (size_t i = 1; i < kPlaces; ++i) {
    REQUIRE(server.client.Run({PutRoot(), SaveFh(), Rename("dir", std::to_string(i))}) == Statuses{0, 0, 0});
    application.files["/dir"] = {TestApplication::kFolder};
  }
  CHECK(server.client.Run({PutFh(handle)}) == Statuses{70});  // the folders are known now
  application.TakeEvents();
  CHECK(server.client.Run({PutFh(handle)}) == Statuses{70});
  CHECK(application.TakeEvents().size() == kPlaces);

  // Anybody can pack a path.
  CHECK(server.client.Run({PutFh(NfsFhCodec().Compress("/dir/..", 100))}) == Statuses{70});
  for (const std::string& event : application.TakeEvents()) CHECK(event.find("..") == event.npos);
}
