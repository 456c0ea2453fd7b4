// A row of bits, all clear at first, in which sieves strike out multiples.
#pragma once

#include <cstddef>
#include <vector>

namespace tarn {

class BitVector {
 public:
  explicit BitVector(int count) : bits_(static_cast<size_t>(count)) {}

  int Count() const { return static_cast<int>(bits_.size()); }

  // Sets `from` and every `step`-th bit after it.
  void SetRange(int from, int step) {
    for (size_t i = static_cast<size_t>(from); i < bits_.size(); i += static_cast<size_t>(step))
      bits_[i] = true;
  }

  // The first clear bit at or after `from`; -1 when there is none.
  int FindNextClear(int from) const {
    for (int i = from; i < Count(); ++i)
      if (!bits_[static_cast<size_t>(i)]) return i;
    return -1;
  }

 private:
  std::vector<bool> bits_;
};

}  // namespace tarn
