// For backends that can change any part of a file.
#include <algorithm>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/files/flush_pass.h"

namespace tarn {

FileRange FlushPass::NextFragment(FileRange rest) const {
  FileRange piece = writer_.queue_.FirstIn(rest);
  if (piece.IsEmpty()) return piece;
  if (!Can(Capability::kAnywhere)) piece.start -= piece.start % block_size_;
  const int64_t end = piece.start + block_size_;
  piece.end = std::min(Can(Capability::kExactLength) ? std::min(piece.end, end) : end, file_.Size());
  return piece;
}

int FlushPass::FlushFragments() {
  Series series{TransferFlag::kFirstPiece, TransferFlag::kLastPiece};
  FileRange rest;  // what changes before or behind it meanwhile is for the next pass
  {
    CacheLock lock(writer_.mutex_);
    rest.end = writer_.size_there_ = file_.Size();
  }
  int64_t size = rest.end;
  int restarts = 0;
  while (IsAsBegun()) {
    FileRange piece, missing;
    int32_t flags = 0;
    {
      CacheLock lock(writer_.mutex_);
      writer_.AwaitTurn(lock);
      if (writer_.size_there_ < rest.start) {  // it was cut: a piece from here on would follow zeros
        if (++restarts > kMostRestarts) return 0;
        rest = {writer_.size_there_, std::max(rest.end, file_.Size())};
      }
      piece = NextFragment(rest);
      if (piece.IsEmpty()) return 0;
      if (int error = Take(piece, &missing)) return error;
      if (missing.IsEmpty()) {
        if (writer_.size_there_ != size) series.reaches_end = false;
        size = writer_.size_there_;
        flags = FlagsOf(piece, writer_.queue_.LastIn({piece.end, rest.end}), &series);
      }
    }
    if (!missing.IsEmpty()) {
      if (int error = file_.reader().Fetch(missing, &token_)) return error;
      continue;
    }
    int64_t sent = 0;
    if (int error = Send(piece, flags, &sent)) return error;
    rest.start = piece.start + sent;
    series.GoOn();
  }
  if (BlockSize() != block_size_)
    CacheLog(LogLevel::kDetails, "\trestarting file flushing with new write block size");
  return 0;
}

}  // namespace tarn
