// The counters that CTR mode encrypts to its key stream.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

namespace tarn::crypto {

// Writes the counter `count` times, each one more than the last, as one big-endian number that begins again at 0.
inline void CounterBlocks(std::span<uint8_t> counter, uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += counter.size()) {
    std::ranges::copy(counter, blocks);
    for (size_t i = counter.size(); i > 0 && ++counter[i - 1] == 0; --i) {
    }
  }
}

}  // namespace tarn::crypto
