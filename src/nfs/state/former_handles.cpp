#include "nfs/state/former_handles.h"

#include <functional>
#include <utility>

namespace tarn::nfs {

namespace {

constexpr size_t kMost = 1'000'000, kWords = size_t{1} << 19;  // 4 MiB

// Until `use` is false for one of the handle's bits.
template <typename Use>
bool ForEachBit(std::string_view handle, Use use) {
  constexpr int kBitsEach = 8;
  const uint64_t hash = std::hash<std::string_view>()(handle), step = hash >> 32 | 1;
  for (uint64_t i = 0; i < kBitsEach; ++i) {
    const uint64_t bit = hash + i * step;
    if (!use(bit / 64 % kWords, uint64_t{1} << bit % 64)) return false;
  }
  return true;
}

}  // namespace

void FormerHandles::Add(std::string_view handle) {
  if (count_ % kMost == 0) earlier_ = std::exchange(bits_, Bits(kWords));
  ++count_;
  ForEachBit(handle, [&](size_t word, uint64_t bit) {
    bits_[word] |= bit;
    return true;
  });
}

bool FormerHandles::Contains(std::string_view handle) const {
  auto contain = [&](const Bits& bits) {
    return !bits.empty() &&
           ForEachBit(handle, [&](size_t word, uint64_t bit) { return (bits[word] & bit) != 0; });
  };
  return contain(bits_) || contain(earlier_);
}

}  // namespace tarn::nfs
