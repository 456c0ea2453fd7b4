#include "cache/files/reader.h"

#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/without_throwing.h"
#include "cache/blocks/open_cache.h"
#include "cache/files/cached_file.h"

namespace tarn {
namespace {

constexpr int64_t kLongestPiece = 100 << 20;
constexpr int64_t kSlice = 1 << 20;     // stored in one hold of the lock
constexpr uint64_t kLookAtToken = 100;  // milliseconds
constexpr int32_t kTaskPerRange = 4;    // `SerializationMode`: several tasks read one file

size_t TasksOf(const CacheSettings& settings) {
  constexpr int32_t kNeeded = Capability::kAnywhere;
  const bool can_share = settings.serialization_mode == kTaskPerRange &&
                         (settings.reading_capabilities & (kNeeded | Capability::kWholeFile)) == kNeeded;
  return can_share ? static_cast<size_t>(std::max(settings.max_reader_threads_per_file, 1)) : 1;
}

// Of an answer with fewer bytes than the file lacks. When the handler calls it a success, it has to bring something, or it would be
// asked for the same for ever.
bool IsFailure(int32_t result, const ReadPiece& piece, int64_t end) {
  if (result == BackendResult::kSuccess) return true;
  const bool is_success = result >= BackendResult::kFirstSuccess && result <= BackendResult::kLastSuccess;
  const int64_t first = piece.missing.empty() ? piece.range.start : piece.missing.front().start;
  return is_success && result != BackendResult::kEndOfFile && first >= end;
}

void Subtract(FileRange range, std::vector<FileRange>* from) {
  std::vector<FileRange> rest;
  for (const FileRange& run : *from) {
    const FileRange before{run.start, std::min(run.end, range.start)};
    const FileRange behind{std::max(run.start, range.end), run.end};
    if (!before.IsEmpty()) rest.push_back(before);
    if (!behind.IsEmpty()) rest.push_back(behind);
  }
  *from = std::move(rest);
}

}  // namespace

FileReader::FileReader(CachedFile& file)
    : file_(file),
      most_tasks_(TasksOf(file.cache().settings)),
      series_(file.cache().settings.reading_capabilities, most_tasks_ > 1) {}

int FileReader::LastingError() const {
  const int error = error_;
  return error != 0 || file_.IsLocal() ? error : file_.cache().backend.StickyError();
}

int32_t FileReader::BlockSize() const {
  const int32_t size = file_.ReadBlockSize();
  return size > 0 ? size : file_.cache().block_size;
}

// For the application

int FileReader::Read(int64_t position, std::span<uint8_t> buffer, IdCount since, bool* is_complete) {
  *is_complete = true;
  if (!file_.IsMeant(since)) return kOtherId;
  if (file_.PassesThrough()) return PassThrough(position, buffer);
  for (;;) {
    size_t read = 0;
    if (int error = file_.blocks().Read(position, buffer, &read)) return error;
    if (!file_.IsMeant(since)) return kOtherId;
    position += static_cast<int64_t>(read);
    buffer = buffer.subspan(read);
    const int lasting = LastingError();
    if (buffer.empty()) {
      *is_complete = lasting == 0;
      return 0;
    }
    if (lasting != 0) return lasting;
    const FileRange rest{position, position + static_cast<int64_t>(buffer.size())};
    // It was cut meanwhile, or a repair lost what nobody else has.
    if (rest.end > file_.Size() || file_.IsLocal()) return CacheError::kTransferFailed;
    CacheLog(LogLevel::kProgress, "\tsome data is unavailable; waiting for data");
    since = kAnyId;
    if (int error = Fetch({rest.start, EndOfWait(rest)})) {
      CacheLog(LogLevel::kErrors, "Reading failed: %d", error);
      const int kept = LastingError();
      return kept != 0 ? kept : int{CacheError::kTransferFailed};
    }
  }
}

// Of more than the cache keeps of a file the beginning would be gone before the end is here.
int64_t FileReader::EndOfWait(FileRange range) const {
  const int64_t limit = file_.cache().settings.file_data_size_limit, block = file_.cache().block_size;
  if (limit <= 0) return range.end;
  return std::min(range.end, (range.start + std::max(limit / 2, block)) / block * block);
}

int FileReader::PassThrough(int64_t position, std::span<uint8_t> buffer) {
  int32_t transferred = 0, result = 0;
  const int32_t flags = has_passed_through_ ? TransferFlag::kNext : TransferFlag::kFirstPiece;
  if (int error = file_.UnderOneId(
          [&] { return file_.ReadFromBackend(position, buffer, flags, &transferred, &result); }))
    return error;
  has_passed_through_ = true;
  const bool is_whole =
      result == BackendResult::kSuccess && transferred >= static_cast<int64_t>(buffer.size());
  return is_whole ? 0 : int{CacheError::kBackendFileFailed};
}

int FileReader::EndPassThrough() {
  if (!has_passed_through_) return 0;
  int32_t transferred = 0, result = 0;
  if (int error = file_.ReadFromBackend(0, {}, TransferFlag::kLastPiece, &transferred, &result)) return error;
  has_passed_through_ = false;
  return 0;
}

// Requests

int FileReader::Fetch(FileRange range, const CancelToken* token) {
  const auto wait = std::make_shared<RangeWait>();
  const auto is_over = [&] { return wait->missing == 0 || (token != nullptr && token->IsCancelled()); };
  CacheLock lock(mutex_);
  Request(range, wait, TaskKind::kAtOnce);
  if (token == nullptr)
    lock.Wait(wait->ended, is_over);
  else
    while (!lock.WaitUntil(wait->ended, platform::TickAfter(kLookAtToken), is_over)) {
    }
  return wait->missing == 0 ? wait->error : int{CacheError::kCancelled};
}

void FileReader::Prefetch(FileRange range) {
  CacheLock lock(mutex_);
  Request(range, std::make_shared<RangeWait>(), TaskKind::kPrefetch);
}

void FileReader::Request(FileRange range, const ReadRequests::WaitPtr& wait, TaskKind kind) {
  if (file_.IsLocal()) return;
  range.end = std::min(range.end, file_.Size());
  for (const FileRange& gap : file_.blocks().MissingRuns(range)) {
    CacheLog(LogLevel::kDetails, "enqueueing %d - %d (%d)", gap.start, gap.end - 1, gap.length());
    requests_.Add(gap, wait);
  }
  if (wait->missing > 0) StartTasks(kind);
}

void FileReader::StartTasks(TaskKind kind) {
  TaskPool& pool = TaskPool::Instance();
  if (token_ == nullptr) token_ = std::make_shared<CancelToken>();
  if (tasks_.empty()) series_.Begin(BlockSize());  // the last one may be of another file by now
  while (tasks_.size() < most_tasks_) {
    const int number = next_task_++;
    auto task = std::make_shared<PoolTask>(
        kind, token_,
        [file = file_.HoldForTask(), number](const CancelToken& token) {
          return file->reader().Run(number, token);
        },
        &file_.cache());
    const auto added = tasks_.emplace(number, std::move(task)).first;
    if (int error = pool.StartTask(added->second)) {
      tasks_.erase(added);
      if (tasks_.empty()) GiveUp(token_->IsCancelled() ? int{CacheError::kCancelled} : error);
      return;
    }
  }
  if (kind == TaskKind::kAtOnce)
    for (const auto& [number, task] : tasks_) pool.Hurry(*task);
}

void FileReader::NotifyRange(FileRange range) {
  CacheLock lock(mutex_);
  if (!tasks_.empty()) series_.NoteRenewed(range);
  requests_.Remove(range);
  for (ReadPiece& piece : under_way_) {
    if (range.end >= piece.size) piece.size = std::min(piece.size, range.start);
    if (WithoutThrowing([&] { return Subtract(range, &piece.missing), 0; }) != 0)
      piece.missing.clear();  // whoever waits for the rest asks for it again
  }
}

void FileReader::NotifyRenewed(FileRange range) {
  CacheLock lock(mutex_);
  if (!tasks_.empty()) series_.NoteRenewed(range);
}

void FileReader::GiveUp(int error) {
  if (IsKeptUntilReset(error)) error_ = error;
  requests_.Fail(error);
}

void FileReader::Stop() {
  std::map<int, TaskPool::TaskPtr> tasks;
  {
    CacheLock lock(mutex_);
    if (tasks_.empty()) return;
    tasks.swap(tasks_);
    token_->Cancel();
  }
  for (const auto& [number, task] : tasks) task->Wait();
  CacheLock lock(mutex_);
  GiveUp(CacheError::kCancelled);
  token_ = nullptr;
}

// Tasks

int FileReader::Run(int task, const CancelToken& token) {
  CacheLog(LogLevel::kDetails, "Reader task started");
  while (ReadPiece* piece = TakePiece(task, token)) {
    const int error = WithoutThrowing([&] { return FetchPiece(*piece, token); });
    FinishPiece(*piece, error);
  }
  CacheLog(LogLevel::kDetails, "Reader task finished");
  return 0;
}

// Null when this task has nothing more to do. That no task is needed any more is decided in the same hold of the lock.
ReadPiece* FileReader::TakePiece(int task, const CancelToken& token) {
  CacheLock lock(mutex_);
  ReadPiece* piece = nullptr;
  if (int error = WithoutThrowing([&] { return piece = AwaitPiece(lock, token), 0; })) {
    series_error_ = 0;
    GiveUp(error);
  }
  if (piece == nullptr) tasks_.erase(task);
  return piece;
}

ReadPiece* FileReader::AwaitPiece(CacheLock& lock, const CancelToken& token) {
  for (;;) {
    lock.Wait(noticed_, [this] { return !is_noticing_; });
    if (TaskPool::Instance().IsEnding()) return nullptr;  // the application's code may be gone
    const bool has_failed = series_error_ != 0 || token.IsCancelled();
    std::optional<ReadPiece> next;
    if (!has_failed && series_.block_size() == BlockSize())
      next = series_.Next({file_.blocks(), requests_, under_way_, file_.Size(), file_.IdChanges()});
    if (!next && !under_way_.empty()) return nullptr;  // whoever reads them goes on
    if (most_tasks_ > 1) {
      if (next.has_value() != is_announced_)
        next = series_.Notice(next         ? TransferFlag::kFirstPiece
                              : has_failed ? TransferFlag::kEnded
                                           : TransferFlag::kLastPiece);
    } else if (!next && series_.IsUnfinished()) {
      next = series_.Notice(TransferFlag::kEnded);
    }
    if (next) {
      next->missing = file_.blocks().MissingRuns(next->range);
      next->done = next->range.start;
      under_way_.push_back(std::move(*next));
      is_noticing_ = under_way_.back().range.IsEmpty();
      if (is_noticing_) is_announced_ = !is_announced_;
      return &under_way_.back();
    }
    if (series_error_ != 0) GiveUp(std::exchange(series_error_, 0));
    if (token.IsCancelled() || requests_.IsEmpty()) return nullptr;
    series_.Begin(BlockSize());
  }
}

int FileReader::FetchPiece(ReadPiece& piece, const CancelToken& token) {
  if (piece.range.length() > kLongestPiece) {
    CacheLog(LogLevel::kErrors, "Request buffer size is too large");
    return CacheError::kReadTooLarge;
  }
  std::vector<uint8_t> buffer(static_cast<size_t>(piece.count));
  int32_t transferred = 0, result = 0;
  const int failure =
      file_.ReadFromBackend(piece.range.start, buffer, piece.flags, &transferred, &result, piece.id_changes);
  if (piece.range.IsEmpty()) return failure;
  if (file_.IdChanges() != piece.id_changes && !token.IsCancelled()) {  // what came may be another file's
    CacheLog(LogLevel::kWarnings, "File ID changed -> need to read again");
    return kOtherId;
  }
  if (failure != 0) return failure;
  if (token.IsCancelled()) return CacheError::kCancelled;

  const int64_t wanted = piece.range.length();
  const int64_t count = std::clamp<int64_t>(transferred, 0, wanted);
  const int64_t end = piece.range.start + count;
  bool is_all = count == wanted;
  if (!is_all) {
    CacheLock lock(mutex_);
    is_all = !IsShort(piece, end);
    if (!is_all && IsFailure(result, piece, end)) result = BackendResult::kShortTransfer;
  }

  const auto store = [&](FileRange slice) {
    return file_.blocks().Store(
        slice.start,
        std::span(buffer).subspan(static_cast<size_t>(slice.start - piece.range.start),
                                  static_cast<size_t>(slice.length())),
        ByteSource::kBackend);
  };
  if (int error = StoreMissing(piece, end, store)) return error;
  if (is_all) piece.done = piece.range.end;
  if (result != BackendResult::kEndOfFile) return MapBackendResult(result);

  FileRange rest{end, 0};
  {
    CacheLock lock(mutex_);
    rest.end = series_.EndOfZeros({end, std::min(piece.size, file_.Size())}, file_.blocks());
    piece.missing = file_.blocks().MissingRuns(rest);
  }
  return StoreMissing(piece, std::max(rest.end, end), [&](FileRange slice) {
    return file_.blocks().StoreZeros(slice, ByteSource::kBackend);
  });
}

// Whether the file lacks something behind the end of an answer: what was written since can make it longer than the backend's. A
// download that only reads on stands at that end, also for the pieces that follow.
bool FileReader::IsShort(const ReadPiece& piece, int64_t end) const {
  if (!piece.missing.empty() && piece.missing.back().end > end) return true;
  return series_.ReadsOn() && !file_.blocks().NextMissing({piece.range.end, piece.size}).IsEmpty();
}

int FileReader::StoreMissing(ReadPiece& piece, int64_t end, const std::function<int(FileRange)>& store) {
  for (;;) {
    CacheLock lock(mutex_);
    if (piece.missing.empty() || piece.missing.front().start >= end) return piece.done = end, 0;
    FileRange& run = piece.missing.front();
    const FileRange slice{run.start, std::min({run.end, end, run.start + kSlice})};
    if (int error = store(slice)) return error;
    run.start = slice.end;
    if (run.IsEmpty()) piece.missing.erase(piece.missing.begin());
  }
}

void FileReader::FinishPiece(const ReadPiece& piece, int error) {
  CacheLock lock(mutex_);
  requests_.Remove({piece.range.start, piece.done});
  if (piece.range.IsEmpty()) {
    is_noticing_ = false;
    noticed_.notify_all();
  } else {
    // A backend that only reads on has to open the other file, and begins at its start.
    series_.NoteRead(error == kOtherId ? 0 : piece.done);
  }
  if (error != 0 && error != kOtherId) series_error_ = error;
  under_way_.remove_if([&](const ReadPiece& other) { return &other == &piece; });
}

}  // namespace tarn
