// What a hostile peer could make of a good message: each cut, and bytes changed at random.
#pragma once

#include <functional>
#include <random>
#include <vector>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::test {

// Each copy has memory of its own size, so that the sanitizers see every byte read behind it.
inline void ForEachDamaged(ByteView message, const std::function<void(ByteView)>& use) {
  constexpr int kChanged = 2000;
  for (size_t size = 0; size < message.size(); ++size)
    use(std::vector<uint8_t>(message.begin(), message.begin() + static_cast<ptrdiff_t>(size)));
  std::mt19937 random(1);
  for (int i = 0; i < kChanged; ++i) {
    std::vector<uint8_t> changed(message.begin(), message.end());
    for (unsigned count = 1 + random() % 4; count > 0; --count)
      changed[random() % changed.size()] = static_cast<uint8_t>(random());
    use(changed);
  }
}

}  // namespace tarn::test
