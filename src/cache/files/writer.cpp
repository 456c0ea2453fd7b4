#include "cache/files/writer.h"

#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/event_scope.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"
#include "cache/files/cached_file.h"

namespace tarn {
namespace {

constexpr int64_t kZerosAtOnce = 65536;

FileRange RangeOf(int64_t position, std::span<const uint8_t> bytes) {
  return {position, position + static_cast<int64_t>(bytes.size())};
}

}  // namespace

bool FileWriter::WritesThrough() const {
  return file_.PassesThrough() ||
         (!file_.IsLocal() && file_.cache().settings.cache_mode == CacheMode::kWriteThrough);
}

// Writing

int FileWriter::Write(int64_t position, std::span<const uint8_t> bytes, IdCount since) {
  if (int error = file_.TakeSaveError()) return error;
  if (WritesThrough())
    return bytes.empty() ? SendThrough(position, bytes) : WriteThrough(position, bytes, since);
  if (bytes.empty()) return 0;
  CacheLock lock(mutex_);
  AwaitResize(lock);
  if (!file_.IsMeant(since)) return kOtherId;
  return StoreLocally(position, bytes, file_.Size());
}

int FileWriter::StoreLocally(int64_t position, std::span<const uint8_t> bytes, int64_t old_size) {
  const FileRange range = RangeOf(position, bytes);
  const FileRange zeros = file_.blocks().Zeros();
  // The size comes last: nobody reads what isn't there yet.
  int error = position > old_size ? file_.blocks().AddZeros({old_size, position}) : 0;
  if (error == 0) error = file_.blocks().Store(position, bytes, ByteSource::kApplication);
  if (error != 0) {
    if (range.end > old_size) (void)file_.blocks().CutAt(old_size);
    QueueChangesIn(range);  // the first blocks may have taken their part
    return error;
  }
  // Zeros are saved with it: in the range that a crash leaves, what the container loses later would read as zeros.
  if (range.end > old_size || file_.blocks().Zeros() != zeros)
    file_.SetSize(std::max(file_.Size(), range.end));
  Queue({std::min(old_size, position), range.end});
  file_.reader().NotifyRange(range);
  return 0;
}

// Writing through

int FileWriter::WriteThrough(int64_t position, std::span<const uint8_t> bytes, IdCount since) {
  const FileRange range = RangeOf(position, bytes);
  FileBlocks& blocks = file_.blocks();
  FileRange added;
  TransferPtr transfer;
  AwaitTurn();
  std::unique_lock<BackendMutex> turn;
  if (int error = file_.HoldTurnToWrite(&turn)) return error;
  {
    CacheLock lock(mutex_);
    AwaitResize(lock);
    if (!file_.IsMeant(since)) return kOtherId;
    added = {file_.Size(), range.end};
    transfer = BeginTransfer({std::min(position, added.start), range.end}, std::max(added.start, added.end));
    if (!added.IsEmpty()) BeginGrowth(added);
  }
  int error = file_.PassesThrough() ? 0 : blocks.MakeBlocks(range);
  if (error == 0) error = file_.SaveZeros();
  if (error == 0) error = blocks.BeginReplacing(range);
  const bool is_ready = error == 0;
  if (error == 0 && !added.IsEmpty()) error = SendZeros({added.start, position});
  if (error == 0) error = SendThrough(position, bytes);

  bool must_save = false;  // a crash would leave something older than the backend has
  {
    CacheLock lock(mutex_);
    if (added.IsEmpty()) AwaitResize(lock);
    must_save = !added.IsEmpty() || transfer->has_met_another || blocks.HasChanges(range);
    if (error == 0)
      error = transfer->has_met_another && !file_.PassesThrough()
                  ? StoreLocally(position, bytes, file_.Size())
                  : StoreSent(position, bytes);
    if (!added.IsEmpty()) EndGrowth(error == 0 ? added.end : added.start);
    // After a failure the backend has any part of them.
    const bool is_unknown = is_ready && error != 0 && error != CacheError::kOffline;
    if (is_unknown) {
      file_.reader().NotifyRange(range);
      if (!file_.PassesThrough()) QueueChangesIn(range);
    }
    blocks.EndReplacing(range, is_unknown);
    EndTransfer(transfer);
  }
  turn = {};
  return must_save && error == 0 ? file_.SaveSent() : error;
}

// The backend has it, so that it needn't be here.
int FileWriter::StoreSent(int64_t position, std::span<const uint8_t> bytes) {
  FileBlocks& blocks = file_.blocks();
  const FileRange range = RangeOf(position, bytes);
  const bool is_kept = !file_.PassesThrough() &&
                       blocks.Store(position, bytes, ByteSource::kApplication) == 0 &&
                       blocks.MarkUnchanged(range) == 0;
  file_.reader().NotifyRange(range);  // what was asked for before doesn't come back
  queue_.Remove(range);
  return is_kept ? 0 : blocks.Drop(range);
}

FileWriter::TransferPtr FileWriter::BeginTransfer(FileRange range, int64_t file_size) {
  Transfer begun{range, file_size};
  for (Transfer& other : under_way_) {
    const bool is_apart = other.file_size == begun.file_size &&
                          (other.range.end <= range.start || range.end <= other.range.start);
    if (!is_apart) other.has_met_another = begun.has_met_another = true;
  }
  return under_way_.insert(under_way_.end(), begun);
}

void FileWriter::EndTransfer(TransferPtr transfer) {
  under_way_.erase(transfer);
  changed_.notify_all();
}

// What another thread wrote meanwhile would be overwritten with zeros, or cut off after a failure.
void FileWriter::BeginGrowth(FileRange added) {
  is_resizing_ = true;
  file_.AnnounceSize(added.end);
}

void FileWriter::EndGrowth(int64_t size) {
  file_.SetSize(size);
  is_resizing_ = false;
  changed_.notify_all();
}

int FileWriter::SendZeros(FileRange zeros) {
  std::vector<uint8_t> piece;
  const auto longest = static_cast<size_t>(std::min<int64_t>(kZerosAtOnce, file_.cache().block_size));
  if (int error = WithoutThrowing([&] { return piece.resize(longest), 0; })) return error;
  while (!zeros.IsEmpty()) {
    const auto count = std::min<int64_t>(zeros.length(), static_cast<int64_t>(piece.size()));
    const auto bytes = std::span<const uint8_t>(piece).first(static_cast<size_t>(count));
    if (int error = SendThrough(zeros.start, bytes, BackendResult::kFirstSuccess)) return error;
    zeros.start += count;
  }
  return 0;
}

int FileWriter::SendThrough(int64_t position, std::span<const uint8_t> bytes, int32_t other_success) {
  int32_t written = 0, result_code = 0;
  const int32_t flags = has_written_through_ ? TransferFlag::kNext : TransferFlag::kFirstPiece;
  const auto send = [&] { return file_.WriteToBackend(position, bytes, flags, &written, &result_code); };
  if (int error = WithoutThrowing([&] { return file_.UnderOneId(send); })) return error;
  has_written_through_ = true;
  if (result_code == 0 && written < static_cast<int64_t>(bytes.size()))
    result_code = BackendResult::kShortTransfer;
  return result_code == 0 || result_code == other_success ? 0 : int{CacheError::kBackendFileFailed};
}

int FileWriter::EndPassThrough() {
  if (!has_written_through_) return 0;
  int32_t written = 0, result_code = 0;
  if (int error = file_.WriteToBackend(0, {}, TransferFlag::kLastPiece, &written, &result_code)) return error;
  has_written_through_ = false;
  return 0;
}

// The size

int FileWriter::Resize(int64_t size, bool keeps_tail, IdCount since) {
  const int64_t old_size = file_.Size();
  if (!file_.IsMeant(since)) return kOtherId;
  CacheLog(LogLevel::kProgress, "Resizing to %d (current size %d)", size, old_size);
  if (size == old_size) {
    CacheLog(LogLevel::kProgress, "Size not changed");
    return 0;
  }
  if (file_.IsLocal() && keeps_tail) {
    CacheLog(LogLevel::kErrors, "Cannot resize a local file %s without zeroizing a tail", file_.Id());
    return CacheError::kInvalidContext;
  }
  int error = size < old_size ? Cut(size, since) : Grow(size, keeps_tail, since);
  if (error == 0 && WritesThrough()) error = file_.SaveSent({});
  if (error == 0 && keeps_tail && size > old_size) error = file_.SaveUncut();
  if (error == 0) CacheLog(LogLevel::kProgress, "New size is %d", size);
  return error;
}

int FileWriter::Grow(int64_t size, bool keeps_tail, IdCount since) {
  FileRange added;
  TransferPtr transfer;
  std::unique_lock<BackendMutex> turn;
  if (WritesThrough() && !keeps_tail) {
    AwaitTurn();
    if (int error = file_.HoldTurnToWrite(&turn)) return error;
  }
  {
    CacheLock lock(mutex_);
    if (keeps_tail && !CacheEventScope::IsInEvent())  // it may be the one that it would wait for
      AwaitTransfers(lock);
    else
      AwaitResize(lock);
    if (!file_.IsMeant(since)) return kOtherId;
    added = {file_.Size(), size};
    if (added.IsEmpty()) return 0;  // by another thread
    if (keeps_tail) {
      file_.reader().NotifyRenewed(added);
      file_.SetSize(size);
      size_there_ = size;
      return 0;
    }
    if (!WritesThrough()) return GrowLocally(added);
    transfer = BeginTransfer(added, added.end);
    BeginGrowth(added);
  }
  int error = SendZeros(added);
  CacheLock lock(mutex_);
  if (error == 0 && transfer->has_met_another && !file_.PassesThrough()) error = GrowLocally(added);
  EndGrowth(error == 0 ? added.end : added.start);
  EndTransfer(transfer);
  return error;
}

int FileWriter::GrowLocally(FileRange added) {
  if (int error = file_.blocks().AddZeros(added)) return error;
  file_.SetSize(std::max(file_.Size(), added.end));
  Queue(added);
  file_.reader().NotifyRange(added);
  return 0;
}

// The smaller size is on the disk before anybody sees it, and before the bytes behind it go: a crash must not leave the old
// size when its end is gone here or, since `WriteData` tells the size, at the backend.
int FileWriter::Cut(int64_t size, IdCount since) {
  int64_t old_size = 0;
  {
    CacheLock lock(mutex_);
    AwaitTransfers(lock);
    old_size = file_.Size();
    const bool is_meant = file_.IsMeant(since);
    is_resizing_ = is_meant && size < old_size;
    changed_.notify_all();
    if (!is_resizing_) return is_meant ? 0 : kOtherId;  // another thread has cut it
    NoteNewVersion();
  }
  const int error = file_.SaveSmallerSize(size, since, [&] {
    CacheLock lock(mutex_);
    file_.SetSize(size);
    smallest_size_ = std::min(smallest_size_, size);
    size_there_ = std::min(size_there_, size);
    file_.reader().NotifyRange({size, old_size});
    queue_.Remove({size, old_size});
    return file_.blocks().CutAt(size);
  });
  CacheLock lock(mutex_);
  is_resizing_ = false;
  changed_.notify_all();
  return error;
}

void FileWriter::AwaitResize(CacheLock& lock) {
  lock.Wait(changed_, [this] { return !is_resizing_; });
}

void FileWriter::AwaitTransfers(CacheLock& lock) {
  ++asked_sizes_;
  lock.Wait(changed_, [this] { return !is_resizing_ && under_way_.empty(); });
  ++begun_sizes_;
  changed_.notify_all();
}

void FileWriter::AwaitTurn(CacheLock& lock) {
  const uint64_t before = asked_sizes_;
  lock.Wait(changed_, [&] { return !is_resizing_ && begun_sizes_ >= before; });
}

void FileWriter::AwaitTurn() {
  if (CacheEventScope::IsInEvent()) return;  // they may wait for it
  CacheLock lock(mutex_);
  AwaitTurn(lock);
}

// What waits for the backend

void FileWriter::Queue(FileRange range) {
  if (file_.IsLocal()) return;
  range = {std::max<int64_t>(range.start, 0), std::min(range.end, file_.Size())};
  if (WithoutThrowing([&] { return queue_.Add(range), 0; }) != 0) misses_changes_ = true;
}

void FileWriter::QueueChangesIn(FileRange range) {
  const auto queue = [&] {
    std::vector<FileRange> changed = file_.blocks().ChangedRanges();
    changed.push_back(file_.blocks().Zeros());
    for (const FileRange& part : changed)
      Queue({std::max(part.start, range.start), std::min(part.end, range.end)});
    return 0;
  };
  if (WithoutThrowing(queue) != 0) misses_changes_ = true;
}

void FileWriter::QueueChanges() {
  CacheLock lock(mutex_);
  AwaitResize(lock);
  misses_changes_ = lacks_end_ = false;
  QueueChangesIn({0, file_.Size()});
  if (tells_size_) Queue({file_.Size() - 1, file_.Size()});
  // By size a new file's first part goes while the next one is being written.
  const int32_t policy = file_.cache().settings.flush_policy;
  const bool goes_by_size = policy == FlushPolicy::kBySize || policy == FlushPolicy::kByEither;
  if (file_.Size() == 0 && goes_by_size) is_anew_ = true;
}

int FileWriter::QueueMissedChanges() {
  CacheLock lock(mutex_);
  AwaitResize(lock);
  if (!misses_changes_ && !lacks_end_) return 0;
  misses_changes_ = lacks_end_ = false;
  QueueChangesIn({0, file_.Size()});
  return misses_changes_ ? int{CacheError::kOutOfMemory} : 0;
}

int FileWriter::AddChangedRange(FileRange range, IdCount since) {
  if (file_.IsLocal()) return 0;
  CacheLock lock(mutex_);
  AwaitResize(lock);
  if (!file_.IsMeant(since)) return kOtherId;
  if (int error = file_.blocks().MarkChanged(range)) return error;
  Queue(range);
  return 0;
}

bool FileWriter::HasChanges() const {
  CacheLock lock(mutex_);
  return HasWork() || !under_way_.empty();
}

void FileWriter::TellSize() {
  CacheLock lock(mutex_);
  tells_size_ = true;
}
bool FileWriter::TellsSize() const {
  CacheLock lock(mutex_);
  return tells_size_;
}

}  // namespace tarn
