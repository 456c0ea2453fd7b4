#include "cache/blocks/block.h"

#include <algorithm>
#include <cstdio>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "netlib/base/text/text_helpers.h"
#include "platform/errors.h"

namespace tarn {
namespace {

std::u16string NameOf(int64_t start) {
  char name[17];
  std::snprintf(name, sizeof name, "%016llX", static_cast<unsigned long long>(start));
  return {name, name + 16};
}

bool ParseName(const std::u16string& name, int64_t* start) {
  int64_t value = 0;
  for (const char16_t unit : name) {
    const int digit = unit < 0x80 ? HexDigitValue(static_cast<char>(unit)) : -1;
    if (digit < 0 || value > INT64_MAX >> 4) return false;
    value = value << 4 | digit;
  }
  *start = value;
  return !name.empty();
}

BlockMasks NewMasks(const BlockFolder& folder) {
  BlockMasks masks(folder.block_size);
  masks.available.SetRange(0, folder.block_size, folder.is_local);
  masks.changed = masks.available;
  return masks;
}

// Calls work(first, count) for each run of clear bits in a range, until one fails.
template <typename Work>
int ForEachClearRun(const BitMask& mask, int32_t first, int32_t count, const Work& work) {
  const int32_t end = first + count;
  for (auto run = mask.NextClearRun(first); run && run->start < end;
       run = mask.NextClearRun(run->start + run->length))
    if (int error = work(run->start, std::min(run->length, end - run->start))) return error;
  return 0;
}

// Whether the first mask has a byte of the range that the second one lacks.
bool HasMore(const BitMask& mask, const BitMask& other, int32_t first, int32_t count) {
  return ForEachClearRun(other, first, count, [&mask](int32_t at, int32_t length) {
           return mask.CountSet(at, length) > 0 ? 1 : 0;
         }) != 0;
}

void DropUnchanged(ByteRun run, BlockMasks* masks) {
  (void)ForEachClearRun(masks->changed, run.start, run.length, [masks](int32_t at, int32_t length) {
    masks->available.SetRange(at, length, false);
    return 0;
  });
}

}  // namespace

CacheBlock::CacheBlock(BlockFolderPtr folder, std::u16string name, int64_t start)
    : folder_(std::move(folder)),
      start_(start),
      stored_(*folder_, std::move(name)),
      masks_(folder_->block_size),
      saved_(folder_->block_size) {}

std::unique_ptr<CacheBlock> CacheBlock::Create(const BlockFolderPtr& folder, int64_t position) {
  const int64_t start = position - position % folder->block_size;
  auto block = std::make_unique<CacheBlock>(folder, NameOf(start), start);
  block->masks_ = NewMasks(*folder);
  CacheLog(LogLevel::kProgress, "Block at %d created for file %s", start, folder->path);
  return block;
}

int CacheBlock::OpenByName(const BlockFolderPtr& folder, const std::u16string& name,
                           std::unique_ptr<CacheBlock>* block) {
  int64_t position = 0;
  if (!ParseName(name, &position) || position > INT64_MAX - folder->block_size) {
    CacheLog(LogLevel::kErrors, "Value '%s' must be a hex representation of block offset", name);
    return CacheError::kInvalidValue;
  }
  auto opened = std::make_unique<CacheBlock>(folder, name, position - position % folder->block_size);
  CacheLog(LogLevel::kProgress, "Block at %d opened for file %s", opened->start_, folder->path);
  {
    CacheLock lock(opened->mutex_);
    if (int error = opened->LoadProperties()) return error;
  }
  *block = std::move(opened);
  return 0;
}

int CacheBlock::LoadProperties() {
  if (int error = stored_.Load(&saved_)) return error;
  masks_ = saved_.available.IsEmpty() ? NewMasks(*folder_) : saved_;
  is_loaded_ = true;
  is_dirty_ = false;
  Count();
  return 0;
}

void CacheBlock::Count() {
  const int32_t changed = folder_->is_local ? 0 : masks_.changed.CountSet(0, folder_->block_size);
  const BlockCounts now{masks_.available.CountSet(0, folder_->block_size), changed, changed > 0};
  folder_->totals.Add({now.cached_bytes - counted_.cached_bytes, now.changed_bytes - counted_.changed_bytes,
                       now.changed_blocks - counted_.changed_blocks});
  counted_ = now;
}

int32_t CacheBlock::OffsetOf(int64_t position) const {
  return static_cast<int32_t>(std::clamp<int64_t>(position - start_, 0, folder_->block_size));
}

int CacheBlock::Read(int64_t position, std::span<uint8_t> buffer, int32_t* read) {
  *read = 0;
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  const auto first = static_cast<int32_t>(position - start_);
  const int32_t missing = masks_.available.FindClear(first);
  const int32_t here = (missing < 0 ? folder_->block_size : missing) - first;
  buffer = buffer.first(std::min(buffer.size(), static_cast<size_t>(here)));
  if (buffer.empty()) return 0;
  if (int error = stored_.Read(first, buffer, read)) return error;
  const auto rest = buffer.subspan(static_cast<size_t>(*read));
  if (!rest.empty() && !folder_->is_local) return CacheError::kTransferFailed;
  std::ranges::fill(rest, uint8_t{0});  // of a local file all is here, also what was never written
  *read = static_cast<int32_t>(buffer.size());
  return 0;
}

int CacheBlock::Write(int64_t position, std::span<const uint8_t> bytes, ByteSource source, int32_t* written) {
  *written = 0;
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  const auto first = static_cast<int32_t>(position - start_);
  bytes = bytes.first(std::min(bytes.size(), static_cast<size_t>(folder_->block_size - first)));
  const int error = source == ByteSource::kApplication ? Overwrite(first, bytes) : FillMissing(first, bytes);
  Count();
  if (error != 0) return error;
  *written = static_cast<int32_t>(bytes.size());
  return 0;
}

int CacheBlock::FindRoom(int64_t position, std::span<const uint8_t> bytes) {
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  is_dirty_ = true;  // the next Save removes what stays empty
  return stored_.FindRoom(OffsetOf(position), bytes);
}

bool CacheBlock::IsSavedAsUnchanged(int32_t first, int32_t count) const {
  return HasMore(saved_.available, saved_.changed, first, count);
}

int CacheBlock::Overwrite(int32_t first, std::span<const uint8_t> bytes) {
  const auto count = static_cast<int32_t>(bytes.size());
  if (int error = RetrySave()) return error;
  if (IsSavedAsUnchanged(first, count)) {
    // The new bytes can be on the disk before their marks, and would then never reach the backend.
    if (int error = stored_.SaveAsChanged()) return AfterFailedSave(error);
    saved_.changed = saved_.available;
  }
  masks_.available.MakeRoom();  // or bytes that are written next would still count as unchanged
  masks_.changed.MakeRoom();
  is_dirty_ = has_unsaved_bytes_ = true;
  if (int error = stored_.Write(first, bytes)) {
    DropUnchanged({first, count}, &masks_);
    return error;
  }
  masks_.available.SetRange(first, count, true);
  masks_.changed.SetRange(first, count, true);
  return 0;
}

int CacheBlock::FillMissing(int32_t first, std::span<const uint8_t> bytes) {
  return ForEachClearRun(
      masks_.available, first, static_cast<int32_t>(bytes.size()), [&](int32_t at, int32_t length) {
        if (int error = stored_.Write(
                at, bytes.subspan(static_cast<size_t>(at - first), static_cast<size_t>(length))))
          return error;
        masks_.available.SetRange(at, length, true);
        is_dirty_ = true;
        return 0;
      });
}

void CacheBlock::MarkUnchanged(int64_t position, int32_t count) {
  CacheLock lock(mutex_);
  if (!is_loaded_) return;  // they are sent once more
  masks_.changed.SetRange(OffsetOf(position), count, false);
  is_dirty_ = true;
  Count();
}

int CacheBlock::MarkChanged(int64_t position, int32_t count) {
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  const int32_t first = OffsetOf(position), end = OffsetOf(position + count);
  for (auto run = masks_.available.NextSetRun(first); run && run->start < end;
       run = masks_.available.NextSetRun(run->start + run->length))
    masks_.changed.SetRange(run->start, std::min(run->length, end - run->start), true);
  is_dirty_ = true;
  Count();
  return 0;
}

int CacheBlock::Drop(int64_t start, int64_t end) {
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  const int32_t first = OffsetOf(start), count = OffsetOf(end) - first;
  if (masks_.available.CountSet(first, count) == 0) return 0;
  CacheLog(LogLevel::kProgress, "Clearing data starting at %d", start);
  masks_.available.SetRange(first, count, false);
  masks_.changed.SetRange(first, count, false);
  is_dirty_ = true;
  Count();
  return 0;
}

int CacheBlock::Clear(vault::Safe safe) {
  CacheLock lock(mutex_);
  CacheLog(LogLevel::kProgress, "Clearing block %X", start_);
  masks_ = BlockMasks(folder_->block_size);
  is_loaded_ = is_dirty_ = true;
  Count();
  return SaveChanges({}, safe);
}

int CacheBlock::BeginReplacing(int64_t start, int64_t end) {
  CacheLock lock(mutex_);
  if (!is_loaded_)
    if (int error = LoadProperties()) return error;
  if (int error = RetrySave()) return error;
  const int32_t first = OffsetOf(start), count = OffsetOf(end) - first;
  being_replaced_.push_back({first, count});
  // Saved as changed, but sent since: after a crash the backend would get them once more, over the new ones.
  const bool were_sent = HasMore(saved_.changed, masks_.changed, first, count);
  if (!were_sent && !IsSavedAsUnchanged(first, count)) return 0;
  is_dirty_ = true;
  return SaveChanges();
}

void CacheBlock::EndReplacing(int64_t start, int64_t end, bool is_unknown) {
  CacheLock lock(mutex_);
  const ByteRun run{OffsetOf(start), OffsetOf(end) - OffsetOf(start)};
  const auto found = std::ranges::find(being_replaced_, run);
  if (found == being_replaced_.end()) return;
  if (is_unknown) DropUnchanged(run, &masks_);
  being_replaced_.erase(found);  // not without memory for that: then they aren't saved
  is_dirty_ = is_loaded_;
  Count();
}

bool CacheBlock::AvailableRun(int64_t position, int64_t* start, int32_t* length) const {
  CacheLock lock(mutex_);
  return FindRun(masks_.available, position, start, length);
}

bool CacheBlock::ChangedRun(int64_t position, int64_t* start, int32_t* length) const {
  CacheLock lock(mutex_);
  return FindRun(masks_.changed, position, start, length);
}

bool CacheBlock::FindRun(const BitMask& mask, int64_t position, int64_t* start, int32_t* length) const {
  if (position >= end()) return false;
  const auto run = mask.NextSetRun(static_cast<int32_t>(std::max<int64_t>(position - start_, 0)));
  if (!run) return false;
  *start = start_ + run->start;
  *length = run->length;
  return true;
}

int32_t CacheBlock::AvailableBytes() const {
  CacheLock lock(mutex_);
  return masks_.available.CountSet(0, folder_->block_size);
}

int32_t CacheBlock::ChangedBytes() const {
  CacheLock lock(mutex_);
  return masks_.changed.CountSet(0, folder_->block_size);
}

bool CacheBlock::HasChanges() const {
  CacheLock lock(mutex_);
  return !is_loaded_ || !masks_.changed.IsEmpty() || !being_replaced_.empty();
}

bool CacheBlock::NeedsSave() const {
  CacheLock lock(mutex_);
  return is_dirty_ || has_failed_;
}

bool CacheBlock::HasUnsavedBytes() const {
  CacheLock lock(mutex_);
  return has_unsaved_bytes_ || has_failed_;
}

int CacheBlock::SaveWith(const vault::TreeWork& more) {
  CacheLock lock(mutex_);
  return SaveChanges(more);
}

int CacheBlock::CloseStream() {
  CacheLock lock(mutex_);
  if (int error = SaveChanges()) return error;
  stored_.Close();
  return 0;
}

BlockMasks CacheBlock::MasksToSave() const {
  BlockMasks masks = masks_;
  for (const ByteRun& run : being_replaced_) DropUnchanged(run, &masks);
  return masks;
}

int CacheBlock::SaveChanges(const vault::TreeWork& more, vault::Safe deletes) {
  if (!is_dirty_) return AwaitFailedSave();
  BlockMasks masks = MasksToSave();
  if (!has_failed_ && !stored_.WasWritten() && !masks.available.IsEmpty() && masks == saved_)
    return is_dirty_ = false, 0;
  if (int error = masks_.available.IsEmpty() ? stored_.Delete(deletes) : stored_.Save(masks, more))
    return AfterFailedSave(error);
  saved_ = std::move(masks);
  is_dirty_ = has_unsaved_bytes_ = false;
  return AwaitFailedSave();  // what was to be deleted may be gone since then, but in memory alone
}

// Nobody knows which marks the container has, until it has the newest.
int CacheBlock::RetrySave() {
  return has_failed_ ? SaveChanges() : 0;
}

int CacheBlock::AwaitFailedSave() {
  if (!has_failed_) return 0;
  if (int error = VaultToCacheError(folder_->vault.AwaitChanges())) return error;
  has_failed_ = false;
  return 0;
}

int CacheBlock::AfterFailedSave(int error) {
  if (HasFoundNoRoom(error)) return error;
  has_failed_ = true;
  // What the disk refuses stays in the container's memory, and a block that was to go may be gone there.
  if (error == platform::SystemError::kIoDevice) return is_dirty_ = true, error;
  stored_.Close();
  masks_ = BlockMasks(folder_->block_size);
  is_loaded_ = is_dirty_ = has_unsaved_bytes_ = false;
  Count();
  (void)LoadProperties();  // else the next call tries again
  return error;
}

}  // namespace tarn
