// Clients, opens and locks: who keeps what, when a client restarts, vanishes or comes back.
#include "nfs/state/state.h"

#include <doctest/doctest.h>

#include <fstream>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "nfs/client.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

struct Server : TestServer {
  Server() : TestServer({{"/file", {TestApplication::kFile, "text"}}}) {}
  int Opens() { return application.files["/file"].opens; }
};

Statuses OpenFile(Client& client, uint32_t access = 3, uint32_t deny = 0, const char* owner = "o",
                  uint64_t id = kClientId) {
  Statuses statuses = client.Run({PutRoot(), Open("file", access, deny, owner, id)});
  return {statuses.begin() + 1, statuses.end()};
}

// Its application knows when files were made, and the served folder shows that.
struct ServerWithBirthTimes : Server {
  ServerWithBirthTimes() {
    clock.Advance(60'000);
    application.files["/"].creation_time = platform::kUnixEpoch + 10'000;
    application.files["/"].modification_time = platform::kUnixEpoch + 20'000;
    file.id = 1;
    file.creation_time = file.modification_time = platform::kUnixEpoch + 30'000;
  }
  TestApplication::File& file = application.files["/file"];
};

// The handle that a listing of the root gives for its first file.
std::string FirstListed(TestServer& server, Client& client) {
  server.application.add_entry = [&](const std::string& name, int64_t cookie,
                                     const TestApplication::File& file) {
    server.application.TakeEvents();
    DirEntry entry{name, cookie, static_cast<uint64_t>(file.id), file.mode};
    entry.creation_time = file.creation_time;
    entry.modification_time = file.modification_time;
    int32_t result = 0;
    CHECK(client.session.Context().AddDirEntry(entry, &result));
    CHECK(server.application.TakeEvents().empty());
    return result == 0;
  };
  REQUIRE(client.Run({PutRoot(), ReadDir(0, 5000, {FATTR4_FILEHANDLE})}) == Statuses{0, 0});
  const dirlist4& page = client.Result().nfs_resop4_u.opreaddir.READDIR4res_u.resok4.reply;
  const attrlist4 values = Client::Aligned(page.entries).attrs.attr_vals;
  XdrReader in(std::string_view(values.attrlist4_val, values.attrlist4_len));
  return std::string(in.Text());
}

}  // namespace

TEST_CASE("an open keeps out others as long as it lasts") {
  Server server;
  Client one(server.service, 1), two(server.service, 2);
  REQUIRE(OpenFile(one, 3, 2) == Statuses{0});
  const stateid4 first = one.Opened();
  CHECK(OpenFile(two, 2, 0, "o", kOtherClient) == Statuses{10015});
  CHECK(two.Run({PutRoot(), Lookup("file"), Write(0, "x")}).back() == 10012);
  CHECK(two.Run({PutRoot(), Lookup("file"), SetAttr(Attributes({Size(0)}))}).back() == 10012);
  CHECK(two.Run({PutRoot(), Lookup("file"), Read(0, 1)}).back() == 0);
  CHECK(OpenFile(two, 1, 0, "o", kOtherClient) == Statuses{0});
  const stateid4 second = two.Opened();
  CHECK(OpenFile(one, 3, 0) == Statuses{0});  // its own again, which asks the application again
  CHECK(one.Opened().seqid == first.seqid + 1);
  CHECK(std::memcmp(one.Opened().other, first.other, sizeof first.other) == 0);
  CHECK(server.Opens() == 3);

  CHECK(one.Run({Downgrade(first, 1, 0)}) == Statuses{0});  // now others may write
  CHECK(OpenFile(two, 3, 0, "q", kOtherClient) == Statuses{0});
  CHECK(two.Run({Close(two.Opened())}) == Statuses{0});

  CHECK(one.Run({Close(first)}) == Statuses{0});
  CHECK(server.Opens() == 1);
  CHECK(one.Run({Close(first)}) == Statuses{0});  // repeated, it closes nobody else's
  CHECK(server.Opens() == 1);
  CHECK(OpenFile(two, 2, 0, "p", kOtherClient) == Statuses{0});
  CHECK(two.Run({Close(second)}) == Statuses{0});
  CHECK(server.Opens() == 1);
}

