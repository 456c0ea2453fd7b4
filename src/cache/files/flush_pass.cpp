#include "cache/files/flush_pass.h"

#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"

namespace tarn {
namespace {

constexpr int32_t kEnds = TransferFlag::kLast | TransferFlag::kWholeFile;  // of what arrives whole

}  // namespace

FlushPass::FlushPass(CachedFile& file, CancelToken& token)
    : file_(file),
      writer_(file.writer()),
      token_(token),
      capabilities_(file.cache().settings.writing_capabilities),
      block_size_(BlockSize()),
      id_changes_(file.IdChanges()) {}

int32_t FlushPass::BlockSize() const {
  const int32_t size = file_.WriteBlockSize();
  return size > 0 ? size : file_.cache().block_size;
}

int FlushPass::FlushChanges() {
  if (int error = writer_.QueueMissedChanges()) return error;
  if (Can(Capability::kWholeFile)) return FlushWholeFile();
  const bool takes_pieces =
      Can(Capability::kFragments) && Can(Capability::kAnywhere | Capability::kBlockwise);
  return takes_pieces ? FlushFragments() : FlushContinuously();
}

int FlushPass::Run() {
  int result = WithoutThrowing([this] { return FlushChanges(); });
  if (!taken_.IsEmpty()) (void)Settle(taken_, 0);  // memory ran out on the way
  if (result == 0) result = TellSize();
  // The backend may still wait for the rest of a series.
  const int32_t endings = TransferFlag::kEnded | TransferFlag::kLast | TransferFlag::kLastPiece |
                          (result == 0 ? TransferFlag::kWholeFile : 0);
  if (last_flags_ == 0 || (last_flags_ & endings) != 0 || file_.IdChanges() != id_changes_) return result;
  const int error = SendEnd();
  return error != 0 ? error : result;
}

// Pieces

int FlushPass::Take(FileRange piece, FileRange* missing) {
  CacheLog(LogLevel::kDetails, "\treading data to a buffer");
  bytes_.resize(static_cast<size_t>(piece.length()));
  size_t read = 0;
  if (int error = file_.blocks().Read(piece.start, bytes_, &read)) return error;
  *missing = {piece.start + static_cast<int64_t>(read), piece.end};
  if (!missing->IsEmpty()) {
    CacheLog(LogLevel::kDetails, "\t\tnot all data available -> waiting for the reader");
    return 0;
  }
  transfer_ = writer_.BeginTransfer(piece, file_.Size());
  writer_.size_there_ = std::max(writer_.size_there_, piece.end);
  taken_ = piece;
  writer_.queue_.Remove(piece);
  CacheLog(LogLevel::kDetails, "\tthe fragment removed");
  return 0;
}

int FlushPass::Send(FileRange piece, int32_t flags, int64_t* sent) {
  *sent = 0;
  if (token_.IsCancelled()) {
    (void)Settle(piece, 0);
    return CacheError::kCancelled;
  }
  if (int error = file_.SaveSent(piece)) {
    (void)Settle(piece, 0);
    return error;
  }
  if (Can(Capability::kWholeBlocks)) bytes_.resize(static_cast<size_t>(block_size_));  // the rest is zeros

  last_flags_ = flags;
  std::function<int64_t()> size;
  if (!writer_.WritesThrough()) size = [this] { return SizeToTell(); };
  int32_t written = 0, result_code = 0;
  int error = file_.WriteToBackend(piece.start, bytes_, flags, &written, &result_code, id_changes_, size);
  if (error == 0) {
    *sent = std::clamp<int64_t>(written, 0, piece.length());
    error = MapBackendResult(result_code);
  }
  if (arrives_whole_ && error != 0) *sent = 0;  // its end may have come, and the file not
  if (file_.IdChanges() != id_changes_) {       // nobody knows under which one it has arrived
    CacheLog(LogLevel::kWarnings, "File ID changed -> need to restart file flushing");
    *sent = 0;
    return Settle(piece, 0);
  }
  // What takes nothing has not succeeded, whatever it says, nor what takes a part that it can't go on from: it would be asked
  // for the same for ever.
  const bool goes_on = *sent > 0 && GoesOnAnywhere() && !(arrives_whole_ && (flags & kEnds) != 0);
  const bool is_short = *sent < piece.length() && (result_code == 0 || !goes_on);
  const int unsettled = Settle(piece, *sent);
  if (error == 0 && is_short) error = MapBackendResult(BackendResult::kShortTransfer);
  if (error == 0) error = unsettled;
  return error == 0 && token_.IsCancelled() ? int{CacheError::kCancelled} : error;
}

// What the file has grown here since is for the next piece or pass: without its bytes it would be zeros there until then.
int64_t FlushPass::SizeToTell() const {
  CacheLock lock(writer_.mutex_);
  return arrives_whole_ ? transfer_->file_size : writer_.size_there_;
}

int FlushPass::Settle(FileRange piece, int64_t sent) {
  CacheLock lock(writer_.mutex_);
  writer_.AwaitResize(lock);
  const FileRange taken{piece.start, std::min(piece.start + sent, file_.Size())};
  FileRange arrived = taken;
  if (arrives_whole_) {
    writer_.lacks_end_ = sent < piece.length() || (last_flags_ & kEnds) == 0;
    arrived.start = writer_.lacks_end_ ? taken.end : 0;
  }
  if (writer_.misses_changes_) arrived = {};  // it may have been written meanwhile
  int error = 0;
  for (const FileRange& range : writer_.queue_.GapsIn(arrived))
    if (error == 0) error = file_.blocks().MarkUnchanged(range);
  if (sent < piece.length())
    CacheLog(LogLevel::kDetails,
             "\tnot all data was written (%d); restoring changed data and adding fragment to the queue",
             sent);
  writer_.Queue({error == 0 ? taken.end : piece.start, piece.end});
  writer_.EndTransfer(transfer_);
  taken_ = {};
  return error;
}

int FlushPass::SendEnd() {
  last_flags_ = TransferFlag::kEnded;
  int32_t written = 0, result_code = 0;
  return file_.WriteToBackend(0, {}, TransferFlag::kEnded, &written, &result_code);
}

// With the bytes that were sent it has been told.
int FlushPass::TellSize() {
  if (!writer_.TellsSize()) return 0;
  if (last_flags_ == 0) {
    if (int error = file_.SaveSent({})) return error;
    int32_t written = 0, result_code = 0;
    if (int error = file_.UnderOneId(
            [&] { return file_.WriteToBackend(0, {}, TransferFlag::kEnded, &written, &result_code); }))
      return error;
    if (int error = MapBackendResult(result_code)) return error;
  }
  CacheLock lock(writer_.mutex_);
  writer_.tells_size_ = false;
  return 0;
}

int FlushPass::Secure(FileRange tail) {
  for (;;) {
    if (int error = file_.reader().Fetch(tail, &token_)) return error;
    CacheLock lock(writer_.mutex_);
    writer_.AwaitResize(lock);
    tail.end = std::min(tail.end, file_.Size());
    if (!file_.blocks().IsHere(tail)) continue;  // dropped again
    if (!writer_.HasWork()) return 0;            // what has changed was cut off meanwhile
    CacheLog(LogLevel::kDetails,
             "\tmarking all data that we going to flush as changed and adding it to the queue");
    if (int error = file_.blocks().MarkChanged(tail)) return error;
    writer_.Queue(tail);
    break;
  }
  return file_.SaveBytes();
}

// Flags

void FlushPass::Series::GoOn() {
  if ((place & last) != 0)
    *this = {first, last};
  else
    place = TransferFlag::kNext;
}

int32_t FlushPass::FlagsOf(FileRange piece, FileRange rest, Series* series) const {
  const int64_t size = writer_.size_there_;
  const bool is_last = piece.end == size || rest.IsEmpty();
  if (!series->reaches_end) {
    const bool has_long_pieces = Can(Capability::kAnyLength | Capability::kWholeBlocks);
    const int64_t tail = has_long_pieces ? (size - 1) / block_size_ * block_size_ : size - 1;
    series->reaches_end = piece.end == size || rest.end > tail;
  }
  if (is_last) series->place = (series->place & ~TransferFlag::kNext) | series->last;
  return series->place | (series->reaches_end ? TransferFlag::kReachesEnd : TransferFlag::kStopsBefore);
}

}  // namespace tarn
