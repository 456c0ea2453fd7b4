// A window that gets the events of sockets as messages: of the number given for the socket, with its handle as the value
// and its Readiness as the parameter. The thread that made the window polls them, whenever it asks for messages.
//
//   SocketWindow window(*this);                                 // a platform::Window
//   window.Watch(socket, Readiness::kReadable, kNumber);        // one message; then it has to be watched again
//
// Sockets leave before they are closed. Any thread may call Watch and Post.
#pragma once

#include <memory>

#include "platform/sockets/sockets.h"
#include "platform/threads/messages.h"

namespace tarn::platform {

class ThreadSockets;

class SocketWindow {
 public:
  explicit SocketWindow(Window& receiver);
  ~SocketWindow();
  SocketWindow(const SocketWindow&) = delete;
  SocketWindow& operator=(const SocketWindow&) = delete;

  [[nodiscard]] int Watch(SocketHandle socket, unsigned wanted, uint32_t number);  // with 0 it leaves
  void Post(SocketHandle socket, uint32_t number);  // as if it was ready for nothing

 private:
  Window& receiver_;
  std::shared_ptr<ThreadSockets> sockets_;
};

}  // namespace tarn::platform
