/*
 * Turns an encoded name into texts that can be compared byte by byte. ReadNameValues walks the
 * sequence, its sets and their attributes and brings the values to UTF-8. ComparableSets folds
 * case and blanks and joins the attributes of a set, and ComparableName joins the sets. Lengths
 * stand in front of the joined parts, so different names can't run together into one text.
 */
#include "netlib/pki/x509/name_values.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn::pki {

namespace {

constexpr uint8_t kTeletexString = 0x14, kUniversalString = 0x1C;

void AppendUtf8(uint32_t character, std::string& out) {
  if (character < 0x80) {
    out += static_cast<char>(character);
    return;
  }
  const int more = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  constexpr uint8_t kLead[] = {0, 0xC0, 0xE0, 0xF0};
  // U+00E9 takes one byte more: 0xC0 | 3 gives C3, then 0x80 | 0x29 gives A9.
  out += static_cast<char>(kLead[more] | (character >> (6 * more) & 0x3F));
  for (int i = more; i-- > 0;) out += static_cast<char>(0x80 | (character >> (6 * i) & 0x3F));
}

// The strings whose characters all have the same width; surrogates stay two of them, which compares as well.
std::string WideToUtf8(ByteView contents, size_t width) {
  std::string text;
  for (size_t i = 0; i + width <= contents.size(); i += width) {
    uint32_t character = 0;
    for (uint8_t byte : contents.subspan(i, width)) character = character << 8 | byte;
    // A four-byte sequence holds 21 bits; a higher one would change the marker bits of its first
    // byte.
    AppendUtf8(character & 0x1FFFFF, text);
  }
  return text;
}

std::string ValueAsUtf8(uint8_t tag, ByteView contents) {
  if (tag == DerTag::kBmpString) return WideToUtf8(contents, 2);
  if (tag == kUniversalString) return WideToUtf8(contents, 4);
  if (tag == kTeletexString) return WideToUtf8(contents, 1);  // taken for Latin-1 by everybody
  return std::string(TextOf(contents));
}

// Appends a text so that where it ends shows.
void AppendCounted(std::string_view text, std::string& out) {
  // "ab" and "c" give "2:ab1:c", but "a" and "bc" give "1:a2:bc".
  out += std::to_string(text.size()) + ':';
  out += text;
}

std::string Folded(std::string_view value) {
  std::string folded;
  for (char c : value) {
    // An empty result counts like a blank before, which drops blanks at the start: " Ab  C "
    // becomes "ab c " here, and the one blank left at the end goes below.
    if (c == ' ' && (folded.empty() || folded.back() == ' ')) continue;
    folded += ToLowerAscii(c);
  }
  if (folded.ends_with(' ')) folded.pop_back();
  return folded;
}

}  // namespace

// Appends to the list without clearing it; after a failure the attributes read so far are still in
// it.
bool ReadNameValues(ByteView name, std::vector<NameAttribute>& attributes) {
  Asn1Element sequence(name);
  if (sequence.ParseChildren() != 0) return false;
  int number = 0;
  for (Asn1Element set : sequence.Children()) {
    if (set.ParseChildren() != 0) return false;
    for (const Asn1Element& attribute : set.Children()) {
      ByteView type, value;
      uint8_t tag = 0;
      const ByteView fields = attribute.Contents();
      if (DerGetElementValue(fields, 0, &type) != 0 || DerGetElementValue(fields, 1, &value, &tag) != 0)
        return false;
      attributes.push_back({TextOf(type), ValueAsUtf8(tag, value), number});
    }
    // A set without attributes is counted too, so a number is the set's position and numbers may
    // be skipped.
    ++number;
  }
  return true;
}

std::vector<std::string> ComparableSets(ByteView name) {
  std::vector<NameAttribute> attributes;
  std::vector<std::string> sets;
  if (!ReadNameValues(name, attributes)) return {};
  for (const NameAttribute& attribute : attributes) {
    // Numbers grow along the list, so back() is the attribute's own set; a skipped number leaves
    // an empty text.
    if (static_cast<size_t>(attribute.set) >= sets.size())
      sets.resize(static_cast<size_t>(attribute.set) + 1);
    AppendCounted(attribute.type, sets.back());
    AppendCounted(Folded(attribute.value), sets.back());
  }
  return sets;
}

std::string ComparableName(ByteView name) {
  std::string text;
  // Counted once more, so that two attributes in one set differ from the same two in sets of their
  // own.
  for (const std::string& set : ComparableSets(name)) AppendCounted(set, text);
  return text;
}

}  // namespace tarn::pki
