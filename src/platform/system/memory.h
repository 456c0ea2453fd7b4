// Memory as only the platform can treat it.
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::platform {

// Overwrites with zeros, also where the compiler sees that nobody reads the bytes again.
void WipeMemory(void* bytes, size_t count);

// Bytes that programs can have before the system begins to swap; 0 when it doesn't say.
uint64_t AvailableMemory();

size_t PageSize();

// A range of addresses, of which pages are used as they are needed. Used ones begin as zeros.
class ReservedMemory {
 public:
  explicit ReservedMemory(size_t size);  // is_valid() tells whether there was room
  ~ReservedMemory();
  ReservedMemory(const ReservedMemory&) = delete;
  ReservedMemory& operator=(const ReservedMemory&) = delete;

  bool is_valid() const { return base_ != nullptr; }
  uint8_t* base() const { return base_; }
  size_t size() const { return size_; }

  [[nodiscard]] bool Commit(size_t offset, size_t size);
  void Decommit(size_t offset, size_t size);

 private:
  uint8_t* base_ = nullptr;
  const size_t size_;
};

}  // namespace tarn::platform
