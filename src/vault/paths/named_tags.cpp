/*
 * Keeps named values as numbered records of an entry, each holding type, name and value together.
 * Reading goes through VaultReadRecords, changing through VaultChangeRecords, which saves only
 * when its callback returns 0. Both look names up with Find, in one of two number ranges: one for
 * raw values, one for typed ones. The functions for bool, time, number and text only convert to
 * bytes and back around VaultGetNamedTag and VaultSetNamedTag.
 */
#include "vault/paths/named_tags.h"

#include <array>

#include "vault/base/os.h"
#include "vault/errors.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

namespace {

TagRange RangeOf(TagType type) {
  return type == TagType::kRaw ? kRawTags : kTypedTags;
}

// With kPreferred the exact spelling wins, and only when it is missing does a second search ignore
// case: "COLOR" finds "Color" unless there is a "COLOR" as well. Other errors of the first search
// are returned at once, without a second try.
int Find(const VaultHandle& handle, const EntryRecords& records, TagRange range, std::u16string_view name,
         NamedTag* found) {
  const NameCase name_case = handle.entries->settings.name_case;
  const int error = VaultNamedTagFind(records, range, name, name_case != NameCase::kIgnored, found);
  if (error != VaultError::kTagNotFound || name_case != NameCase::kPreferred) return error;
  return VaultNamedTagFind(records, range, name, false, found);
}

// Takes the lowest number that no record of the range uses, so gaps left by deleted values are
// filled: with first, first + 1 and first + 3 in use, it gives first + 2. The array is sized for
// kTypedTags, so a range passed here must not be longer.
int FreeNumber(const EntryRecords& records, TagRange range, uint16_t* number) {
  std::array<bool, kTypedTags.last - kTypedTags.first + 1> used = {};
  for (const EntryRecords::Record& record : records.List(range.first, range.last))
    used.at(record.tag - range.first) = true;
  for (size_t i = 0; i < used.size(); ++i) {
    if (used[i]) continue;
    *number = static_cast<uint16_t>(range.first + i);
    return 0;
  }
  return VaultError::kTagNotFound;
}

int Delete(VaultHandle& handle, std::u16string_view path, std::u16string_view name, TagRange range) {
  return VaultChangeRecords(handle, path, LastName::kEntry, [&](EntryRecords& records) {
    NamedTag found;
    if (int error = Find(handle, records, range, name, &found)) return error;
    records.Delete(found.tag);
    records.Touch(VaultNow(), false);
    return 0;
  });
}

// Integer must be as wide as the stored values of the type, since LoadLittle takes its bytes
// without looking at the length.
template <typename Integer>
int GetInteger(VaultHandle& handle, std::u16string_view path, std::u16string_view name, TagType type,
               Integer* value) {
  std::vector<uint8_t> bytes;
  if (int error = VaultGetNamedTag(handle, path, name, type, &bytes)) return error;
  *value = LoadLittle<Integer>(bytes.data());
  return 0;
}

template <typename Integer>
int SetInteger(VaultHandle& handle, std::u16string_view path, std::u16string_view name, TagType type,
               Integer value) {
  uint8_t bytes[sizeof value];
  StoreLittle(bytes, value);
  return VaultSetNamedTag(handle, path, name, type, bytes);
}

}  // namespace

int VaultGetNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name, TagType type,
                     std::vector<uint8_t>* value) {
  return VaultReadRecords(handle, path, LastName::kEntry, [&](const EntryRecords& records) {
    NamedTag found;
    if (int error = Find(handle, records, RangeOf(type), name, &found)) return error;
    if (found.type != type) return int{VaultError::kBadTagType};
    // Copied here because the records live only as long as the callback runs.
    value->assign(found.value.begin(), found.value.end());
    return 0;
  });
}

int VaultSetNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name, TagType type,
                     TagBytes value) {
  if (!IsTagValue(type, value)) return VaultError::kInvalidParameter;
  return VaultChangeRecords(handle, path, LastName::kEntry, [&](EntryRecords& records) {
    NamedTag found;
    // An existing name keeps its number, and its record is replaced whole, with the new type and
    // spelling. The range follows from the new type, so a raw value never replaces a typed one.
    int error = Find(handle, records, RangeOf(type), name, &found);
    // From here on, kTagNotFound means that no number is free.
    if (error == VaultError::kTagNotFound) error = FreeNumber(records, RangeOf(type), &found.tag);
    if (error != 0) return error;
    std::vector<uint8_t> bytes(2 + 2 * name.size());
    // The low 12 bits hold the length of the name in UTF-16 units, the top 4 the type. A name of 5
    // units with a type of value 3 gives 0x3005, and the value starts at byte 12.
    StoreLittle(bytes.data(), static_cast<uint16_t>(name.size() | static_cast<uint32_t>(type) << 12));
    for (size_t i = 0; i < name.size(); ++i)
      StoreLittle(bytes.data() + 2 + 2 * i, static_cast<uint16_t>(name[i]));
    bytes.insert(bytes.end(), value.begin(), value.end());
    if (error = records.Set(found.tag, bytes); error != 0) return error;
    records.Touch(VaultNow(), false);
    return 0;
  });
}

int VaultDeleteNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name) {
  return Delete(handle, path, name, kTypedTags);
}

int VaultDeleteRawNamedTag(VaultHandle& handle, std::u16string_view path, std::u16string_view name) {
  return Delete(handle, path, name, kRawTags);
}

// A missing name is no error here: the result is 0 with exists false and type kRaw. When the path
// can't be resolved, the callback doesn't run and exists stays as it was. Raw values are not
// looked at.
int VaultGetTagType(VaultHandle& handle, std::u16string_view path, std::u16string_view name, bool* exists,
                    TagType* type) {
  *type = TagType::kRaw;
  return VaultReadRecords(handle, path, LastName::kEntry, [&](const EntryRecords& records) {
    NamedTag found;
    const int error = Find(handle, records, kTypedTags, name, &found);
    *exists = error == 0;
    if (error == 0) *type = found.type;
    return error == VaultError::kTagNotFound ? 0 : error;
  });
}

int VaultGetTagBool(VaultHandle& handle, std::u16string_view path, std::u16string_view name, bool* value) {
  uint8_t byte = 0;
  const int error = GetInteger(handle, path, name, TagType::kBool, &byte);
  // Any byte but 0 counts as true; VaultSetTagBool writes 0 or 1.
  if (error == 0) *value = byte != 0;
  return error;
}

int VaultGetTagDateTime(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                        uint64_t* value) {
  return GetInteger(handle, path, name, TagType::kTime, value);
}

int VaultGetTagNumber(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                      int64_t* value) {
  return GetInteger(handle, path, name, TagType::kNumber, value);
}

int VaultGetTagString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                      std::u16string* value) {
  std::vector<uint8_t> bytes;
  // The value ends in a zero unit, which is not part of the text: "ab" is stored in 6 bytes, and 4
  // of them are loaded.
  if (int error = VaultGetNamedTag(handle, path, name, TagType::kText, &bytes)) return error;
  *value = LoadTagText({bytes.data(), bytes.size() - sizeof(char16_t)});
  return 0;
}

int VaultGetTagAnsiString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                          std::string* value) {
  std::vector<uint8_t> bytes;
  if (int error = VaultGetNamedTag(handle, path, name, TagType::kNarrowText, &bytes)) return error;
  // Leaves out the final zero that VaultSetTagAnsiString appends.
  value->assign(bytes.begin(), bytes.end() - 1);
  return 0;
}

int VaultSetTagBool(VaultHandle& handle, std::u16string_view path, std::u16string_view name, bool value) {
  return SetInteger(handle, path, name, TagType::kBool, uint8_t{value});
}

int VaultSetTagDateTime(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                        uint64_t value) {
  return SetInteger(handle, path, name, TagType::kTime, value);
}

int VaultSetTagNumber(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                      int64_t value) {
  return SetInteger(handle, path, name, TagType::kNumber, value);
}

int VaultSetTagString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                      std::u16string_view value) {
  // One unit more than the text. The vector starts out zeroed and the loop doesn't reach the last
  // unit, so it is the terminator.
  std::vector<uint8_t> bytes(2 * (value.size() + 1));
  for (size_t i = 0; i < value.size(); ++i)
    StoreLittle(bytes.data() + 2 * i, static_cast<uint16_t>(value[i]));
  return VaultSetNamedTag(handle, path, name, TagType::kText, bytes);
}

int VaultSetTagAnsiString(VaultHandle& handle, std::u16string_view path, std::u16string_view name,
                          std::string_view value) {
  std::vector<uint8_t> bytes(value.begin(), value.end());
  bytes.push_back(0);
  return VaultSetNamedTag(handle, path, name, TagType::kNarrowText, bytes);
}

}  // namespace tarn::vault
