// One block of a cached file: its bytes, and which of them are here and which were changed by the application. Any thread
// may call anything here, with no other block's lock held.
//
//   auto block = CacheBlock::Create(folder, position);
//   if (int error = block->Write(position, bytes, ByteSource::kApplication, &written)) return error;
//   return block->Save();                                      // bytes and marks are in the container, or neither
//
// After a crash a block is as it was saved last, but for bytes that were overwritten since: those may be old or new, and
// never count as unchanged. A Save that finds no space or memory, or that the disk refuses, keeps everything, and can be made
// again. After any other failure the block is loaded again as the container has it: what was not saved is lost, and the file
// has to say so.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "cache/base/locks.h"
#include "cache/blocks/saver.h"
#include "cache/blocks/stored_block.h"

namespace tarn {

enum class ByteSource {
  kApplication,  // the bytes are changed until the backend has them
  kBackend,      // only fills what is missing
};

class CacheBlock : public Savable {
 public:
  CacheBlock(BlockFolderPtr folder, std::u16string name, int64_t start);

  // A block that the container doesn't have, around this position. One of a local file is here from the start, and changed.
  static std::unique_ptr<CacheBlock> Create(const BlockFolderPtr& folder, int64_t position);
  // One that it has. kInvalidValue for a name that no block can have.
  [[nodiscard]] static int OpenByName(const BlockFolderPtr& folder, const std::u16string& name,
                                      std::unique_ptr<CacheBlock>* block);

  const std::u16string& name() const { return stored_.name(); }
  int64_t start() const { return start_; }
  int64_t end() const { return start_ + folder_->block_size; }  // the first byte behind it

  // From a position in the block on, up to its end. Reading also stops at the first byte that is not here.
  [[nodiscard]] int Read(int64_t position, std::span<uint8_t> buffer, int32_t* read);
  // After a failure only unchanged bytes of the range are gone: they may be half overwritten, and the backend has them.
  [[nodiscard]] int Write(int64_t position, std::span<const uint8_t> bytes, ByteSource source,
                          int32_t* written);

  // For a write that comes next, so that it does all or nothing where it has several blocks.
  [[nodiscard]] int FindRoom(int64_t position, std::span<const uint8_t> bytes);

  void MarkUnchanged(int64_t position, int32_t count);             // the backend has them
  [[nodiscard]] int MarkChanged(int64_t position, int32_t count);  // as far as they are here
  [[nodiscard]] int Drop(int64_t start, int64_t end);              // from the disk with the next Save
  [[nodiscard]] int Clear(vault::Safe safe = vault::Safe::kNow);   // drops everything, at once

  // The backend is given other bytes for a range, and the cache gets them afterwards. A crash in between leaves it without
  // those that are unchanged, and so does the end when it is unknown what the backend has taken.
  [[nodiscard]] int BeginReplacing(int64_t start, int64_t end);
  void EndReplacing(int64_t start, int64_t end, bool is_unknown);

  // The first bytes that are here, or changed, at or after a position.
  bool AvailableRun(int64_t position, int64_t* start, int32_t* length) const;
  bool ChangedRun(int64_t position, int64_t* start, int32_t* length) const;
  int32_t AvailableBytes() const;
  int32_t ChangedBytes() const;
  // Also when nobody knows, because the block can't be loaded or is being replaced.
  bool HasChanges() const;

  bool NeedsSave() const;
  bool HasUnsavedBytes() const;  // of the application's: a crash would leave older ones
  [[nodiscard]] int Save() override { return SaveWith({}); }
  // Together with `more`, unless there is nothing to store.
  [[nodiscard]] int SaveWith(const vault::TreeWork& more);
  [[nodiscard]] int CloseStream() override;
  void NoteFailedSave(int error) override { folder_->save_error = error; }

 private:
  // With the lock held:
  [[nodiscard]] int LoadProperties();
  [[nodiscard]] int SaveChanges(const vault::TreeWork& more = {}, vault::Safe deletes = vault::Safe::kNow);
  [[nodiscard]] int AfterFailedSave(int error);
  [[nodiscard]] int RetrySave();
  [[nodiscard]] int AwaitFailedSave();
  [[nodiscard]] int Overwrite(int32_t first, std::span<const uint8_t> bytes);
  [[nodiscard]] int FillMissing(int32_t first, std::span<const uint8_t> bytes);
  bool FindRun(const BitMask& mask, int64_t position, int64_t* start, int32_t* length) const;
  bool IsSavedAsUnchanged(int32_t first, int32_t count) const;
  BlockMasks MasksToSave() const;
  int32_t OffsetOf(int64_t position) const;
  void Count();

  const BlockFolderPtr folder_;
  const int64_t start_;

  mutable CacheMutex mutex_{LockPlace::kBlock};  // guards all below
  StoredBlock stored_;
  BlockMasks masks_;
  BlockMasks saved_;  // what a crash would leave
  std::vector<ByteRun> being_replaced_;
  bool is_loaded_ = true;
  bool has_unsaved_bytes_ = false;
  bool is_dirty_ = false;    // a Save has something to do
  bool has_failed_ = false;  // a Save: the container may have done it, but in its memory alone
  BlockCounts counted_;      // in the folder's totals
};

}  // namespace tarn
