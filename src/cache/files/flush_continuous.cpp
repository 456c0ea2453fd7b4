// For backends that write a file in one go: from its start, or from where it was cut, to its end.
#include <algorithm>
#include <utility>

#include "cache/base/capabilities.h"
#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/files/flush_pass.h"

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

// Why the backend has to be written from an earlier position again; null if it needn't.
const char* FlushPass::ReasonToRestart(const Course& course, int64_t smallest_size) const {
  const bool has_changed = writer_.queue_.First().start < course.position;
  // What is appended to the backend's file follows a cut there, also when the file here has grown again.
  const int64_t end = StartsAtZero() ? file_.Size() : smallest_size;
  if (course.position > end) return "File size truncated -> need to restart file flushing";
  if (has_changed && StartsAtZero() && course.restarts < kMostRestarts)
    return "New data written to a flushed fragment -> need to restart file flushing";
  return nullptr;
}

void FlushPass::StartOver(Course* course) const {
  const int64_t first = writer_.queue_.First().start;
  course->position = course->secured = StartsAtZero() ? 0 : first - first % block_size_;
  course->series = {TransferFlag::kFirst, TransferFlag::kLast};
  if (last_flags_ != 0 && (last_flags_ & TransferFlag::kLast) == 0)
    course->series.place = TransferFlag::kRestarted;
}

FileRange FlushPass::NextOnCourse(Course* course) const {
  const FileRanges& queue = writer_.queue_;
  const int64_t smallest_size = std::exchange(writer_.smallest_size_, file_.Size());
  writer_.size_there_ = file_.Size();
  if (queue.IsEmpty() || course->position == file_.Size()) return {};
  if (course->position == Course::kNowhere) {
    StartOver(course);
  } else if (const char* reason = ReasonToRestart(*course, smallest_size)) {
    CacheLog(LogLevel::kWarnings, reason);
    if (writer_.lacks_end_) writer_.QueueChangesIn({0, file_.Size()});
    StartOver(course);
    ++course->restarts;
  }
  const FileRange next = queue.FirstIn({course->position, file_.Size()});
  if (next.IsEmpty()) return {};  // what changed behind it is for the next pass
  // What a program adds meanwhile is here, and queued. To make it safe as well would never end.
  const FileRange added{course->secured, file_.Size()};
  if (course->secured > course->position && !added.IsEmpty() && queue.GapsIn(added).empty())
    course->secured = added.end;
  FileRange piece{course->position, std::min(course->position + block_size_, file_.Size())};
  if (Can(Capability::kFragments) && Can(Capability::kExactLength) && queue.Count() == 1)
    piece.end = std::min(piece.end, next.end);
  return piece;
}

int FlushPass::FlushContinuously() {
  CacheLog(LogLevel::kDetails, "Flushing continuously");
  const bool writes_all = !Can(Capability::kFragments);
  arrives_whole_ = StartsAtZero();
  Course course;
  while (IsAsBegun()) {
    FileRange piece, missing;
    int64_t size = 0;
    int32_t flags = 0;
    {
      CacheLock lock(writer_.mutex_);
      writer_.AwaitTurn(lock);
      piece = NextOnCourse(&course);
      if (piece.IsEmpty()) return 0;
      size = file_.Size();
      if (course.secured != size)
        missing = {piece.start, size};
      else if (int error = Take(piece, &missing))
        return error;
      const FileRange rest{piece.end, size};
      if (missing.IsEmpty())
        flags = FlagsOf(piece, writes_all ? rest : writer_.queue_.LastIn(rest), &course.series);
    }
    if (!missing.IsEmpty()) {
      const FileRange tail{piece.start, size};
      if (int error = writes_all ? Secure(tail) : file_.reader().Fetch(tail, &token_)) return error;
      course.secured = size;
      course.series.reaches_end = false;
      continue;
    }
    int64_t sent = 0;
    if (int error = Send(piece, flags, &sent)) return error;
    if ((flags & TransferFlag::kLast) != 0 && sent == piece.length()) return 0;
    course.position += sent;
    course.series.GoOn();
  }
  if (BlockSize() != block_size_)
    CacheLog(LogLevel::kDetails, "\trestarting file flushing with new write block size");
  return 0;
}

}  // namespace tarn
