// Socket: how its events come about while somebody waits.

#include <utility>

#include "netlib/base/errors.h"
#include "netlib/sockets/socket.h"
#include "platform/clock/times.h"

namespace tarn {

using platform::Readiness;
using platform::SocketError;

int Socket::AsyncSelect(uint32_t message, uint32_t events) {
  registration_ = {message, events};
  int error = events != 0 && pool_ ? pool_->Start() : 0;
  if (error == 0 && events != 0) error = platform::SetNonBlocking(socket_);
  if (error == 0) OnWatchChanged();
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

void Socket::OnWatchChanged() {
  if (IsOpen())
    WatchSocket(socket_, WantedReadiness(), registration_.message, owes_read_ && TakesReadEvents());
}

void Socket::WatchSocket(SocketHandle socket, unsigned wanted, uint32_t message, bool owes_read) {
  if (pool_) {
    (void)pool_->Watch(socket, wanted, message == SocketMessage::kListener);
    if (owes_read) pool_->Post(socket);
  } else if (uses_messages_) {
    (void)MessageWindow().Watch(socket, wanted, message);
    if (owes_read) MessageWindow().Post(socket, message);
  }
}

int Socket::ReceiveBytes(void* buffer, int size, int* received) {
  return pool_ ? pool_->Receive(socket_, buffer, size, received)
               : platform::Receive(socket_, buffer, size, received);
}

int Socket::AcceptSocket(SocketHandle* accepted) {
  return pool_ ? pool_->Accept(socket_, accepted) : platform::Accept(socket_, accepted);
}

platform::SocketWindow& Socket::MessageWindow() {
  Window& receiver = *this;
  if (window_ == nullptr) window_ = std::make_unique<platform::SocketWindow>(receiver);
  return *window_;
}

int Socket::SetUseWindowsMessages(bool on) {
  if (IsOpen())
    return SetError(Error::kCannotChangeNow,
                    "UseWindowsMessages cannot be changed at this time. A connection is in progress.");
  uses_messages_ = on;
  return 0;
}

int Socket::SetIocpMode(bool on) {
  if (on == (pool_ != nullptr)) return 0;
  if (IsOpen())
    return SetError(Error::kCannotChangeNow,
                    "UseIOCP cannot be changed at this time. A connection is in progress.");
  pool_ = on ? std::make_shared<IocpPool>() : nullptr;
  uses_messages_ = !on;
  return 0;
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
  if (TakeInterrupt()) return false;
  if (!HandleEvents(milliseconds)) return false;
  if (TakeInterrupt()) return false;
  if (deadline_ != 0 && platform::GetTickCount64() > deadline_) return StopWaiting("Timeout.");
  return true;
}

bool Socket::HandleEvents(int milliseconds) {
  if (uses_messages_) return HandleMessage(milliseconds);
  if (Polls()) {
    PollSockets(milliseconds);
    return true;
  }
  std::shared_ptr<IocpPool> pool = pool_;
  platform::ReadySocket event;  // one by one, since its handler may end those that follow
  for (size_t left = pool->Wait(milliseconds); left > 0 && pool->Take(&event); --left)
    OnSocketReady(event.tag, event.ready);
  return true;
}

// One message of this thread, whoever it is for. False when the thread is to end.
bool Socket::HandleMessage(int milliseconds) {
  MessageWindow();  // brings the thread its sockets' messages
  const Window* only = ignore_other_window_events_ ? this : nullptr;
  platform::Message message;
  if (!platform::PeekMessage(&message, only)) {
    platform::WaitForMessage(milliseconds);
    if (!platform::PeekMessage(&message, only)) return true;
  }
  if (message.number == platform::MessageNumber::kQuit) {
    platform::PostQuitMessage(static_cast<int>(message.value));  // for whoever runs this thread
    return false;
  }
  platform::DispatchMessage(message);
  return message.number != platform::MessageNumber::kClose;
}

intptr_t Socket::OnMessage(const platform::Message& message) {
  OnSocketReady(message.value, static_cast<unsigned>(message.parameter));
  return 0;
}

void Socket::OnSocketReady(SocketHandle socket, unsigned ready) {
  if (socket != socket_) return;
  DeliverOwedRead();
  DeliverReadiness(ready);
  OnWatchChanged();  // each message ends the watch
}

bool Socket::TakeInterrupt() {
  return interrupt_requested_.exchange(false) && !StopWaiting("Interrupted.");
}

bool Socket::StopWaiting(const char* text) {
  SetError(0, text);
  return false;
}

int Socket::OnSocketMessage(uint32_t, SocketHandle, uint32_t) {
  return 0;
}

}  // namespace tarn
