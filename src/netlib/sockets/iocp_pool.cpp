#include "netlib/sockets/iocp_pool.h"

#include <algorithm>
#include <cstring>
#include <thread>
#include <utility>

#include "platform/errors.h"

namespace tarn {

using platform::Readiness;
using platform::ReadySocket;
using platform::SocketError;
using platform::SocketHandle;

namespace {

constexpr int kBufferSize = 131072;
constexpr size_t kMostAccepted = 32;  // that wait for the owner
constexpr unsigned kMostWorkers = 32;

// A worker may still hold what the port said of a socket when another one has got its handle. A number tells them apart.
constexpr int kNumberShift = 32;
constexpr SocketHandle SocketOf(uint64_t tag) {
  return tag & 0xFFFFFFFF;
}

}  // namespace

struct IocpPool::Entry {
  Entry(SocketHandle its_socket, uint32_t number, bool is_listener)
      : socket(its_socket), tag(uint64_t{number} << kNumberShift | its_socket), listens(is_listener) {}

  const SocketHandle socket;
  const uint64_t tag;  // at the port
  const bool listens;

  std::mutex mutex;  // guards what follows, and the socket against its end while a worker uses it
  bool removed = false;
  std::unique_ptr<uint8_t[]> buffer;  // made for the first data
  int filled = 0;
  int taken = 0;
  bool ended = false;  // by the other side, or by the error
  int error = 0;
  std::deque<SocketHandle> accepted;

  bool HasResult() const { return taken < filled || ended || error != 0 || !accepted.empty(); }

  ~Entry() {
    for (SocketHandle socket_nobody_took : accepted) platform::CloseSocket(socket_nobody_took);
  }
};

IocpPool::~IocpPool() {
  port_.Close();
  workers_.clear();  // waits for them
}

int IocpPool::Start() {
  if (!workers_.empty()) return 0;
  unsigned count = std::min(2 * std::max(std::thread::hardware_concurrency(), 1u), kMostWorkers);
  for (unsigned i = 0; i < count; ++i) {
    std::unique_ptr<platform::Thread> worker = platform::Thread::Start(0, [this] { Work(); });
    if (worker == nullptr) break;
    workers_.push_back(std::move(worker));
  }
  return workers_.empty() ? platform::GetLastError() : 0;
}

std::shared_ptr<IocpPool::Entry> IocpPool::Find(SocketHandle socket) {
  std::lock_guard lock(mutex_);
  auto found = entries_.find(socket);
  return found == entries_.end() ? nullptr : found->second;
}

int IocpPool::Watch(SocketHandle socket, unsigned wanted, bool listens) {
  std::shared_ptr<Entry> entry = Find(socket);
  if (entry == nullptr) {
    if (wanted == 0) return 0;
    std::lock_guard lock(mutex_);
    entry = entries_[socket] = std::make_shared<Entry>(socket, ++last_number_, listens);
  }
  std::lock_guard lock(entry->mutex);
  if ((wanted & Readiness::kReadable) && entry->HasResult()) {
    Queue(*entry, Readiness::kReadable);
    wanted &= ~Readiness::kReadable;
  }
  if (wanted != 0) return port_.Arm(socket, wanted, entry->tag);
  port_.Remove(socket);
  return 0;
}

void IocpPool::Post(SocketHandle socket) {
  if (std::shared_ptr<Entry> entry = Find(socket)) Queue(*entry, 0);
}

void IocpPool::Remove(SocketHandle socket) {
  std::shared_ptr<Entry> entry = Find(socket);
  if (entry == nullptr) return;
  std::lock_guard entry_lock(entry->mutex);
  entry->removed = true;
  port_.Remove(socket);
  std::lock_guard lock(mutex_);
  entries_.erase(socket);
  std::erase_if(events_, [socket](const ReadySocket& event) { return event.tag == socket; });
}

void IocpPool::Queue(const Entry& entry, unsigned ready) {
  std::lock_guard lock(mutex_);
  events_.push_back({entry.socket, ready});
  arrival_.Set();
}

void IocpPool::Work() {
  std::vector<ReadySocket> ready;
  while (port_.Wait(&ready))
    for (const ReadySocket& socket : ready) {
      std::shared_ptr<Entry> entry = Find(SocketOf(socket.tag));
      if (entry == nullptr || entry->tag != socket.tag) continue;
      std::lock_guard lock(entry->mutex);
      if (entry->removed) continue;
      if (socket.ready & Readiness::kReadable) Serve(*entry);
      Queue(*entry, socket.ready);
    }
}

// What can be had without waiting.
void IocpPool::Serve(Entry& entry) {
  if (entry.listens) {
    SocketHandle accepted;
    while (entry.accepted.size() < kMostAccepted && entry.error == 0) {
      entry.error = platform::Accept(entry.socket, &accepted);
      if (entry.error == 0) entry.accepted.push_back(accepted);
    }
  } else if (entry.taken == entry.filled && !entry.ended) {
    if (entry.buffer == nullptr) entry.buffer.reset(new uint8_t[kBufferSize]);
    entry.taken = entry.filled = 0;
    entry.error = platform::Receive(entry.socket, entry.buffer.get(), kBufferSize, &entry.filled);
    entry.ended = entry.error == 0 && entry.filled == 0;
  }
  if (entry.error == SocketError::kWouldBlock || entry.error == SocketError::kInterrupted) entry.error = 0;
}

size_t IocpPool::Wait(int milliseconds) {
  arrival_.Wait(static_cast<uint32_t>(std::max(milliseconds, 0)));
  std::lock_guard lock(mutex_);
  if (events_.empty()) arrival_.Reset();
  return events_.size();
}

bool IocpPool::Take(ReadySocket* event) {
  std::lock_guard lock(mutex_);
  if (events_.empty()) return false;
  *event = events_.front();
  events_.pop_front();
  if (events_.empty()) arrival_.Reset();
  return true;
}

int IocpPool::Receive(SocketHandle socket, void* buffer, int size, int* received) {
  std::shared_ptr<Entry> entry = Find(socket);
  if (entry == nullptr) return SocketError::kNotASocket;
  std::lock_guard lock(entry->mutex);
  int count = std::min(size, entry->filled - entry->taken);
  if (count == 0 && !entry->ended) return entry->error ? entry->error : SocketError::kWouldBlock;
  if (count > 0) memcpy(buffer, entry->buffer.get() + entry->taken, static_cast<size_t>(count));
  entry->taken += count;
  *received = count;
  return 0;
}

int IocpPool::Accept(SocketHandle listener, SocketHandle* accepted) {
  std::shared_ptr<Entry> entry = Find(listener);
  if (entry == nullptr) return SocketError::kNotASocket;
  std::lock_guard lock(entry->mutex);
  if (entry->accepted.empty())
    return entry->error ? std::exchange(entry->error, 0) : SocketError::kWouldBlock;
  *accepted = entry->accepted.front();
  entry->accepted.pop_front();
  return 0;
}

}  // namespace tarn
