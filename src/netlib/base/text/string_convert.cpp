// ByteString between code pages and UTF-16, and formatted text.
#include <cstdarg>
#include <cstring>
#include <string>

#include "netlib/base/errors.h"
#include "netlib/base/text/string.h"
#include "platform/text/format.h"
#include "platform/text/text.h"

namespace tarn {

// Converts in two passes, the first of which only measures. The result is built in a second
// string, so `text` may lie inside this one, and a failure leaves the old contents. "abc" gives 4
// units and a length of 8.
int ByteString::AssignUtf16FromCodePage(const char* text, int code_page) {
  if (text == nullptr) text = "";
  int units = platform::MultiByteToWideChar(code_page, text, -1, nullptr, 0);
  // Even an empty text measures 1 for its terminator, so 0 can only mean failure.
  if (units == 0) return Error::kConversionFailed;
  String wide;
  // The intermediate copy holds the same secret and has to be wiped as well.
  if (Wipes()) wide.MakeSecure();
  if (int error = wide.Assign(units * static_cast<int>(sizeof(char16_t)), nullptr)) return error;
  platform::MultiByteToWideChar(code_page, text, -1, reinterpret_cast<char16_t*>(wide.Data()), units);
  return wide.CopyTo(*this);
}

// The same two passes the other way: "abc" comes out with a length of 4, its zero included.
int ByteString::AssignMultiByteFromUtf16(const char16_t* text, int code_page) {
  if (text == nullptr) text = u"";
  int bytes = platform::WideCharToMultiByte(code_page, text, -1, nullptr, 0);
  if (bytes == 0) return Error::kConversionFailed;
  String narrow;
  if (Wipes()) narrow.MakeSecure();
  if (int error = narrow.Assign(bytes, nullptr)) return error;
  platform::WideCharToMultiByte(code_page, text, -1, narrow.Data(), bytes);
  return narrow.CopyTo(*this);
}

int ByteString::AppendUtf8(const char* text) {
  String wide, utf8;
  if (int error = wide.AssignUtf16FromCodePage(text, platform::CodePage::kSystem)) return error;
  if (int error = utf8.AssignMultiByteFromUtf16(wide.Utf16(), platform::CodePage::kUtf8)) return error;
  // Leaves out the counted terminator, which would otherwise become part of the contents and stand
  // before whatever is appended next.
  return AppendBytes(utf8.Data(), utf8.Length() - 1);
}

namespace {

int FormatInto(char (&out)[platform::kFormatCapacity], const char* format, va_list arguments, int* length) {
  if (format == nullptr) format = "";
  // Declared out here because `format` may point into it until FormatText has run.
  String translated;
  if (std::strstr(format, "%lld") != nullptr) {  // the platform knows only "%I64d"
    if (int error = translated.AssignSz(format)) return error;
    if (int error = translated.Replace("%lld", 4, "%I64d", 5)) return error;
    format = translated.Data();
  }
  *length = platform::FormatText(out, format, arguments);
  return 0;
}

}  // namespace

// The text is complete in the local buffer before the string changes, so an argument may point
// into this string.
int ByteString::Format(const char* format, ...) {
  char text[platform::kFormatCapacity];
  int length = 0;
  va_list arguments;
  va_start(arguments, format);
  int error = FormatInto(text, format, arguments, &length);
  va_end(arguments);
  return error ? error : Assign(length, text);
}

int ByteString::AppendFormatted(const char* format, ...) {
  char text[platform::kFormatCapacity];
  int length = 0;
  va_list arguments;
  va_start(arguments, format);
  int error = FormatInto(text, format, arguments, &length);
  va_end(arguments);
  // An error is returned only after va_end, which must follow every va_start.
  return error ? error : AppendBytes(text, length);
}

// Widening to 64 bits keeps the value and its sign, so one conversion serves both sizes.
int ByteString::AppendInt(int32_t value) {
  return AppendInt64(value);
}
int ByteString::AppendUInt(uint32_t value) {
  return AppendUInt64(value);
}
int ByteString::AppendHex(uint32_t value) {
  return AppendFormatted("0x%x", value);
}
int ByteString::AppendInt64(int64_t value) {
  return Append(std::to_string(value));
}
int ByteString::AppendUInt64(uint64_t value) {
  return Append(std::to_string(value));
}

}  // namespace tarn
