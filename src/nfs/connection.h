// One client's connection: what a session needs of a socket.
#pragma once

#include <memory>
#include <optional>

#include "netlib/sockets/server/server_connection.h"
#include "nfs/session.h"

namespace tarn::nfs {

class NfsConnection final : public TcpServerConnection, private NfsPeer {
 public:
  NfsConnection(TcpServer& server, std::shared_ptr<NfsService> service, bool verbose)
      : TcpServerConnection(server), service_(std::move(service)), verbose_(verbose) {}

  Nfs4CompoundContext& Context() { return Session().Context(); }

 private:
  int OnDataIn(ByteView data, bool ends_line) override;
  int OnReadyToSend() override;
  size_t SendReply(ByteView reply) override;

  NfsSession& Session();
  int GoOn(bool is_valid);

  const std::shared_ptr<NfsService> service_;
  const bool verbose_;
  bool is_lost_ = false;               // a reply could not be sent
  std::optional<NfsSession> session_;  // from the first use on: before, the connection has no id
};

}  // namespace tarn::nfs
