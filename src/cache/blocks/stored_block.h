// One block as it is stored: its bytes, in a file of the container or, with `StoreDataInFiles`, in one beside it, and the
// marks that say which of them count. The file in the container has
//
//   tag 0x8000            2 when the whole block is here, 1 for a part; a block without it is empty
//   tag 0x8001            1 when some bytes are changed; 2 when all that are here count as changed
//   :available, :changed  the masks; missing where the tags say it all
//
// Bytes that were written can be on the disk at any time, also without a Save: the container writes them when it compacts
// or closes. Only a Save changes the marks. The block's lock guards all this.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "cache/base/totals.h"
#include "cache/blocks/masks.h"
#include "vault/storage/block_file_stream.h"
#include "vault/storage/vault_storage.h"

namespace tarn {

// Where the blocks of a file are.
struct BlockFolder {
  vault::VaultStorage& vault;  // its separator is '/'
  std::u16string path;         // in the container
  int32_t block_size = 0;
  bool is_local = false;              // the file has no backend
  std::u16string data_location = {};  // the folder for data outside the container, if that is wanted
  // Of the last save in the background that failed, until somebody was told.
  mutable std::atomic<int> save_error{0};
  mutable FileTotals totals{};
};

using BlockFolderPtr = std::shared_ptr<const BlockFolder>;

class StoredBlock {
 public:
  StoredBlock(const BlockFolder& folder, std::u16string name);

  const std::u16string& name() const { return name_; }

  // kCorrupted for marks that contradict each other. Until then the block counts as new.
  [[nodiscard]] int Load(BlockMasks* masks);

  // All bytes written so far, these marks and more, or nothing of the marks.
  [[nodiscard]] int Save(const BlockMasks& masks, const vault::TreeWork& more);
  // From now on whoever loads the block takes all its bytes for changed.
  [[nodiscard]] int SaveAsChanged();

  // Fewer bytes only at the end of what was ever written.
  [[nodiscard]] int Read(int32_t offset, std::span<uint8_t> buffer, int32_t* read);
  [[nodiscard]] int Write(int32_t offset, std::span<const uint8_t> bytes);
  // Since the last Save: the container may have older bytes, whatever the marks say.
  bool WasWritten() const { return was_written_; }
  // On the disk, for writing them next. The container finds its own when it is written.
  [[nodiscard]] int FindRoom(int32_t offset, std::span<const uint8_t> bytes);

  void Close();  // what follows opens it again
  [[nodiscard]] int Delete(vault::Safe safe = vault::Safe::kNow);

 private:
  [[nodiscard]] int Open();
  [[nodiscard]] int Seek(int32_t offset);
  void SkipHole(int32_t* offset, std::span<const uint8_t>* bytes);
  ExportedStream& Data() {
    if (data_file_ != nullptr) return *data_file_;
    return *file_;
  }
  [[nodiscard]] int LoadTags(int64_t* fullness, int64_t* changed) const;
  [[nodiscard]] int LoadMask(std::u16string_view stream, BitMask* mask, bool* exists) const;
  [[nodiscard]] int CompareWithData(BlockMasks* masks) const;
  [[nodiscard]] int SaveGaps();
  int Report(const char* line, int error) const;

  const BlockFolder& folder_;
  const std::u16string name_;
  const std::u16string path_;
  bool is_new_ = true;             // what a file outside the container may have is older, and nobody's
  bool may_be_unflushed_ = false;  // changes in such a file, by who was killed; a power cut could take them
  bool was_written_ = false;
  std::optional<BlockMasks> left_;  // when others cut such a file: the container has yet to hear of it
  std::unique_ptr<vault::VaultStream> file_;
  std::unique_ptr<vault::BlockFileStream> data_file_;
};

}  // namespace tarn
