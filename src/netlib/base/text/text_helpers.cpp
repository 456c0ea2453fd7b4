/*
 * Compares and searches zero-terminated texts byte by byte. Both comparisons run through Compare
 * and differ only in its fold, and StrIStrA tries StrNICmpA at each position.
 */
#include "netlib/base/text/text_helpers.h"

#include <algorithm>
#include <cstring>

namespace tarn {

namespace {

// Bytes compare as unsigned, so those from 0x80 up sort behind ASCII. A zero in either text ends
// the loop, so neither is read past its terminator.
template <typename Fold>
int Compare(const char* a, const char* b, int count, Fold fold) {
  for (int i = 0; i < count; ++i) {
    int difference = static_cast<unsigned char>(fold(a[i])) - static_cast<unsigned char>(fold(b[i]));
    if (difference != 0 || a[i] == 0) return difference;
  }
  return 0;
}

}  // namespace

int StrNCmpA(const char* a, const char* b, int count) {
  return Compare(a, b, count, [](char c) { return c; });
}

int StrNICmpA(const char* a, const char* b, int count) {
  return Compare(a, b, count, [](char c) { return ToLowerAscii(c); });
}

const char* StrChr(const char* text, char c) {
  return std::strchr(text, c);
}

const char* StrFind(const char* text, const char* pattern) {
  return std::strstr(text, pattern);
}

// An empty pattern matches at once, except in an empty text, which gives null.
const char* StrIStrA(const char* text, const char* pattern) {
  int length = static_cast<int>(std::strlen(pattern));
  for (; *text != 0; ++text)
    if (StrNICmpA(text, pattern, length) == 0) return text;
  return nullptr;
}

bool IsNullOrEmpty(const char* text) {
  return text == nullptr || *text == 0;
}

bool HasNonAscii(const char* bytes, int count) {
  // A negative count is taken as 0, as the range would otherwise run backwards.
  return std::any_of(bytes, bytes + std::max(count, 0), [](char c) { return (c & 0x80) != 0; });
}

bool HasWildcards(const char* text) {
  return std::strpbrk(text, "*?[") != nullptr;
}

}  // namespace tarn
