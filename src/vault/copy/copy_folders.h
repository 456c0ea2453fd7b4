// Copies whole folders from the disk into a container, and out of it again.
//
//   FolderCopy copy{.mask = u"*.txt", .flags = CopyFlag::kTree | CopyFlag::kReplace};
//   return VaultImportFolder(handle, u"/home/me/texts", u"/texts", copy);
//
// A link to a file is copied as that file; one to a folder is left out, and so is what is neither file nor folder. A
// file that is replaced stays whole until the new one is complete.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "vault/crypt/password.h"
#include "vault/paths/paths.h"
#include "vault/records/entry_records.h"

namespace tarn::vault {

struct CopyFlag {
  enum : uint32_t {
    kReplace = 0x2,  // files that exist; otherwise they are kept
    kUpdate = 0x1,   // replaces those that are not newer than their source
    kTree = 0x10000,
    kOneLevel = 0x20000,     // the files of the folder itself, and its folders without what is in them
    kOnlyFolders = 0x40000,  // the tree without files
    kWithoutData = 0x80000,  // the tree with empty files
    kCallHooks = 0x40000000,
  };
};

// Sources and targets are whole paths. Any error ends the copy.
struct CopyHooks {
  // May change the rights, but not what makes the entry a file or folder, and whether it is skipped; a folder then is
  // with all that is in it.
  std::function<int(std::u16string_view source, std::u16string_view target, EntryRights* rights,
                    bool target_exists, bool* skip)>
      before = {};
  std::function<int(std::u16string_view source, std::u16string_view target, const EntryRights& rights)>
      after = {};
};

struct CopyStep {
  enum : uint32_t {
    kCopied = 17,    // after each file or folder, and each piece of an imported file
    kExporting = 18  // after each piece of an exported file
  };
};

struct FolderCopy {
  std::u16string_view mask = u"*";  // of files
  uint32_t flags = CopyFlag::kTree;
  Password password = {};  // of the files in the container
  uint8_t encryption = 0;  // this and the compression are for imported files; without a password either, the
                           // container's default holds
  CompressionRecord compression = {};
  CopyHooks hooks = {};
  std::function<void(uint32_t step, std::u16string_view source, bool* cancel)> progress = {};
};

// kInterrupted after a cancel: what was copied stays, also the beginning of a new file. kInvalidName for a name that
// would lead elsewhere on the other side.
[[nodiscard]] int VaultImportFolder(VaultHandle& handle, std::u16string_view disk_folder,
                                    std::u16string_view folder, const FolderCopy& copy);
[[nodiscard]] int VaultExportFolder(VaultHandle& handle, std::u16string_view folder,
                                    std::u16string_view disk_folder, const FolderCopy& copy);

}  // namespace tarn::vault
