// One worker of a pool, seen from its own thread.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "platform/modules/devices.h"

namespace tarn {

class UrqWorkerPool;

struct UrqControl {
  enum : uint32_t {
    kRegisterThread = 0x222000,  // thread id; answers the worker's own handle
    kFetch = 0x222007,           // in place: takes the last result, gives the next request
    kProcessName = 0x222008,
    kToken = 0x22200C,
    kResetTimeout = 0x222010,
    kProcessId = 0x222014,
    kStartPool = 0x222018,  // the minimum of workers
    kThreadId = 0x22201C,
    kTokenOfThread = 0x222020,
    kNameOfProcess = 0x222024,
  };
};

// What travels with kFetch. Offsets are the driver's.
struct UrqBlock {
  static constexpr size_t kStatus = 0;
  static constexpr size_t kRecord = 8;
  static constexpr size_t kSize = 160;
  static constexpr size_t kLastCall = 160;  // with the time left only for a caller-driven worker
  static constexpr size_t kTimeLeft = 168;
  static constexpr size_t kCallerDrivenSize = 176;
};

struct UrqWorker {
  explicit UrqWorker(UrqWorkerPool& owner) : pool(owner) {}
  ~UrqWorker();
  UrqWorker(const UrqWorker&) = delete;
  UrqWorker& operator=(const UrqWorker&) = delete;

  // Asks the driver for a handle of the worker's own.
  bool Register(platform::DeviceHandle pool_device, uint32_t thread_id);
  // Gives the last status, gets a request.
  bool Fetch(size_t block_size);
  uint8_t* Record() { return block.data() + UrqBlock::kRecord; }
  void SetStatus(uint32_t status);
  void ReleaseResults();

  UrqWorkerPool& pool;
  platform::DeviceHandle device = platform::kNoDevice;
  bool is_dispatching = false;  // of an owner: it is serving requests, or ending
  alignas(8) std::array<uint8_t, UrqBlock::kCallerDrivenSize> block = {};
  // Of the request whose result the driver has not taken yet.
  std::vector<std::unique_ptr<uint8_t[]>> result_buffers;
  std::vector<platform::DeviceHandle> handles_to_close;
};

// The calling thread's worker or null.
UrqWorker* CurrentWorker();
void SetCurrentWorker(UrqWorker* worker);

}  // namespace tarn
