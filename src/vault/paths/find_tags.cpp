/*
 * Steps through the named values of an entry without keeping a position. Each step reads the
 * records afresh and takes the first in the range whose number is not yet in shown. The path is
 * resolved once; later steps go by the open entry in the state. A step that fails, or finds
 * nothing more, clears the state.
 */
#include "vault/paths/find_tags.h"

#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault {

int VaultFindTagsFirst(VaultHandle& handle, std::u16string_view path, TagRange range, bool with_values,
                       VaultFindTagsState* state) {
  *state = {};
  const int error = VaultReadTree(handle, [&](VaultTx& tx) {
    ResolvedPath place;
    if (int failed = VaultResolvePath(handle, tx, path, LastName::kEntry, &place)) return failed;
    state->entry = VaultEntryOpenNode(*handle.entries, place.entry);
    return 0;
  });
  if (error != 0) return error;
  state->range = range;
  state->with_values = with_values;
  return VaultFindTagsNext(handle, state);
}

int VaultFindTagsNext(VaultHandle& handle, VaultFindTagsState* state) {
  if (!state->entry) return VaultError::kTagNotFound;
  // The open entry belongs to one table, so a handle that has been given another one since is
  // refused like a closed one.
  const bool is_same = handle.is_open && state->entry->table == handle.entries;
  const auto read_next = [&](VaultTx& tx) {
    EntryRecords records;
    if (int error = VaultEntryRead(*handle.entries, tx, state->entry->entry, &records)) return error;
    for (const EntryRecords::Record& record : records.List(state->range.first, state->range.last)) {
      // With numbers 5, 6 and 9 and only 5 shown, 6 is next.
      if (state->shown.contains(record.tag)) continue;
      NamedTag tag;
      if (int error = ReadNamedTag(record, &tag)) return error;
      state->shown.insert(record.tag);
      state->name = std::move(tag.name);
      state->type = tag.type;
      state->size = static_cast<uint32_t>(tag.value.size());
      if (state->with_values) state->value.assign(tag.value.begin(), tag.value.end());
      return 0;
    }
    return int{VaultError::kTagNotFound};
  };
  const int error = is_same ? VaultReadTree(handle, read_next) : int{VaultError::kFileClosed};
  if (error != 0) VaultFindTagsClose(state);
  return error;
}

void VaultFindTagsClose(VaultFindTagsState* state) {
  *state = {};
}

}  // namespace tarn::vault
