// Folders, links and names of an open container, by path. Paths use the container's separator, the slash or the
// backslash; "file:stream" is an alternate stream of a file. Each call takes effect as a whole, and survives a power
// cut once it has returned 0, unless it says `safe`.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/handle/handle.h"
#include "vault/paths/tags.h"

namespace tarn::vault {

struct EntryRights {
  uint32_t attributes = 0;  // EntryAttribute
  uint32_t mode = 0;        // as POSIX has it; 0 = everything is allowed
  uint32_t owner = 0;
  uint32_t group = 0;
};

// `exists` is false as well when the entry has none of the attributes, if there are any to look for; `differs` then
// tells that there is something else.
[[nodiscard]] int VaultFileExists(VaultHandle& handle, std::u16string_view path, bool follow_link,
                                  uint32_t attributes, bool* exists, bool* differs = nullptr);

[[nodiscard]] int VaultCheckDirectoryEntries(VaultHandle& handle, std::u16string_view path, bool* is_empty);

// It has the tags from the start.
[[nodiscard]] int VaultCreateDirectory(VaultHandle& handle, std::u16string_view path,
                                       const EntryRights& rights, std::span<const FileTag> tags = {},
                                       Safe safe = Safe::kNow);

// Returns when all changes are safe that were made before.
[[nodiscard]] int VaultAwaitChanges(VaultHandle& handle);

// With all missing folders above it. One that exists stays as it is.
[[nodiscard]] int VaultCreateDirectories(VaultHandle& handle, std::u16string_view path,
                                         const EntryRights& rights);

// A file, stream, link or empty folder that nobody has open.
[[nodiscard]] int VaultDeleteFile(VaultHandle& handle, std::u16string_view path, Safe safe = Safe::kNow);
[[nodiscard]] int VaultDeleteDirectory(VaultHandle& handle, std::u16string_view path);

// `replace` deletes what has the new name; `defer` allows that even when somebody has it open, who can go on with
// it until he closes it.
[[nodiscard]] int VaultMoveFile(VaultHandle& handle, std::u16string_view path, std::u16string_view new_path,
                                bool replace, bool defer);

// A link that exists gets the new target.
[[nodiscard]] int VaultCreateLink(VaultHandle& handle, std::u16string_view path, std::u16string_view target,
                                  const EntryRights& rights);

// The target as it was given, and the whole path that it leads to. `size` is in bytes; afterwards it is what the
// text takes with its terminator. kBufferTooSmall when that is more; without a buffer nothing is copied. The first
// one is content with a buffer that has no room for the terminator.
[[nodiscard]] int VaultGetLinkTarget(VaultHandle& handle, std::u16string_view path, char16_t* buffer,
                                     uint32_t* size);
[[nodiscard]] int VaultResolveLink(VaultHandle& handle, std::u16string_view path, char16_t* buffer,
                                   uint32_t* size);

}  // namespace tarn::vault
