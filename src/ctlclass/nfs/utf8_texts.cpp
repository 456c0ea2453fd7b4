#include "ctlclass/nfs/utf8_texts.h"

#include "netlib/base/errors.h"
#include "platform/text/text.h"

namespace tarn::event {

namespace {

using platform::CodePage;

// False for a text that can't be converted.
bool ToUtf16(const std::string& text, int code_page, std::u16string* wide) {
  wide->resize(text.size());
  if (text.empty()) return true;
  const auto size = static_cast<int>(text.size());
  int length = platform::MultiByteToWideChar(code_page, text.data(), size, wide->data(), size);
  wide->resize(length);
  return length > 0;
}

bool ToUtf8(const char16_t* wide, std::string* text) {
  int size = platform::WideCharToMultiByte(CodePage::kUtf8, wide, -1, nullptr, 0);
  if (size == 0) return false;
  text->resize(size);
  platform::WideCharToMultiByte(CodePage::kUtf8, wide, -1, text->data(), size);
  text->pop_back();
  return true;
}

}  // namespace

int Utf8Text::Pack(const Encoding& encoding, Slot slot) {
  slot.value = AddressOf(text->c_str());
  if (!encoding.utf16 && encoding.code_page == CodePage::kUtf8) return 0;
  if (!ToUtf16(*text, CodePage::kUtf8, &wide)) return Error::kConversionFailed;
  slot.value = AddressOf(wide.c_str());
  if (encoding.utf16) return 0;
  if (int error = narrow.AssignMultiByteFromUtf16(wide.c_str(), encoding.code_page)) return error;
  slot.value = AddressOf(narrow.Data());
  std::u16string back;
  return ToUtf16(narrow.Data(), encoding.code_page, &back) && back == wide ? 0 : Error::kConversionFailed;
}

int Utf8Record::Pack(const Encoding& encoding, Slot slot) {
  record = std::make_unique<EventString>(encoding.code_page);
  slot.value = AddressOf(record.get());
  if (encoding.code_page == CodePage::kUtf8) {
    record->SetByReference(text->c_str());
    return 0;
  }
  std::u16string wide;
  if (!ToUtf16(*text, CodePage::kUtf8, &wide)) return Error::kConversionFailed;
  record->SetByCopy(wide.c_str());
  return 0;
}

int Utf8Record::Unpack(const Encoding& encoding, Slot, int result) {
  if (result != 0) return result;
  if (encoding.code_page == CodePage::kUtf8) {
    const char* answer = record->Narrow();
    if (answer != nullptr && answer != text->c_str()) *text = std::string(answer);
    return record->ConversionError();
  }
  const char16_t* answer = record->Wide();
  if (answer != nullptr && !ToUtf8(answer, text)) return Error::kConversionFailed;
  return record->ConversionError();
}

}  // namespace tarn::event