TEST_CASE("a client's opens end when it restarts, vanishes or is silent in another's way") {
  Server server;
  std::optional<Client> gone(std::in_place, server.service, 1);
  Client other(server.service, 2);
  REQUIRE(gone->Run({SetClientId("gone", "boot 1")}) == Statuses{0});
  const uint64_t id = gone->Result().nfs_resop4_u.opsetclientid.SETCLIENTID4res_u.resok4.clientid;
  REQUIRE(OpenFile(*gone, 3, 3, "o", id) == Statuses{0});
  REQUIRE(OpenFile(other, 3, 0, "o", kOtherClient) == Statuses{10015});
  REQUIRE(gone->Run({Lock(gone->Opened(), true)}) == Statuses{0});
  std::vector<int32_t> ended, expected;  // connections that would go on as if they had their locks
  server.service.end_connection = [&](int32_t connection) { ended.push_back(connection); };

  SUBCASE("it restarts") {
    REQUIRE(gone->Run({SetClientId("gone", "boot 2")}) == Statuses{0});
    CHECK(server.Opens() == 0);
  }
  SUBCASE("it restarts, and its former connection still seems to be there") {
    server.clock.Advance(5000);
    REQUIRE(Client(server.service, 3).Run({SetClientId("gone", "boot 2")}) == Statuses{0});
    CHECK(server.Opens() == 0);
    expected = {1};
  }
  SUBCASE("it vanishes") {
    expected = {1};
    gone->session.Context().End();
    server.clock.Advance(89'000);
    server.service.ExpireClients();
    CHECK(server.Opens() == 1);
    CHECK(Client(server.service, 3).Run({Renew(id)}) == Statuses{0});  // it may come back with any connection
    server.clock.Advance(90'000);
    server.service.ExpireClients();
    CHECK(other.Run({Renew(id)}) == Statuses{10022});
  }
  SUBCASE("it is silent") {
    server.clock.Advance(90'000);
    expected = {1};
  }
  CHECK(OpenFile(other, 3, 0, "o", kOtherClient) == Statuses{0});
  CHECK(server.Opens() == 1);
  CHECK(ended == expected);
}

TEST_CASE("two machines with the same name have their own opens and locks") {
  Server server;
  Client one(server.service, 1), two(server.service, 2);
  const auto lock = [&](Client& client, const char* verifier, const char* address) {
    REQUIRE(client.Run({SetClientId("localhost", verifier, address)}) == Statuses{0});
    const uint64_t id = client.Result().nfs_resop4_u.opsetclientid.SETCLIENTID4res_u.resok4.clientid;
    REQUIRE(OpenFile(client, 3, 0, "o", id) == Statuses{0});
    Op op = Lock(client.Opened(), true);
    op.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = id;
    REQUIRE(client.Run({op}) == Statuses{0});
    return id;
  };
  const uint64_t first = lock(one, "boot 1", "10.0.0.1");
  SUBCASE("they have addresses of their own") {
    CHECK(lock(two, "boot 2", "10.0.0.2") != first);
    CHECK(server.Opens() == 2);
    CHECK(server.application.lockers == std::vector{1, 2});  // which decides between them
  }
  SUBCASE("they seem to have the same address, as behind a tunnel, and both are busy") {
    CHECK(lock(two, "boot 2", "10.0.0.1") != first);
    CHECK(server.Opens() == 2);
    CHECK(one.Run({Renew(first)}) == Statuses{0});
  }
  SUBCASE("they can't be told apart: the first one hears that it has lost all") {
    server.clock.Advance(5000);
    CHECK(lock(two, "boot 2", "10.0.0.1") != first);
    CHECK(server.Opens() == 1);
    CHECK(one.Run({Renew(first)}) == Statuses{10022});
  }
}

// Or after a restart it would be in its own way: what it has opened and locked until it hears of that would be another client's.
TEST_CASE("a client that the server doesn't know has to make itself known before it opens or locks") {
  constexpr uint64_t kUnknown = 9;
  Server server;
  Client client(server.service);
  REQUIRE(OpenFile(client) == Statuses{0});
  Op lock = Lock(client.Opened(), true), test = TestLock("l", 0, 1);
  lock.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = kUnknown;
  test.nfs_argop4_u.oplockt.owner.clientid = kUnknown;
  for (const Op& op : {Renew(kUnknown), lock, test}) CHECK(client.Run({op}) == Statuses{10022});
  CHECK(OpenFile(client, 3, 0, "o", kUnknown) == Statuses{10022});
  CHECK(server.Opens() == 1);
  CHECK(server.application.lockers.empty());
}

TEST_CASE("an open that can't empty its file leaves the same owner's earlier one as it was") {
  Server server;
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(OpenFile(client, 3, 2) == Statuses{0});
  const stateid4 first = client.Opened();
  REQUIRE(client.Run({Lock(first, true)}) == Statuses{0});
  server.application.ranges.clear();
  server.application.answers["Truncate /file"] = 5;
  CHECK(client.Run({PutRoot(), Create("file", UNCHECKED4, Attributes({Size(0)}))}) == Statuses{0, 5});
  CHECK(server.Opens() == 1);
  CHECK(server.application.ranges.empty());
  CHECK(OpenFile(other, 2, 0, "o", kOtherClient) == Statuses{10015});
  CHECK(client.Run({PutRoot(), Lookup("file"), Close(first)}) == Statuses{0, 0, 0});
  CHECK(server.Opens() == 0);
}

TEST_CASE("names of clients and owners that would fill the memory are refused") {
  Server server;
  Client client(server.service);
  for (auto [length, status] : {std::pair(1024, 0u), {1025, 10036u}}) {
    const std::string name(length, 'a');
    CHECK(OpenFile(client, 3, 0, name.c_str()) == Statuses{status});
    CHECK(client.Run({SetClientId(name, "boot")}) == Statuses{status});
  }
}

TEST_CASE("opens end with their file, and the application hears of each") {
  Server server;
  Client client(server.service);
  REQUIRE(OpenFile(client) == Statuses{0});
  REQUIRE(OpenFile(client, 3, 0, "p") == Statuses{0});
  server.application.TakeEvents();
  REQUIRE(client.Run({PutRoot(), Remove("file")}) == Statuses{0, 0});
  CHECK(server.application.TakeEvents() ==
        std::vector<std::string>{"Unlink /file", "Close /file", "Close /file"});
}

TEST_CASE("a file that was replaced beside the server is opened anew, whoever has the old one open") {
  Server server;
  Client client(server.service);
  server.application.files["/file"].id = 1;
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetAttr({FATTR4_SIZE}), GetFh()}) == Statuses{0, 0, 0, 0});
  const std::string old = client.Handle();
  REQUIRE(OpenFile(client) == Statuses{0});
  CHECK(client.Run({PutRoot(), Open("file", 1, 0, "p"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(client.Handle() == old);

  server.application.files["/file"].id = 2;
  server.application.TakeEvents();
  CHECK(client.Run({PutRoot(), Open("file", 1, 0, "q"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(client.Handle() != old);
  CHECK(server.application.TakeEvents() == std::vector<std::string>{"Lookup /file", "GetAttr /file",
                                                                    "Close /file", "Close /file",
                                                                    "GetAttr /file", "Open /file"});
  CHECK(client.Run({PutFh(old)}) == Statuses{70});
}

TEST_CASE("who opens a file while another is put in its place beside the server has the new one") {
  Server server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  application.files["/file"].id = 1;
  TestApplication::File next(TestApplication::kFile, "new");
  next.id = 2;
  application.hook = [&](const std::string& event) {
    if (event == "Open /file" && next.id != 0) application.Replace("/file", std::exchange(next, {}));
  };
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Open("file"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(client.Run({PutFh(client.Handle()), GetAttr({FATTR4_SIZE}), Write(3, "er")}) == Statuses{0, 0, 0});
  CHECK(application.files["/file"].data == "newer");
  CHECK(application.files["/file"].opens == 1);
}

TEST_CASE(
    "of a file that is made beside the server while a client makes it, he hears if he insists on his own") {
  Server server;
  TestApplication& application = server.application;
  application.hook = [&](const std::string& event) {
    application.answers.clear();
    if (event != "Open /new" || application.files.contains("/new")) return;
    application.files["/new"].data = "theirs";
    application.answers[event] = 17;
  };
  Client client(server.service);
  for (createmode4 mode : {GUARDED4, EXCLUSIVE4}) {
    CHECK(client.Run({PutRoot(), Create("new", mode)}) == Statuses{0, 17});
    application.files.erase("/new");
  }
  CHECK(client.Run({PutRoot(), Create("new", UNCHECKED4, Attributes({Mode(0600)})), Read(0, 9)}) ==
        Statuses{0, 0, 0});
  CHECK(application.files["/new"].data == "theirs");
  CHECK(application.files["/new"].mode == TestApplication::kFile);
}

TEST_CASE("a renamed file's handle never leads to one that takes the new name beside the server just then") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  TestApplication::File theirs(TestApplication::kFile, "theirs");
  theirs.id = 2;
  theirs.creation_time = theirs.modification_time = platform::kUnixEpoch + 50'000;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  application.hook = [&](const std::string& event) {
    if (event == "GetAttr /new" && theirs.id != 0) application.Replace("/new", std::exchange(theirs, {}));
  };
  REQUIRE(client.Run({PutRoot(), SaveFh(), Rename("file", "new")}) == Statuses{0, 0, 0});
  CHECK(client.Run({PutFh(handle), Write(0, "late")}) != Statuses{0, 0});
  CHECK(application.files["/new"].data == "theirs");
}

TEST_CASE("who makes a file has one also where another goes just then, as a lock file does") {
  Server server;
  TestApplication& application = server.application;
  Client client(server.service);
  std::string last = "GetAttr /lock";
  bool is_there = false;
  application.hook = [&](const std::string& event) {
    if (event == last && std::exchange(is_there, false)) application.files.erase("/lock");
  };
  for (createmode4 mode : {UNCHECKED4, GUARDED4, EXCLUSIVE4}) {
    application.files["/lock"] = {};
    is_there = true;
    CHECK(client.Run({PutRoot(), Create("lock", mode)}) == Statuses{0, 0});
    CHECK(client.Run({PutRoot(), Remove("lock")}) == Statuses{0, 0});
  }
  last = "Chmod /lock";
  is_there = true;
  CHECK(client.Run({PutRoot(), Create("lock", UNCHECKED4, Attributes({Mode(0600)}))}) == Statuses{0, 0});
  CHECK(application.files.contains("/lock"));
}

TEST_CASE("a name that goes while it is looked up doesn't lead to who had it before and is still open") {
  Server server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  application.files["/file"].id = 1;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  REQUIRE(OpenFile(client) == Statuses{0});
  TestApplication::File next;
  next.id = 2;
  application.Replace("/file", next);
  application.hook = [&](const std::string& event) {
    if (event == "GetAttr /file") application.files.erase("/file");
  };
  CHECK(client.Run({PutRoot(), Lookup("file")}) == Statuses{0, 2});
}

TEST_CASE(
    "a name that goes while it is looked up leaves no handle to the next file there: no later run would find "
    "it") {
  std::string handle;
  for (bool is_restarted : {false, true}) {
    Server server;
    TestApplication& application = server.application;
    Client client(server.service);
    application.hook = [&](const std::string& event) {
      if (event == "GetAttr /file" && application.files["/file"].id == 0) application.files.erase("/file");
    };
    if (!is_restarted) CHECK(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 2});
    application.files["/file"].id = 1;
    if (is_restarted) CHECK(client.Run({PutFh(handle)}) == Statuses{0});
    REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
    handle = client.Handle();
  }
}

TEST_CASE("a name that another file has taken is there, though all names of the one before are gone") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  server.file.links = 2;
  application.files["/also"] = server.file;
  Client client(server.service);
  for (const char* name : {"file", "also"})
    REQUIRE(client.Run({PutRoot(), Lookup(name), GetFh()}) == Statuses{0, 0, 0});
  server.file.id = 2;
  application.files.erase("/also");
  CHECK(client.Run({PutRoot(), Create("file", GUARDED4)}) == Statuses{0, 17});
}

TEST_CASE("a file that comes back while a client opens it is opened by the handle that it has") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  server.file.links = 2;
  application.files["/also"] = server.file;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("also"), GetFh()}) == Statuses{0, 0, 0});
  application.answers["Lookup /file"] = 2;
  int questions = 0;  // the name comes and goes: it is there for each Open
  application.hook = [&](const std::string& event) {
    if (event == "Lookup /file" && ++questions == 3) application.answers.clear();
  };
  REQUIRE(client.Run({PutRoot(), Open("file"), GetFh()}) == Statuses{0, 0, 0});
  const stateid4 open = client.Opened(1);
  CHECK(client.Run({PutFh(client.Handle()), Close(open)}) == Statuses{0, 0});
  CHECK(application.files["/also"].opens + application.files["/file"].opens == 0);
}

TEST_CASE("an open file goes on without its name where the application's events go by its context") {
  Server server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  application.files["/file"].id = 1;
  application.files["/other"] = {TestApplication::kFile, "new"};
  application.files["/other"].id = 2;
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  REQUIRE(OpenFile(client) == Statuses{0});
  const stateid4 open = client.Opened();

  SUBCASE("replaced by a client") {
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("other", "file")}) == Statuses{0, 0, 0});
  }
  SUBCASE("replaced beside the server") {
    application.Replace("/file", application.files["/other"]);
  }
  SUBCASE("replaced by a client after its removal") {
    REQUIRE(other.Run({PutRoot(), Remove("file"), SaveFh(), Rename("other", "file")}) ==
            Statuses{0, 0, 0, 0});
  }
  SUBCASE("replaced by a client after its removal, when the question that follows fails") {
    application.hook = [&, was_removed = false](const std::string& event) mutable {
      application.answers.clear();
      if (std::exchange(was_removed, event == "Unlink /file")) application.answers[event] = 10008;
    };
    REQUIRE(other.Run({PutRoot(), Remove("file"), SaveFh(), Rename("other", "file")}) ==
            Statuses{0, 0, 0, 0});
  }
  SUBCASE("replaced by a client after its renaming") {
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("file", "old"), Remove("old"), Rename("other", "file")}) ==
            Statuses{0, 0, 0, 0, 0});
  }
  CHECK(client.Run({PutFh(handle), Write(0, "late", open), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0, 0});
  CHECK(client.Values() == std::string("\0\0\0\0\0\0\0\4", 8));
  CHECK(client.Run({SetAttr(Attributes({Mode(0600)}))}) == Statuses{70});  // which is done by the path
  const Value now = {FATTR4_TIME_MODIFY_SET, 0, 4};  // ftruncate() sets it, also where the size stays
  CHECK(client.Run({SetAttr(Attributes({Size(3)}), open), SetAttr(Attributes({now}))}) == Statuses{0, 0});
  CHECK(application.files["/file"].modification_time == int64_t{platform::kUnixEpoch});
  CHECK(other.Run({PutRoot(), Open("file", 1, 0, "p", kOtherClient), GetFh(), Read(0, 9)}) ==
        Statuses{0, 0, 0, 0});
  CHECK(other.Handle(1) != handle);
  CHECK(application.files["/file"].data == "new");
  CHECK(application.nameless[1].data == "lat");
  CHECK(client.Run({PutFh(handle), Link("back")}) == Statuses{0, 10001});
  CHECK(client.Run({SaveFh(), PutRoot(), Link("back")}) == Statuses{0, 0, 70});
  CHECK(client.Run({PutFh(handle), Close(open)}) == Statuses{0, 0});
  CHECK(client.Run({PutFh(handle)}) == Statuses{70});
}

