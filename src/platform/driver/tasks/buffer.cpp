#include "platform/driver/tasks/buffer.h"

#include <mutex>
#include <vector>

namespace tarn::platform::driver {

namespace {

// Programs read and write in pieces of at most this size; it is also the one that they use most.
constexpr size_t kKeptSize = 1 << 20, kSmallestKept = 1 << 17, kMostKept = 16;

std::mutex mutex;  // guards the kept blocks
std::vector<uint8_t*>& Kept() {
  static auto& kept = *new std::vector<uint8_t*>;  // used until the process ends
  return kept;
}

bool IsKept(size_t size) {
  return size >= kSmallestKept && size <= kKeptSize;
}

}  // namespace

uint8_t* TakeBytes(size_t size) {
  if (!IsKept(size)) return new uint8_t[size];
  {
    std::lock_guard lock(mutex);
    if (!Kept().empty()) {
      uint8_t* bytes = Kept().back();
      Kept().pop_back();
      return bytes;
    }
  }
  return new uint8_t[kKeptSize];
}

void GiveBackBytes(uint8_t* bytes, size_t size) {
  if (IsKept(size)) {
    std::lock_guard lock(mutex);
    if (Kept().size() < kMostKept) return Kept().push_back(bytes);
  }
  delete[] bytes;
}

}  // namespace tarn::platform::driver
