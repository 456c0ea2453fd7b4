// Values that users attach to the entries of a container, by number. Numbers from 0xF000 up are the engine's: they
// can be read, but setting or deleting them is refused.
#pragma once

#include <functional>
#include <span>
#include <string_view>
#include <vector>

#include "vault/entries/entry_table.h"
#include "vault/handle/handle.h"

namespace tarn::vault {

using TagBytes = std::span<const uint8_t>;

// kTagNotFound for a tag that the entry doesn't have. When the buffer is too small, `size` becomes what the value
// takes, with kBufferTooSmall.
[[nodiscard]] int VaultGetFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag, void* buffer,
                                  uint32_t* size);
[[nodiscard]] int VaultGetFileTagInfo(VaultHandle& handle, std::u16string_view path, uint16_t tag,
                                      bool* exists, uint32_t* size);

[[nodiscard]] int VaultSetFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag,
                                  TagBytes value);

// All or none of them.
struct FileTag {
  uint16_t tag = 0;
  TagBytes value = {};
  bool is_deleted = false;  // one that is missing stays so
};
[[nodiscard]] int VaultSetFileTags(VaultHandle& handle, std::u16string_view path,
                                   std::span<const FileTag> tags, Safe safe = Safe::kNow);
// In somebody else's transaction, with the tree locked. kSharingViolation when the entry is open.
[[nodiscard]] int VaultSetFileTags(VaultHandle& handle, VaultTx& tx, std::u16string_view path,
                                   std::span<const FileTag> tags);

[[nodiscard]] int VaultDeleteFileTag(VaultHandle& handle, std::u16string_view path, uint16_t tag);

// Calls the visitor for each tag from `first` to `last`, in the order of the records, until it returns an error.
[[nodiscard]] int VaultTagIterate(VaultHandle& handle, std::u16string_view path, uint16_t first,
                                  uint16_t last,
                                  const std::function<int(uint16_t tag, TagBytes value)>& visit);

}  // namespace tarn::vault
