#include "netlib/base/text/text_value.h"

#include <string>

namespace tarn {

const char16_t* TextValue::SetNarrow(const char* text, int code_page) {
  is_utf16_ = false;
  converted_.Clear();
  return primary_.AssignSz(text) == 0 ? MakeUtf16(code_page) : nullptr;
}

const char16_t* TextValue::MakeUtf16(int code_page) {
  if (is_utf16_) return primary_.Utf16();
  return converted_.AssignUtf16FromCodePage(primary_.Data(), code_page) == 0 ? converted_.Utf16() : nullptr;
}

int TextValue::SetUtf16(const char16_t* text) {
  if (text == nullptr) text = u"";
  converted_.Clear();
  is_utf16_ = true;
  size_t units = std::char_traits<char16_t>::length(text) + 1;
  return primary_.Assign({reinterpret_cast<const char*>(text), units * sizeof(char16_t)});
}

const char* TextValue::GetNarrow(int code_page) {
  if (!is_utf16_) return primary_.Data();
  if (converted_.IsEmpty() && converted_.AssignMultiByteFromUtf16(primary_.Utf16(), code_page) != 0)
    return nullptr;
  return converted_.Data();
}

}  // namespace tarn
