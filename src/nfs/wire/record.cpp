#include "nfs/wire/record.h"

#include <algorithm>
#include <new>
#include <utility>

namespace tarn::nfs {

size_t RecordReader::Take(ByteView bytes) {
  constexpr uint32_t kLastFragment = 0x80000000;
  const size_t all = bytes.size();
  while (!bytes.empty() && !IsComplete() && !is_too_long_) {
    if (mark_size_ == 4 && fragment_left_ == 0) mark_size_ = 0;  // another fragment
    if (mark_size_ < 4) {
      mark_ = mark_ << 8 | bytes.front();
      bytes = bytes.subspan(1);
      if (++mark_size_ < 4) continue;
      is_last_ = (mark_ & kLastFragment) != 0;
      fragment_left_ = mark_ & ~kLastFragment;
      size_ += fragment_left_;
      is_too_long_ = size_ > kLongest;
      continue;
    }
    size_t taken = std::min<size_t>(bytes.size(), fragment_left_);
    if (record_.Append(bytes.data(), static_cast<int>(taken)) != 0) throw std::bad_alloc();
    fragment_left_ -= static_cast<uint32_t>(taken);
    bytes = bytes.subspan(taken);
  }
  return all - bytes.size();
}

OwnedPtrList RecordReader::Next() {
  OwnedPtrList record = std::exchange(record_, {});
  size_ = 0;
  mark_size_ = 0;
  is_last_ = false;
  return record;
}

}  // namespace tarn::nfs
