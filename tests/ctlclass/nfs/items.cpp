// The server's properties, methods and settings as the application uses them.
#include <doctest/doctest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <string>

#include "tarnconnect.h"

namespace {

struct Server {
  void* object = TarnConnect_NFS_Create(nullptr, 0, nullptr, 0);
  ~Server() { TarnConnect_NFS_Destroy(object); }

  int Do(int32_t method, int64_t first = 0) {
    int64_t values[16] = {first};
    int32_t lengths[16] = {};
    int error = TarnConnect_NFS_Do(object, method, first ? 1 : 0, values, lengths, nullptr);
    answer = values[1] ? TarnConnect_Text(values[1]) : "";
    return error;
  }
  std::string Config(const char* setting) {
    return Do(NFS_Method_Config, reinterpret_cast<intptr_t>(setting)) == 0 ? answer : "-";
  }
  int64_t Get(int32_t property, int32_t index = 0) {
    return TarnConnect_NFS_Get(object, property, index, 0, nullptr);
  }
  std::string Text(int32_t property, int32_t index = 0) {
    return reinterpret_cast<const char*>(Get(property, index));
  }

  std::string answer;
};

}  // namespace

TEST_CASE("settings begin with their defaults and keep what is set") {
  struct {
    const char *ask, *first, *set, *then;
  } cases[] = {
      {"BuildInfo", "24.0.9035", nullptr, nullptr},
      {"AllowedClients", "127.0.0.1", "AllowedClients=10.0.0.*", "10.0.0.*"},
      {"SpaceAvail", "9223372036854775807", "SpaceAvail=0x10", "16"},
      {"SpaceUsed", "0", "SpaceUsed=010", "10"},
      {"ClientAuthUID", "", "ClientAuthUID=1000", "1000"},
      {"FsIdMajor", "0", "FsIdMajor=7", "7"},
      {"fsidminor", "0", "FsIdMinor=0XfF", "255"},
      {"SelectWaitMillis", "1", "SelectWaitMillis=200", "200"},
      {"Nothing", "-", "Nothing=1", "-"},
  };
  Server server;
  for (auto& c : cases) {
    CAPTURE(c.ask);
    CHECK(server.Config(c.ask) == c.first);
    if (c.set == nullptr) continue;
    server.Config(c.set);
    CHECK(server.Config(c.ask) == c.then);
  }
}

TEST_CASE("a server listens where it is told, and starts again after an end") {
  Server server;
  CHECK(server.Get(NFS_Property_LocalPort) == 2049);
  CHECK(server.Text(NFS_Property_LocalHost).empty());
  CHECK(server.Get(NFS_Property_Listening) == 0);
  CHECK(TarnConnect_NFS_Set(server.object, NFS_Property_LocalPort, 0, 70000, 0) ==
        TarnConnect_Error_InvalidParameter);
  CHECK(TarnConnect_NFS_Set(server.object, NFS_Property_LocalPort, 0, 0, 0) == 0);
  CHECK(TarnConnect_NFS_Set(server.object, NFS_Property_LocalHost, 0, reinterpret_cast<intptr_t>("127.0.0.1"),
                            0) == 0);
  CHECK(TarnConnect_NFS_Set(server.object, NFS_Property_ConnectionCount, 0, 1, 0) == -1);
  for (int round = 0; round < 2; ++round) {
    CHECK(server.Do(NFS_Method_StartListening) == 0);
    CHECK(server.Get(NFS_Property_Listening) == 1);
    CHECK(server.Get(NFS_Property_LocalPort) > 0);
    CHECK(TarnConnect_NFS_Set(server.object, NFS_Property_LocalPort, 0, 5, 0) == 106);
    CHECK(server.Do(NFS_Method_DoEvents) == 0);
    CHECK(server.Do(round == 0 ? NFS_Method_StopListening : NFS_Method_Shutdown) == 0);
    CHECK(server.Get(NFS_Property_Listening) == 0);
  }
  // Not at all addresses instead.
  (void)TarnConnect_NFS_Set(server.object, NFS_Property_LocalHost, 0,
                            reinterpret_cast<intptr_t>("no.such.invalid"), 0);
  CHECK(server.Do(NFS_Method_StartListening) == 11001);
  CHECK(server.Get(NFS_Property_Listening) == 0);
}

TEST_CASE("a server may be destroyed in one of its own events") {
  static int events;
  events = 0;
  static void* server;
  server = TarnConnect_NFS_Create(
      [](int64_t, int32_t id, int32_t, int64_t*, int32_t*) {
        ++events;
        if (id == NFS_Event_ConnectionRequest) TarnConnect_NFS_Destroy(server);
        return 0;
      },
      0, nullptr, 0);
  TarnConnect_NFS_Set(server, NFS_Property_LocalPort, 0, 0, 0);
  int64_t values[2] = {};
  int32_t lengths[2] = {};
  REQUIRE(TarnConnect_NFS_Do(server, NFS_Method_StartListening, 0, values, lengths, nullptr) == 0);
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port =
      htons(static_cast<uint16_t>(TarnConnect_NFS_Get(server, NFS_Property_LocalPort, 0, 0, nullptr)));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  const int client = socket(AF_INET, SOCK_STREAM, 0);
  REQUIRE(connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  while (events == 0) TarnConnect_NFS_Do(server, NFS_Method_DoEvents, 0, values, lengths, nullptr);
  char byte;
  CHECK(read(client, &byte, 1) <= 0);
  close(client);
}

TEST_CASE("a connection that isn't there has no properties, and gets no entries") {
  Server server;
  CHECK(server.Text(NFS_Property_ClientGids, 1).empty());
  CHECK(server.Text(NFS_Property_ClientCurrentPath, 1).empty());
  CHECK(server.Get(NFS_Property_ClientUid, 1) == 0);
  CHECK(TarnConnect_NFS_GetLastErrorCode(server.object) == 432);
  CHECK(TarnConnect_NFS_CheckIndex(server.object, NFS_Property_ClientUid, 1) == 280);
  CHECK(TarnConnect_NFS_CheckIndex(server.object, NFS_Property_LocalPort, 1) == 0);
  CHECK(server.Do(NFS_Method_CloseConnection, 1) == 126);

  int64_t cookie = 2;
  int64_t values[NFS_AddDirEntry_Result + 1] = {1};
  values[NFS_AddDirEntry_Cookie] = reinterpret_cast<intptr_t>(&cookie);
  int32_t lengths[NFS_AddDirEntry_Result + 1] = {};
  CHECK(TarnConnect_NFS_Do(server.object, NFS_Method_AddDirEntry, NFS_AddDirEntry_Result, values, lengths,
                           nullptr) == 500);
  CHECK(std::string(TarnConnect_NFS_GetLastError(server.object)) == "Invalid cookie value: 2");
  cookie = 3;  // the first that an application may give
  CHECK(TarnConnect_NFS_Do(server.object, NFS_Method_AddDirEntry, NFS_AddDirEntry_Result, values, lengths,
                           nullptr) == 126);
}
