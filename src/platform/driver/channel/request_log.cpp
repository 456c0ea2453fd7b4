#include "platform/driver/channel/request_log.h"

#include <atomic>
#include <utility>

namespace tarn::platform::driver {

namespace {

std::mutex log_mutex;  // keeps the log while a request goes in
std::atomic<RequestLog*> log{nullptr};

}  // namespace

RequestLog::RequestLog() {
  std::lock_guard lock(log_mutex);
  log = this;
}

RequestLog::~RequestLog() {
  std::lock_guard lock(log_mutex);
  log = nullptr;
}

std::vector<LoggedRequest> RequestLog::Take() {
  std::lock_guard lock(mutex_);
  return std::exchange(requests_, {});
}

void LogRequest(const Request& request, int status) {
  if (log.load(std::memory_order_relaxed) == nullptr) return;
  std::lock_guard lock(log_mutex);
  RequestLog* current = log;
  if (current == nullptr) return;
  std::lock_guard requests_lock(current->mutex_);
  current->requests_.push_back(
      {request.Get<RequestType>(Field::kType), request.Get<uint16_t>(Field::kSubtype), status});
}

}  // namespace tarn::platform::driver
