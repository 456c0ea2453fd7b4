// Base64 (RFC 4648), also with the alphabet for URLs, where "-" and "_" stand for "+" and "/" and nothing pads.
#pragma once

#include "netlib/base/text/string.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

constexpr bool IsBase64Digit(char c) {
  return (c >= '0' && c <= '9') || (ToLowerAscii(c) >= 'a' && ToLowerAscii(c) <= 'z') || c == '+' || c == '/';
}

struct Base64Format {
  bool line_breaks = false;
  int line_length = 64;  // characters between two CR LF; 64 also for what is no multiple of 4
  bool url_safe = false;
};

// Appends the text of the bytes.
[[nodiscard]] int Base64Encode(ByteString& out, const void* bytes, int length,
                               const Base64Format& format = {});

struct Base64Reading {
  bool url_safe = false;
  bool strict = false;  // else what doesn't belong is passed over, and padding may be missing
  bool ignore_whitespace = false;
};

// The text becomes its bytes, up to the first "=" or the terminator. Error::kRefused, in strict mode only; the text
// is then of no use any more.
[[nodiscard]] int Base64Decode(ByteString& text, const Base64Reading& reading = {});

}  // namespace tarn
