// The library's string of bytes: every text and every binary buffer is one. Short contents live inside the
// object, longer ones on the heap; a terminating zero always follows them, and they may hold zeros of their own.
//
//   String name;
//   if (int error = name.AssignSz("report")) return error;        // kOutOfMemory is the only one
//   if (int error = name.AppendBytes(suffix, suffix_length)) return error;
//
// A function that fills a caller's string takes a ByteString&, which is a string of any inline size. Texts are
// zero-terminated, a null text counts as empty, and a source may lie inside the string itself. One thread at a
// time; copying throws std::bad_alloc when memory runs out.
//
// With ProcessSettings::zero_memory, or after MakeSecure, everything that the string lets go is wiped first.
#pragma once

#include <cstdint>
#include <new>
#include <string_view>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class ByteString {
 public:
  ByteString(const ByteString&) = delete;
  ByteString& operator=(const ByteString& other);

  const char* Data() const { return data_; }
  char* Data() { return data_; }
  const uint8_t* Bytes() const { return reinterpret_cast<const uint8_t*>(data_); }
  uint8_t* Bytes() { return reinterpret_cast<uint8_t*>(data_); }
  const char16_t* Utf16() const {
    return reinterpret_cast<const char16_t*>(data_);
  }  // when they are such units
  int Length() const { return length_; }
  bool IsEmpty() const { return length_ == 0; }
  int Capacity() const { return capacity_; }
  std::string_view View() const { return {data_, static_cast<size_t>(length_)}; }
  operator ByteView() const { return {Bytes(), static_cast<size_t>(length_)}; }

  // Secrets: from here on released bytes are wiped whatever the process's setting.
  void MakeSecure() { secure_ = true; }
  bool IsSecure() const { return secure_; }

  void Clear();

  // The contents become `length` bytes of `source`. Without a source only the length changes: what was there
  // stays, what is new is undefined.
  [[nodiscard]] int Assign(int length, const void* source);
  [[nodiscard]] int AssignSz(const char* text);
  [[nodiscard]] int Assign(std::string_view text);
  [[nodiscard]] int Assign(ByteView bytes);
  [[nodiscard]] int CopyTo(ByteString& other) const;
  [[nodiscard]] int SetLength(int length);  // as Assign without a source, but what is new is zero

  [[nodiscard]] int AppendBytes(const void* bytes, int count);
  [[nodiscard]] int AppendBytes(ByteView bytes);
  [[nodiscard]] int Append(std::string_view text);
  [[nodiscard]] int AppendRepeated(int count, char byte);
  [[nodiscard]] int AppendWithNul(const void* bytes, int count);
  [[nodiscard]] int PadToMultipleOf4();
  [[nodiscard]] int AppendQuoted(const char* text);  // quotes inside the text stay as they are
  // Puts a dot before every dot that begins a line, as mail transfer wants it.
  [[nodiscard]] int AppendDotStuffed(const char* bytes, int count);
  [[nodiscard]] int AssignDotStuffed(const char* bytes, int count);
  [[nodiscard]] int AssignDotStuffed(const char* text);

  // Positions count from 0; -1 means not found.
  int FindLast(const char* pattern, int start) const;
  // The whole match lies before `end`, which counts only within the contents; -1 for pattern_length: up to the
  // terminator.
  int FindInRange(const char* pattern, int pattern_length, int start, int end) const;
  bool StartsWith(const char* text) const;
  bool EndsWith(const char* text) const;
  bool EqualsIgnoreCase(const char* text) const;  // A to Z only, up to the first zero

  [[nodiscard]] int Replace(const char* old_bytes, int old_length, const char* new_bytes, int new_length);
  void ToLowerAscii();
  void Trim(char byte);
  void TrimChars(const char* set);
  void TrimBlanks();  // the space and all below it
  void DeleteFront(int count);
  [[nodiscard]] int EnsureTrailingCrLf();
  // Overwrites from `position` on, or appends for -1. kWriteBeyondEnd unless the write ends before the last byte.
  [[nodiscard]] int WriteAt(int position, const void* source, int source_offset, int count);
  [[nodiscard]] int Concat(const ByteString& a, const ByteString& b);

  // UTF-16 as bytes, little-endian; both directions count the terminator in the length. kConversionFailed
  // for a text that the code page doesn't have.
  [[nodiscard]] int AssignUtf16FromCodePage(const char* text, int code_page);
  [[nodiscard]] int AssignMultiByteFromUtf16(const char16_t* text, int code_page);
  [[nodiscard]] int AppendUtf8(const char* text);  // from the machine's code page

  // Formatted text of at most 1023 bytes; platform/text/format.h lists the directives, "%lld" is one more.
  [[nodiscard]] int Format(const char* format, ...);
  [[nodiscard]] int AppendFormatted(const char* format, ...);
  [[nodiscard]] int AppendInt(int32_t value);
  [[nodiscard]] int AppendUInt(uint32_t value);
  [[nodiscard]] int AppendHex(uint32_t value);  // 0x1f
  [[nodiscard]] int AppendInt64(int64_t value);
  [[nodiscard]] int AppendUInt64(uint64_t value);

 protected:
  ByteString() = default;
  ~ByteString() = default;
  void Start(char* inline_bytes, int inline_capacity);
  void TakeFrom(ByteString& other);

 private:
  bool IsOnHeap() const { return data_ != inline_; }
  bool Wipes() const;
  void ReleaseHeap();
  int GrowHeap(int length, const void* source);

  char* data_ = nullptr;
  char* inline_ = nullptr;
  int inline_capacity_ = 0;
  int length_ = 0;
  int capacity_ = 0;
  bool secure_ = false;
};

template <int N>
class BasicString : public ByteString {
 public:
  BasicString() { Start(inline_bytes_, kInlineCapacity); }
  explicit BasicString(std::string_view text) : BasicString() {
    if (Assign(text) != 0) throw std::bad_alloc();
  }
  BasicString(const BasicString& other) : BasicString() { *this = other; }
  BasicString(BasicString&& other) noexcept : BasicString() { TakeFrom(other); }
  ~BasicString() {
    Clear();  // also wipes the inline bytes, while they are still there
  }
  BasicString& operator=(const BasicString& other) {
    ByteString::operator=(other);
    return *this;
  }
  BasicString& operator=(BasicString&& other) noexcept {
    if (this != &other) TakeFrom(other);
    return *this;
  }
  using ByteString::operator=;

 private:
  static constexpr int kInlineCapacity = N == 100 ? 99 : N;

  alignas(8) char inline_bytes_[kInlineCapacity + 1];  // may hold UTF-16 units
};

using String = BasicString<100>;

inline bool operator==(const ByteString& a, const ByteString& b) {
  return a.View() == b.View();
}
inline bool operator==(const ByteString& a, std::string_view b) {
  return a.View() == b;
}

// The operations whose string is a binary buffer.

[[nodiscard]] int BytesAppendSz(ByteString& string, const char* text);
[[nodiscard]] int BytesCopyRange(const void* bytes, int offset, int count, ByteString& out);
[[nodiscard]] int BytesKeepRange(ByteString& string, int start, int end);  // kBadRange
[[nodiscard]] int BytesPadLeftZeros(ByteString& string, int length);
int BytesFind(const ByteString& string, const char* pattern, int start);
// With a count of -1 both are compared as texts, up to their first zero.
bool BytesEqualsData(const ByteString& string, const void* bytes, int count);
[[nodiscard]] int ConcatBuffers3(const ByteString& a, const ByteString& b, const ByteString& c,
                                 ByteString& out);
void StrToUpperAscii(ByteString& string);

}  // namespace tarn
