// What an open container consists of. For the engine's own folders.
#pragma once

#include <optional>

#include "vault/data/file_data.h"
#include "vault/entries/entry_table.h"
#include "vault/handle/handle.h"
#include "vault/handle/mount.h"
#include "vault/handle/page_types.h"

namespace tarn::vault {

enum class IoMode { kNone, kDiskFile, kPartFiles, kMemory, kCallbacks, kOther };

struct VaultHandle {
  VaultOptions options;
  uint64_t made_at = 0;  // tells a search handle that this one was closed and used again

  IoMode io_mode = IoMode::kNone;
  std::unique_ptr<VaultIo> io;
  std::u16string name;
  std::u16string folder;  // that holds the container's file
  uint32_t part_size = 0;

  bool is_open = false;
  bool read_only = false;
  std::optional<VaultRecognitionRecord> recognition;
  PageTypes page_types = {};  // tests of the page store bring their own; empty = those of folders and files
  PageDescriptors descriptors;
  std::unique_ptr<VaultMount> mount;
  EntryTablePtr entries;  // everything that has to do with folders and files

  VaultCryptHooks crypt;
  VaultCompressionHooks compression;
};

// The root folder. Nothing refers to its page, so it never moves.
uint32_t RootPage(const VaultHandle& handle);

// For the data of its files.
FileDataSettings DataSettings(const VaultHandle& handle);

}  // namespace tarn::vault
