#include "platform/driver/kernel/listing.h"

#include <linux/fuse.h>

#include <algorithm>

#include "platform/driver/kernel/calls.h"

namespace tarn::platform::driver {

struct stat StatusOfName(mode_t type) {
  struct stat status = {};
  status.st_ino = ~ino_t{0};  // not known before it is looked up
  status.st_mode = type;
  return status;
}

void KernelListing::Add(const char* name, mode_t type) {
  const struct stat status = StatusOfName(type);
  const size_t start = ends_.empty() ? 0 : ends_.back();
  const size_t room = records_.size() - start;
  char* const place = reinterpret_cast<char*>(records_.data()) + start;
  const auto next = static_cast<off_t>(ends_.size() + 1);
  const size_t size = fuse_add_direntry(nullptr, place, room, name, &status, next);
  if (size > room) {
    Grow(start + size);
    return Add(name, type);
  }
  ends_.push_back(start + size);
}

// In few steps, as most folders are small; large blocks are there already.
void KernelListing::Grow(size_t size) {
  size_t next = size_t{4} << 10;
  while (next < size) next *= 16;
  Buffer larger(next);
  if (!ends_.empty()) std::memcpy(larger.data(), records_.data(), ends_.back());
  records_ = std::move(larger);
}

std::span<const char> KernelListing::Behind(size_t count, size_t room) const {
  const size_t passed = std::min(count, ends_.size());
  const size_t start = passed == 0 ? 0 : ends_[passed - 1];
  auto end = std::upper_bound(ends_.begin() + static_cast<ptrdiff_t>(passed), ends_.end(), start + room);
  const size_t size = end == ends_.begin() ? 0 : *(end - 1) - start;
  return {reinterpret_cast<const char*>(records_.data()) + start, size};
}

const fuse_dirent& KernelListing::RecordAt(size_t index) const {
  return *reinterpret_cast<const fuse_dirent*>(records_.data() + (index == 0 ? 0 : ends_[index - 1]));
}

std::string KernelListing::NameAt(size_t index) const {
  const fuse_dirent& record = RecordAt(index);
  return {record.name, record.namelen};
}

mode_t KernelListing::TypeAt(size_t index) const {
  constexpr int kTypeShift = 12;  // as in a mode
  return RecordAt(index).type << kTypeShift;
}

}  // namespace tarn::platform::driver
