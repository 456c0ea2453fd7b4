#include "nfs/connection.h"

#include <new>
#include <utility>

namespace tarn::nfs {

NfsSession& NfsConnection::Session() {
  if (!session_)
    session_.emplace(static_cast<NfsPeer&>(*this), *service_, ConnectionId(), ConnectionUid(), verbose_);
  return *session_;
}

int NfsConnection::OnDataIn(ByteView data, bool) {
  return GoOn(Session().Receive(data));
}

int NfsConnection::OnReadyToSend() {
  if (!session_ || !session_->IsSending()) return 0;
  return GoOn(session_->ReadyToSend());
}

bool NfsConnection::StayForLocks(int code, const char* text) try {
  if (!HasLocks()) return false;
  end_ = std::make_unique<End>(*this, code, text);
  Context().End();
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

void NfsConnection::TellEnd() {
  LeaveClient();
  const std::unique_ptr<End> end = std::move(end_);  // the event may let others end
  service_->events.FireDisconnected(ConnectionId(), end->code, end->text.c_str());
}

// What a client sends while its reply waits stays in the network.
int NfsConnection::GoOn(bool is_valid) {
  if (!is_valid || is_lost_) return ConnectSocket(false);
  const bool accepts = !session_->IsSending();
  return accepts == AcceptsData() ? 0 : SetAcceptData(accepts);
}

size_t NfsConnection::SendReply(ByteView reply) {
  // Nothing is read while a reply waits, so that nothing else tells that the client has gone.
  const int error = Send(reply);
  is_lost_ = error != 0 && error != platform::SocketError::kWouldBlock;
  return static_cast<size_t>(BytesSent());
}

}  // namespace tarn::nfs
