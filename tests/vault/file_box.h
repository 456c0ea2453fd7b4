// A container on a disk in memory, and files in its root folder.
#pragma once

#include <doctest/doctest.h>

#include <string>

#include "vault/crash_store.h"
#include "vault/data/stream_handle.h"
#include "vault/entries/directory.h"
#include "vault/handle/handle_state.h"
#include "vault/upkeep/keys.h"

namespace tarn::vault::test {

using Bytes = std::vector<uint8_t>;

inline constexpr uint8_t kPassword[] = {'p', 'w'};

class FileBox {
 public:
  explicit FileBox(uint32_t page_size, std::shared_ptr<CrashDisk> on = std::make_shared<CrashDisk>(),
                   const VaultOptions& options = {}, uint8_t cipher = 0)
      : disk(std::move(on)), options_(options) {
    if (disk->Size() != 0) {
      error = Open();
      return;
    }
    MakeHandle();
    error = VaultFormat(*handle, {.page_size = page_size});
    if (error == 0 && cipher != 0) error = VaultSetEncryption(*handle, cipher, kPassword);
  }

  void Reopen() {
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    REQUIRE(Open() == 0);
  }

  // Makes the file if there is none of that name.
  int Open(std::u16string_view name, StreamOwner* stream, StreamRights rights = {.writes = true}) {
    StreamRequest request{.settings = DataSettings(*handle), .rights = rights};
    const int found = VaultChangeTree(*handle->entries, [&](VaultTx& tx) {
      FoundName file;
      int missing = VaultDirLookup(*handle->entries, tx, RootPage(*handle), name, &file);
      if (missing == VaultError::kFileNotFound)
        missing = VaultDirCreateEntry(*handle->entries, tx, RootPage(*handle), name,
                                      {.attributes = 1, .mode = 0100777}, &file.entry);
      if (missing == 0) request.entry = VaultEntryOpenNode(*handle->entries, file.entry);
      return missing;
    });
    return found != 0 ? found : VaultStreamCreate(std::move(request), stream);
  }

  int Delete(std::u16string_view name) {
    return VaultChangeTree(*handle->entries, [&](VaultTx& tx) {
      return VaultDirDelete(*handle->entries, tx, RootPage(*handle), name);
    });
  }

  BitmapCounts Counts() {
    REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
    return VaultBitmapCounts(*handle->mount->bitmap);
  }

  const std::shared_ptr<CrashDisk> disk;
  HandleOwner handle;
  int error = 0;

 private:
  void MakeHandle() {
    handle = VaultCreateHandle(options_);
    VaultUseIo(*handle, std::make_unique<CrashStore>(disk));
  }
  int Open() {
    MakeHandle();
    if (int failed = VaultOpenHandle(*handle, {})) return failed;
    return VaultChangePassword(*handle, kPassword);
  }

  const VaultOptions options_;
};

inline int ReadAll(VaultStreamHandle& stream, Bytes* bytes) {
  uint64_t size = 0;
  if (int error = VaultStreamGetSize(stream, &size)) return error;
  bytes->assign(size, 0xEE);
  size_t count = 0;
  const int error = VaultStreamReadAt(stream, 0, bytes->data(), bytes->size(), &count);
  return error == 0 && count != size ? int{VaultError::kSeekBeyondEnd} : error;
}

// Changes the file and what it should hold in the same random way.
inline int ChangeFile(VaultStreamHandle& stream, Bytes* model, size_t most, Dice& dice) {
  const uint32_t kind = dice.Roll(10);
  if (kind == 0) {
    const size_t size = dice.Roll(4) == 0 ? 0 : dice.Roll(static_cast<uint32_t>(most));
    model->resize(size);
    return VaultStreamSetSize(stream, size);
  }
  const size_t offset = dice.Roll(static_cast<uint32_t>(model->size() + (kind == 1 ? most / 4 : 1)));
  if (offset >= most) return 0;
  const size_t length = 1 + dice.Roll(static_cast<uint32_t>(std::min(most - offset, kind < 6 ? 600 : most)));
  Bytes bytes(length);
  const bool is_random = dice.Coin();
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(is_random ? dice.Roll(256) : 7 + kind);
  if (model->size() < offset + length) model->resize(offset + length);
  std::copy(bytes.begin(), bytes.end(), model->begin() + static_cast<ptrdiff_t>(offset));
  size_t count = 0;
  return VaultStreamWriteAt(stream, offset, bytes.data(), length, &count);
}

}  // namespace tarn::vault::test
