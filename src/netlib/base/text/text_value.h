// One text in two forms, narrow in a code page and UTF-16: given in one, the other is made when asked for.
//
//   TextValue value;
//   const char16_t* wide = value.SetNarrow(path, code_page);       // null when the text is refused
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

class TextValue {
 public:
  // The UTF-16 form, valid until the value changes; null when it can't be made: never an empty text that would
  // pass for another name.
  const char16_t* SetNarrow(const char* text, int code_page);
  const char16_t* MakeUtf16(int code_page);

  [[nodiscard]] int SetUtf16(const char16_t* text);
  const char* GetNarrow(int code_page);  // null when it can't be made

 private:
  String primary_;
  String converted_;
  bool is_utf16_ = false;
};

}  // namespace tarn
