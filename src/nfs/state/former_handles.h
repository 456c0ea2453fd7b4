// Handles whose files are gone, in a fixed room: at least the last million of them. One in a hundred thousand others counts as
// such, too.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

namespace tarn::nfs {

class FormerHandles {
 public:
  void Add(std::string_view handle);
  bool Contains(std::string_view handle) const;

 private:
  using Bits = std::vector<uint64_t>;

  Bits bits_, earlier_;  // once the first are full, they take the place of the others
  size_t count_ = 0;     // of all that came
};

}  // namespace tarn::nfs
