// The NFS server: a TCP server whose connections answer NFS 4.0 calls. It has no thread of its own; everything happens
// in DoEvents, on the thread that calls it.
//
//   NfsServer server(events);
//   if (int error = server.SetListening(true)) return error;
//   while (running) server.DoEvents();
#pragma once

#include <memory>
#include <mutex>
#include <string>

#include "netlib/sockets/server/tcp_server.h"
#include "nfs/operations/compound.h"
#include "nfs/state/service.h"

namespace tarn {

class NfsServer final : public TcpServer {
 public:
  explicit NfsServer(NfsEvents& events);

  NfsEvents& Events() { return service_->events; }

  int Config(ConfigSetting& setting, const char** result) override;
  int SetListening(bool on) override;
  int Shutdown() override;
  int DoEvents();  // threads take turns

  // For the application, while it is asked for a folder's entries.
  int AddDirEntry(int32_t connection_id, const nfs::DirEntry& entry, int32_t* result);

  // Of a connection's last call; null when there is no such connection.
  const nfs::Nfs4CompoundContext* FindContext(int32_t connection_id);

 private:
  std::unique_ptr<TcpServerConnection> CreateConnection() override;
  int FireConnected(int id, int code, const char* text) override;
  int FireConnectionRequest(const char* address, int port, bool* accept) override;
  int FireDisconnected(int id, int code, const char* text) override;
  int FireError(int id, int code, const char* text) override;

  // Of connections that have stayed for their clients' locks: those without any, or all.
  void EndConnections(bool all);

  std::shared_ptr<nfs::NfsService> service_;  // also of the connections, which go last
  std::recursive_mutex doing_events_;  // recursive, as an event may call DoEvents; guards next_expiry_, too
  uint64_t next_expiry_ = 0;
};

}  // namespace tarn
