// The bytes of a cached file that are here: those in its blocks, and a range that reads as zeros and has no blocks yet.
// What is neither is missing, and the backend has it.
//
//   size_t read = 0;
//   if (int error = blocks.Read(position, buffer, &read)) return error;      // stops at the first missing byte
//   if (read < buffer.size()) …                                              // the reader gets the rest, then once more
//
// Any thread may call, with no lock behind `blocks` held (locks.h). The file's size is the owner's: it gives positions
// inside of it, and after it became smaller calls CutAt before it grows again.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "cache/block.h"
#include "cache/file_properties.h"
#include "cache/open_cache.h"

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
  FileBlocks(OpenCache& cache, BlockFolderPtr folder) : cache_(cache), folder_(std::move(folder)) {}
  ~FileBlocks();

  // Of a closed file, which nobody else uses meanwhile.

  // All that the container has. What lies beyond the size is cut. Bytes in a block win over zeros, since a crash can leave
  // the range as it was before they were written.
  [[nodiscard]] int Load(int64_t size, FileRange zeros);
  // From here on there are no blocks in memory, unless one can't be saved: then they stay, and it can be tried again.
  [[nodiscard]] int Unload(KeepBlocks keep, int64_t size);
  // Whether the container has changed bytes of a file that isn't loaded; nothing is kept in memory. The counts are for
  // reports on it.
  [[nodiscard]] int FindChanges(int64_t size, int64_t* available_bytes, int64_t* changed_bytes) const;

  // Bytes.

  [[nodiscard]] int Read(int64_t position, std::span<uint8_t> buffer, size_t* read);
  // What comes from the backend fills only what is missing.
  [[nodiscard]] int Store(int64_t position, std::span<const uint8_t> bytes, ByteSource source);
  [[nodiscard]] int StoreZeros(FileRange range, ByteSource source);

  // The first missing run that begins in the range, cut at its end; empty when all is here.
  FileRange NextMissing(FileRange range) const;
  bool IsHere(FileRange range) const { return NextMissing(range).IsEmpty(); }

  // The range that is zeros is extended when the new one follows it, else stored first.
  [[nodiscard]] int AddZeros(FileRange range);
  FileRange Zeros() const;
  // Drops everything from there on. On the disk it is gone with the next Save.
  [[nodiscard]] int CutAt(int64_t size);
  // Drops unchanged blocks, the one unused for longest first, until no more than the limit are left or none can go.
  // `is_needed` tells whether somebody reads a block's range just now.
  [[nodiscard]] int DropUnchanged(size_t limit, const std::function<bool(FileRange)>& is_needed,
                                  size_t* dropped);

  // Marks. Changed bytes are those that the backend doesn't have yet; zeros among them get blocks.

  [[nodiscard]] int MarkChanged(FileRange range);
  [[nodiscard]] int MarkUnchanged(FileRange range);
  std::vector<FileRange> ChangedRanges() const;  // in order, without the zeros

  // All blocks, with up to eight at a time; the first failure, after all were tried.
  [[nodiscard]] int Save();

  // Kept while they change.
  size_t Count() const;
  size_t ChangedCount() const;
  int64_t AvailableBytes() const;
  int64_t ChangedBytes() const;

 private:
  using BlockPtr = std::shared_ptr<CacheBlock>;

  OpenCache& cache_;
  const BlockFolderPtr folder_;

  mutable CacheRwLock lock_;            // guards all below; held to write when the map or the range changes
  std::map<int64_t, BlockPtr> blocks_;  // by start
  FileRange zeros_;
};

}  // namespace tarn
