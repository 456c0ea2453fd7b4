#include "platform/sockets/socket_window.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <atomic>
#include <map>
#include <mutex>

#include "platform/files/kept_descriptor.h"
#include "platform/sockets/socket_set.h"
#include "platform/sockets/system_sockets.h"
#include "platform/threads/thread_slots.h"

namespace tarn::platform {

// The sockets of one thread's windows. Each leaves the set with its message, so that it has one at a time.
class ThreadSockets : public MessageSource {
 public:
  ThreadSockets() : wake_(static_cast<SocketHandle>(KeptDescriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)))) {
    (void)set_.Watch(wake_, Readiness::kReadable, wake_);
  }
  ~ThreadSockets() override { close(Descriptor(wake_)); }

  uint32_t Thread() const { return thread_; }

  int Watch(SocketHandle socket, unsigned wanted, Window& window, uint32_t number) {
    std::lock_guard lock(mutex_);
    if (wanted != 0) {
      receivers_[socket] = {&window, number};
      has_receivers_ = true;
      return set_.Watch(socket, wanted, socket);
    }
    if (receivers_.erase(socket) > 0) set_.Remove(socket);
    return 0;
  }

  void RemoveWindow(const Window& window) {
    std::lock_guard lock(mutex_);
    std::erase_if(receivers_, [&](const auto& entry) {
      if (entry.second.window != &window) return false;
      set_.Remove(entry.first);
      return true;
    });
  }

  std::vector<Message> Collect(int milliseconds) override {
    std::vector<ReadySocket> ready;
    std::vector<Message> messages;
    if (milliseconds == 0 && !has_receivers_) return messages;  // threads ask very often
    if (set_.Wait(milliseconds, &ready) != 0) return messages;
    std::lock_guard lock(mutex_);
    for (const ReadySocket& socket : ready) {
      eventfd_t count;
      if (socket.tag == wake_) (void)eventfd_read(Descriptor(wake_), &count);
      auto receiver = receivers_.find(socket.tag);
      if (receiver == receivers_.end()) continue;
      messages.push_back({.window = receiver->second.window,
                          .number = receiver->second.number,
                          .value = socket.tag,
                          .parameter = static_cast<intptr_t>(socket.ready)});
      receivers_.erase(receiver);
      set_.Remove(socket.tag);
    }
    has_receivers_ = !receivers_.empty();
    return messages;
  }

  void Wake() override { (void)eventfd_write(Descriptor(wake_), 1); }

 private:
  struct Receiver {
    Window* window;
    uint32_t number;
  };

  const uint32_t thread_ = GetCurrentThreadId();
  const SocketHandle wake_;
  SocketSet set_;     // waited for by the thread itself alone; changed by any
  std::mutex mutex_;  // guards what follows
  std::map<SocketHandle, Receiver> receivers_;
  std::atomic<bool> has_receivers_ = false;
};

namespace {

std::shared_ptr<ThreadSockets> OfThisThread() {
  thread_local std::weak_ptr<ThreadSockets> known;
  std::shared_ptr<ThreadSockets> sockets = known.lock();
  if (sockets == nullptr) {
    sockets = std::make_shared<ThreadSockets>();
    SetMessageSource(sockets);
    known = sockets;
  }
  return sockets;
}

}  // namespace

SocketWindow::SocketWindow(Window& receiver) : receiver_(receiver), sockets_(OfThisThread()) {}

SocketWindow::~SocketWindow() {
  sockets_->RemoveWindow(receiver_);
  RemoveMessagesTo(receiver_);
}

int SocketWindow::Watch(SocketHandle socket, unsigned wanted, uint32_t number) {
  // Another socket may get the same handle.
  if (wanted == 0) RemoveMessagesTo(receiver_, socket);
  return sockets_->Watch(socket, wanted, receiver_, number);
}

void SocketWindow::Post(SocketHandle socket, uint32_t number) {
  (void)PostThreadMessage(sockets_->Thread(), {.window = &receiver_, .number = number, .value = socket});
}

}  // namespace tarn::platform
