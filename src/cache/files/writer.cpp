#include "cache/files/writer.h"

#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/files/cached_file.h"

namespace tarn {
namespace {

constexpr int64_t kZerosAtOnce = 65536;

FileRange RangeOf(int64_t position, std::span<const uint8_t> bytes) {
  return {position, position + static_cast<int64_t>(bytes.size())};
}

}  // namespace

bool FileWriter::WritesThrough() const {
  const int32_t mode = file_.cache().settings.cache_mode;
  return mode == CacheMode::kPassThrough || (mode == CacheMode::kWriteThrough && !file_.IsLocal());
}

// Writing

int FileWriter::Write(int64_t position, std::span<const uint8_t> bytes) {
  if (int error = file_.TakeSaveError()) return error;
  if (WritesThrough())
    if (int error = WriteThrough(position, bytes)) return error;
  if (bytes.empty()) return 0;
  if (file_.cache().settings.cache_mode != CacheMode::kPassThrough) {
    const int error = StoreLocally(position, bytes);
    if (error == 0 && WritesThrough()) file_.SaveSent(RangeOf(position, bytes));
    return error;
  }
  CacheLock lock(mutex_);
  file_.reader().NotifyRange(RangeOf(position, bytes));  // what was asked for before doesn't come back
  return file_.blocks().Drop(RangeOf(position, bytes));
}

int FileWriter::StoreLocally(int64_t position, std::span<const uint8_t> bytes) {
  const FileRange range = RangeOf(position, bytes);
  CacheLock lock(mutex_);
  AwaitResize(lock);
  const int64_t size = file_.Size();
  const FileRange zeros = file_.blocks().Zeros();
  // The size comes last: nobody reads what isn't there yet.
  int error = position > size ? file_.blocks().AddZeros({size, position}) : 0;
  if (error == 0) error = file_.blocks().Store(position, bytes, ByteSource::kApplication);
  if (error != 0) {
    if (range.end > size) (void)file_.blocks().CutAt(size);
    // The first blocks may have taken their part.
    for (const FileRange& changed : file_.blocks().ChangedRanges())
      Queue({std::max(changed.start, range.start), std::min(changed.end, range.end)});
    return error;
  }
  // Zeros are saved with it: in the range that a crash leaves, what the container loses later would read as zeros.
  if (range.end > size || file_.blocks().Zeros() != zeros) file_.SetSize(std::max(size, range.end));
  Queue({std::min(size, position), range.end});
  file_.reader().NotifyRange(range);
  return 0;
}

// Writing through

int FileWriter::WriteThrough(int64_t position, std::span<const uint8_t> bytes) {
  FileRange added;
  if (!bytes.empty()) {
    CacheLock lock(mutex_);
    AwaitResize(lock);
    added = {file_.Size(), RangeOf(position, bytes).end};
    if (!added.IsEmpty()) BeginGrowth(added);
  }
  int32_t result_code = 0;
  int error = added.IsEmpty() ? 0 : SendZeros({added.start, position});
  if (error == 0) error = SendThrough(position, bytes, &result_code);
  if (error == 0 && result_code != 0) error = CacheError::kBackendFileFailed;
  if (!added.IsEmpty()) EndGrowth(added, error);
  return error;
}

// What another thread wrote meanwhile would be overwritten with zeros, or cut off after a failure.
void FileWriter::BeginGrowth(FileRange added) {
  is_resizing_ = true;
  file_.ShowSize(added.end);  // the event tells it
}

void FileWriter::EndGrowth(FileRange added, int error) {
  CacheLock lock(mutex_);
  file_.SetSize(error == 0 ? added.end : added.start);
  is_resizing_ = false;
  resized_.notify_all();
}

int FileWriter::SendZeros(FileRange zeros) {
  const std::vector<uint8_t> piece(
      static_cast<size_t>(std::min<int64_t>(kZerosAtOnce, file_.cache().block_size)));
  while (!zeros.IsEmpty()) {
    const auto count = std::min<int64_t>(zeros.length(), static_cast<int64_t>(piece.size()));
    int32_t result_code = 0;
    if (int error =
            SendThrough(zeros.start, std::span(piece).first(static_cast<size_t>(count)), &result_code))
      return error;
    if (result_code != 0 && result_code != BackendResult::kFirstSuccess)
      return CacheError::kBackendFileFailed;
    zeros.start += count;
  }
  return 0;
}

int FileWriter::SendThrough(int64_t position, std::span<const uint8_t> bytes, int32_t* result_code) {
  int32_t written = 0;
  const int32_t flags = has_written_through_ ? TransferFlag::kNext : TransferFlag::kFirstPiece;
  if (int error = file_.WriteToBackend(position, bytes, flags, &written, result_code)) return error;
  has_written_through_ = true;
  if (*result_code == 0 && written < static_cast<int64_t>(bytes.size()))
    *result_code = BackendResult::kShortTransfer;
  return 0;
}

int FileWriter::EndPassThrough() {
  if (!has_written_through_) return 0;
  int32_t written = 0, result_code = 0;
  if (int error = file_.WriteToBackend(0, {}, TransferFlag::kLastPiece, &written, &result_code)) return error;
  has_written_through_ = false;
  return 0;
}

// The size

int FileWriter::Resize(int64_t size, bool keeps_tail) {
  const int64_t old_size = file_.Size();
  CacheLog(LogLevel::kProgress, "Resizing to %d (current size %d)", size, old_size);
  if (size == old_size) {
    CacheLog(LogLevel::kProgress, "Size not changed");
    return 0;
  }
  if (file_.IsLocal() && keeps_tail) {
    CacheLog(LogLevel::kErrors, "Cannot resize a local file %s without zeroizing a tail", file_.Id());
    return CacheError::kInvalidContext;
  }
  const int error = size < old_size ? Cut(size) : Grow(size, keeps_tail);
  if (error == 0 && WritesThrough()) file_.SaveSent({});
  if (error == 0) CacheLog(LogLevel::kProgress, "New size is %d", size);
  return error;
}

int FileWriter::Grow(int64_t size, bool keeps_tail) {
  FileRange added;
  {
    CacheLock lock(mutex_);
    AwaitResize(lock);
    added = {file_.Size(), size};
    if (added.IsEmpty()) return 0;  // by another thread
    if (keeps_tail) return file_.SetSize(size), 0;
    if (!WritesThrough()) {
      if (int error = file_.blocks().AddZeros(added)) return error;
      file_.SetSize(size);
      Queue(added);
      file_.reader().NotifyRange(added);
      return 0;
    }
    BeginGrowth(added);
  }
  const int error = SendZeros(added);
  EndGrowth(added, error);
  return error;
}

// The smaller size is on the disk before anybody sees it, and before the bytes behind it go: a crash must not leave the old
// size when its end is gone here or, since `WriteData` tells the size, at the backend.
int FileWriter::Cut(int64_t size) {
  int64_t old_size = 0;
  {
    CacheLock lock(mutex_);
    AwaitResize(lock);
    old_size = file_.Size();
    if (size >= old_size) return 0;  // by another thread
    is_resizing_ = true;
  }
  int error = file_.SaveSmallerSize(size);
  CacheLock lock(mutex_);
  if (error == 0) {
    file_.SetSize(size);
    file_.reader().NotifyRange({size, old_size});
    error = file_.blocks().CutAt(size);
    queue_.Remove({size, old_size});
  }
  is_resizing_ = false;
  resized_.notify_all();
  return error;
}

void FileWriter::AwaitResize(CacheLock& lock) {
  lock.Wait(resized_, [this] { return !is_resizing_; });
}

// What waits for the backend

void FileWriter::Queue(FileRange range) {
  if (file_.IsLocal()) return;
  queue_.Add({std::max<int64_t>(range.start, 0), std::min(range.end, file_.Size())});
}

void FileWriter::QueueChanges() {
  CacheLock lock(mutex_);
  AwaitResize(lock);
  for (const FileRange& range : file_.blocks().ChangedRanges()) Queue(range);
  Queue(file_.blocks().Zeros());
}

void FileWriter::AddChangedRange(FileRange range) {
  CacheLock lock(mutex_);
  AwaitResize(lock);
  Queue(range);
}

bool FileWriter::HasChanges() const {
  CacheLock lock(mutex_);
  return !queue_.IsEmpty() || !sent_.IsEmpty();
}

}  // namespace tarn
