/*
 * Manages the buffer behind every string: data_ points either at the object's inline bytes or at a
 * heap block that it owns. Assign decides which of the two holds the contents, and the appending
 * functions go through it once the present capacity is used up. Capacities leave out the
 * terminator, so each buffer is one byte larger. On kOutOfMemory from GrowHeap the old buffer and
 * contents are still in place.
 */
#include "netlib/base/text/string.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <new>

#include "netlib/base/errors.h"
#include "netlib/base/process_settings.h"
#include "platform/system/memory.h"

namespace tarn {

namespace {

constexpr int kMaxLength = 0x7FFFFFFE;  // with its terminator the buffer still has a 31-bit size

}  // namespace

// Has to run before any other method, as until then data_ is null; BasicString's constructors see
// to that.
void ByteString::Start(char* inline_bytes, int inline_capacity) {
  data_ = inline_ = inline_bytes;
  inline_capacity_ = capacity_ = inline_capacity;
  data_[0] = 0;
}

// Asked anew at each release, so a change of the process's setting also reaches strings that
// already exist.
bool ByteString::Wipes() const {
  return secure_ || ProcessSettings::zero_memory;
}

void ByteString::ReleaseHeap() {
  if (!IsOnHeap()) return;
  if (Wipes()) platform::WipeMemory(data_, static_cast<size_t>(capacity_) + 1);
  std::free(data_);
  data_ = inline_;
  capacity_ = inline_capacity_;
}

void ByteString::Clear() {
  // This comes first because it points data_ back at the inline bytes, which the zero below then
  // terminates. secure_ stays set.
  ReleaseHeap();
  if (Wipes()) platform::WipeMemory(inline_, static_cast<size_t>(inline_capacity_) + 1);
  inline_[0] = 0;
  length_ = 0;
}

void ByteString::TakeFrom(ByteString& other) {
  secure_ = secure_ || other.secure_;
  if (other.IsOnHeap()) {
    Clear();
    data_ = other.data_;
    length_ = other.length_;
    capacity_ = other.capacity_;
    // Without this reset the Clear at the end would free the block that now belongs to this
    // string.
    other.data_ = other.inline_;
    other.capacity_ = other.inline_capacity_;
  } else {
    (void)Assign(other.length_, other.data_);  // both are of one inline size, so this needs no memory
  }
  other.Clear();
}

// Moves to a larger heap buffer with the bytes of `source`, or with its own when there is none.
int ByteString::GrowHeap(int length, const void* source) {
  // Half as much again keeps repeated appends from moving the bytes each time: a length of 109
  // gets a capacity of 163.
  int capacity = static_cast<int>(std::min<int64_t>(int64_t{length} + length / 2, kMaxLength));
  size_t size = static_cast<size_t>(capacity) + 1;
  // realloc may free the old block unwiped, so strings that wipe take a new block and copy.
  bool keeps_block = source == nullptr && IsOnHeap() && !Wipes();
  char* grown = static_cast<char*>(keeps_block ? std::realloc(data_, size) : std::malloc(size));
  if (grown == nullptr) return Error::kOutOfMemory;
  if (!keeps_block) {
    // Copied before the old block is released, as `source` may point into it.
    std::memcpy(grown, source ? source : data_, source ? length : length_);
    ReleaseHeap();
  }
  data_ = grown;
  capacity_ = capacity;
  return 0;
}

int ByteString::Assign(int length, const void* source) {
  length = std::max(length, 0);
  if (length > kMaxLength) return Error::kOutOfMemory;
  if (length > capacity_) {
    // GrowHeap sets neither length nor terminator; both follow below for all three branches.
    if (int error = GrowHeap(length, source)) return error;
  } else if (length <= inline_capacity_ && IsOnHeap()) {
    // Short contents return to the inline bytes: with an inline capacity of 99, going from 200 to
    // 50 frees the block, going to 150 keeps it.
    std::memcpy(inline_, source ? source : data_, length);
    ReleaseHeap();
  } else if (source != nullptr) {
    std::memmove(data_, source, length);
  }
  data_[length] = 0;
  length_ = length;
  return 0;
}

int ByteString::Assign(ByteView bytes) {
  // Checked before the cast, which could turn a huge size into a small or negative int.
  if (bytes.size() > kMaxLength) return Error::kOutOfMemory;
  return Assign(static_cast<int>(bytes.size()), bytes.data());
}

int ByteString::AssignSz(const char* text) {
  return Assign(std::string_view(text ? text : ""));
}

int ByteString::Assign(std::string_view text) {
  if (text.size() > static_cast<size_t>(kMaxLength)) return Error::kOutOfMemory;
  return Assign(BytesOf(text));
}

ByteString& ByteString::operator=(const ByteString& other) {
  secure_ = secure_ || other.secure_;
  if (Assign(other.length_, other.data_) != 0) throw std::bad_alloc();
  return *this;
}

// Hands over the bytes but not secure_, unlike operator= and TakeFrom.
int ByteString::CopyTo(ByteString& other) const {
  return other.Assign(length_, data_);
}

int ByteString::SetLength(int length) {
  int old_length = length_;
  if (int error = Assign(length, nullptr)) return error;
  if (length_ > old_length) std::memset(data_ + old_length, 0, length_ - old_length);
  return 0;
}

int ByteString::AppendBytes(const void* bytes, int count) {
  if (bytes == nullptr || count < 1) return 0;
  if (count <= capacity_ - length_) {
    std::memmove(data_ + length_, bytes, count);
    length_ += count;
    data_[length_] = 0;
    return 0;
  }
  // Subtracting avoids the int overflow that length_ + count could run into.
  if (count > kMaxLength - length_) return Error::kOutOfMemory;
  const char* source = static_cast<const char*>(bytes);
  // std::less_equal orders even unrelated pointers, for which a plain <= promises nothing.
  bool is_own = std::less_equal<>()(static_cast<const char*>(data_), source) &&
                std::less_equal<>()(source, static_cast<const char*>(data_) + capacity_);
  // Assign may move the buffer, and an offset outlasts that where the pointer would dangle.
  ptrdiff_t own_offset = is_own ? source - data_ : 0;
  int old_length = length_;
  if (int error = Assign(old_length + count, nullptr)) return error;
  std::memmove(data_ + old_length, is_own ? data_ + own_offset : source, count);
  return 0;
}

int ByteString::Append(std::string_view text) {
  if (text.size() > static_cast<size_t>(kMaxLength)) return Error::kOutOfMemory;
  return AppendBytes(BytesOf(text));
}

int ByteString::AppendBytes(ByteView bytes) {
  if (bytes.size() > kMaxLength) return Error::kOutOfMemory;
  return AppendBytes(bytes.data(), static_cast<int>(bytes.size()));
}

int ByteString::AppendRepeated(int count, char byte) {
  if (count < 1) return 0;
  if (count > kMaxLength - length_) return Error::kOutOfMemory;
  int old_length = length_;
  if (int error = Assign(old_length + count, nullptr)) return error;
  std::memset(data_ + old_length, byte, count);
  return 0;
}

int ByteString::AppendWithNul(const void* bytes, int count) {
  if (int error = AppendBytes(bytes, count)) return error;
  return AppendRepeated(1, 0);
}

int ByteString::PadToMultipleOf4() {
  // For a length of 5, -5 & 3 is 3, which makes 8; for a length of 8 it is 0 and nothing is added.
  return AppendRepeated(-length_ & 3, 0);
}

int ByteString::Concat(const ByteString& a, const ByteString& b) {
  // Built apart, since `a` or `b` may be this very string.
  String joined;
  if (int error = joined.Assign(a.length_, a.data_)) return error;
  if (int error = joined.AppendBytes(b.data_, b.length_)) return error;
  return joined.CopyTo(*this);
}

int BytesAppendSz(ByteString& string, const char* text) {
  return string.Append(text ? text : "");
}

// The range isn't checked against the source, so the caller must know that it lies within. A
// negative count empties `out`.
int BytesCopyRange(const void* bytes, int offset, int count, ByteString& out) {
  return out.Assign(count, static_cast<const char*>(bytes) + offset);
}

int ConcatBuffers3(const ByteString& a, const ByteString& b, const ByteString& c, ByteString& out) {
  String joined;
  if (int error = joined.Concat(a, b)) return error;
  if (int error = joined.AppendBytes(c.Data(), c.Length())) return error;
  return joined.CopyTo(out);
}

}  // namespace tarn