TEST_CASE("an open file is the same one by whatever name it is found") {
  Server server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  application.files["/file"].id = 1;
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), Open("file", 3, 2), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  const stateid4 open = client.Opened(1);
  const auto link = [&] {
    application.files["/file"].links = 2;
    REQUIRE(other.Run({PutRoot(), Lookup("file"), SaveFh(), PutRoot(), Link("new")}) ==
            Statuses{0, 0, 0, 0, 0});
  };
  const auto move = [&] {
    application.files["/new"] = application.files["/file"];
    application.Replace("/file", {});
  };
  std::string name = "new";
  SUBCASE("a client gives it another, and removes the first") {
    link();
    REQUIRE(other.Run({PutRoot(), Remove("file")}) == Statuses{0, 0});
  }
  SUBCASE("a client gives it another, and renames that to the first, which changes nothing") {
    link();
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("new", "file")}) == Statuses{0, 0, 0});
    CHECK(application.files.contains("/new"));
    CHECK(application.files.contains("/file"));
  }
  SUBCASE("a client renames it to another of its names, of which nobody has asked") {
    application.files["/old"] = application.files["/file"];
    for (const char* path : {"/old", "/file"}) application.files[path].links = 2;
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("old", "new"), Rename("file", "new")}) ==
            Statuses{0, 0, 0, 0});
    CHECK(application.files.contains("/file"));
  }
  SUBCASE("a client renames it to another of its names, which nobody has used") {
    application.files["/file"].links = 2;
    application.files["/new"] = application.files["/file"];
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("file", "new")}) == Statuses{0, 0, 0});
    CHECK(application.files.contains("/file"));
  }
  SUBCASE("it is moved beside the server") {
    move();
  }
  SUBCASE("it is moved beside the server, which somebody notices") {
    move();
    REQUIRE(other.Run({PutRoot(), Lookup("file")}) == Statuses{0, 2});
  }
  SUBCASE("it is moved away and back beside the server, and somebody asks for it meanwhile") {
    application.answers["Lookup /file"] = 2;
    REQUIRE(other.Run({PutRoot(), Lookup("file")}) == Statuses{0, 2});
    application.answers.clear();
    name = "file";
  }
  SUBCASE("it is moved beside the server, and a client moves it back") {
    move();
    REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("new", "file")}) == Statuses{0, 0, 0});
    name = "file";
  }
  CHECK(client.Run({PutFh(handle), Write(0, "late", open)}) == Statuses{0, 0});
  CHECK(other.Run({PutRoot(), Lookup(name), GetAttr({FATTR4_FILEHANDLE})}) == Statuses{0, 0, 0});
  CHECK(other.Values().substr(sizeof(uint32_t), handle.size()) == handle);
  CHECK(other.Run({PutRoot(), Lookup(name), GetFh()}) == Statuses{0, 0, 0});
  CHECK(other.Handle() == handle);
  CHECK(other.Run({PutRoot(), Open(name, 2, 0, "o", kOtherClient)}) == Statuses{0, 10015});
  CHECK(client.Run({PutRoot(), Lookup(name), Lock(open, true), Close(open)}) == Statuses{0, 0, 0, 0});
  CHECK(other.Run({PutRoot(), Open(name, 2, 0, "o", kOtherClient)}) == Statuses{0, 0});
  CHECK(client.Run({PutFh(handle), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0});
}

