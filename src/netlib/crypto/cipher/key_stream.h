// Exclusive-or with a key stream that is made in blocks. What a piece of data leaves of a block serves the next one.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

#include "netlib/crypto/primitives/xor_into.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

class KeyStream {
 public:
  explicit KeyStream(size_t block) : block_(block), made_(std::max(kBatch / block, size_t{1}) * block) {}
  KeyStream(const KeyStream&) = delete;
  KeyStream& operator=(const KeyStream&) = delete;
  ~KeyStream() { platform::WipeMemory(made_.data(), made_.size()); }

  // `make_blocks` writes the stream's next blocks: int make_blocks(uint8_t* stream, size_t blocks), where anything but
  // 0 ends the work and is returned.
  template <typename MakeBlocks>
  [[nodiscard]] int Xor(std::span<uint8_t> data, MakeBlocks make_blocks) {
    while (!data.empty()) {
      if (used_ == end_) {
        const size_t blocks = std::min((data.size() - 1) / block_ + 1, made_.size() / block_);
        if (int error = make_blocks(made_.data(), blocks)) return error;
        used_ = 0;
        end_ = blocks * block_;
      }
      const auto part = data.first(std::min(data.size(), end_ - used_));
      XorInto(part.data(), &made_[used_], part.size());
      used_ += part.size();
      data = data.subspan(part.size());
    }
    return 0;
  }

 private:
  static constexpr size_t kBatch = 1024;

  const size_t block_;
  std::vector<uint8_t> made_;
  size_t used_ = 0, end_ = 0;
};

}  // namespace tarn::crypto
