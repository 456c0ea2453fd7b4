#include "ctlclass/frame/event_string.h"

#include <functional>

#include "platform/errors.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

template <typename Unit>
bool LiesIn(const std::basic_string<Unit>& copy, const Unit* text) {
  return std::less_equal<>()(copy.data(), text) && std::less_equal<>()(text, copy.data() + copy.size());
}

}  // namespace

void EventString::Release() {
  conversion_error_ = 0;
  narrow_ = {};
  wide_ = {};
}

const char* EventString::Narrow() {
  if (narrow_.text != nullptr || wide_.text == nullptr) return narrow_.text;
  int length = platform::WideCharToMultiByte(code_page_, wide_.text, -1, nullptr, 0);
  if (length == 0) {
    Release();
    conversion_error_ = platform::GetLastError();
    return nullptr;
  }
  std::string converted(length, 0);
  platform::WideCharToMultiByte(code_page_, wide_.text, -1, converted.data(), length);
  converted.pop_back();
  narrow_.Keep(std::move(converted));
  return narrow_.text;
}

const char16_t* EventString::Wide() {
  if (wide_.text != nullptr || narrow_.text == nullptr) return wide_.text;
  int length = platform::MultiByteToWideChar(code_page_, narrow_.text, -1, nullptr, 0);
  if (length == 0) {
    Release();
    conversion_error_ = platform::GetLastError();
    return nullptr;
  }
  std::u16string converted(length, 0);
  platform::MultiByteToWideChar(code_page_, narrow_.text, -1, converted.data(), length);
  converted.pop_back();
  wide_.Keep(std::move(converted));
  return wide_.text;
}

template <typename Unit>
void EventString::Refer(Form<Unit>& form, const Unit* text) {
  if (text == form.text) return;
  if (text != nullptr && form.IsOwned() && LiesIn(form.copy, text)) return Copy(form, text);
  Release();
  form.text = text;
}

template <typename Unit>
void EventString::Copy(Form<Unit>& form, const Unit* text) {
  if (text == nullptr) return Release();
  std::basic_string<Unit> copy = text;  // first: the text may lie in what is released
  if (form.IsOwned() && form.copy == copy) return;
  Release();
  form.Keep(std::move(copy));
}

void EventString::SetByReference(const char* text) {
  Refer(narrow_, text);
}
void EventString::SetByReference(const char16_t* text) {
  Refer(wide_, text);
}
void EventString::SetByCopy(const char* text) {
  Copy(narrow_, text);
}
void EventString::SetByCopy(const char16_t* text) {
  Copy(wide_, text);
}

}  // namespace tarn
