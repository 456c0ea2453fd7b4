// Socket: how its events come about while somebody waits.

#include <utility>

#include "netlib/base/errors.h"
#include "netlib/sockets/socket.h"
#include "platform/files/times.h"

namespace tarn {

using platform::Readiness;
using platform::SocketError;

int Socket::AsyncSelect(uint32_t message, uint32_t events) {
  registration_ = {message, events};
  int error = events != 0 ? platform::SetNonBlocking(socket_) : 0;
  OnWatchChanged();
  return error;
}

void Socket::AskAgainFor(uint32_t events) {
  registration_.events |= events;
  OnWatchChanged();
}

void Socket::ContinueReading() {
  owes_read_ = true;
  OnWatchChanged();
}

unsigned Socket::WantedReadiness() const {
  unsigned wanted = 0;
  constexpr uint32_t kIncoming = SocketEvent::kRead | SocketEvent::kAccept;
  if ((registration_.events & kIncoming) && TakesReadEvents()) wanted |= Readiness::kReadable;
  if (registration_.events & (SocketEvent::kWrite | SocketEvent::kConnect)) wanted |= Readiness::kWritable;
  return wanted;
}

int Socket::PollSockets(int milliseconds) {
  if (!IsOpen()) return 0;
  if (DeliverOwedRead()) milliseconds = 0;
  constexpr int kTries = 3;  // that signals may interrupt
  unsigned ready = 0;
  int error = SocketError::kInterrupted;
  for (int i = 0; i < kTries && error == SocketError::kInterrupted && IsOpen(); ++i)
    error = platform::PollSocket(socket_, WantedReadiness(), milliseconds, &ready);
  if (error == SocketError::kInterrupted) return 0;
  if (error != 0) {
    if (registration_.events & SocketEvent::kClose) Deliver(SocketEvent::kClose, error);
    return Error::kRefused;
  }
  DeliverReadiness(ready);
  return 0;
}

bool Socket::DeliverOwedRead() {
  if (!owes_read_ || !IsOpen()) return false;
  owes_read_ = false;
  Deliver(SocketEvent::kRead);
  return true;
}

// False when the socket was closed meanwhile, whatever is open in its place.
bool Socket::Deliver(uint32_t event, int error) {
  unsigned closed = closed_sockets_;
  OnSocketMessage(registration_.message, socket_, EventWord(event, error));
  return closed == closed_sockets_;
}

// An event that comes once leaves the registration before its handler, which may ask for it again.
bool Socket::TakeRegistered(uint32_t event) {
  bool registered = (registration_.events & event) != 0;
  registration_.events &= ~event;
  return registered;
}

void Socket::DeliverReadiness(unsigned ready) {
  if (!IsOpen() || ready == 0) return;
  if ((ready & Readiness::kFailed) && TakeRegistered(SocketEvent::kConnect)) {
    platform::SocketAddress peer;
    int error = platform::GetPeerName(socket_, &peer) == 0 ? 0 : SocketError::kNotConnected;
    if (!Deliver(SocketEvent::kConnect, error)) return;
  }
  if (ready & Readiness::kWritable) {
    if (TakeRegistered(SocketEvent::kConnect)) {
      int error = 0;
      (void)platform::GetSocketOption(socket_, platform::SocketOption::kPendingError, &error);
      if (!Deliver(SocketEvent::kConnect, error)) return;
    }
    if (TakeRegistered(SocketEvent::kWrite) && !Deliver(SocketEvent::kWrite)) return;
  }
  if (ready & Readiness::kReadable) DeliverReadable();
}

void Socket::DeliverReadable() {
  if (registration_.events & SocketEvent::kAccept) {
    Deliver(SocketEvent::kAccept);
    return;
  }
  last_receive_error_ = 0;
  if (!Deliver(SocketEvent::kRead)) return;
  int error = std::exchange(last_receive_error_, 0);
  bool ends = error != 0 && error != SocketError::kWouldBlock && error != SocketError::kInterrupted;
  if (ends && (registration_.events & SocketEvent::kClose)) Deliver(SocketEvent::kClose, error);
}

bool Socket::WaitEvents(int milliseconds) {
  if (interrupt_requested_.exchange(false)) return StopWaiting("Interrupted.");
  PollSockets(milliseconds);
  if (interrupt_requested_.exchange(false)) return StopWaiting("Interrupted.");
  if (deadline_ != 0 && platform::GetTickCount64() > deadline_) return StopWaiting("Timeout.");
  return true;
}

bool Socket::StopWaiting(const char* text) {
  SetError(0, text);
  return false;
}

int Socket::OnSocketMessage(uint32_t, SocketHandle, uint32_t) {
  return 0;
}

}  // namespace tarn
