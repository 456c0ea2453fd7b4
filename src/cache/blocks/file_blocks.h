// The bytes of a cached file that are here: those in its blocks, and a range that reads as zeros and has no blocks yet.
// What is neither is missing, and the backend has it.
//
//   size_t read = 0;
//   if (int error = blocks.Read(position, buffer, &read)) return error;      // stops at the first missing byte
//   if (read < buffer.size()) …                                              // the reader gets the rest, then once more
//
// Any thread may call, with no lock behind `reader` held (locks.h). Bytes of the application, zeros and marks change one at a
// time, under the writer's lock. The file's size is the owner's: it gives positions inside of it, and after it became smaller
// calls CutAt before it grows again. Changes of bytes, zeros and marks return an error also when memory runs out.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "cache/blocks/block.h"
#include "cache/blocks/file_properties.h"
#include "cache/blocks/open_cache.h"

namespace tarn {

// What becomes of a file's blocks when it is closed. What has changes is kept but for kNothing.
enum class KeepBlocks {
  kAll = 0,
  kIfChanged = 1,      // all when there are changes, else none
  kChangedBlocks = 2,  // those that have changes
  kNothing = 3,
};

class FileBlocks {
 public:
  FileBlocks(OpenCache& cache, BlockFolderPtr folder);

  // Of a closed file, which nobody else uses meanwhile.

  // All that the container has. What lies beyond the size is cut. Bytes in a block win over zeros, since a crash can leave
  // the range as it was before they were written.
  [[nodiscard]] int Load(int64_t size, FileRange zeros);
  // From here on there are no blocks in memory, unless one can't be saved: then they stay, and it can be tried again. What
  // is stored of Zeros() has to be right before blocks go: those would be zeros again.
  [[nodiscard]] int Unload(KeepBlocks keep, vault::Safe deletes = vault::Safe::kNow);
  // Counts what the container has of a file that isn't loaded, for the totals below; no block stays in memory.
  [[nodiscard]] int CountStored(int64_t size, FileRange zeros);

  // Bytes.

  [[nodiscard]] int Read(int64_t position, std::span<uint8_t> buffer, size_t* read);
  // What comes from the backend fills only what is missing.
  [[nodiscard]] int Store(int64_t position, std::span<const uint8_t> bytes, ByteSource source);
  [[nodiscard]] int StoreZeros(FileRange range, ByteSource source);
  // The bytes are missing from then on, whether they were changed or not. On the disk they are gone with the next Save.
  [[nodiscard]] int Drop(FileRange range);
  [[nodiscard]] int CutAt(int64_t size) { return Drop({size, INT64_MAX}); }

  // The first missing run in the range, cut at its end; empty when all is here.
  FileRange NextMissing(FileRange range) const;
  std::vector<FileRange> MissingRuns(FileRange range) const;
  bool IsHere(FileRange range) const { return NextMissing(range).IsEmpty(); }

  // There is one range of zeros: a new one that doesn't follow it makes blocks of the smaller.
  [[nodiscard]] int AddZeros(FileRange range);
  FileRange Zeros() const;

  // Drops unchanged blocks, the one unused for longest first, until no more than the limit are left or none can go. Zeros()
  // as for Unload.
  [[nodiscard]] int DropUnchanged(size_t limit, size_t* dropped);

  // Marks. Changed bytes are those that the backend doesn't have yet, and zeros count among them.

  [[nodiscard]] int MarkChanged(FileRange range);  // as far as they are here
  [[nodiscard]] int MarkUnchanged(FileRange range);
  std::vector<FileRange> ChangedRanges() const;  // in order, without the zeros
  bool HasChanges(FileRange range) const;

  // While the backend is given other bytes: see CacheBlock. Blocks that a reader may fill meanwhile have to be made before.
  [[nodiscard]] int MakeBlocks(FileRange range);
  [[nodiscard]] int BeginReplacing(FileRange range);
  void EndReplacing(FileRange range, bool is_unknown);

  bool HasUnsavedBytes(FileRange range) const;  // in its blocks
  // All blocks, with up to eight at a time; the first failure, after all were tried. Without one `more` can go with the
  // last.
  [[nodiscard]] int Save(const vault::TreeWork& more = {});

  size_t Count() const;  // in memory
  // Kept while they change, and after Unload.
  size_t ChangedCount() const { return folder_->totals.changed_blocks(); }
  int64_t AvailableBytes() const { return folder_->totals.cached_bytes(); }
  int64_t ChangedBytes() const { return folder_->totals.changed_bytes(); }

 private:
  using BlockPtr = std::shared_ptr<CacheBlock>;
  struct Held {
    explicit Held(BlockPtr held) : block(std::move(held)) {}
    const BlockPtr block;
    mutable std::atomic<uint64_t> last_use{UINT64_MAX};  // tick
  };
  using HeldBlocks = std::map<int64_t, Held>;  // by start

  int64_t StartOf(int64_t position) const { return position - position % folder_->block_size; }
  [[nodiscard]] int FindStored(std::vector<std::u16string>* names) const;
  [[nodiscard]] int OpenStored(const std::u16string& name, std::unique_ptr<CacheBlock>* block) const;
  std::vector<BlockPtr> AllBlocks() const;

  // StorePart does the first block's part, or nothing: then it has made the block for the next try.
  [[nodiscard]] int StorePart(int64_t position, std::span<const uint8_t> bytes, ByteSource source,
                              int64_t* stored);
  [[nodiscard]] int FindRoom(int64_t position, std::span<const uint8_t> bytes);
  [[nodiscard]] int StoreParts(int64_t position, std::span<const uint8_t> bytes, ByteSource source);
  [[nodiscard]] int FillWithZeros(FileRange range, ByteSource source);
  [[nodiscard]] int MakeEdgeOfZeros(FileRange range);
  void TakeFromZeros(FileRange range);

  // With the lock held; for SetZeros to write.
  [[nodiscard]] int ReadPart(int64_t position, std::span<uint8_t> buffer, int64_t* read) const;
  FileRange NextHere(FileRange range) const;
  template <typename Work>
  [[nodiscard]] int ForEachBlock(FileRange range, const Work& work) const;
  void NoteUse(const Held& held, CacheUse use) const;
  void SetZeros(FileRange zeros);

  OpenCache& cache_;
  const BlockFolderPtr folder_;

  mutable CacheRwLock lock_{
      LockPlace::kBlocks};  // guards all below; held to write when the map or the range changes
  HeldBlocks blocks_;
  FileRange zeros_;
};

}  // namespace tarn