TEST_CASE("a new file with a deleted one's name and id is another, also when nobody has written to it") {
  ServerWithBirthTimes server;
  Client client(server.service);
  std::string handle;
  SUBCASE("somebody has looked for it") {
    REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
    handle = client.Handle();
  }
  SUBCASE("only a listing has told of it, with its birth as one of another file shows") {
    TestApplication::File& other = server.application.files["/other"];
    other.creation_time = platform::kUnixEpoch + 30'000;
    other.modification_time = platform::kUnixEpoch + 40'000;
    handle = FirstListed(server, client);
  }
  server.file.creation_time = server.file.modification_time = platform::kUnixEpoch + 50'000;
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(client.Handle() != handle);
  CHECK(client.Run({PutFh(handle)}) == Statuses{70});
}

TEST_CASE("a handle leads to its file again when that is found by a name which nobody had asked for") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  server.file.links = 2;
  application.files["/hard"] = server.file;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  const auto remove = [&] {
    REQUIRE(client.Run({PutRoot(), Remove("file")}) == Statuses{0, 0});
    application.files["/hard"].links = 1;
  };
  SUBCASE("nobody had it open") {
    remove();
  }
  SUBCASE("it was open, and is closed since") {
    REQUIRE(OpenFile(client) == Statuses{0});
    const stateid4 open = client.Opened();
    remove();
    CHECK(client.Run({PutFh(handle), GetAttr({FATTR4_SIZE}), Close(open)}) == Statuses{0, 0, 0});
  }
  REQUIRE(client.Run({PutRoot(), Lookup("hard"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(client.Run({PutFh(handle), Write(0, "late")}) == Statuses{0, 0});
  CHECK(application.files["/hard"].data == "late");
}

TEST_CASE("a link that is made before clients have the file's handle is another of its names") {
  ServerWithBirthTimes server;
  server.application.files["/other"].id = 2;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("other"), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0, 0});
  REQUIRE(client.Run({PutRoot(), Lookup("file"), SaveFh(), PutRoot(), Link("hard")}) ==
          Statuses{0, 0, 0, 0, 0});
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh(), PutRoot(), Remove("file")}) ==
          Statuses{0, 0, 0, 0, 0});
  CHECK(client.Run({PutFh(client.Handle(2)), Read(0, 1)}) == Statuses{0, 0});
}

TEST_CASE(
    "a file can be removed after another of its names went beside the server, where a listing told it "
    "first") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  application.files["/also"] = server.file;
  server.file.id = 2;
  REQUIRE(client.Run({PutFh(FirstListed(server, client)), SaveFh(), PutRoot(), Link("hard")}) ==
          Statuses{0, 0, 0, 0});
  application.files.erase("/hard");
  REQUIRE(client.Run({PutRoot(), Lookup("also"), GetFh(), PutRoot(), Remove("also")}) ==
          Statuses{0, 0, 0, 0, 0});
  CHECK(client.Run({PutFh(client.Handle(2))}) == Statuses{70});
}

