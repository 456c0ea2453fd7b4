#include "platform/driver/tasks/buffer.h"

#include <array>
#include <mutex>

namespace tarn::platform::driver {

namespace {

// Programs read and write in pieces of at most this size; it is also the one that they use most.
constexpr size_t kKeptSize = 1 << 20, kSmallestKept = 1 << 17, kMostKept = 16;

std::mutex mutex;  // guards the kept blocks
std::array<uint8_t*, kMostKept> kept;
size_t kept_count = 0;

bool IsKept(size_t size) {
  return size >= kSmallestKept && size <= kKeptSize;
}

}  // namespace

uint8_t* TakeBytes(size_t size) {
  if (!IsKept(size)) return new uint8_t[size];
  {
    std::lock_guard lock(mutex);
    if (kept_count > 0) return kept[--kept_count];
  }
  return new uint8_t[kKeptSize];
}

void GiveBackBytes(uint8_t* bytes, size_t size) {
  if (IsKept(size)) {
    std::lock_guard lock(mutex);
    if (kept_count < kMostKept) {
      kept[kept_count++] = bytes;
      return;
    }
  }
  delete[] bytes;
}

}  // namespace tarn::platform::driver
