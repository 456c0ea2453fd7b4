// A folder of this machine, served to NFS 4.0 clients:
//
//   nfs_folder FOLDER PORT
//
// Clients on this machine may use it until the program is interrupted. Every local user is one of them, and gets what the
// program's own user may read and write, whatever the files' modes say.
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "served_tree.h"

namespace {

volatile std::sig_atomic_t is_interrupted = 0;

int32_t OnEvent(int64_t user_data, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
  auto* tree = reinterpret_cast<ServedTree*>(static_cast<intptr_t>(user_data));
  tree->Handle(event_id, Event(count, values, lengths));
  return 0;
}

int Call(void* server, int32_t method, const char* text = nullptr) {
  int64_t values[2] = {reinterpret_cast<intptr_t>(text)};
  int32_t lengths[2] = {};
  return TarnConnect_NFS_Do(server, method, text ? 1 : 0, values, lengths, nullptr);
}

int Start(void* server, int port) {
  // The connection of a machine that is gone ends, and its locks a lease later. An idle server sleeps.
  // One that comes back with locks takes two.
  constexpr const char* kSettings[] = {"KeepAliveTime=30000", "KeepAliveInterval=10000",
                                       "SelectWaitMillis=200", "MaxConnections=10000"};
  int error = TarnConnect_NFS_Set(server, NFS_Property_LocalPort, 0, port, 0);
  for (const char* setting : kSettings)
    if (error == 0) error = Call(server, NFS_Method_Config, setting);
  return error ? error : Call(server, NFS_Method_StartListening);
}

}  // namespace

int main(int argc, char** argv) {
  const int port = argc == 3 ? std::atoi(argv[2]) : 0;
  if (port < 1 || port > 65535) {
    std::fprintf(stderr, "usage: nfs_folder FOLDER PORT\n");
    return 2;
  }
  AllowManyDescriptors();
  ServedTree tree(argv[1]);
  if (!tree.IsThere()) {
    std::perror(argv[1]);
    return 1;
  }
  std::signal(SIGINT, [](int) { is_interrupted = 1; });
  std::signal(SIGTERM, [](int) { is_interrupted = 1; });
  std::signal(SIGXFSZ, SIG_IGN);  // a client that writes beyond the limit hears so

  void* server = TarnConnect_NFS_Create(&OnEvent, reinterpret_cast<intptr_t>(&tree), nullptr, 0);
  tree.SetServer(server);
  int error = Start(server, port);
  if (error == 0) {
    std::printf("%s is served: mount -t nfs4 -o vers=4.0,port=%d 127.0.0.1:/ DIRECTORY\n", argv[1], port);
    std::fflush(stdout);
    while (!is_interrupted) Call(server, NFS_Method_DoEvents);
  } else {
    std::fprintf(stderr, "port %d: %s (%d)\n", port, TarnConnect_NFS_GetLastError(server), error);
  }
  TarnConnect_NFS_Destroy(server);
  return error != 0;
}
