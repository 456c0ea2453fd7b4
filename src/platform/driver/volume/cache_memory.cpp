/*
 * Asks the library for memory through one shared page and two events. Connect() takes these from
 * the service record; Borrow() and Return() go through Ask(), which writes the request, sets one
 * event, waits for the other and reads the address back.
 */
#include "platform/driver/volume/cache_memory.h"

#include <cstring>

#include "platform/errors.h"
#include "platform/system/handles.h"

namespace tarn::platform::driver {

int CacheMemory::Connect(uint64_t record) {
  struct ServiceRecord {
    uint64_t request_event, done_event, thread, region_size, page;
  } service;
  if (record == 0) return SystemError::kInvalidParameter;
  std::memcpy(&service, reinterpret_cast<const void*>(record), sizeof service);
  request_ = EventOfHandle(service.request_event);
  done_ = EventOfHandle(service.done_event);
  page_ = reinterpret_cast<uint8_t*>(service.page);
  return request_ && done_ && page_ ? 0 : SystemError::kInvalidParameter;
}

uint64_t CacheMemory::Borrow(uint32_t bytes) {
  constexpr uint32_t kCommit = 1;
  return Ask(kCommit, bytes, 0);
}

void CacheMemory::Return(uint64_t address, uint32_t bytes) {
  constexpr uint32_t kRelease = 2;
  Ask(kRelease, bytes, address);
}

// The page holds one request at a time, so calls must not overlap. Before Connect() there is no
// page, and the answer is 0.
uint64_t CacheMemory::Ask(uint32_t operation, uint32_t bytes, uint64_t address) {
  constexpr size_t kBytes = 4, kAddress = 8;
  if (page_ == nullptr) return 0;
  std::memcpy(page_, &operation, sizeof operation);
  std::memcpy(page_ + kBytes, &bytes, sizeof bytes);
  std::memcpy(page_ + kAddress, &address, sizeof address);
  request_->Set();
  done_->Wait();
  std::memcpy(&address, page_ + kAddress, sizeof address);
  return address;
}

}  // namespace tarn::platform::driver
