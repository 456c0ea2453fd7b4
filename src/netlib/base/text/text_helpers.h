// Small functions on zero-terminated narrow texts. They behave alike in every locale: folding case touches
// A to Z only. Pure functions, for any thread.
#pragma once

#include "platform/text/ascii.h"

namespace tarn {

// The difference of the first unlike bytes, taken as unsigned, among the first `count`; 0 when there is none.
int StrNCmpA(const char* a, const char* b, int count);
int StrNICmpA(const char* a, const char* b, int count);

const char* StrChr(const char* text, char c);  // a zero finds the terminator
const char* StrFind(const char* text, const char* pattern);
const char* StrIStrA(const char* text, const char* pattern);

bool IsNullOrEmpty(const char* text);
bool HasNonAscii(const char* bytes, int count);
bool HasWildcards(const char* text);

using platform::EqualsIgnoreCase;
using platform::ToLowerAscii;
using platform::ToUpperAscii;

// The value of a hexadecimal digit, -1 for another character.
constexpr int HexDigitValue(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  c = ToLowerAscii(c);
  return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

}  // namespace tarn
