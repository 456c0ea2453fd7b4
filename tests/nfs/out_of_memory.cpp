// Every piece of memory that the server takes for a client is refused once.
#include <doctest/doctest.h>

#include <optional>

#include "nfs/client.h"
#include "refused_memory.h"

using namespace tarn;
using namespace tarn::nfs;
using tarn::test::until_refusal;

namespace {

const std::string kFile = "a file whose name takes memory";
const char* const kName = "a client whose name takes memory";

uint64_t IdOf(const Client& entered) {
  return entered.Result().nfs_resop4_u.opsetclientid.SETCLIENTID4res_u.resok4.clientid;
}

// Up to the first call that fails, also as the client itself finds no memory.
bool UseFile(Client& client, const char* name) try {
  if (client.Run({SetClientId(name, "boot")}) != Statuses{0}) return false;
  Op create = Create(kFile);
  const uint64_t id = create.nfs_argop4_u.opopen.owner.clientid = IdOf(client);
  if (client.Run({PutRoot(), create, GetFh()}) != Statuses{0, 0, 0}) return false;
  const stateid4 open = client.Opened(1);
  const Op file = PutFh(client.Handle());
  Op lock = Lock(open, true);
  lock.nfs_argop4_u.oplock.locker.locker4_u.open_owner.lock_owner.clientid = id;
  return client.Run({file, Write(0, "text", open)}) == Statuses{0, 0} &&
         client.Run({file, lock}) == Statuses{0, 0} && client.Run({file, Close(open)}) == Statuses{0, 0} &&
         client.Run({PutRoot(), Remove(kFile)}) == Statuses{0, 0};
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace

TEST_CASE("a call for which there is no memory fails alone, and leaves nothing open") {
  int failed = 0;
  bool is_refused = true;
  for (int i = 1; is_refused; ++i) {
    CAPTURE(i);
    TestServer server({{"/old", {TestApplication::kFile}}});
    Client other(server.service, 1);
    std::optional<Client> client(std::in_place, server.service, 2);
    REQUIRE(client->Run({SetClientId(kName, "before it started anew")}) == Statuses{0});
    REQUIRE(client->Run({PutRoot(), Open("old", 3, 0, "o", IdOf(*client))}) == Statuses{0, 0});
    until_refusal = i;
    failed += !UseFile(*client, kName);
    is_refused = until_refusal.exchange(0) <= 0;
    if (client->is_connected) CHECK(client->Run({PutRoot(), TestLock("l", 0, 1)}) == Statuses{0, 0});
    client.reset();
    server.clock.Advance(NfsState::kLeaseMillis);
    server.service.ExpireClients();
    for (const auto& [path, file] : server.application.files) CHECK(file.opens == 0);
    CHECK(UseFile(other, "another client"));
  }
  CHECK(failed > 0);
}
