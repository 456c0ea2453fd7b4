// The named values of one entry, one by one.
//
//   VaultFindTagsState found;
//   int error = VaultFindTagsFirst(handle, u"file", kTypedTags, true, &found);
//   for (; error == 0; error = VaultFindTagsNext(handle, &found)) Show(found.name, found.value);
//   return error == VaultError::kTagNotFound ? 0 : error;
//
// One thread at a time uses a search. It shows no value twice, also when they change meanwhile. Its entry counts as
// open.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "vault/entries/entry_table.h"
#include "vault/handle/handle.h"
#include "vault/records/named_tag.h"

namespace tarn::vault {

struct VaultFindTagsState {
  std::u16string name;
  TagType type = TagType::kRaw;
  uint32_t size = 0;
  std::vector<uint8_t> value;  // empty unless values are asked for

  // For the search itself.
  EntryRef entry;
  TagRange range = {};
  bool with_values = false;
  std::set<uint16_t> shown;
};

// kTagNotFound when there is none, or none left.
[[nodiscard]] int VaultFindTagsFirst(VaultHandle& handle, std::u16string_view path, TagRange range,
                                     bool with_values, VaultFindTagsState* state);
// kFileClosed when the container was closed since the search began.
[[nodiscard]] int VaultFindTagsNext(VaultHandle& handle, VaultFindTagsState* state);
void VaultFindTagsClose(VaultFindTagsState* state);

}  // namespace tarn::vault
