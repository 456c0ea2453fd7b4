// Memory of the library's process that it lends to the driver's file cache. The driver here keeps no file data; it only
// borrows when a test tells it to.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/threads/events.h"

namespace tarn::platform::driver {

class CacheMemory {
 public:
  // From the address of the library's service record. kInvalidParameter when its handles are no events.
  [[nodiscard]] int Connect(uint64_t record);

  uint64_t Borrow(uint32_t bytes);  // the address; 0 when there is none left
  void Return(uint64_t address, uint32_t bytes);

 private:
  uint64_t Ask(uint32_t operation, uint32_t bytes, uint64_t address);

  std::shared_ptr<Event> request_;
  std::shared_ptr<Event> done_;
  uint8_t* page_ = nullptr;
};

}  // namespace tarn::platform::driver
