/*
 * Records control codes and fails chosen ones while a ControlLog exists, which its constructor and
 * destructor announce through one global pointer.
 */
#include "platform/driver/tasks/control_log.h"

#include <algorithm>
#include <atomic>

namespace tarn::platform::driver {

namespace {

std::mutex log_mutex;  // keeps the log while it is used
std::atomic<ControlLog*> log{nullptr};

}  // namespace

ControlLog::ControlLog() {
  std::lock_guard lock(log_mutex);
  log = this;
}

ControlLog::~ControlLog() {
  std::lock_guard lock(log_mutex);
  log = nullptr;
}

void ControlLog::FailNext(uint32_t code, int error, int times) {
  std::lock_guard lock(mutex_);
  failures_[code] = {error, times};
}

int ControlLog::Count(uint32_t code) const {
  std::lock_guard lock(mutex_);
  return static_cast<int>(std::ranges::count(controls_, code, &LoggedControl::code));
}

int LogControl(uint32_t code, std::span<const uint8_t> input) {
  // Without a log this costs no lock. The pointer is read again under the mutex, as the log may
  // have gone meanwhile.
  if (log.load(std::memory_order_relaxed) == nullptr) return 0;
  std::lock_guard lock(log_mutex);
  ControlLog* current = log;
  if (current == nullptr) return 0;
  // log_mutex stays locked as well, so the destructor can't finish during the entry.
  std::lock_guard controls_lock(current->mutex_);
  current->controls_.push_back({code, {input.begin(), input.end()}});
  auto failure = current->failures_.find(code);
  if (failure == current->failures_.end() || failure->second.times == 0) return 0;
  // After FailNext(code, 1237, 2) two calls fail, and the third passes.
  --failure->second.times;
  return failure->second.error;
}

}  // namespace tarn::platform::driver
