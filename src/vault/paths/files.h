// Files and alternate streams of an open container, by path. What is opened here is used through
// data/stream_handle.h.
#pragma once

#include <string_view>

#include "vault/data/stream_handle.h"
#include "vault/paths/paths.h"

namespace tarn::vault {

struct FileRequest {
  StreamRights rights = {.writes = true};
  bool overwrite = false;  // an old file of that name makes way; its attributes stay
  EntryRights entry = {};
  uint8_t encryption = 0;  // how the password encrypts the file; without both, the container's default does
  Password password = {};
  CompressionRecord compression = {};

  // The file is made with the first flush of its data, in one transaction; a crash before leaves none. Others find it
  // all the same: whoever asks for its name has that happen.
  bool made_at_flush = false;
};

// Makes a file or stream and opens it; kNameExists when there is something else, or anything without `overwrite`.
[[nodiscard]] int VaultOpenFileByPath(VaultHandle& handle, std::u16string_view path, const FileRequest& file,
                                      StreamOwner* stream);

// Opens one that exists. Links are followed.
[[nodiscard]] int VaultOpenFileEx(VaultHandle& handle, std::u16string_view path, const StreamRights& rights,
                                  Password password, StreamOwner* stream);

// The data of the root folder itself.
[[nodiscard]] int VaultOpenRootData(VaultHandle& handle, StreamOwner* stream);

// Two files, or two streams, change their data and how it is encrypted and compressed. Nobody may have them open.
[[nodiscard]] int VaultExchangeFileData(VaultHandle& handle, std::u16string_view first,
                                        Password first_password, std::u16string_view second,
                                        Password second_password);

}  // namespace tarn::vault
