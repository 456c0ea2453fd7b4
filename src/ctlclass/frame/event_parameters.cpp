/*
 * Turns the text parameters of events into the application's encoding and back. Pack runs before
 * the handler and puts an address into the slot; OutText::Unpack runs after it and reads what the
 * handler left there. Converted text lives in members of the parameter, so the parameter must
 * outlive the handler's call. Text fails when a character would be lost, while Message and the
 * text OutText sends out replace it.
 */
#include "ctlclass/frame/event_parameters.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "netlib/base/errors.h"
#include "platform/errors.h"
#include "platform/text/text.h"

namespace tarn::event {

namespace {

// OutText's Pack sizes its buffer with this and Unpack derives its limit from it, so both must use
// the same value.
constexpr int kMostBytesPerCharacter = 4;

// Files whose names differ only in what the code page lacks would be one for the application.
bool IsWhole(const char16_t* text, int units, const char* converted, int code_page) {
  if (code_page == platform::CodePage::kSystem || code_page == platform::CodePage::kUtf8) return true;
  std::u16string back(units, u'\0');
  // Converts back and compares, terminator included. A letter that became a question mark comes
  // back as one and no longer matches.
  return platform::MultiByteToWideChar(code_page, converted, -1, back.data(), units) == units &&
         back == std::u16string_view(text, units);
}

// Stops at capacity when there is no terminator: "abc" in a buffer of 8 gives 3, a full buffer
// gives 8.
int LengthWithin(const char16_t* buffer, int capacity) {
  return static_cast<int>(std::find(buffer, buffer + capacity, u'\0') - buffer);
}

}  // namespace

int Text::Pack(const Encoding& encoding, Slot slot) {
  if (text == nullptr) text = u"";
  slot.value = AddressOf(text);
  if (encoding.utf16) return 0;
  // At once into room that is enough in nearly every code page, in place of counting first.
  const int units = static_cast<int>(std::char_traits<char16_t>::length(text)) + 1;
  // The terminator counts as a unit, so "abc" has 4 units and gets 16 bytes.
  int error = narrow.Assign(units * kMostBytesPerCharacter, nullptr);
  if (error == 0 &&
      platform::WideCharToMultiByte(encoding.code_page, text, units, narrow.Data(), narrow.Length()) == 0)
    error = narrow.AssignMultiByteFromUtf16(text, encoding.code_page);
  if (error == 0 && !IsWhole(text, units, narrow.Data(), encoding.code_page))
    error = platform::SystemError::kNoUnicodeTranslation;
  slot.value = AddressOf(narrow.Data());
  return error;
}

int Message::Pack(const Encoding& encoding, Slot slot) {
  if (wide == nullptr && narrow == nullptr) narrow = "";
  slot.value = encoding.utf16 ? AddressOf(wide) : AddressOf(narrow);
  // A text already in the wanted encoding goes out as it is. Otherwise the value is 0 and the
  // other pointer is the one to convert.
  if (slot.value != 0) return 0;
  constexpr unsigned kReplace = platform::ConvertOption::kReplaceInvalid;
  int code_page = encoding.code_page;
  int count = encoding.utf16 ? platform::MultiByteToWideChar(code_page, narrow, -1, nullptr, 0, kReplace)
                             : platform::WideCharToMultiByte(code_page, wide, -1, nullptr, 0, kReplace);
  // The count includes the terminator, so even an empty text gives 1 and 0 can only mean failure.
  if (count == 0) return Error::kConversionFailed;
  // The buffer is measured in bytes: "ok" takes 3 units and so 6 bytes in UTF-16.
  int size = encoding.utf16 ? count * static_cast<int>(sizeof(char16_t)) : count;
  if (int error = converted.Assign(size, nullptr)) return error;
  if (encoding.utf16)
    platform::MultiByteToWideChar(code_page, narrow, -1, reinterpret_cast<char16_t*>(converted.Data()), count,
                                  kReplace);
  else
    platform::WideCharToMultiByte(code_page, wide, -1, converted.Data(), count, kReplace);
  slot.value = AddressOf(converted.Data());
  return 0;
}

int OutText::Pack(const Encoding& encoding, Slot slot) {
  if (encoding.utf16) {
    slot.value = AddressOf(buffer);
    slot.length = capacity;
    return 0;
  }
  // A capacity of 10 gives 42 bytes and a slot length of 41, which leaves one byte for the
  // terminator.
  int size = capacity * kMostBytesPerCharacter + 2;
  narrow = room_;
  if (size > static_cast<int>(sizeof room_)) {
    large_room_ = std::make_unique_for_overwrite<char[]>(size);
    narrow = large_room_.get();
  }
  // The handler sees the buffer's present text. An empty one is not converted, because a length of
  // 0 is no valid input for the conversion.
  int old_length = LengthWithin(buffer, capacity);
  if (old_length > 0)
    old_length = platform::WideCharToMultiByte(encoding.code_page, buffer, old_length, narrow, size - 1,
                                               platform::ConvertOption::kReplaceInvalid);
  narrow[old_length] = 0;
  slot.value = AddressOf(narrow);
  slot.length = size - 1;
  return 0;
}

int OutText::Unpack(const Encoding& encoding, Slot slot, int result) {
  if (result != 0) return result;
  // With capacity 10 and excess 1, a length of 12 gives 11 to show that the text was too long, 10
  // looks for the terminator, 7 stays 7 and -1 becomes 0.
  if (encoding.utf16) {  // a handler that left the length alone has written a terminated text, or nothing
    *length = slot.length > capacity && excess ? capacity + excess
              : slot.length >= capacity        ? LengthWithin(buffer, capacity)
                                               : std::max(slot.length, 0);
    return 0;
  }
  *length = 0;
  // With capacity 10 the limit is 41, exactly the length that Pack set, so a handler that left it
  // alone yields an empty text.
  if (slot.length <= 0 || slot.length >= capacity * kMostBytesPerCharacter + 1) return 0;
  // The buffer needs room for capacity + excess units. A result above capacity tells the caller
  // that the text was too long.
  int converted = platform::MultiByteToWideChar(encoding.code_page, narrow, slot.length, buffer,
                                                capacity + excess, platform::ConvertOption::kCutToFit);
  if (converted == 0) return platform::GetLastError();
  *length = converted;
  return 0;
}

}  // namespace tarn::event
