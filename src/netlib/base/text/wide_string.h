// A UTF-16 text that either borrows its caller's or owns a copy. The cores keep names and paths in it.
//
//   WideString name;
//   name.Assign(text, false);                       // borrowed: the caller keeps the text alive and unchanged
//   if (int error = name.FromNarrow(path)) return error;       // kConversionFailed, and nothing has changed
//
// What edits the text copies a borrowed one first. A null text counts as empty. One thread at a time; memory
// that runs out throws std::bad_alloc.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn {

class WideString {
 public:
  WideString() = default;
  explicit WideString(const char16_t* text) { Assign(text, true); }
  explicit WideString(std::u16string_view text) : owned_(text) {}
  explicit WideString(char16_t character) : owned_(character ? 1 : 0, character) {}
  WideString(int count, const char16_t* text) { AssignN(count, text); }
  WideString(const WideString& other) : owned_(other.View()) {}
  WideString& operator=(const WideString& other);
  WideString(WideString&& other) noexcept = default;
  WideString& operator=(WideString&& other) noexcept = default;

  void Assign(const char16_t* text, bool copy);
  void AssignN(int count, const char16_t* text);   // -1: up to the terminator; zeros among the counted stay
  [[nodiscard]] int FromNarrow(const char* text);  // from the machine's code page

  const char16_t* Text() const { return borrowed_ ? borrowed_ : owned_.c_str(); }
  int Length() const { return static_cast<int>(View().size()); }
  bool IsEmpty() const { return *Text() == 0 && Length() == 0; }
  std::u16string_view View() const;
  // Null outside the text; the length gives the terminator.
  const char16_t* CharsFrom(int position) const;

  // Appends up to three texts; a negative count is the text's own length.
  void Concat3(const char16_t* a, int a_count, const char16_t* b, int b_count, const char16_t* c,
               int c_count);
  void AppendStrings(const WideString* a, const WideString* b = nullptr, const WideString* c = nullptr);
  void ReplaceChar(char16_t from, char16_t to);
  void Replace(const char16_t* old_text, const char16_t* new_text);
  bool Erase(int position, int count);
  void Truncate(int length);

  // Registry form without braces; a new identifier when there are no bytes (16 of them).
  void NewGuid(const uint8_t* bytes);

  // Paths: the separator is "\", and "/" becomes one.
  void AssignNormalizedPath(const char16_t* text);
  bool AppendSeparator();          // false when there is one already, or nothing before it
  bool RemoveTrailingSeparator();  // a lone one stays

  // Appends to a terminated text in a buffer of `capacity` units, and terminates it again.
  static void AppendBounded(char16_t* buffer, int capacity, const char16_t* text, int count);
  void AppendTo(char16_t* buffer, int capacity) const;

 private:
  std::u16string& Owned();

  const char16_t* borrowed_ = nullptr;
  mutable int borrowed_length_ = -1;  // counted when first asked for
  std::u16string owned_;
};

inline bool operator==(const WideString& a, const WideString& b) {
  return a.View() == b.View();
}

bool WideEndsWith(const char16_t* text, const char16_t* suffix);
std::u16string WideEraseCopy(const char16_t* text, int position, int count);  // empty when nothing is erased

// Sixteen upper-case digits, or without the leading zeros.
void FormatHex64(WideString& out, uint64_t value, bool trim);

// Joins with exactly one separator between the parts, unless a part begins with two.
void PathJoin(WideString& path, int count, const char16_t* const* parts);
// The part before the first separator ("\" when there is none before it) and the rest; either may be null.
void PathSplitFirst(WideString* first, WideString* rest, const char16_t* path);

}  // namespace tarn
