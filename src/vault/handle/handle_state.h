// What an open container consists of. For the engine's own folders.
#pragma once

#include <mutex>
#include <optional>

#include "vault/base/os.h"
#include "vault/data/file_data.h"
#include "vault/entries/entry_table.h"
#include "vault/handle/auto_compaction.h"
#include "vault/handle/handle.h"
#include "vault/handle/mount.h"
#include "vault/handle/options.h"
#include "vault/handle/page_types.h"

namespace tarn::vault {

enum class IoMode { kNone, kDiskFile, kPartFiles, kMemory, kCallbacks, kOther };

// For files that are made or opened without a password of their own.
struct FileEncryptionDefaults {
  uint8_t mode = 0;
  std::vector<uint8_t> opens, encrypts;

  FileEncryptionDefaults() = default;
  ~FileEncryptionDefaults() { Set(0, {}, {}); }
  void Set(uint8_t new_mode, Password new_opens, Password new_encrypts) {
    VaultWipeMemory(opens.data(), opens.size());
    VaultWipeMemory(encrypts.data(), encrypts.size());
    mode = new_mode;
    opens.assign(new_opens.begin(), new_opens.end());
    encrypts.assign(new_encrypts.begin(), new_encrypts.end());
  }
};

struct VaultHandle {
  VaultOptions options;
  uint64_t made_at = 0;  // tells a search handle that this one was closed and used again

  IoMode io_mode = IoMode::kNone;
  std::unique_ptr<VaultIo> io;
  std::u16string name;
  std::u16string folder;  // that holds the container's file, if it is one
  VaultSpaceQuery space_query;
  uint32_t part_size = 0;

  bool is_open = false;
  bool read_only = false;
  bool purges = true;  // what a crash left of deleted files; one that is repaired may be too damaged for that
  std::optional<VaultRecognitionRecord> recognition;
  PageTypes page_types = {};  // tests of the page store bring their own; empty = those of folders and files
  PageDescriptors descriptors;
  std::unique_ptr<VaultMount> mount;
  EntryTablePtr entries;  // everything that has to do with folders and files

  std::optional<uint32_t> compact_percent;  // instead of the usual one
  std::function<bool()> may_compact;
  std::atomic<uint32_t> compact_delay = 0;  // milliseconds of rest; 0 = no thread
  CompactionThreadHooks compaction_hooks;
  std::unique_ptr<AutoCompaction> compaction;

  std::mutex key_lock;  // held while the container's password is checked or changed; guards the rest
  VaultCryptHooks crypt;
  VaultCompressionHooks compression;
  FileKeyCache file_keys;
  FileEncryptionDefaults file_encryption;
};

// Waits for everybody who works in the container, and has written back what they left. Only closing or mounting it
// anew can follow.
[[nodiscard]] int VaultStopWork(VaultHandle& handle);

// Closes what is mounted and mounts it anew, with the key that it was waiting for.
[[nodiscard]] int VaultMountAgain(VaultHandle& handle, PageCipherPtr cipher);

// Has a closed container forget what commits a crash left unfinished, where they can't be finished. Whatever they
// changed is then half there, for a repair, and the container says that it is damaged.
[[nodiscard]] int VaultForgetCommits(VaultHandle& handle, const std::u16string& name);

inline bool IsOnDisk(const VaultHandle& handle) {
  return handle.io_mode == IoMode::kDiskFile || handle.io_mode == IoMode::kPartFiles;
}

// The root folder. Nothing refers to its page, so it never moves.
uint32_t RootPage(const VaultHandle& handle);

// For the data of its files.
FileDataSettings DataSettings(VaultHandle& handle);

}  // namespace tarn::vault
