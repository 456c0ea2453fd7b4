// What the container knows of a cached file besides its blocks: tags of the file's folder.
//
//   0x8000  id, UTF-16            0x8010  when it was closed last       0x8020  start and
//   0x8001  size                  0x8011  when to delete it             0x8021  last byte of what reads as zeros
//   0x8002  local, if it is       0x8003  pinned, if it is
//   0x8005  1 from when the file was cut until the next save
//
// Numbers have 8 bytes, little-endian; times are seconds since 1970. A missing tag means the value it has here.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "vault/storage/vault_storage.h"

namespace tarn {

// Bytes from `start` to before `end`; none of them when they are equal.
struct FileRange {
  int64_t start = 0;
  int64_t end = 0;

  bool IsEmpty() const { return start >= end; }
  int64_t length() const { return end - start; }
  bool operator==(const FileRange&) const = default;
};

int64_t SecondsSince1970();

struct FileProperties {
  static constexpr uint16_t kIdTag = 0x8000;
  static constexpr int64_t kNeverUnloaded = INT64_MIN + 1;
  static constexpr int64_t kNeverPurged = INT64_MAX;

  std::u16string id = {};
  int64_t size = 0;
  bool is_local = false;  // the file has no backend
  bool is_pinned = false;
  bool was_cut = false;  // what was written since isn't saved, and the backend doesn't know the size
  int64_t last_unload = kNeverUnloaded;
  int64_t purge_after = kNeverPurged;
  FileRange zeros = {};  // where no block has bytes, and the backend isn't asked

  bool operator==(const FileProperties&) const = default;
  // Nobody has to wait for these: without its times a file only goes earlier or later, and having been cut it only counts
  // longer as changed.
  bool CanReplaceLater(const FileProperties& saved) const;
};

bool IsPropertyTag(uint16_t tag);  // not for the application to change

// kFileNotFound for a folder without an id, kInvalidValue for tags that make no sense. Any other error is the container's.
[[nodiscard]] int LoadFileProperties(vault::VaultStorage& vault, const std::u16string& folder,
                                     FileProperties* properties);
// All of them in one transaction; the second one makes the folder in it.
[[nodiscard]] int SaveFileProperties(vault::VaultStorage& vault, const std::u16string& folder,
                                     const FileProperties& properties, vault::Safe safe);
[[nodiscard]] int CreateFileFolder(vault::VaultStorage& vault, const std::u16string& folder,
                                   const FileProperties& properties, vault::Safe safe);
// The same after saving something else, which can take them along in its last transaction (VaultStream::Save).
using SaveBefore = std::function<int(const vault::TreeWork& properties)>;
[[nodiscard]] int SaveFileProperties(vault::VaultStorage& vault, const std::u16string& folder,
                                     const FileProperties& properties, vault::Safe safe,
                                     const SaveBefore& save_before);

}  // namespace tarn
