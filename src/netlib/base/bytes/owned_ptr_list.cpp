#include "netlib/base/bytes/owned_ptr_list.h"

#include <algorithm>
#include <cstring>

#include "netlib/base/out_of_memory.h"

namespace tarn {

int OwnedPtrList::Append(const void* bytes, int length) {
  constexpr int kSmallestBlock = 512;
  if (bytes == nullptr || length < 1) return 0;
  return CatchOutOfMemory([&] {
    if (length > free_size_) {
      const int size = std::max(length, kSmallestBlock);
      blocks_.push_back(std::make_unique_for_overwrite<uint8_t[]>(size));
      free_ = blocks_.back().get();
      free_size_ = size;
    }
    const bool continues_last = !chunks_.empty() && !chunks_.back().is_borrowed &&
                                chunks_.back().bytes + chunks_.back().size == free_;
    if (!continues_last) chunks_.push_back({free_, 0, false});
    chunks_.back().size += length;
    std::memcpy(free_, bytes, length);
    free_ += length;
    free_size_ -= length;
    return 0;
  });
}

int OwnedPtrList::AppendBorrowed(const void* bytes, int length) {
  if (bytes == nullptr || length < 1) return 0;
  return CatchOutOfMemory([&] {
    chunks_.push_back({static_cast<const uint8_t*>(bytes), length, true});
    return 0;
  });
}

int64_t OwnedPtrList::Total() const {
  int64_t total = 0;
  for (const Chunk& chunk : chunks_) total += chunk.size;
  return total;
}

void OwnedPtrList::Clear() {
  *this = {};
}

}  // namespace tarn
