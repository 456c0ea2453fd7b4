// Headers of Japanese mail: Shift_JIS inside the library, encoded words in ISO-2022-JP on their way. Pure functions.
#pragma once

#include <string>
#include <string_view>

namespace tarn::formats {

// The header with its ISO-2022-JP words in Shift_JIS; words in other charsets stay.
std::string DecodeJisHeaderWords(std::string_view text);

std::string EncodeJisWord(std::string_view sjis_text);

// A header's value on lines of about `line_length` characters. Without `encode`, and for ASCII, it is what
// FoldAndEncodeHeader makes of it.
std::string EncodeJisHeaderText(std::string_view text, int line_length, bool encode,
                                const std::string& charset);
// The same for a name with parts in quotes, which an encoded part loses.
std::string EncodeJisPhrase(std::string_view text, int line_length, bool encode, const std::string& charset);

// Appends ` name="value"` to a header. A value that is not ASCII becomes encoded words: in ISO-2022-JP, on lines of
// their own, when it is Japanese, else in the charset.
struct HeaderParameter {
  std::string_view name;
  std::string_view value;
  bool is_japanese = false;
  std::string charset = {};
  int chunk = 0;
};
void EncodeHeaderParameter(const HeaderParameter& parameter, std::string* header);

}  // namespace tarn::formats
