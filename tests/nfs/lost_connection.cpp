// What a client has locked when the network loses its connection.
#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <utility>

#include "nfs/client.h"
#include "nfs/server.h"
#include "platform/files/machine.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::nfs;

namespace {

struct Server {
  explicit Server(const char* own = "127.0.0.1", int port = 0) : host(own) {
    clock.Advance(1000);
    application.files["/file"] = {};
    REQUIRE(server.SetLocalHost(host) == 0);
    REQUIRE(server.SetLocalPort(port) == 0);
    REQUIRE(server.SetListening(true) == 0);
  }
  void Pass(uint64_t milliseconds) {
    clock.Advance(milliseconds);
    for (int i = 0; i < 3; ++i) server.DoEvents();
  }
  std::string Events() {
    std::string all;
    for (const std::string& event : application.TakeEvents()) all += event + "\n";
    return all;
  }
  const char* const host;
  platform::ManualClock clock;
  TestApplication application;
  NfsServer server{application};
};

class Machine {
 public:
  Machine(Server& server, const char* name) : server_(server), name_(name) { Connect(); }
  ~Machine() { close(socket_); }

  int Connect(const char* from = "127.0.0.1") {
    sockaddr_in own = {}, address = {};
    own.sin_family = address.sin_family = AF_INET;
    own.sin_addr.s_addr = inet_addr(from);
    address.sin_port = htons(static_cast<uint16_t>(server_.server.GetLocalPort()));
    address.sin_addr.s_addr = inet_addr(server_.host);
    const int former = std::exchange(socket_, socket(AF_INET, SOCK_STREAM, 0));
    REQUIRE(bind(socket_, reinterpret_cast<sockaddr*>(&own), sizeof own) == 0);
    REQUIRE(connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
    return former;
  }
  void Lose() {
    close(socket_);
    server_.Pass(0);
  }

  uint32_t Run(std::vector<Op> ops) {
    constexpr size_t kStatus = 28;
    const std::string call = MakeCall(std::move(ops), ++last_call);
    REQUIRE(write(socket_, call.data(), call.size()) == static_cast<ssize_t>(call.size()));
    char reply[4096];
    ssize_t size = -1;
    while (size < 0) {
      server_.server.DoEvents();
      size = recv(socket_, reply, sizeof reply, MSG_DONTWAIT);
    }
    REQUIRE(size > 0);
    reply_.assign(reply, static_cast<size_t>(size));
    return LoadBig<uint32_t>(&reply_[kStatus]);
  }
  void Open() {
    REQUIRE(Run({SetClientId(name_, "boot")}) == 0);
    id_ = LoadBig<uint64_t>(&reply_[reply_.size() - 16]);
    REQUIRE(Run({PutRoot(), nfs::Open("file", 3, 0, "o", id_)}) == 0);
    open = StateAt(52);
  }
  uint32_t Lock(const stateid4& state, bool is_new, uint64_t offset) {
    Op op = nfs::Lock(state, is_new, offset, 1);
    if (is_new) op.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = id_;
    const uint32_t status = Run({PutRoot(), Lookup("file"), op});
    if (status == 0) lock = StateAt(16);
    return status;
  }
  uint32_t ReleaseOwner() {
    Op op = ReleaseLockOwner("l");
    op.nfs_argop4_u.oprelease_lockowner.lock_owner.clientid = id_;
    return Run({op});
  }

  stateid4 open, lock;
  uint32_t last_call = 0;

 private:
  stateid4 StateAt(size_t from_end) const {
    const char* at = &reply_[reply_.size() - from_end];
    stateid4 state{LoadBig<uint32_t>(at), {}};
    std::memcpy(state.other, at + 4, sizeof state.other);
    return state;
  }

  Server& server_;
  const char* const name_;
  uint64_t id_ = 0;
  int socket_ = -1;
  std::string reply_;
};

}  // namespace

TEST_CASE("locks outlive their client's connection, which ends for the application when they do") {
  Server server;
  Machine machine(server, "one");
  machine.Open();
  REQUIRE(machine.Lock(machine.open, true, 0) == 0);
  machine.Lose();
  server.Pass(2000);
  Machine other(server, "two");
  other.Open();
  REQUIRE(other.Lock(other.open, true, 5) == 0);
  CHECK(server.application.lockers == std::vector{1, 2});
  server.Events();
  const std::string ended = "Unlock /file\nClose /file\nDisconnected 1\n";

  SUBCASE("it comes back") {
    machine.Connect();
    CHECK(machine.Run({PutRoot(), Lookup("file"), Write(0, "mine", machine.lock)}) == 0);
    CHECK(machine.Lock(machine.lock, false, 1) == 0);
    CHECK(server.application.lockers.back() == 1);
    server.Pass(100'000);  // it has a connection
    server.Events();
    CHECK(machine.Run({PutRoot(), Lookup("file"), Close(machine.open)}) == 0);
    server.Pass(1000);
    CHECK(server.Events() == "Lookup /file\n" + ended);
    CHECK(machine.Lock(machine.open, true, 2) == 10025);  // it comes late, and nothing would end it
  }
  SUBCASE("it comes back, and locks anew just when the first connection ends") {
    machine.Connect();
    REQUIRE(machine.Run({PutRoot(), Lookup("file"), Unlock(machine.lock)}) == 0);
    REQUIRE(machine.ReleaseOwner() == 0);
    server.clock.Advance(1000);
    server.server.DoEvents();
    CHECK(machine.Lock(machine.open, true, 3) == 0);
    server.Pass(1000);
    CHECK(server.application.lockers.back() == 3);
    CHECK(machine.Run({PutRoot(), Lookup("file"), Write(0, "mine", machine.lock)}) == 0);
  }
  SUBCASE("it doesn't within its lease") {
    server.Pass(87'000);
    CHECK(server.Events() == "");
    server.Pass(2000);
    CHECK(server.Events() == ended);
    machine.Connect();
    CHECK(machine.Run({PutRoot(), Lookup("file"), Write(0, "late", machine.lock)}) == 10025);
  }
  SUBCASE("the server ends") {
    server.server.Shutdown();
    CHECK(server.Events() == "Disconnected 1\nDisconnected 2\n");
  }
}

TEST_CASE("a client's first lock stands with the connection that lives when another one ends with it") {
  Server server;
  Machine machine(server, "one");
  machine.Open();
  const int first = machine.Connect();
  REQUIRE(machine.Run({PutRoot(), Lookup("file"), Write(0, "mine", machine.open)}) == 0);
  close(first);
  REQUIRE(machine.Lock(machine.open, true, 0) == 0);
  CHECK(server.application.lockers == std::vector{2});
  server.Pass(1000);
  CHECK(machine.Run({PutRoot(), Lookup("file"), Write(0, "mine", machine.lock)}) == 0);
}

TEST_CASE("who comes back from another address hears what was done for him") {
  Server server;
  const char* unused;
  REQUIRE(server.server.ConfigText("AllowedClients=*", &unused) == 0);
  Machine machine(server, "one");
  REQUIRE(machine.Run({PutRoot(), Remove("file")}) == 0);
  close(machine.Connect("127.0.0.2"));
  --machine.last_call;
  CHECK(machine.Run({PutRoot(), Remove("file")}) == 0);
}

TEST_CASE("a server doesn't wait for another one's clients after its start, though they share the port") {
  platform::TempFolder folder;
  platform::Machine own(folder.Host(""));
  const int port = Server().server.GetLocalPort();
  for (const char* host : {"127.0.0.1", "127.0.0.2"}) {
    Server server(host, port);
    Machine machine(server, host);
    machine.Open();
    CHECK(machine.Lock(machine.open, true, 0) == 0);
  }
}
