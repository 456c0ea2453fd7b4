// What an entry is: its attributes, rights and times, and how its data is kept. Links at the end of a path are
// followed. What only the engine decides about an entry stays as it is.
#pragma once

#include <cstdint>
#include <string_view>

#include "vault/crypt/password.h"
#include "vault/data/stream_handle.h"
#include "vault/handle/handle.h"
#include "vault/records/entry_records.h"

namespace tarn::vault {

struct EntryField {
  enum : uint32_t {
    kAttributes = 0x1,
    kMode = 0x2,
    kOwner = 0x4,
    kGroup = 0x8,
    kCreated = 0x10,
    kModified = 0x20,
    kAccessed = 0x40,
    kChanged = 0x80,
    kFifthTime = 0x100,
  };
};

// Takes these fields from `values`. Attributes and mode say both whether an entry may be written: whichever is set
// alone takes the other along.
[[nodiscard]] int VaultSetEntryInfo(VaultHandle& handle, std::u16string_view path, uint32_t fields,
                                    const EntryHeader& values);

// The same for what a stream is open on, once its data is on the disk.
[[nodiscard]] int VaultSetStreamInfo(VaultStreamHandle& stream, uint32_t fields, const EntryHeader& values);

// A folder hands its compression down to what is made in it.
[[nodiscard]] int VaultSetFileCompression(VaultHandle& handle, std::u16string_view path,
                                          const CompressionRecord& compression, Password password);
[[nodiscard]] int VaultSetFileEncryption(VaultHandle& handle, std::u16string_view path, Password password,
                                         uint8_t mode, Password new_password);
[[nodiscard]] int VaultSetFileSize(VaultHandle& handle, std::u16string_view path, uint64_t size,
                                   Password password);

}  // namespace tarn::vault