TEST_CASE("an open file is found where it was moved, though it has the id of one that is gone unnoticed") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  TestApplication::File next = server.file;
  next.creation_time += 10'000;
  application.files["/next"] = next;
  application.files["/file"].id = 2;
  REQUIRE(client.Run({PutRoot(), Open("next", 3, 2), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  application.files["/moved"] = application.files["/next"];
  application.Replace("/next", {});
  CHECK(other.Run({PutRoot(), Lookup("moved"), GetFh()}) == Statuses{0, 0, 0});
  CHECK(other.Handle() == handle);
}

TEST_CASE("an open file that was moved stays open when its new folder is put in the old one's place") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  TestApplication::File& folder = application.files["/dir"];
  folder = {TestApplication::kFolder};
  folder.id = 2;
  folder.creation_time = server.file.creation_time;
  application.files["/dir/file"] = server.file;
  SUBCASE("births are known") {}
  SUBCASE("births are unknown") {
    for (auto& [path, file] : application.files) file.creation_time = platform::kUnixEpoch;
  }
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), Lookup("dir"), Open("file", 3, 2), GetFh()}) == Statuses{0, 0, 0, 0});
  const std::string handle = client.Handle();
  const stateid4 open = client.Opened(1);
  folder.id = 3;
  if (folder.creation_time != platform::kUnixEpoch) folder.creation_time += 10'000;
  REQUIRE(other.Run({PutRoot(), Lookup("dir")}) == Statuses{0, 0});
  CHECK(client.Run({PutFh(handle), Write(0, "late", open)}) == Statuses{0, 0});
  CHECK(other.Run({PutRoot(), Lookup("dir"), Open("file", 2, 0, "o", kOtherClient)}) ==
        Statuses{0, 0, 10015});
  CHECK(other.Run({PutRoot(), Lookup("dir"), Lookup("file"), GetFh()}) == Statuses{0, 0, 0, 0});
  CHECK(other.Handle() == handle);
}

