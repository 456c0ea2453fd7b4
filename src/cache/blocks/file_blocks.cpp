/*
 * Keeps the cached bytes of one file in blocks of equal size, held in a map by their start, and
 * beside them a single range of zeros that needs no blocks. A write goes from Store through
 * StoreParts to StorePart, which serves one block at a time and makes it when it is missing; Read
 * walks the same way with ReadPart. `lock_` guards the map and the range, so writing into a block
 * takes it only for reading. Steps such as MakeEdgeOfZeros and TakeFromZeros take the lock one
 * after the other and count on the callers to let one change run at a time.
 */
#include "cache/blocks/file_blocks.h"

#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/side_by_side.h"
#include "cache/base/without_throwing.h"
#include "platform/errors.h"
#include "vault/errors.h"

namespace tarn {
namespace {

constexpr uint64_t kNoteReadsAfter = 256;  // milliseconds: the saver needn't hear of each

// Ranges that don't meet give an end before the start: 10-20 and 30-40 make {30, 20}. Callers rely
// on IsEmpty being true for that.
FileRange Overlap(FileRange a, FileRange b) {
  return {std::max(a.start, b.start), std::min(a.end, b.end)};
}

int64_t SizeOf(std::span<const uint8_t> bytes) {
  return static_cast<int64_t>(bytes.size());
}

// Cut to what the span has, since `first` must not be asked for more. `most` must not be negative:
// the cast would make it huge.
template <typename Byte>
std::span<Byte> FirstOf(std::span<Byte> bytes, int64_t most) {
  return bytes.first(static_cast<size_t>(std::min<int64_t>(most, static_cast<int64_t>(bytes.size()))));
}

}  // namespace

FileBlocks::FileBlocks(OpenCache& cache, BlockFolderPtr folder) : cache_(cache), folder_(std::move(folder)) {
  folder_->totals.Join(cache.totals);
}

// Loading and unloading

int FileBlocks::FindStored(std::vector<std::u16string>* names) const {
  vault::VaultFindState state;
  bool found = false;
  int error = folder_->vault.FindFirst(folder_->path + u"/*", 0, vault::FindFlag::kName, &state, &found);
  for (; error == 0 && found; error = folder_->vault.FindNext(&state, &found))
    names->push_back(state.data.name);
  // A folder that is missing or has nothing in it is a file without blocks, not a failure.
  if (error == vault::VaultError::kFileNotFound || error == vault::VaultError::kPathNotFound) return 0;
  return VaultToCacheError(error);
}

// Null for what is no block; that goes.
int FileBlocks::OpenStored(const std::u16string& name, std::unique_ptr<CacheBlock>* block) const {
  int error = CacheBlock::OpenByName(folder_, name, block);
  // Only kInvalidValue leads to the deletion below. Any other failure goes to the caller and
  // leaves the stored file alone, as the block may be good.
  if (error != CacheError::kInvalidValue) return error;
  const std::u16string path = folder_->path + u'/' + name;
  CacheLog(LogLevel::kDetails, "\t\t\tdeleting %s", path);
  error = folder_->vault.DeleteFile(path);
  // A file that stays behind doesn't stop the load; the next one finds it again and tries once
  // more.
  if (error != 0) CacheLog(LogLevel::kErrors, "Failed to delete file %s. Reason: %d", path, error);
  return 0;
}

int FileBlocks::Load(int64_t size, FileRange zeros) {
  // The counts outlive Unload and opening a block adds to them, so without this a second Load
  // would count everything twice.
  folder_->totals.Reset();
  std::vector<std::u16string> names;
  if (int error = FindStored(&names)) return error;
  std::vector<std::unique_ptr<CacheBlock>> blocks(names.size());
  // Each turn fills only its own slot of `blocks`, so no lock is needed.
  if (int error = RunSideBySide(names.size(), [&](size_t i) { return OpenStored(names[i], &blocks[i]); }))
    return error;
  HeldBlocks found;
  for (std::unique_ptr<CacheBlock>& block : blocks) {
    if (block == nullptr) continue;
    CacheLog(LogLevel::kDetails,
             block->HasChanges() ? "\t\t\tblock is changed -> added" : "\t\t\tblock is not changed -> added");
    // std::move is only a cast here: start() is read before the map takes the block, in whatever
    // order the arguments are evaluated.
    found.try_emplace(block->start(), std::move(block));
  }
  {
    CacheWriteLock hold(lock_);
    blocks_.swap(found);
    // Not with SetZeros: the reset above has already taken the old range out of the totals, and it
    // would be subtracted a second time.
    zeros_ = {};
  }
  if (int error = CutAt(size)) return error;

  // What a crash has left of the zeros can be in pieces. One of them stays.
  const std::vector<FileRange> pieces = MissingRuns(Overlap(zeros, {0, size}));
  // The pieces are what no block has, which is right only while `zeros_` is still empty. With
  // zeros 0-100 and a block that has 40-50 they are 0-40 and 50-100: the second stays as the
  // range, the first becomes bytes.
  const auto longest = std::ranges::max_element(pieces, {}, &FileRange::length);
  for (const FileRange& piece : pieces)
    if (piece != *longest)
      if (int error = FillWithZeros(piece, ByteSource::kApplication)) return error;
  // Without pieces `longest` points to the end and must not be read.
  if (pieces.empty()) return 0;
  CacheWriteLock hold(lock_);
  SetZeros(*longest);
  return 0;
}

int FileBlocks::CountStored(int64_t size, FileRange zeros) {
  folder_->totals.Reset();
  {
    CacheWriteLock hold(lock_);
    // As in Load, cleared directly because the totals were just reset; SetZeros then adds the new
    // length in full.
    zeros_ = {};
    SetZeros(Overlap(zeros, {0, size}));
  }
  std::vector<std::u16string> names;
  if (int error = FindStored(&names)) return error;
  for (const std::u16string& name : names) {
    std::unique_ptr<CacheBlock> block;
    if (int error = OpenStored(name, &block)) return error;
    if (block == nullptr || block->end() <= size) continue;
    // Takes the bytes beyond the size out of the counts, which then agree with those after a Load.
    // The block itself goes at the end of the turn.
    if (int error = block->Drop(size, block->end())) return error;  // in memory only
  }
  return 0;
}

int FileBlocks::Unload(KeepBlocks keep, vault::Safe deletes) {
  const std::vector<BlockPtr> blocks = AllBlocks();
  // One changed block, or a range of zeros, is enough to keep all blocks, also the unchanged ones.
  if (keep == KeepBlocks::kIfChanged) {
    const bool has_changes = !Zeros().IsEmpty() || std::ranges::any_of(blocks, &CacheBlock::HasChanges);
    keep = has_changes ? KeepBlocks::kAll : KeepBlocks::kNothing;
  }
  const auto close = [&](size_t i) {
    CacheBlock& block = *blocks[i];
    const bool stays = keep == KeepBlocks::kAll || (keep == KeepBlocks::kChangedBlocks && block.HasChanges());
    return stays ? block.CloseStream() : block.Clear(deletes);
  };
  // On failure the map is left as it is, so that Unload can be called again.
  if (int error = RunSideBySide(blocks.size(), close)) return error;
  CacheWriteLock hold(lock_);
  blocks_.clear();
  // In the other cases the range stays known after the blocks are gone, and so do its changed
  // bytes in the totals.
  if (keep == KeepBlocks::kNothing) SetZeros({});
  return 0;
}

// The shared pointers let callers do slow work on the blocks without the lock: a block that leaves
// the map meanwhile lives on until the copy is gone.
std::vector<FileBlocks::BlockPtr> FileBlocks::AllBlocks() const {
  CacheReadLock hold(lock_);
  std::vector<BlockPtr> blocks;
  for (const auto& [start, held] : blocks_) blocks.push_back(held.block);
  return blocks;
}

// With `more`, the last block is held back until the others are done, so that `more` is written
// only after them. Of three blocks the first two are saved side by side, then the third with
// `more`. If one of the first two fails, the third is still saved, but without it.
int FileBlocks::Save(const vault::TreeWork& more) {
  std::vector<BlockPtr> blocks = AllBlocks();
  std::erase_if(blocks, [](const BlockPtr& block) { return !block->NeedsSave(); });
  // `more` isn't run in this case, and 0 doesn't tell the caller so.
  if (blocks.empty()) return 0;
  const size_t last = more ? blocks.size() - 1 : blocks.size();
  const int error = RunSideBySide(last, [&](size_t i) { return blocks[i]->Save(); });
  if (last == blocks.size()) return error;
  const int last_error = blocks[last]->SaveWith(error == 0 ? more : vault::TreeWork{});
  return error != 0 ? error : last_error;
}

bool FileBlocks::HasUnsavedBytes(FileRange range) const {
  CacheReadLock hold(lock_);
  // The first block that starts at or after the end. With blocks of 1000 bytes, 2500-4500 asks
  // those at 2000, 3000 and 4000. They are asked as a whole, so unsaved bytes just outside the
  // range count too.
  const auto end = blocks_.lower_bound(range.end);
  return std::any_of(blocks_.lower_bound(StartOf(range.start)), end,
                     [](const auto& entry) { return entry.second.block->HasUnsavedBytes(); });
}

// Candidates are collected under the lock for reading, then dropped one by one under the lock for
// writing, so that readers get their turn in between.
int FileBlocks::DropUnchanged(size_t limit, size_t* dropped) {
  *dropped = 0;
  std::vector<std::pair<uint64_t, int64_t>> unchanged;  // last use and start
  size_t count = 0;
  {
    CacheReadLock hold(lock_);
    count = blocks_.size();
    if (count > limit)
      for (const auto& [start, held] : blocks_)
        if (!held.block->HasChanges()) unchanged.emplace_back(held.last_use, start);
  }
  // By last use, then by start. Blocks not used since they were made still have UINT64_MAX and
  // come last.
  std::ranges::sort(unchanged);
  for (const auto& [last_use, start] : unchanged) {
    if (count <= limit) break;
    CacheWriteLock hold(lock_);
    const auto found = blocks_.find(start);
    // The lock was free since the list was made: the block can be gone or changed by now, and
    // changed bytes must not be lost.
    if (found == blocks_.end() || found->second.block->HasChanges()) continue;
    // Cleared before it leaves the map, so that a block that can't be cleared is still held.
    if (int error = found->second.block->Clear()) return error;
    blocks_.erase(found);
    CacheLog(LogLevel::kProgress, "\tblock at %X deleted", start);
    --count;
    ++*dropped;
  }
  return 0;
}

size_t FileBlocks::Count() const {
  CacheReadLock hold(lock_);
  return blocks_.size();
}

// Callers may hold the lock only for reading, so several threads can be here for the same block;
// the atomic exchange gives each its own `before`. Reads are told once per window of 256 ticks:
// after one at 1000, one at 1020 is in the same window (3) and is skipped, one at 1030 is in the
// next (4) and is told. The first use is told because of UINT64_MAX.
void FileBlocks::NoteUse(const Held& held, CacheUse use) const {
  const uint64_t now = platform::GetTickCount64();
  const uint64_t before = held.last_use.exchange(now);
  if (use == CacheUse::kWritten || before / kNoteReadsAfter != now / kNoteReadsAfter)
    cache_.saver.NoteUse(held.block, use);
}

// Bytes

int FileBlocks::Read(int64_t position, std::span<uint8_t> buffer, size_t* read) {
  *read = 0;
  // Held over all parts, so that no block goes and the zeros don't move in the middle of a read.
  // After an error `*read` still counts the parts before it.
  CacheReadLock hold(lock_);
  while (*read < buffer.size()) {
    int64_t count = 0;
    if (int error = ReadPart(position + static_cast<int64_t>(*read), buffer.subspan(*read), &count))
      return error;
    if (count == 0) break;
    *read += static_cast<size_t>(count);
  }
  return 0;
}

int FileBlocks::ReadPart(int64_t position, std::span<uint8_t> buffer, int64_t* read) const {
  if (position >= zeros_.start && position < zeros_.end) {
    buffer = FirstOf(buffer, zeros_.end - position);
    std::ranges::fill(buffer, uint8_t{0});
    *read = SizeOf(buffer);
    return 0;
  }
  // Stops where the zeros start, and the next turn of Read fills those: at 100 with zeros from
  // 150, a block gives at most 50 bytes.
  if (position < zeros_.start) buffer = FirstOf(buffer, zeros_.start - position);
  const auto found = blocks_.find(StartOf(position));
  // With 0 bytes and no error Read knows that the position is missing, and stops.
  if (found == blocks_.end()) return 0;
  NoteUse(found->second, CacheUse::kRead);
  int32_t count = 0;
  const int error = found->second.block->Read(position, buffer, &count);
  *read = count;
  return error;
}

// For the application the order matters. Room is looked for before anything changes. The zeros are
// given up only after the bytes are in their blocks: a reader in between still gets zeros rather
// than a gap, and after a failure the range still stands.
int FileBlocks::Store(int64_t position, std::span<const uint8_t> bytes, ByteSource source) {
  const FileRange range{position, position + SizeOf(bytes)};
  if (source == ByteSource::kBackend) return StoreParts(position, bytes, source);
  if (int error = FindRoom(position, bytes)) return error;
  if (int error = MakeEdgeOfZeros(range)) return error;
  if (int error = StoreParts(position, bytes, source)) return error;
  TakeFromZeros(range);
  return 0;
}

// Makes real bytes in blocks, where AddZeros keeps a range without them.
int FileBlocks::StoreZeros(FileRange range, ByteSource source) {
  if (source == ByteSource::kBackend) return FillWithZeros(range, source);
  if (int error = MakeEdgeOfZeros(range)) return error;
  if (int error = FillWithZeros(range, source)) return error;
  TakeFromZeros(range);
  return 0;
}

int FileBlocks::FillWithZeros(FileRange range, ByteSource source) {
  if (range.IsEmpty()) return 0;
  // In pieces as large as can be: a block can be one hole.
  std::vector<uint8_t> zeros;
  // One buffer serves all pieces, as none is longer than a block or than the range. With blocks of
  // 1000 bytes, 1500-3200 is stored as 1500-2000, 2000-3000 and 3000-3200.
  const auto count = static_cast<size_t>(std::min<int64_t>(range.length(), folder_->block_size));
  if (int error = WithoutThrowing([&] { return zeros.resize(count), 0; })) return error;
  for (int64_t at = range.start; at < range.end;) {
    const int64_t end = std::min(StartOf(at) + folder_->block_size, range.end);
    if (int error = StoreParts(at, FirstOf(std::span<const uint8_t>(zeros), end - at), source)) return error;
    at = end;
  }
  return 0;
}

int FileBlocks::FindRoom(int64_t position, std::span<const uint8_t> bytes) {
  if (folder_->data_location.empty()) return 0;
  const FileRange range{position, position + SizeOf(bytes)};
  // Comes before the lock below, since it takes the same lock for writing.
  if (int error = MakeBlocks(range)) return error;
  int error = 0;
  CacheReadLock hold(lock_);
  return ForEachBlock(range, [&](CacheBlock& block, FileRange part) {
    // ForEachBlock goes on after a failure; this skips the remaining blocks and keeps the first
    // error.
    if (error != 0) return error;
    return error = block.FindRoom(part.start, bytes.subspan(static_cast<size_t>(part.start - position),
                                                            static_cast<size_t>(part.length())));
  });
}

// A turn can store nothing, when StorePart has only made the block; the next turn then tries the
// same position again.
int FileBlocks::StoreParts(int64_t position, std::span<const uint8_t> bytes, ByteSource source) {
  while (!bytes.empty()) {
    int64_t stored = 0;
    if (int error = WithoutThrowing([&] { return StorePart(position, bytes, source, &stored); }))
      return error;
    position += stored;
    bytes = bytes.subspan(static_cast<size_t>(stored));
  }
  return 0;
}

int FileBlocks::StorePart(int64_t position, std::span<const uint8_t> bytes, ByteSource source,
                          int64_t* stored) {
  {
    CacheReadLock hold(lock_);
    if (source == ByteSource::kBackend && position < zeros_.end) {  // which are newer
      // Bytes from the backend that fall on zeros are skipped but reported as stored, so that
      // StoreParts moves past them.
      if (position >= zeros_.start) return *stored = std::min(SizeOf(bytes), zeros_.end - position), 0;
      bytes = FirstOf(bytes, zeros_.start - position);
    }
    const auto found = blocks_.find(StartOf(position));
    if (found != blocks_.end()) {
      int32_t count = 0;
      const int error = found->second.block->Write(position, bytes, source, &count);
      NoteUse(found->second, CacheUse::kWritten);
      *stored = count;
      return error;
    }
  }
  // The lock for reading has been released by the braces above; MakeBlocks needs it for writing.
  // One byte is enough to name the block.
  return MakeBlocks({position, position + 1});  // and once more
}

int FileBlocks::MakeBlocks(FileRange range) {
  CacheWriteLock hold(lock_);
  return WithoutThrowing([&] {
    // Blocks that exist are kept with their bytes. If memory runs out, those made so far stay.
    for (int64_t start = StartOf(range.start); start < range.end; start += folder_->block_size)
      if (!blocks_.contains(start)) blocks_.try_emplace(start, CacheBlock::Create(folder_, start));
    return 0;
  });
}

int FileBlocks::Drop(FileRange range) {
  if (int error = MakeEdgeOfZeros(range)) return error;
  TakeFromZeros(range);
  // For writing, though the map stays the same: no Read may be under way while bytes vanish.
  // Emptied blocks remain in the map.
  CacheWriteLock hold(lock_);
  return ForEachBlock(range,
                      [](CacheBlock& block, FileRange part) { return block.Drop(part.start, part.end); });
}

// What is here

// The first run in the range; empty at its end when there is none.
FileRange FileBlocks::NextHere(FileRange range) const {
  // Blocks are searched only up to the zeros, which win if nothing comes before them. For 0-1000
  // with zeros 600-800, a block with 300-400 gives 300-400; without it the answer is 600-800. A
  // run ends with its block, so neighbours come one by one.
  const FileRange zeros = Overlap(zeros_, range);
  const int64_t end = zeros.IsEmpty() ? range.end : zeros.start;
  for (auto at = blocks_.lower_bound(StartOf(range.start)); at != blocks_.end() && at->first < end; ++at) {
    int64_t start = 0;
    int32_t length = 0;
    if (!at->second.block->AvailableRun(range.start, &start, &length)) continue;
    if (start >= end) break;
    return {start, std::min(start + length, range.end)};
  }
  return zeros.IsEmpty() ? FileRange{range.end, range.end} : zeros;
}

// Steps over runs that join without a gap. If 0-100 and 100-200 are here, 0-500 moves on to 200,
// NextHere answers {500, 500}, and 200-500 is missing.
FileRange FileBlocks::NextMissing(FileRange range) const {
  CacheReadLock hold(lock_);
  while (!range.IsEmpty()) {
    const FileRange here = NextHere(range);
    if (here.start > range.start) return {range.start, here.start};
    range.start = here.end;
  }
  return {range.end, range.end};
}

std::vector<FileRange> FileBlocks::MissingRuns(FileRange range) const {
  std::vector<FileRange> runs;
  // Each step takes the lock anew, so the list is no single snapshot if bytes change meanwhile.
  for (FileRange run = NextMissing(range); !run.IsEmpty(); run = NextMissing({run.end, range.end}))
    runs.push_back(run);
  return runs;
}

// Zeros

FileRange FileBlocks::Zeros() const {
  CacheReadLock hold(lock_);
  return zeros_;
}

void FileBlocks::SetZeros(FileRange zeros) {
  // All empty ranges become the same one, so that the comparison and the lengths below hold for
  // inverted ranges too.
  if (zeros.IsEmpty()) zeros = {};
  if (zeros == zeros_) return;
  // Only the difference is added: from 100 to 250 zeros adds 150. It has to be taken before
  // `zeros_` changes.
  if (!folder_->is_local) folder_->totals.Add({.changed_bytes = zeros.length() - zeros_.length()});
  zeros_ = zeros;
  if (zeros.IsEmpty())
    CacheLog(LogLevel::kDetails, "Removed zeroized data");
  else
    CacheLog(LogLevel::kDetails, "Changed zeroized data, new range: %d-%d", zeros.start, zeros.end - 1);
}

int FileBlocks::AddZeros(FileRange range) {
  if (range.IsEmpty()) return 0;
  const FileRange old = Zeros();
  // A range that starts where the old one ends joins it: 100-200 and 200-300 become 100-300.
  // Otherwise the longer one is kept, the new one if they are equal, and the other is stored as
  // bytes.
  FileRange kept = range, stored = old;
  if (old.end == range.start)
    kept = {old.IsEmpty() ? range.start : old.start, range.end}, stored = {};
  else if (old.length() > range.length())
    std::swap(kept, stored);
  // Stored before the range is replaced, so that a failure leaves the old zeros in force.
  if (int error = FillWithZeros(stored, ByteSource::kApplication)) return error;
  CacheWriteLock hold(lock_);
  SetZeros(kept);
  return 0;
}

// Zeros on both sides of the range would be two ranges. Those on the shorter side become bytes.
int FileBlocks::MakeEdgeOfZeros(FileRange range) {
  // With zeros 0-1000 and a range 200-300, the 200 before it are fewer than the 700 behind it:
  // they become bytes, and 200-1000 is left with the range at its edge. If either side is empty
  // there is nothing to split.
  const FileRange zeros = Zeros();
  const FileRange before{zeros.start, range.start}, behind{range.end, zeros.end};
  if (before.IsEmpty() || behind.IsEmpty()) return 0;
  const FileRange shorter = before.length() < behind.length() ? before : behind;
  if (int error = FillWithZeros(shorter, ByteSource::kApplication)) return error;
  TakeFromZeros(shorter);
  return 0;
}

// The range has to reach an edge of the zeros, which MakeEdgeOfZeros sees to; from the middle, the
// zeros behind it would be lost. Taking 200-300 from 200-1000 leaves 300-1000. Taking all of them
// gives an inverted range, which SetZeros makes empty.
void FileBlocks::TakeFromZeros(FileRange range) {
  CacheWriteLock hold(lock_);
  if (Overlap(range, zeros_).IsEmpty()) return;
  SetZeros(range.start <= zeros_.start ? FileRange{range.end, zeros_.end}
                                       : FileRange{zeros_.start, range.start});
}

// Marks

template <typename Work>
int FileBlocks::ForEachBlock(FileRange range, const Work& work) const {
  // Only blocks that exist are visited, each with its part of the range. A failure doesn't stop
  // the walk, and the last one is returned.
  int failed = 0;
  for (auto at = blocks_.lower_bound(StartOf(range.start)); at != blocks_.end() && at->first < range.end;
       ++at) {
    CacheBlock& block = *at->second.block;
    const FileRange part = Overlap(range, {block.start(), block.end()});
    if (int error = WithoutThrowing([&] { return work(block, part); })) failed = error;
    NoteUse(at->second, CacheUse::kWritten);
  }
  return failed;
}

int FileBlocks::MarkChanged(FileRange range) {
  CacheReadLock hold(lock_);
  return ForEachBlock(range, [](CacheBlock& block, FileRange part) {
    return block.MarkChanged(part.start, static_cast<int32_t>(part.length()));
  });
}

int FileBlocks::MarkUnchanged(FileRange range) {
  // Zeros count as changed just by being in the range, so they have to become bytes in blocks
  // before they can be marked. StoreZeros takes the lock itself and must run before it is held
  // here.
  const FileRange zeros = Overlap(Zeros(), range);
  if (!zeros.IsEmpty())
    if (int error = StoreZeros(zeros, ByteSource::kApplication)) return error;
  CacheReadLock hold(lock_);
  return ForEachBlock(range, [](CacheBlock& block, FileRange part) {
    return block.MarkUnchanged(part.start, static_cast<int32_t>(part.length())), 0;
  });
}

int FileBlocks::BeginReplacing(FileRange range) {
  CacheReadLock hold(lock_);
  return ForEachBlock(
      range, [](CacheBlock& block, FileRange part) { return block.BeginReplacing(part.start, part.end); });
}

void FileBlocks::EndReplacing(FileRange range, bool is_unknown) {
  CacheReadLock hold(lock_);
  (void)ForEachBlock(range, [is_unknown](CacheBlock& block, FileRange part) {
    return block.EndReplacing(part.start, part.end, is_unknown), 0;
  });
}

bool FileBlocks::HasChanges(FileRange range) const {
  CacheReadLock hold(lock_);
  if (!Overlap(range, zeros_).IsEmpty()) return true;
  const auto end = blocks_.lower_bound(range.end);
  return std::any_of(blocks_.lower_bound(StartOf(range.start)), end, [range](const auto& entry) {
    int64_t start = 0;
    int32_t length = 0;
    // The first changed run from the start on can lie behind the range: for 100-200, a change at
    // 250 doesn't count.
    return entry.second.block->ChangedRun(range.start, &start, &length) && start < range.end;
  });
}

std::vector<FileRange> FileBlocks::ChangedRanges() const {
  CacheReadLock hold(lock_);
  std::vector<FileRange> ranges;
  for (const auto& [block_start, held] : blocks_) {
    int64_t start = 0;
    int32_t length = 0;
    for (int64_t at = block_start; held.block->ChangedRun(at, &start, &length); at = start + length) {
      // A run that goes on in the next block is joined: 800-1000 and 1000-1200 are returned as
      // 800-1200.
      if (!ranges.empty() && ranges.back().end == start)
        ranges.back().end += length;
      else
        ranges.push_back({start, start + length});
    }
  }
  return ranges;
}

}  // namespace tarn
