// The C library's converter, to compare with.
#pragma once

#include <iconv.h>

#include <optional>
#include <string>

namespace tarn {

// Nothing when the text is not valid or has no form in the other charset.
inline std::optional<std::string> Converted(std::string text, const char* from, const char* to) {
  iconv_t converter = iconv_open(to, from);
  std::string out(text.size() * 4 + 16, '\0');
  char *in_next = text.data(), *out_next = out.data();
  size_t in_left = text.size(), out_left = out.size();
  bool valid = iconv(converter, &in_next, &in_left, &out_next, &out_left) == 0 &&
               iconv(converter, nullptr, nullptr, &out_next, &out_left) == 0;
  iconv_close(converter);
  if (!valid) return std::nullopt;
  out.resize(out.size() - out_left);
  return out;
}

}  // namespace tarn
