// The threads that fetch a storage's requests from the driver and hand them to whoever serves the storage. Each asks
// the driver for its next request and gives the result of the last one along with that.
//
//   auto pool = UrqCreateWorkerPool({.minimum = 4, .maximum = 32});
//   if (!UrqStartWorker(*pool, device, service)) return GetLastError();
//   …
//   UrqStopWorkerPool(std::move(pool));                       // returns when no thread is left
//
// A pool may instead have one worker that is the application's own thread: it serves requests whenever it calls
// UrqLibDispatchRequests. Failures are the calling thread's last error.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "platform/modules/devices.h"

namespace tarn {

class UrqWorkerPool;

struct UrqWorkerPoolDeleter {
  void operator()(UrqWorkerPool* pool) const;
};
using UrqWorkerPoolPtr = std::unique_ptr<UrqWorkerPool, UrqWorkerPoolDeleter>;

// What a pool calls. Each runs on a worker; several requests run at once.
class UrqService {
 public:
  virtual ~UrqService() = default;

  virtual int ThreadInitializing() = 0;  // before the thread's first request; anything but 0 ends it
  virtual int HandleRequest(uint8_t* record) = 0;
  virtual void ThreadTerminating() = 0;      // on each thread that ends while others remain
  virtual void LastThreadTerminating() = 0;  // on the last one; nothing is called after it
};

enum class UrqMode : uint32_t { kOwnThreads = 0, kCallerDriven = 1 };

struct UrqPoolOptions {
  UrqMode mode = UrqMode::kOwnThreads;
  uint32_t minimum = 0;          // 0: what suits the machine
  uint32_t maximum = 0;          // likewise, and more while all wait for each other
  uint32_t owner_thread_id = 0;  // of a caller-driven pool
  size_t stack_size = 0;
};

UrqWorkerPoolPtr UrqCreateWorkerPool(const UrqPoolOptions& options);

// The device handle is the pool's from here on, also when this fails: then nothing was called and nobody is left. The
// service has to live until its LastThreadTerminating.
[[nodiscard]] bool UrqStartWorker(UrqWorkerPool& pool, platform::DeviceHandle device, UrqService& service);

// Ends the workers and waits for them, so not from anything that the pool calls. A caller-driven pool's owner has to
// go on serving until it notices; when that thread has ended already, the calling one closes what it left.
void UrqStopWorkerPool(UrqWorkerPoolPtr pool);

bool UrqIsCurrentThreadWorker(const UrqWorkerPool& pool);

// Serves the owner thread's requests for at most the given time, at most `count` of them (0: any number). Inside a
// request of the same pool, and on any other thread: kNotOwnerThread.
[[nodiscard]] bool UrqLibDispatchRequests(UrqWorkerPool& pool, uint32_t milliseconds, uint32_t count);

}  // namespace tarn