TEST_CASE(
    "a listing gives no open file's handle to the one that has replaced it, and asks nothing meanwhile") {
  Server server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  TestApplication::File& file = application.files["/file"];
  file.id = 1;
  file.creation_time = platform::kUnixEpoch + 10'000'000;
  file.modification_time = platform::kUnixEpoch + 20'000'000;
  server.clock.Advance(60'000);
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), Open("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  const stateid4 open = client.Opened(1);
  CHECK(FirstListed(server, other) == handle);
  TestApplication::File next = file;
  next.data = "next";
  SUBCASE("with an id of its own") {
    next.id = 2;
  }
  SUBCASE("with the id of one that was deleted") {
    next.creation_time += 5'000'000;
    REQUIRE(client.Run({PutFh(handle), Close(open)}) == Statuses{0, 0});
  }
  application.Replace("/file", next);
  const std::string listed = FirstListed(server, other);
  CHECK(listed != handle);
  CHECK(other.Run({PutFh(listed), SetAttr(Attributes({Size(2)}))}) == Statuses{0, 0});
  CHECK(application.files["/file"].data == "ne");
  if (next.id == 1) return;
  CHECK(client.Run({PutFh(handle), Write(4, " more", open)}) == Statuses{0, 0});
  CHECK(application.nameless[1].data == "text more");
}

TEST_CASE("an open file ends with its name where ids are made of paths, and contexts lead nowhere") {
  ServerWithBirthTimes server;
  TestApplication& application = server.application;
  application.has_contexts = true;
  application.files["/other"] = {TestApplication::kFile, "new"};
  application.files["/other"].creation_time = platform::kUnixEpoch + 50'000;
  application.hook = [&](const std::string&) {
    application.nameless.clear();
    application.files["/file"].id = 1;
  };
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(client.Run({PutRoot(), GetAttr({FATTR4_SIZE}), Open("file"), GetFh(), GetAttr({FATTR4_SIZE})}) ==
          Statuses{0, 0, 0, 0, 0});
  const std::string handle = client.Handle(1);
  REQUIRE(other.Run({PutRoot(), SaveFh(), Rename("other", "file")}) == Statuses{0, 0, 0});
  CHECK(client.Run({PutFh(handle), Write(0, "late")}) == Statuses{70});
  CHECK(application.files["/file"].data == "new");
}

TEST_CASE("what a client wants of its file never happens to one that was put in its place") {
  Server server;
  TestApplication& application = server.application;
  application.files["/file"].id = 1;
  application.files["/dir"] = {TestApplication::kFolder};
  application.files["/dir"].id = 2;
  application.files["/dir/inner"].data = "text";
  Client client(server.service);
  for (const Op& last :
       {Write(0, "late"), Read(0, 9), SetAttr(Attributes({Size(0)})), SetAttr(Attributes({Mode(0600)}))}) {
    TestApplication::File& file = application.files["/file"];
    REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
    const std::string handle = client.Handle();
    REQUIRE(OpenFile(client) == Statuses{0});
    ++file.id;
    CHECK(client.Run({PutFh(handle), last}) == Statuses{0, 70});
    CHECK(file.data == "text");
    CHECK(file.mode == TestApplication::kFile);
  }
  // A file system may use an id again.
  application.files["/file"].creation_time += 10'000;
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  application.files["/file"].creation_time += 10'000;
  application.files["/file"].modification_time += 30'000;
  CHECK(client.Run({Write(0, "late")}) == Statuses{70});

  for (const Op& last : {Remove("inner"), Create("inner", UNCHECKED4, Attributes({Size(0)})), MakeDir("new"),
                         Link("new"), Lookup("inner"), ReadDir(0, 5000, {})}) {
    REQUIRE(client.Run({PutRoot(), Lookup("file"), SaveFh(), PutRoot(), Lookup("dir"), GetFh()}) ==
            Statuses{0, 0, 0, 0, 0, 0});
    ++application.files["/dir"].id;
    CHECK(client.Run({last}) == Statuses{70});
    CHECK(application.files["/dir/inner"].data == "text");
    CHECK_FALSE(application.files.contains("/dir/new"));
  }
}

TEST_CASE("a file stays the same where only listings tell its creation, and tell the last change for it") {
  Server server;
  server.clock.Advance(60'000);
  TestApplication& application = server.application;
  TestApplication::File& file = application.files["/file"];
  file.id = 1;
  file.creation_time = 0;  // GetAttr leaves it as it is
  Client client(server.service);
  application.add_entry = [&](const std::string& name, int64_t cookie, const auto&) {
    int32_t result = 0;
    DirEntry entry{name, cookie, 1, file.mode};
    entry.creation_time = entry.modification_time = file.modification_time;
    return client.session.Context().AddDirEntry(entry, &result);
  };
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetFh()}) == Statuses{0, 0, 0});
  const std::string handle = client.Handle();
  for (int i = 0; i < 3; ++i) {
    file.modification_time += 10'000'000;
    CHECK(client.Run({PutRoot(), ReadDir(0, 5000, {})}) == Statuses{0, 0});
    file.modification_time += 10'000'000;
    CHECK(client.Run({PutFh(handle), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0});
    file.modification_time += 10'000'000;
    CHECK(client.Run({PutFh(handle), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0});
  }
}

TEST_CASE("a file stays the same where its creation is the last change, and a client's clock is ahead") {
  Server server;
  TestApplication::File& file = server.application.files["/file"];
  file.id = 1;
  file.creation_time += 10'000'000;
  file.modification_time += 60'000'000;
  Client client(server.service);
  REQUIRE(client.Run({PutRoot(), Lookup("file"), GetAttr({FATTR4_SIZE})}) == Statuses{0, 0, 0});
  file.creation_time += 10'000'000;
  CHECK(client.Run({GetAttr({FATTR4_SIZE})}) == Statuses{0});
}

TEST_CASE(
    "a lock of a client that is silent for long goes to whom it is in the way of, and the client hears "
    "that") {
  Server server;
  Client silent(server.service, 1), other(server.service, 2);
  REQUIRE(silent.Run({SetClientId("silent", "boot 1")}) == Statuses{0});
  const uint64_t id = silent.Result().nfs_resop4_u.opsetclientid.SETCLIENTID4res_u.resok4.clientid;
  REQUIRE(OpenFile(silent, 3, 0, "o", id) == Statuses{0});
  Op held = Lock(silent.Opened(), true);
  held.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = id;
  REQUIRE(silent.Run({held}) == Statuses{0});
  REQUIRE(OpenFile(other, 3, 0, "o", kOtherClient) == Statuses{0});
  Op wanted = Lock(other.Opened(), true);
  wanted.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = kOtherClient;
  server.application.hook = [&](const std::string& event) {
    if (event == "Unlock /file") server.application.answers.clear();
  };
  server.application.answers["Lock /file"] = 10010;
  std::vector<int32_t> ended;
  server.service.end_connection = [&](int32_t connection) { ended.push_back(connection); };

  server.clock.Advance(95'000);
  CHECK(other.Run({wanted}) == Statuses{10010});
  CHECK(silent.Run({Renew(id)}) == Statuses{0});  // it had waited behind a long event
  server.clock.Advance(20'000);
  CHECK(other.Run({wanted}) == Statuses{10010});
  server.clock.Advance(80'000);
  CHECK(other.Run({wanted}) == Statuses{10010});
  server.clock.Advance(10'000);
  CHECK(ended.empty());
  CHECK(other.Run({wanted}) == Statuses{0});
  CHECK(ended == std::vector{1});
  CHECK(silent.Run({Renew(id)}) == Statuses{10022});
}

TEST_CASE("a client that has lost a lock hears of it before it writes on") {
  Server server;
  stateid4 lock, open;
  {
    Client client(server.service, 1);
    REQUIRE(OpenFile(client) == Statuses{0});
    open = client.Opened();
    REQUIRE(client.Run({Lock(open, true)}) == Statuses{0});
    lock = client.Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
    CHECK(lock.seqid == 1);
    REQUIRE(client.Run({Lock(lock, false)}) == Statuses{0});
    CHECK(client.Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid.seqid == 2);
    CHECK(client.Run({Write(0, "mine", lock)}) == Statuses{0});
    server.application.answers["Lock /file"] = 10010;
    CHECK(client.Run({Lock(open, true, 5, 6)}) == Statuses{10010});
    const LOCK4denied& denied = client.Result().nfs_resop4_u.oplock.LOCK4res_u.denied;
    CHECK(denied.offset == 5);
    CHECK(denied.owner.clientid == kClientId);
  }
  Client again(server.service, 2);
  CHECK(again.Run({PutRoot(), Lookup("file"), Write(0, "over", lock)}) == Statuses{0, 0, 10025});
  CHECK(again.Run({Unlock(lock)}) == Statuses{10025});
  CHECK(again.Run({Write(0, "open", open)}) == Statuses{0});  // the open has survived

  stateid4 ones{UINT32_MAX, {}};
  std::memset(ones.other, 0xFF, sizeof ones.other);
  CHECK(again.Run({Write(0, "free", ones), Write(0, "free")}) == Statuses{0, 0});
  ones.other[0] = 1;  // of an earlier run of the server
  CHECK(again.Run({Write(0, "late", ones)}) == Statuses{10023});
  CHECK(again.Run({SetAttr(Attributes({Mode(0600)}), ones)}) == Statuses{0});  // which is no writing
  CHECK(server.application.files["/file"].data == "free");
}

TEST_CASE("owners of one connection keep each other out, and the application hears what none of them holds") {
  Server server;
  Client client(server.service);
  REQUIRE(OpenFile(client) == Statuses{0});
  const stateid4 open = client.Opened();
  std::map<std::string, stateid4> locks;  // by owner
  constexpr nfs_lock_type4 kUnlock = {};
  constexpr uint64_t kToTheEnd = UINT64_MAX;
  using Ranges = std::vector<std::string>;
  struct {
    const char* owner;
    nfs_lock_type4 type;
    uint64_t offset, length;
    uint32_t status;
    Ranges heard;
  } steps[] = {
      {"a", WRITE_LT, 0, 10, 0, {"Lock 0+10"}},
      {"b", READ_LT, 9, 1, 10010, {}},
      {"b", READ_LT, 10, 10, 0, {"Lock 10+10"}},
      {"a", READ_LT, 0, 20, 0, {"Lock 0+20"}},  // instead of what it had
      {"b", READW_LT, 0, 5, 0, {"Lock 0+5"}},
      {"a", WRITE_LT, 4, 1, 10010, {}},
      {"a", kUnlock, 0, kToTheEnd, 0, {"Unlock 5+5", "Unlock 20+-1"}},
      {"b", kUnlock, 12, 2, 0, {"Unlock 12+2"}},
      {"a", WRITE_LT, 12, 2, 0, {"Lock 12+2"}},
      {"a", WRITE_LT, 14, 1, 10010, {}},
      {"a", WRITE_LT, 20, kToTheEnd, 0, {"Lock 20+-1"}},
      {"b", WRITEW_LT, 1'000'000, 1, 10010, {}},
  };
  for (auto& step : steps) {
    CAPTURE(&step - steps);
    const bool is_new = !locks.contains(step.owner);
    const Op op = step.type == kUnlock ? Unlock(locks[step.owner], step.length, step.offset)
                                       : Lock(is_new ? open : locks[step.owner], is_new, step.offset,
                                              step.length, step.type, step.owner);
    CHECK(client.Run({op}) == Statuses{step.status});
    if (step.status == 0 && is_new)
      locks[step.owner] = client.Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
    CHECK(std::exchange(server.application.ranges, {}) == step.heard);
  }

  CHECK(client.Run({TestLock("a", 0, 15)}) == Statuses{10010});
  const LOCK4denied denied = client.Result().nfs_resop4_u.oplockt.LOCKT4res_u.denied;
  CHECK(denied.offset + denied.length <= 20);
  CHECK(denied.locktype == READ_LT);
  CHECK(std::string(denied.owner.owner.owner_val, denied.owner.owner.owner_len) == "b");
  CHECK(server.application.ranges.empty());

  server.application.answers["Lock /file"] = 10010;  // another machine has it
  CHECK(client.Run({Lock(locks["a"], false, 7, 1)}) == Statuses{10010});
  server.application.answers.clear();
  CHECK(client.Run({Lock(locks["b"], false, 7, 1)}) == Statuses{0});

  server.application.ranges.clear();
  Ranges heard;
  SUBCASE("the other owner is gone, which counts only once it holds nothing") {
    CHECK(client.Run({ReleaseLockOwner("a")}) == Statuses{10037});
    CHECK(client.Run({TestLock("b", 12, 1)}) == Statuses{10010});
    CHECK(client.Run({Unlock(locks["a"], kToTheEnd)}) == Statuses{0});
    CHECK(client.Run({ReleaseLockOwner("a")}) == Statuses{0});
    heard = {"Unlock 5+2", "Unlock 8+2", "Unlock 12+2", "Unlock 20+-1"};
  }
  SUBCASE("the file is closed") {
    CHECK(client.Run({Close(open)}) == Statuses{0});
    heard = {"Unlock 0+-1"};
  }
  SUBCASE("an unlock comes after its file's close") {
    REQUIRE(client.Run({Close(open)}) == Statuses{0});
    REQUIRE(OpenFile(client) == Statuses{0});
    const stateid4 again = client.Opened();
    REQUIRE(client.Run({Lock(again, true, 5, 5, WRITE_LT, "b")}) == Statuses{0});
    server.application.ranges.clear();
    CHECK(client.Run({Unlock(locks["a"], 10)}) == Statuses{0});
    heard = {"Unlock 0+5"};
    CHECK(client.Run({TestLock("a", 5, 1)}) == Statuses{10010});
    REQUIRE(client.Run({Close(again)}) == Statuses{0});
    heard.push_back("Unlock 0+-1");
  }
  CHECK(server.application.ranges == heard);
  CHECK(client.Run({TestLock("b", 0, kToTheEnd)}) == Statuses{0});
}

TEST_CASE("who is denied a lock hears whose it is, which one and how far it goes") {
  Server server;
  Client one(server.service, 1), two(server.service, 2);
  REQUIRE(OpenFile(one) == Statuses{0});
  const stateid4 open = one.Opened();
  REQUIRE(one.Run({Lock(open, true, 10, 20, READ_LT, "a")}) == Statuses{0});
  REQUIRE(OpenFile(two, 3, 0, "o", kOtherClient) == Statuses{0});
  server.application.answers["Lock /file"] = 10010;
  const stateid4 asking = two.Opened();
  const auto denied = [&](uint64_t offset) {
    Op lock = Lock(asking, true, offset, 100, WRITE_LT, "b");
    lock.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = kOtherClient;
    CHECK(two.Run({PutRoot(), Lookup("file"), lock}) == Statuses{0, 0, 10010});
    return two.Result().nfs_resop4_u.oplock.LOCK4res_u.denied;
  };
  const LOCK4denied held = denied(0);
  CHECK(held.offset == 10);
  CHECK(held.length == 20);
  CHECK(held.locktype == READ_LT);
  CHECK(held.owner.clientid == kClientId);
  CHECK(*held.owner.owner.owner_val == 'a');
  CHECK(denied(50).offset == 50);  // a program's beside the server, as the application tells it
}

TEST_CASE("a client that sends another one's state id goes on as itself") {
  Server server;
  Client one(server.service, 1), two(server.service, 2);
  REQUIRE(OpenFile(one) == Statuses{0});
  REQUIRE(OpenFile(two, 3, 0, "o", kOtherClient) == Statuses{0});
  const stateid4 own = two.Opened();
  CHECK(two.Run({Read(0, 1, one.Opened()), Lock(own, true)}) == Statuses{0, 0});
  CHECK(server.application.lockers == std::vector{2});
}

TEST_CASE("a client's locks are the same by all its connections, and when they end, all does that it has") {
  Server server;
  std::optional<Client> first(std::in_place, server.service, 1);
  Client second(server.service, 2);
  REQUIRE(OpenFile(*first) == Statuses{0});
  const stateid4 open = first->Opened();
  auto lock = [&](const char* owner) {
    const Statuses statuses =
        second.Run({PutRoot(), Lookup("file"), Lock(open, true, 0, 1, WRITE_LT, owner)});
    CHECK(statuses == Statuses{0, 0, 0});
    return second.Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
  };
  REQUIRE(first->Run({Lock(open, true, 0, 1, WRITE_LT, "a")}) == Statuses{0});
  const stateid4 held = first->Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
  CHECK(second.Run({PutRoot(), Lookup("file"), Unlock(held)}) == Statuses{0, 0, 0});
  const stateid4 lost = lock("b");
  CHECK(first->Run({TestLock("a", 0, 1)}) == Statuses{10010});
  CHECK(server.application.ranges == std::vector<std::string>{"Lock 0+1", "Unlock 0+1", "Lock 0+1"});
  CHECK(server.application.lockers == std::vector{1, 1, 1});

  first.reset();
  CHECK(second.Run({Write(0, "late", lost)}) == Statuses{10025});
  CHECK(second.Run({Renew(kClientId)}) == Statuses{10022});
  server.service.ExpireClients();
  CHECK(server.Opens() == 0);
}

TEST_CASE("after a restart clients get back what they had locked before others lock anything") {
  platform::TempFolder folder;
  const std::string record = folder.Host("locks");
  bool is_shut_down = false, is_lost = false, is_taken_beside = false, is_idle = false,
       is_another_away = false;
  SUBCASE("they come in time") {}
  SUBCASE("they do nothing else then") {
    is_idle = true;
  }
  SUBCASE("one doesn't come") {
    is_another_away = true;
  }
  SUBCASE("the server had ended all connections before") {
    is_shut_down = true;
  }
  SUBCASE("one was silent for so long that others may have had the lock since") {
    is_lost = true;
  }
  SUBCASE("a program beside the server has it") {
    is_taken_beside = true;
  }
  {
    Server before;
    before.service.lock_holders.Start(record);
    Client client(before.service, 1);
    REQUIRE(OpenFile(client) == Statuses{0});
    REQUIRE(client.Run({Lock(client.Opened(), true)}) == Statuses{0});
    if (is_shut_down) before.service.lock_holders.Stop();
    if (is_shut_down || is_lost) before.service.state.Lose(before.service.state.Find(kClientId));
    before.service.EndLost();
  }
  if (is_another_away) std::ofstream(record, std::ios::app) << "another\n";
  Server server;
  server.service.lock_holders.Start(record);
  if (is_taken_beside) server.application.answers["Lock /file"] = 10010;
  Client client(server.service, 1), other(server.service, 2);
  REQUIRE(OpenFile(other, 3, 0, "o", kOtherClient) == Statuses{0});
  const Op lock = Lock(other.Opened(), true);
  CHECK(other.Run({lock}) == Statuses{is_lost ? 0u : 10013u});
  Op previous = Open("");
  previous.nfs_argop4_u.opopen.claim.claim = CLAIM_PREVIOUS;
  const auto reopen = [&] { return client.Run({PutRoot(), Lookup("file"), previous}).back(); };
  REQUIRE(reopen() == 0);
  CHECK(server.Opens() == 2);
  Op again = Lock(client.Opened(), true);
  again.nfs_argop4_u.oplock.reclaim = 1;
  CHECK(client.Run({again}) == Statuses{is_lost || is_taken_beside ? 10033u : 0u});
  if (is_lost || is_taken_beside) return;
  const stateid4 held = client.Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
  CHECK(client.Run({TestLock("l", 0, 1)}) == Statuses{10013});
  server.clock.Advance(20'000);  // in which the server was busy, and could hear nobody
  server.service.ExpireClients();
  CHECK(other.Run({lock}) == Statuses{10013});
  const auto go_on = [&] { CHECK(client.Run({Lock(held, false, 0, 1, READ_LT)}) == Statuses{0}); };
  go_on();  // one of its programs, while it still asks for what others had
  CHECK(other.Run({lock}) == Statuses{10013});
  CHECK(client.Run({again}) == Statuses{0});
  for (int i = 0; i < (is_idle ? 10 : 3); ++i) server.service.ExpireClients();
  if (!is_idle) go_on();
  if (is_another_away) {
    CHECK(client.Run({Lock(held, false, 0, 1)}) == Statuses{10013});
    server.clock.Advance(NfsState::kLeaseMillis);
  }
  CHECK(other.Run({lock}) == Statuses{0});
  CHECK(client.Run({again}) == Statuses{10033});
  server.clock.Advance(NfsState::kLeaseMillis);
  CHECK(reopen() == 10033);
}

TEST_CASE("after a restart nobody opens anything before who had denied that has his files back") {
  platform::TempFolder folder;
  const std::string record = folder.Host("locks");
  bool denies = true;
  SUBCASE("he had one to himself") {}
  SUBCASE("he no longer had") {
    denies = false;
  }
  {
    Server before;
    before.service.lock_holders.Start(record);
    Client client(before.service);
    REQUIRE(OpenFile(client, 3, 2) == Statuses{0});
    if (!denies) REQUIRE(client.Run({Close(client.Opened())}) == Statuses{0});
    for (int i = 0; i < 2; ++i, before.clock.Advance(60'000)) before.service.ExpireClients();
  }
  Server server;
  server.service.lock_holders.Start(record);
  Client client(server.service, 1), other(server.service, 2);
  CHECK(OpenFile(other, 2, 0, "o", kOtherClient) == Statuses{denies ? 10013u : 0u});
  if (!denies) return;
  Op previous = Open("", 3, 2);
  previous.nfs_argop4_u.opopen.claim.claim = CLAIM_PREVIOUS;
  REQUIRE(client.Run({PutRoot(), Lookup("file"), previous}).back() == 0);
  for (int i = 0; i < 10; ++i) server.service.ExpireClients();
  CHECK(OpenFile(other, 2, 0, "o", kOtherClient) == Statuses{10015});
}

TEST_CASE("after a restart all have their file back, though a program renames it when the first one has it") {
  Server server;
  server.application.has_contexts = true;
  server.application.files["/file"].id = 5;
  Client client(server.service, 1), other(server.service, 2);
  const auto reopen = [](uint64_t id) {
    Op op = Open("", 3, 0, "o", id);
    op.nfs_argop4_u.opopen.claim.claim = CLAIM_PREVIOUS;
    return op;
  };
  REQUIRE(other.Run({PutRoot(), Lookup("file"), GetFh(), reopen(kOtherClient)}) == Statuses{0, 0, 0, 0});
  const std::string handle = other.Handle(1);
  SUBCASE("its name is free") {
    server.application.Replace("/file", {});
  }
  SUBCASE("another has its name") {
    TestApplication::File next;
    next.id = 6;
    server.application.Replace("/file", next);
  }
  CHECK(client.Run({PutFh(handle), reopen(kClientId), Write(0, "mine")}) == Statuses{0, 0, 0});
  CHECK(server.application.nameless[5].data.starts_with("mine"));
}

TEST_CASE("after a restart nobody waits for who had no locks any more") {
  platform::TempFolder folder;
  const std::string record = folder.Host("locks");
  bool has_left = false, has_lock = false;
  SUBCASE("he is there") {}
  SUBCASE("he has left") {
    has_left = true;
  }
  SUBCASE("he has another one") {
    has_lock = true;
  }
  {
    Server before;
    before.service.lock_holders.Start(record);
    std::optional<Client> client(std::in_place, before.service);
    REQUIRE(OpenFile(*client) == Statuses{0});
    REQUIRE(client->Run({Lock(client->Opened(), true)}) == Statuses{0});
    const stateid4 lock = client->Result().nfs_resop4_u.oplock.LOCK4res_u.resok4.lock_stateid;
    if (has_lock) REQUIRE(client->Run({Lock(lock, false, 5)}) == Statuses{0});
    REQUIRE(client->Run({Unlock(lock)}) == Statuses{0});
    if (has_left) client.reset();
    for (int i = 0; i < 2; ++i, before.clock.Advance(60'000)) before.service.ExpireClients();
  }
  Server server;
  server.service.lock_holders.Start(record);
  Client other(server.service);
  REQUIRE(OpenFile(other, 3, 0, "o", kOtherClient) == Statuses{0});
  CHECK(other.Run({Lock(other.Opened(), true)}) == Statuses{has_lock ? 10013u : 0u});
}

TEST_CASE("a new file whose answer was lost can be asked for again") {
  Server server;
  Client client(server.service);
  for (int i = 0; i < 2; ++i)
    CHECK(client.Run({PutRoot(), Create("lock", EXCLUSIVE4, {}, "mine")}) == Statuses{0, 0});
  CHECK(client.Run({PutRoot(), Create("lock", EXCLUSIVE4, {}, "other")}) == Statuses{0, 17});
  Op anothers = Create("lock", EXCLUSIVE4, {}, "mine");
  anothers.nfs_argop4_u.opopen.owner.clientid = kOtherClient;
  CHECK(client.Run({PutRoot(), anothers}) == Statuses{0, 17});
}
