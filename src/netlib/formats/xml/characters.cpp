/*
 * Keeps a set of class bits for each byte value, so that the scanner can test a byte against
 * several classes with one lookup. The constructor fills the table, and Add puts further bytes
 * into a class.
 */
#include "netlib/formats/xml/characters.h"

#include <algorithm>

namespace tarn::formats {

namespace {

constexpr std::string_view kDigits = "0123456789";

}  // namespace

XmlCharacters::XmlCharacters() {
  auto add_range = [this](int first, int last, unsigned classes) {
    for (int byte = first; byte <= last; ++byte) classes_[byte] |= classes;
  };
  Add("\t\n\f\r ", kBlank);
  Add("-.\xB7", kNameCharacter);
  Add(kDigits, kNameCharacter);
  // The letters of Latin-1, ":" and "_".
  constexpr int kLetters[][2] = {{':', ':'},   {'A', 'Z'},   {'_', '_'},  {'a', 'z'},
                                 {0xC0, 0xD6}, {0xD8, 0xF6}, {0xF8, 0xFF}};
  for (const auto& range : kLetters) add_range(range[0], range[1], kNameCharacter | kNameStart);
  Add("\n&<", kEndsText);
  Add("=/>", kEndsAttributeName);
  Add("#", kNumberSign);
  // The gap from 0xA0 to 0xDF matters: Shift_JIS has its one-byte katakana there, and no second
  // byte may be skipped after them.
  add_range(0x81, 0x9F, kLeadByte);
  add_range(0xE0, 0xEF, kLeadByte);
}

void XmlCharacters::Add(std::string_view bytes, Class to) {
  // Where char is signed, a byte such as 0xB7 would be a negative index without the cast.
  for (char c : bytes) classes_[static_cast<uint8_t>(c)] |= to;
}

void XmlCharacters::AllowLeadingDigit(bool allow) {
  for (char digit : kDigits) {
    uint8_t& classes = classes_[static_cast<uint8_t>(digit)];
    // Digits remain name characters either way; just their right to begin a name changes.
    classes = static_cast<uint8_t>(allow ? classes | kNameStart : classes & ~kNameStart);
  }
}

bool XmlCharacters::IsBlank(std::string_view text) const {
  // An empty text counts as blank.
  return std::all_of(text.begin(), text.end(), [this](char c) { return Is(c, kBlank); });
}

bool XmlCharacters::IsName(std::string_view text) const {
  return !text.empty() && Is(text[0], kNameStart) &&
         std::all_of(text.begin(), text.end(), [this](char c) { return Is(c, kNameCharacter); });
}

}  // namespace tarn::formats
