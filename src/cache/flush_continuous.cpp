// For backends that write a file in one go: from its start, or from where it was cut, to its end.
#include <algorithm>

#include "cache/capabilities.h"
#include "cache/errors.h"
#include "cache/flush_pass.h"
#include "cache/log.h"

namespace tarn {

bool FlushPass::StartsAtZero() const {
  constexpr int32_t kAnyCut = ResizingCapability::kAnySize | ResizingCapability::kWholeBlocks;
  return Can(Capability::kSequential) ||
         (Can(Capability::kAppending) && (file_.cache().settings.resizing_capabilities & kAnyCut) == 0);
}

bool FlushPass::GoesOnAnywhere() const {
  if (Can(Capability::kBlockwise)) return false;
  const bool is_cut_blockwise = Can(Capability::kAppending) && (file_.cache().settings.resizing_capabilities &
                                                                ResizingCapability::kWholeBlocks) != 0;
  return !(Can(Capability::kSequential) || is_cut_blockwise) ||
         !Can(Capability::kAnyLength | Capability::kWholeBlocks);
}

std::optional<int64_t> FlushPass::StartPosition() const {
  const FileRange first = writer_.queue_.First();
  if (first.IsEmpty()) return std::nullopt;
  return StartsAtZero() ? 0 : first.start - first.start % block_size_;
}

bool FlushPass::HasToRestart(int64_t position, const Series& series) const {
  const FileRange first = writer_.queue_.First();
  const char* reason = nullptr;
  if (!first.IsEmpty() && first.start < position)
    reason = "New data written to a flushed fragment -> need to restart file flushing";
  else if (series.place == TransferFlag::kFirst && position != 0 && StartsAtZero())
    reason = "New data written after flushing finished -> need to restart file flushing";
  else if (position % block_size_ != 0 && !GoesOnAnywhere())
    reason = "Incomplete data was written on the last request -> need to restart file flushing";
  if (reason != nullptr) CacheLog(LogLevel::kWarnings, reason);
  return reason != nullptr;
}

int FlushPass::FlushContinuously() {
  CacheLog(LogLevel::kDetails, "Flushing continuously");
  const bool writes_all = !Can(Capability::kFragments);
  Series series{TransferFlag::kFirst, TransferFlag::kLast};
  int64_t position = 0, secured = 0;  // from the one to the other everything is here
  bool starts = true;
  while (BlockSize() == block_size_) {
    const int64_t size = file_.Size();
    FileRange piece, missing;
    int32_t flags = 0;
    {
      CacheLock lock(writer_.mutex_);
      writer_.AwaitCut(lock);
      if (file_.Size() != size) continue;
      if (position > size) {
        CacheLog(LogLevel::kWarnings, writer_.queue_.IsEmpty()
                                          ? "File size truncated -> stopping flushing"
                                          : "File size truncated -> need to restart file flushing");
        starts = true;
      }
      if (starts || HasToRestart(position, series)) {
        const std::optional<int64_t> start = StartPosition();
        if (!start) return 0;
        const bool was_interrupted = last_flags_ != 0 && (last_flags_ & TransferFlag::kLast) == 0;
        series = {TransferFlag::kFirst, TransferFlag::kLast};
        if (was_interrupted) series.place = TransferFlag::kRestarted;
        position = secured = *start;
        starts = false;
      }
      if (position == size) return 0;
      if (writer_.queue_.IsEmpty() && !writes_all) {
        CacheLog(LogLevel::kDetails, "No data to flush");
        return 0;
      }
      if (secured == size) {
        piece = {position, std::min(position + block_size_, size)};
        if (!writes_all && writer_.queue_.Count() == 1 && Can(Capability::kExactLength))
          piece.end = std::min(piece.end, writer_.queue_.First().end);
        if (int error = Take(piece, &missing)) return error;
        if (missing.IsEmpty()) flags = FlagsOf(piece, writes_all, &series);
      }
    }
    if (secured != size || !missing.IsEmpty()) {
      series.reaches_end = false;
      const FileRange tail{position, size};
      if (int error = writes_all ? Secure(tail) : file_.reader().Fetch(tail, &token_)) return error;
      secured = size;
      continue;
    }
    int64_t sent = 0;
    if (int error = Send(piece, flags, &sent)) return error;
    position += sent;
    series.GoOn();
  }
  CacheLog(LogLevel::kDetails, "\trestarting file flushing with new write block size");
  return 0;
}

}  // namespace tarn
