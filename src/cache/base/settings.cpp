#include "cache/base/settings.h"

#include <initializer_list>
#include <numeric>

namespace tarn {

namespace {

// Of the choices the first that is set stays alone; without any, the first is set.
int32_t KeepOne(int32_t bits, std::initializer_list<int32_t> choices) {
  int32_t kept = 0;
  for (int32_t choice : choices) {
    if (kept == 0) kept = bits & choice;
    bits &= ~choice;
  }
  return bits | (kept ? kept : *choices.begin());
}

bool HasFixedBlocks(int32_t capabilities) {
  return (capabilities & (0x200 | 0x400)) != 0;
}

}  // namespace

int32_t NormalizeReadingCapabilities(int32_t bits) {
  bits &= ~(0x2 | 0x20 | 0x1000 | 0x2000 | 0x4000);
  return KeepOne(KeepOne(bits, {0x8, 0x4, 0x1}), {0x800, 0x200, 0x400, 0x100});
}

int32_t NormalizeWritingCapabilities(int32_t bits) {
  bits = KeepOne(KeepOne(bits, {0x8, 0x4, 0x2, 0x1}), {0x800, 0x200, 0x400, 0x100});
  if (bits & 0x4000) bits &= ~0x10;
  if (bits & 0x2) return (bits | 0x1000) & ~(0x2000 | 0x4000);
  return KeepOne(bits, {0x2000, 0x1000});
}

int32_t NormalizeResizingCapabilities(int32_t bits) {
  if (bits & 0x2)
    bits &= ~(0x8 | 0x20);
  else if (bits & 0x8)
    bits &= ~0x20;
  return bits & 0x1 ? bits & ~0x4 : bits;
}

int64_t ComputeBlockSize(const CacheSettings& settings) {
  constexpr int64_t kUnit = 65536, kOtherwise = 1 << 20;
  const bool reads = HasFixedBlocks(settings.reading_capabilities);
  const bool writes = HasFixedBlocks(settings.writing_capabilities);
  if (!reads && !writes) return kOtherwise;
  const int64_t size = std::gcd(reads ? settings.read_block_size : 0, writes ? settings.write_block_size : 0);
  return size == 0 ? kUnit : (size + kUnit - 1) / kUnit * kUnit;
}

int64_t ComputeBlockLimit(const CacheSettings& settings, int64_t block_size) {
  const int64_t limit = settings.file_data_size_limit;
  return limit / block_size + (limit % block_size != 0);
}

}  // namespace tarn
