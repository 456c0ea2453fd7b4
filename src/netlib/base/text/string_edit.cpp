// Searching, comparing and editing of ByteString.
#include <algorithm>
#include <cstring>

#include "netlib/base/errors.h"
#include "netlib/base/text/string.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

constexpr int kNotFound = -1;

// The cast loses nothing, as a string's length fits an int.
int Position(size_t found) {
  return found == std::string_view::npos ? kNotFound : static_cast<int>(found);
}

}  // namespace

int BytesFind(const ByteString& string, const char* pattern, int start) {
  // An empty pattern gives 0 whatever `start` is, even one out of range.
  if (IsNullOrEmpty(pattern)) return 0;
  if (start < 0 || start >= string.Length()) return kNotFound;
  return Position(string.View().find(pattern, start));
}

// `start` is the last position where a match may begin: in "abcabc", "abc" is found at 0 from 2
// and at 3 from 3.
int ByteString::FindLast(const char* pattern, int start) const {
  if (start < 0 || IsEmpty()) return kNotFound;
  return IsNullOrEmpty(pattern) ? 0 : Position(View().rfind(pattern, start));
}

int ByteString::FindInRange(const char* pattern, int pattern_length, int start, int end) const {
  if (pattern == nullptr) return kNotFound;
  if (pattern_length == -1) pattern_length = static_cast<int>(std::strlen(pattern));
  if (pattern_length < 1 || start < 0) return kNotFound;
  // An `end` not above the pattern's length, such as the -1 from Replace, or not below the
  // contents' length leaves the whole contents to search. With 5, "abcabc" is searched as "abcab".
  bool ends_early = pattern_length < end && end < length_;
  std::string_view range = View().substr(0, ends_early ? end : length_);
  return Position(range.find({pattern, static_cast<size_t>(pattern_length)}, start));
}

bool ByteString::StartsWith(const char* text) const {
  return View().starts_with(text ? text : "");
}

bool ByteString::EndsWith(const char* text) const {
  return View().ends_with(text ? text : "");
}

bool ByteString::EqualsIgnoreCase(const char* text) const {
  // The qualifier is needed, as the member's own name hides the free function.
  return tarn::EqualsIgnoreCase(data_, text ? text : "");
}

bool BytesEqualsData(const ByteString& string, const void* bytes, int count) {
  if (count == -1) return std::strcmp(string.Data(), bytes ? static_cast<const char*>(bytes) : "") == 0;
  // The test for 0 keeps a null `bytes` away from memcmp.
  return count == string.Length() && (count == 0 || std::memcmp(string.Data(), bytes, count) == 0);
}

// Copies the stretches between matches and the new bytes into a second string, so `new_bytes` may
// lie inside this one. The search goes on behind each match in the old contents, so replacing "a"
// by "aa" comes to an end. Null new bytes delete the matches.
int ByteString::Replace(const char* old_bytes, int old_length, const char* new_bytes, int new_length) {
  if (old_bytes == nullptr || old_length < 1 || length_ < old_length) return 0;
  String result;
  if (Wipes()) result.MakeSecure();
  int position = 0;
  for (int found; (found = FindInRange(old_bytes, old_length, position, -1)) != kNotFound;) {
    if (int error = result.AppendBytes(data_ + position, found - position)) return error;
    if (int error = result.AppendBytes(new_bytes, new_length)) return error;
    position = found + old_length;
  }
  // A match moves the position by at least 1, so 0 means that there was none and the string stays
  // as it is.
  if (position == 0) return 0;
  if (int error = result.AppendBytes(data_ + position, length_ - position)) return error;
  return result.CopyTo(*this);
}

void ByteString::ToLowerAscii() {
  std::transform(data_, data_ + length_, data_, [](char c) { return tarn::ToLowerAscii(c); });
}

void StrToUpperAscii(ByteString& string) {
  std::transform(string.Data(), string.Data() + string.Length(), string.Data(),
                 [](char c) { return ToUpperAscii(c); });
}

void ByteString::DeleteFront(int count) {
  count = std::min(count, length_);
  if (count < 1) return;
  (void)Assign(length_ - count, data_ + count);  // it shrinks, so this needs no memory
}

void ByteString::Trim(char byte) {
  // A zero byte makes this an empty set, and nothing is trimmed.
  char set[] = {byte, 0};
  TrimChars(set);
}

