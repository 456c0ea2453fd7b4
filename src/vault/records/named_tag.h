// Records of an entry that have a name besides their number: the values that users attach to it by name.
#pragma once

#include <string>
#include <string_view>

#include "vault/records/entry_records.h"

namespace tarn::vault {

enum class TagType : uint8_t {
  kRaw = 0,
  kBool = 1,    // one byte
  kText = 2,    // UTF-16 with its terminator
  kTime = 3,    // 8 bytes, as in base/dates.h
  kNumber = 4,  // 8 bytes
  kNarrowText = 5,
};

// The numbers that the tags of a kind use up, one after the other.
struct TagRange {
  uint16_t first;
  uint16_t last;
};
inline constexpr TagRange kTypedTags{0xD000, 0xD3FF};
inline constexpr TagRange kRawTags{0xD400, 0xD7FF};
inline constexpr size_t kLongestTagName = 4094;

struct NamedTag {
  uint16_t tag = 0;
  TagType type = TagType::kRaw;
  std::u16string name;
  EntryRecords::Bytes value;  // in the record
};

// Whether a value is one of that type. The value of a damaged record isn't, and reading it is kCorrupted.
bool IsTagValue(TagType type, EntryRecords::Bytes value);
[[nodiscard]] int ReadNamedTag(const EntryRecords::Record& record, NamedTag* tag);

// Whether users may give an entry this tag by its number: kInvalidParameter for the engine's, and for a value that isn't
// what a named tag's number stands for.
[[nodiscard]] int VaultCheckUserTag(uint16_t tag, EntryRecords::Bytes value);

// kTagNotFound when none has that name, kInvalidParameter for one that none can have.
[[nodiscard]] int VaultNamedTagFind(const EntryRecords& records, TagRange range, std::u16string_view name,
                                    bool exact_case, NamedTag* found);

std::u16string LoadTagText(EntryRecords::Bytes units);

}  // namespace tarn::vault
