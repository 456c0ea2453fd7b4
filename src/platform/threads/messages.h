// The messages that a thread is sent and handles when it asks for them.
//
//   Message message;
//   while (PeekMessage(&message)) DispatchMessage(message);        // oldest first
//
// A thread has its queue from its first PeekMessage or PostQuitMessage on. Asking an empty one takes no lock.
#pragma once

#include <cstdint>

namespace tarn::platform {

struct MessageNumber {
  enum : uint32_t { kClose = 16, kQuit = 18 };
};

struct Message {
  class Window* window = nullptr;
  uint32_t number = 0;
  uintptr_t value = 0;  // of kQuit the exit code
  intptr_t parameter = 0;
};

// Handles the messages that are sent to it.
class Window {
 public:
  virtual intptr_t OnMessage(const Message& message) = 0;

 protected:
  ~Window() = default;
};

[[nodiscard]] bool PeekMessage(
    Message* message);                         // takes one from this thread's queue; false when it is empty
void DispatchMessage(const Message& message);  // nothing happens to one without a window
void PostQuitMessage(int exit_code);           // to this thread
[[nodiscard]] bool PostThreadMessage(uint32_t thread_id, const Message& message);  // false without a queue

}  // namespace tarn::platform
