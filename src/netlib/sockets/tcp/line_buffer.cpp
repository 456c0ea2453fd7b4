/*
 * Collects received bytes in one fixed block and hands them out as lines or parts. Bytes enter at
 * the end through Append or Room and leave at the front through Take, which moves start_ and
 * count_ without copying. The views handed out therefore point into the block, and hold only until
 * it is written to, compacted or allocated again.
 */
#include "netlib/sockets/tcp/line_buffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "netlib/base/errors.h"

namespace tarn {

namespace {

constexpr std::string_view kLineEnds = "\r\n";

char OtherHalf(char end) {
  return end == '\r' ? '\n' : '\r';
}

}  // namespace

// The content is dropped in any case, but a failed allocation keeps the old block and its
// capacity.
int LineBuffer::Allocate(int capacity) {
  Clear();
  if (capacity == capacity_) return 0;
  std::unique_ptr<uint8_t[]> made(capacity > 0 ? new (std::nothrow) uint8_t[static_cast<size_t>(capacity)]
                                               : nullptr);
  if (made == nullptr) return Error::kOutOfMemory;
  data_ = std::move(made);
  capacity_ = capacity;
  return 0;
}

void LineBuffer::Clear() {
  start_ = count_ = 0;
  other_half_ = 0;
}

// eol_ must not be empty while splitting, or NextLine would hand out everything before it gets to
// NextSplitLine.
void LineBuffer::SetSplitCrLf(bool on) {
  splits_cr_lf_ = on;
  other_half_ = 0;
  eol_ = on ? kLineEnds : "";
}

ByteView LineBuffer::Take(int length, int with_end) {
  ByteView taken(data_.get() + start_, static_cast<size_t>(length));
  start_ += with_end;
  count_ -= with_end;
  if (count_ == 0) start_ = 0;
  return taken;
}

bool LineBuffer::TakeAll(ByteView* data) {
  if (count_ == 0) return false;
  *data = Take(count_, count_);
  return true;
}

// Holds back a tail that may be the beginning of a line end: with "\r\n" set, "abc\r" gives "abc"
// and keeps "\r".
bool LineBuffer::TakePart(ByteView* data) {
  std::string_view held(reinterpret_cast<char*>(data_.get()) + start_, static_cast<size_t>(count_));
  size_t begun = std::min(eol_.size(), held.size());
  while (begun > 0 && !held.ends_with(std::string_view(eol_).substr(0, begun))) --begun;
  if (begun == held.size()) return TakeAll(data);  // else nothing would ever leave
  const int length = count_ - static_cast<int>(begun);
  *data = Take(length, length);
  return true;
}

bool LineBuffer::NextLine(ByteView* line) {
  if (eol_.empty()) return TakeAll(line);
  if (splits_cr_lf_) return NextSplitLine(line);
  std::string_view held(reinterpret_cast<char*>(data_.get()) + start_, static_cast<size_t>(count_));
  size_t end = held.find(eol_);
  if (end == std::string_view::npos) return false;
  *line = Take(static_cast<int>(end), static_cast<int>(end + eol_.size()));
  return true;
}

// Either character ends a line, and a pair in either order counts once. After "a\r" the partner
// may arrive with the next data, so other_half_ remembers it: a following "\nb\r" gives "b", with
// no empty line between.
bool LineBuffer::NextSplitLine(ByteView* line) {
  if (count_ == 0) return false;
  if (other_half_ != 0 && data_[start_] == other_half_) Take(0, 1);
  other_half_ = 0;
  std::string_view held(reinterpret_cast<char*>(data_.get()) + start_, static_cast<size_t>(count_));
  size_t end = held.find_first_of(kLineEnds);
  if (end == std::string_view::npos) return false;
  char other = OtherHalf(held[end]);
  if (end + 1 == held.size()) other_half_ = other;  // it may still come
  bool is_pair = end + 1 < held.size() && held[end + 1] == other;
  *line = Take(static_cast<int>(end), static_cast<int>(end) + (is_pair ? 2 : 1));
  return true;
}

void LineBuffer::Compact() {
  if (start_ == 0) return;
  memmove(data_.get(), data_.get() + start_, static_cast<size_t>(count_));
  start_ = 0;
}

std::span<uint8_t> LineBuffer::Room() {
  if (start_ + count_ == capacity_) Compact();
  int end = start_ + count_;
  return {data_.get() + end, static_cast<size_t>(capacity_ - end)};
}

// Takes all bytes or none. With capacity 10, start_ 6 and count_ 2, five bytes fit into the 8 free
// ones but not into the 2 at the end, so the content moves to the front first.
bool LineBuffer::Append(ByteView bytes) {
  int size = static_cast<int>(bytes.size());
  if (size > capacity_ - count_) return false;
  if (size > capacity_ - count_ - start_) Compact();
  std::copy(bytes.begin(), bytes.end(), data_.get() + start_ + count_);
  count_ += size;
  return true;
}

// Returns the offset for the next call: "ab\r\ncd" gives "ab" and 4, then "cd" and 6, the length.
// Only "\r\n" is a pair here.
int ReadLine(std::string_view text, int offset, std::string_view* line) {
  *line = {};
  int length = static_cast<int>(text.size());
  if (offset >= length) return length;
  std::string_view rest = text.substr(static_cast<size_t>(offset));
  size_t end = rest.find_first_of(kLineEnds);
  *line = rest.substr(0, end);
  if (end == std::string_view::npos) return length;
  bool is_pair = rest.substr(end, 2) == kLineEnds;
  return offset + static_cast<int>(end) + (is_pair ? 2 : 1);
}

}  // namespace tarn
