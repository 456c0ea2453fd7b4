// A stack of named texts. What is popped keeps its memory for the next push.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/errors.h"

namespace tarn::formats {

class NamePairStack {
 public:
  static constexpr int kMostPairs = 256;

  struct Pair {
    std::string name;
    std::string value;
    int depth = 0;
  };

  // kOutOfMemory when it is full.
  [[nodiscard]] int Push(std::string_view name, std::string_view value = {}, int depth = 0) {
    if (count_ == kMostPairs) return Error::kOutOfMemory;
    if (count_ == static_cast<int>(pairs_.size())) pairs_.emplace_back();
    Pair& pair = pairs_[count_++];
    pair.name = name;
    pair.value = value;
    pair.depth = depth;
    return 0;
  }
  void Pop() { --count_; }
  void Clear() { count_ = 0; }

  int Count() const { return count_; }
  const Pair& operator[](int index) const { return pairs_[index]; }
  Pair& Top() { return pairs_[count_ - 1]; }

 private:
  std::vector<Pair> pairs_;
  int count_ = 0;
};

}  // namespace tarn::formats
