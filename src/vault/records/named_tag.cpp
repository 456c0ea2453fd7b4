#include "vault/records/named_tag.h"

#include "vault/errors.h"
#include "vault/names/name_keys.h"

namespace tarn::vault {

namespace {

constexpr size_t kNameLength = 0x0FFF;  // bits of the first field; the rest is the type

}  // namespace

// Texts end with a zero unit and the others have one length.
bool IsTagValue(TagType type, EntryRecords::Bytes value) {
  const size_t size = value.size();
  if (type == TagType::kBool) return size == 1;
  if (type == TagType::kTime || type == TagType::kNumber) return size == 8;
  if (type == TagType::kText)
    return size >= 2 && size % 2 == 0 && value[size - 1] == 0 && value[size - 2] == 0;
  return type != TagType::kNarrowText || (size >= 1 && value[size - 1] == 0);
}

int ReadNamedTag(const EntryRecords::Record& record, NamedTag* tag) {
  if (record.bytes.size() < 2) return VaultError::kCorrupted;
  const uint16_t head = LoadLittle<uint16_t>(record.bytes.data());
  const size_t value_at = 2 + 2 * (head & kNameLength);
  if (value_at > record.bytes.size()) return VaultError::kCorrupted;
  *tag = {record.tag, static_cast<TagType>(head >> 12), LoadTagText(record.bytes.subspan(2, value_at - 2)),
          record.bytes.subspan(value_at)};
  return IsTagValue(tag->type, tag->value) ? 0 : int{VaultError::kCorrupted};
}

int VaultCheckUserTag(uint16_t tag, EntryRecords::Bytes value) {
  if (tag >= RecordTag::kFirstOfEngine) return VaultError::kInvalidParameter;
  if (tag < kTypedTags.first || tag > kRawTags.last) return 0;
  NamedTag named;
  const bool is_good = ReadNamedTag({tag, value}, &named) == 0 && named.type <= TagType::kNarrowText &&
                       (named.type == TagType::kRaw) == (tag >= kRawTags.first);
  return is_good ? 0 : int{VaultError::kInvalidParameter};
}

int VaultNamedTagFind(const EntryRecords& records, TagRange range, std::u16string_view name, bool exact_case,
                      NamedTag* found) {
  if (name.size() > kLongestTagName) return VaultError::kInvalidParameter;
  const std::u16string wanted(name);
  for (const EntryRecords::Record& record : records.List(range.first, range.last)) {
    NamedTag tag;
    if (int error = ReadNamedTag(record, &tag)) return error;
    if (tag.name.size() != wanted.size() ||
        VaultCompareNames(wanted.c_str(), tag.name.c_str(), wanted.size(), exact_case) != 0)
      continue;
    *found = std::move(tag);
    return 0;
  }
  return VaultError::kTagNotFound;
}

std::u16string LoadTagText(EntryRecords::Bytes units) {
  std::u16string text(units.size() / 2, u'\0');
  for (size_t i = 0; i < text.size(); ++i) text[i] = LoadLittle<uint16_t>(units.data() + 2 * i);
  return text;
}

}  // namespace tarn::vault