void ByteString::TrimChars(const char* set) {
  if (IsNullOrEmpty(set)) return;
  // "--ab-" trimmed of "-" gives 2 and 3, so the range from 2 to 4 stays. When every byte is in
  // the set, or there are none, both are npos.
  size_t first = View().find_first_not_of(set), last = View().find_last_not_of(set);
  (void)(first == std::string_view::npos ? Assign(0, nullptr) : BytesKeepRange(*this, first, last + 1));
}

void ByteString::TrimBlanks() {
  // Without the cast, bytes from 0x80 up would be negative where char is signed, and count as
  // blanks.
  auto is_blank = [this](int i) { return static_cast<unsigned char>(data_[i]) <= ' '; };
  int start = 0, end = length_;
  while (end > 0 && is_blank(end - 1)) --end;
  while (start < end && is_blank(start)) ++start;
  (void)Assign(end - start, data_ + start);
}

// An `end` beyond the contents is cut back, and one before `start` leaves an empty string. For an
// empty string every range is bad.
int BytesKeepRange(ByteString& string, int start, int end) {
  if (start < 0 || end < 0 || start >= string.Length()) return Error::kBadRange;
  return string.Assign(std::min(end, string.Length()) - start, string.Data() + start);
}

int BytesPadLeftZeros(ByteString& string, int length) {
  int old_length = string.Length(), added = length - old_length;
  if (added <= 0) return 0;
  if (int error = string.Assign(length, nullptr)) return error;
  // Data() is asked again because Assign may have moved the buffer. The old bytes must move right
  // before the zeros overwrite their place: 01 02 padded to 4 becomes 00 00 01 02.
  std::memmove(string.Data() + added, string.Data(), old_length);
  std::memset(string.Data(), 0, added);
  return 0;
}

// Takes off all CR LF pairs at the end, then one bare LF, and adds a single pair: "a\r\n\r\n" and
// "a\n" both become "a\r\n", and an empty string becomes just the pair.
int ByteString::EnsureTrailingCrLf() {
  int end = length_;
  while (end >= 2 && data_[end - 2] == '\r' && data_[end - 1] == '\n') end -= 2;
  if (end > 0 && data_[end - 1] == '\n') --end;
  (void)Assign(end, nullptr);
  return Append("\r\n");
}

int ByteString::WriteAt(int position, const void* source, int source_offset, int count) {
  const char* from = source ? static_cast<const char*>(source) + source_offset : nullptr;
  if (position == -1) return AppendBytes(from, count);
  // The sum is 64 bits wide so that it can't overflow. With a length of 10, 3 bytes fit at
  // position 6, but 4 don't.
  if (position < 0 || int64_t{position} + count >= length_) return Error::kWriteBeyondEnd;
  if (from != nullptr && count > 0) std::memmove(data_ + position, from, count);
  return 0;
}

// Null adds nothing, while an empty text adds two quotes. Only the last step touches this string,
// so an earlier failure leaves it unchanged.
int ByteString::AppendQuoted(const char* text) {
  if (text == nullptr) return 0;
  String quoted;
  if (int error = quoted.Append("\"")) return error;
  if (int error = quoted.Append(text)) return error;
  if (int error = quoted.Append("\"")) return error;
  return AppendBytes(quoted.Data(), quoted.Length());
}

int ByteString::AppendDotStuffed(const char* bytes, int count) {
  if (bytes == nullptr || count < 1) return 0;
  String stuffed;
  // The first byte counts as a line's beginning whatever the string already ends with, so a text
  // handed over in pieces has to be split behind line feeds. ".a\n.b" becomes "..a\n..b".
  bool line_begins = true;
  for (std::string_view rest(bytes, count); !rest.empty();) {
    if (line_begins && rest[0] == '.')
      if (int error = stuffed.Append(".")) return error;
    size_t line_end = rest.find('\n');
    line_begins = line_end != rest.npos;
    std::string_view line = rest.substr(0, line_begins ? line_end + 1 : rest.size());
    if (int error = stuffed.Append(line)) return error;
    rest.remove_prefix(line.size());
  }
  return AppendBytes(stuffed.Data(), stuffed.Length());
}

// Null or a count below 1 empties the string.
int ByteString::AssignDotStuffed(const char* bytes, int count) {
  String stuffed;
  if (int error = stuffed.AppendDotStuffed(bytes, count)) return error;
  return stuffed.CopyTo(*this);
}

int ByteString::AssignDotStuffed(const char* text) {
  return AssignDotStuffed(text, text ? static_cast<int>(std::strlen(text)) : 0);
}

}  // namespace tarn
