// Threads that read and accept ahead for an object's sockets, while the thread that waits for its events handles those
// that have come. Everything but the workers' own part runs on that thread.
//
//   pool.Watch(socket, Readiness::kReadable);                   // one event; then it has to be watched again
//   for (size_t left = pool.Wait(20); left > 0 && pool.Take(&event); --left) …  // by socket
//   pool.Receive(socket, buffer, size, &received);              // what a worker has read
//
// A socket leaves the pool before it is closed; events and data that nobody took are lost with it.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "netlib/base/threads/waitable_event.h"
#include "platform/sockets/iocp.h"
#include "platform/threads/thread.h"

namespace tarn {

class IocpPool {
 public:
  IocpPool() = default;
  ~IocpPool();

  [[nodiscard]] int Start();  // the platform's error when there is no thread; again: nothing

  [[nodiscard]] int Watch(platform::SocketHandle socket, unsigned wanted, bool listens);
  void Post(platform::SocketHandle socket);  // an event as if it was ready for nothing
  void Remove(platform::SocketHandle socket);

  size_t Wait(int milliseconds);            // until there are events; how many
  bool Take(platform::ReadySocket* event);  // false when there is none

  [[nodiscard]] int Receive(platform::SocketHandle socket, void* buffer, int size, int* received);
  [[nodiscard]] int Accept(platform::SocketHandle listener, platform::SocketHandle* accepted);

 private:
  struct Entry;

  std::shared_ptr<Entry> Find(platform::SocketHandle socket);
  void Work();
  static void Serve(Entry& entry);
  void Queue(const Entry& entry, unsigned ready);

  platform::CompletionPort port_;
  std::vector<std::unique_ptr<platform::Thread>> workers_;
  WaitableEvent arrival_{EventReset::kManual};

  std::mutex mutex_;  // guards what follows; taken inside an entry's
  std::unordered_map<platform::SocketHandle, std::shared_ptr<Entry>> entries_;
  std::deque<platform::ReadySocket> events_;
  uint32_t last_number_ = 0;
};

}  // namespace tarn
