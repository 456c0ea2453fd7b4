// Bytes that a task owns. They start out uninitialised, since a worker fills them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

namespace tarn::platform::driver {

// Large blocks are kept for the next buffer: new pages cost more than the copying. Any thread may call.
uint8_t* TakeBytes(size_t size);
void GiveBackBytes(uint8_t* bytes, size_t size);  // the size that was taken

class Buffer {
 public:
  Buffer() = default;
  explicit Buffer(size_t size) : bytes_(TakeBytes(size), {size}), size_(size) {}
  explicit Buffer(std::span<const uint8_t> bytes) : Buffer(bytes.size()) {
    if (!bytes.empty()) std::memcpy(data(), bytes.data(), bytes.size());
  }

  uint8_t* data() const { return bytes_.get(); }
  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }
  std::span<const uint8_t> span() const { return {data(), size_}; }

  void Shorten(size_t size) {
    if (size < size_) size_ = size;
  }

 private:
  struct GiveBack {
    size_t size;
    void operator()(uint8_t* bytes) const { GiveBackBytes(bytes, size); }
  };

  std::unique_ptr<uint8_t[], GiveBack> bytes_;
  size_t size_ = 0;
};

// A value at any place in the bytes. There has to be room for it.
template <typename Value>
void Store(const Buffer& buffer, size_t offset, Value value) {
  std::memcpy(buffer.data() + offset, &value, sizeof value);
}

template <typename Value>
Value Load(const Buffer& buffer, size_t offset) {
  Value value;
  std::memcpy(&value, buffer.data() + offset, sizeof value);
  return value;
}

}  // namespace tarn::platform::driver
