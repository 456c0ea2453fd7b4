// One client's connection: what a session needs of a socket.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "netlib/sockets/server/server_connection.h"
#include "nfs/session.h"
#include "platform/sockets/sockets.h"

namespace tarn::nfs {

class NfsConnection final : public TcpServerConnection, private NfsPeer {
 public:
  NfsConnection(TcpServer& server, std::shared_ptr<NfsService> service, bool verbose)
      : TcpServerConnection(server), service_(std::move(service)), verbose_(verbose) {}

  Nfs4CompoundContext& Context() { return Session().Context(); }

  // When it has ended: whether it stays, with its id, for the client's locks. Then the application hears of the end from
  // TellEnd, which is to be called once HasLocks is false.
  bool StayForLocks(int code, const char* text);
  bool Stays() const { return end_ != nullptr; }
  bool HasLocks() { return session_ && session_->Context().HasLocks(); }
  void TellEnd();
  // Before its end is told: the client's next lock would stand here, as long as this object does.
  void LeaveClient() {
    if (session_) Context().LeaveClient();
  }

 private:
  int OnDataIn(ByteView data, bool ends_line) override;
  int OnReadyToSend() override;
  size_t SendReply(ByteView reply) override;
  bool HasAllReplies() override { return platform::HasAllArrived(Handle()); }

  struct End {
    End(NfsConnection& connection, int why, const char* description)
        : stays(connection), code(why), text(description) {}
    InUse stays;
    int code;
    std::string text;
  };

  NfsSession& Session();
  int GoOn(bool is_valid);

  const std::shared_ptr<NfsService> service_;
  const bool verbose_;
  bool is_lost_ = false;               // a reply could not be sent
  std::optional<NfsSession> session_;  // from the first use on: before, the connection has no id
  std::unique_ptr<End> end_;           // while it stays
};

}  // namespace tarn::nfs
