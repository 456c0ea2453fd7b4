// The messages that a thread is sent and handles when it asks for them.
//
//   Message message;
//   while (PeekMessage(&message)) DispatchMessage(message);        // oldest first
//
// A thread has its queue from its first PeekMessage or PostQuitMessage on. Asking an empty one takes no lock.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace tarn::platform {

struct MessageNumber {
  enum : uint32_t { kClose = 16, kQuit = 18 };
};

struct MessageReply;

struct Message {
  class Window* window = nullptr;
  uint32_t number = 0;
  uintptr_t value = 0;  // of kQuit the exit code
  intptr_t parameter = 0;
  MessageReply* reply = nullptr;  // that somebody waits for
};

// Handles the messages that are sent to it.
class Window {
 public:
  virtual intptr_t OnMessage(const Message& message) = 0;

 protected:
  ~Window() = default;
};

// Takes one from this thread's queue; false when it is empty. Also one that is only for a given window, or kQuit.
[[nodiscard]] bool PeekMessage(Message* message, const Window* only = nullptr);
void DispatchMessage(const Message& message);  // nothing happens to one without a window
void PostQuitMessage(int exit_code);           // to this thread
[[nodiscard]] bool PostThreadMessage(uint32_t thread_id, const Message& message);  // false without a queue
// Waits until the thread has handled it, and gives what the window answered. Nothing when the thread has no queue, or the
// message is removed. The caller's own thread handles it at once.
std::optional<intptr_t> SendThreadMessage(uint32_t thread_id, const Message& message);
// From every queue: all, before the window ends, or those with one value.
void RemoveMessagesTo(const Window& window, std::optional<uintptr_t> value = {});

// What else brings messages to a thread. It is asked while the queue has none.
class MessageSource {
 public:
  virtual ~MessageSource() = default;
  virtual std::vector<Message> Collect(int milliseconds) = 0;  // waits for the first
  virtual void Wake() = 0;                                     // ends that wait, from another thread
};
void SetMessageSource(std::shared_ptr<MessageSource> source);  // this thread's
void WaitForMessage(int milliseconds);                         // at once over without a source

}  // namespace tarn::platform
