/*
 * Writes records to the end of the buffer and reads them back in place. Append lays out the
 * header, the numbers and the texts, and the offset it returns is what the other methods take. Is
 * checks that a whole record of a type stands at an offset. Get, Set, Next and the text readers
 * make no such check, so Is has to come first for an offset that may be wrong. ElementAt and
 * BehindAttributes do that at each step.
 */
#include "netlib/formats/xml/records.h"

#include <new>

#include "netlib/base/bytes/endian.h"

namespace tarn::formats {

namespace {

constexpr uint32_t kHeader = 8;
constexpr size_t kMostBytes = 0x7FFFFFFF;

constexpr size_t RoundUp(size_t length) {
  return (length + 3) & ~size_t{3};
}

// Without its texts. A text follows, if only its zero byte.
uint32_t FixedLength(XmlRecord::Type type) {
  switch (type) {
    case XmlRecord::kElement:
      return XmlRecord::kLocalName;
    case XmlRecord::kText:
      return XmlRecord::kTextBytes;
    default:
      return XmlRecord::kPrefixTexts;
  }
}

}  // namespace

uint32_t XmlRecords::Append(XmlRecord::Type type, std::initializer_list<uint32_t> fields,
                            std::initializer_list<std::string_view> texts) {
  size_t record = bytes_.size(), length = kHeader + 4 * fields.size();
  for (std::string_view text : texts) length += text.size() + 1;
  // An attribute without a namespace, "id" with "7", takes 8 + 4 + 3 + 2 = 17 bytes, rounded up to
  // 20.
  length = RoundUp(length);
  if (record + length > kMostBytes) throw std::bad_alloc();
  // The new bytes are zero, which ends each text and fills the padding without further writes.
  bytes_.resize(record + length);
  char* at = bytes_.data() + record;
  *at = type;
  StoreLittle(at + XmlRecord::kLength, static_cast<uint32_t>(length));
  at += kHeader;
  for (uint32_t field : fields) {
    StoreLittle(at, field);
    at += 4;
  }
  for (std::string_view text : texts) {
    text.copy(at, text.size());
    at += text.size() + 1;
  }
  return static_cast<uint32_t>(record);
}

bool XmlRecords::Is(uint32_t record, XmlRecord::Type type) const {
  // The offset is compared with the size before the subtraction, which would wrap otherwise, and
  // the length is read only when a header fits.
  if (record % 4 != 0 || record > bytes_.size() || bytes_.size() - record < kHeader) return false;
  uint32_t length = Get(record, XmlRecord::kLength);
  // A length above the fixed part leaves room for a text and is never 0, so Next moves on.
  return bytes_[record] == type && length % 4 == 0 && length > FixedLength(type) &&
         length <= bytes_.size() - record;
}

uint32_t XmlRecords::Get(uint32_t record, XmlRecord::Field field) const {
  return LoadLittle<uint32_t>(bytes_.data() + record + field);
}

void XmlRecords::Set(uint32_t record, XmlRecord::Field field, uint32_t value) {
  StoreLittle(bytes_.data() + record + field, value);
}

std::string_view XmlRecords::Text(uint32_t record, XmlRecord::Field field) const {
  std::string_view rest(bytes_.data() + record + field, Get(record, XmlRecord::kLength) - field);
  return rest.substr(0, rest.find('\0'));
}

std::string_view XmlRecords::SecondText(uint32_t record, XmlRecord::Field field) const {
  size_t skipped = field + Text(record, field).size() + 1;
  size_t length = Get(record, XmlRecord::kLength);
  // A first text without a zero byte fills the record, which puts skipped one past its length.
  if (skipped >= length) return {};
  std::string_view rest(bytes_.data() + record + skipped, length - skipped);
  return rest.substr(0, rest.find('\0'));
}

uint32_t XmlRecords::ElementAt(uint32_t offset) const {
  while (Is(offset, XmlRecord::kPrefix)) offset = Next(offset);
  return Is(offset, XmlRecord::kElement) ? offset : 0;
}

uint32_t XmlRecords::BehindAttributes(uint32_t element) const {
  uint32_t at = Next(element);
  // The count may be larger than the attributes that are there, so the first other record ends the
  // walk too.
  for (uint32_t left = Get(element, XmlRecord::kAttributeCount); left > 0 && Is(at, XmlRecord::kAttribute);
       --left)
    at = Next(at);
  return at;
}

}  // namespace tarn::formats
