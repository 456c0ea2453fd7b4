#include "cache/files/read_series.h"

#include <algorithm>

#include "cache/base/without_throwing.h"

namespace tarn {
namespace {

// The end of the last missing run that begins in the range; its start when all is here.
int64_t EndOfMissing(const FileBlocks& blocks, FileRange range) {
  int64_t end = range.start;
  for (FileRange gap = blocks.NextMissing(range); !gap.IsEmpty();
       gap = blocks.NextMissing({gap.end, range.end}))
    end = gap.end;
  return end;
}

}  // namespace

void ReadSeries::Begin(int32_t block_size) {
  block_size_ = block_size;
  renewed_ = {};
  is_all_renewed_ = false;
  last_end_.reset();
  last_flags_ = 0;
  reaches_end_ = Can(Capability::kWholeFile);
  next_flags_ = reaches_end_                   ? TransferFlag::kWholeFile
                : Can(Capability::kSequential) ? TransferFlag::kFirst
                                               : TransferFlag::kFirstPiece;
}

std::optional<ReadPiece> ReadSeries::Next(const Source& source) {
  source.requests.Remove({source.size, INT64_MAX});
  // What is asked for since is for the next series.
  if (last_flags_ == TransferFlag::kEnded) return std::nullopt;
  // What a file has grown is for the next one, too: of a log that never rests it would otherwise never reach the end.
  Source known = source;
  const FileRange grown = renewed_.LastIn({0, source.size});
  if (Can(Capability::kSequential) && last_flags_ != 0 && grown.end == source.size) known.size = grown.start;
  std::optional<FileRange> range = Pick(known);
  if (range && last_flags_ != 0 && IsOutdated(*range, source)) {
    if (source.requests.IsEmpty()) return std::nullopt;  // it only went on to the end
    Restart();
    known.size = source.size;
    range = Pick(known);
  }
  id_changes_ = source.id_changes;
  if (!range) return std::nullopt;

  const int64_t asked =
      Can(Capability::kWholeBlocks) ? std::max<int64_t>(range->length(), block_size_) : range->length();
  const ReadPiece piece{
      .range = *range,
      .count = static_cast<int32_t>(std::min<int64_t>(asked, INT32_MAX)),
      .flags = next_flags_ | (reaches_end_ ? TransferFlag::kReachesEnd : TransferFlag::kStopsBefore),
      .size = known.size,
      .id_changes = source.id_changes};
  last_flags_ = piece.flags;
  if (next_flags_ & TransferFlag::kLast)
    next_flags_ = TransferFlag::kFirst;
  else if (next_flags_ & TransferFlag::kLastPiece)
    next_flags_ = TransferFlag::kFirstPiece;
  else if ((next_flags_ & TransferFlag::kWholeFile) == 0)
    next_flags_ = TransferFlag::kNext;
  return piece;
}

void ReadSeries::NoteRenewed(FileRange range) {
  if (WithoutThrowing([&] { return renewed_.Add(range), 0; }) != 0) is_all_renewed_ = true;
}

bool ReadSeries::IsOutdated(FileRange range, const Source& source) const {
  if (is_all_renewed_ || source.id_changes != id_changes_) return true;
  return !FirstOutdated(range, source.blocks).IsEmpty();
}

FileRange ReadSeries::FirstOutdated(FileRange range, const FileBlocks& blocks) const {
  if (is_all_renewed_) return blocks.NextMissing(range);
  if (renewed_.FirstIn(range).IsEmpty()) return {};
  for (const FileRange& gap : blocks.MissingRuns(range))
    if (const FileRange renewed = renewed_.FirstIn(gap); !renewed.IsEmpty()) return renewed;
  return {};
}

int64_t ReadSeries::EndOfZeros(FileRange rest, const FileBlocks& blocks) const {
  const FileRange outdated = FirstOutdated(rest, blocks);
  if (outdated.IsEmpty()) return rest.end;
  return std::max(rest.start, outdated.start - outdated.start % block_size_);  // a piece begins there
}

void ReadSeries::Restart() {
  renewed_ = {};
  is_all_renewed_ = false;
  if (Can(Capability::kWholeFile)) return;
  if (Can(Capability::kSequential))
    last_end_ = 0;
  else if (!has_many_tasks_)
    next_flags_ = TransferFlag::kFirstPiece;
}

bool ReadSeries::IsUnfinished() const {
  constexpr int32_t kSaysItself =
      TransferFlag::kEnded | TransferFlag::kWholeFile | TransferFlag::kLast | TransferFlag::kLastPiece;
  return last_flags_ != 0 && (last_flags_ & kSaysItself) == 0;
}

ReadPiece ReadSeries::Notice(int32_t flag) {
  last_flags_ = flag;
  next_flags_ = TransferFlag::kNext;
  if (flag != TransferFlag::kEnded)
    last_flags_ |= reaches_end_ ? TransferFlag::kReachesEnd : TransferFlag::kStopsBefore;
  return {.flags = last_flags_};
}

std::optional<FileRange> ReadSeries::Pick(const Source& source) {
  if (Can(Capability::kWholeFile)) {
    if (last_end_.value_or(0) >= source.size) return std::nullopt;
    return FileRange{0, source.size};
  }
  if (Can(Capability::kAnywhere)) return PickRequested(source);
  return Can(Capability::kBlockwise) ? PickAround(source) : PickFromStart(source);
}

void ReadSeries::MarkLast(int32_t flag) {
  next_flags_ = (next_flags_ & ~TransferFlag::kNext) | flag;
}

// Up to the end of the file, unless all that follows is here.
std::optional<FileRange> ReadSeries::PickFromStart(const Source& source) {
  const auto [blocks, requests, under_way, size, id_changes] = source;
  int64_t start = last_end_.value_or(0);
  // What is missing behind the last piece, or was dropped since, is for a series that begins at the start again.
  if (start >= size || (last_flags_ & TransferFlag::kLast) != 0) return std::nullopt;
  const int64_t tail = (size - 1) / block_size_ * block_size_;
  const bool has_tail = blocks.IsHere({tail, size});
  const auto has_all_behind = [&](int64_t position) {
    return has_tail && blocks.IsHere({position + block_size_, tail});
  };
  if (has_all_behind(start) && blocks.IsHere({start, std::min(start + block_size_, size)})) {
    requests.Remove({start, size});
    return std::nullopt;
  }
  const bool has_fixed_blocks = !Can(Capability::kExactLength);
  if (has_fixed_blocks && start % block_size_ != 0) {  // nothing begins there
    start = 0;
    next_flags_ &= TransferFlag::kFirst;
  }
  if (start == 0 && (next_flags_ & TransferFlag::kFirst) == 0) next_flags_ = TransferFlag::kRestarted;

  reaches_end_ = !has_tail;
  int64_t end = std::min(start + block_size_, size);
  if (has_all_behind(start)) {
    if (!has_fixed_blocks) end = EndOfMissing(blocks, {start, end});
    MarkLast(TransferFlag::kLast);
  }
  if (end == size) {
    reaches_end_ = true;
    MarkLast(TransferFlag::kLast);
  }
  return FileRange{start, end};
}

std::optional<FileRange> ReadSeries::PickAround(const Source& source) {
  while (const std::optional<int64_t> wanted = source.requests.TakeTurn([](int64_t) { return true; })) {
    const int64_t start = *wanted - *wanted % block_size_;
    int64_t end = std::min(start + block_size_, source.size);
    if (Can(Capability::kExactLength)) end = EndOfMissing(source.blocks, {start, end});
    if (start < end) {
      LookAhead(end, source);
      return FileRange{start, end};
    }
    source.requests.Remove({start, start + block_size_});
  }
  return std::nullopt;
}

std::optional<FileRange> ReadSeries::PickRequested(const Source& source) {
  const std::optional<int64_t> start = source.requests.TakeTurn([&](int64_t wanted) {
    return std::ranges::none_of(source.under_way, [wanted](const ReadPiece& piece) {
      return piece.range.start <= wanted && wanted < piece.range.end;
    });
  });
  if (!start) return std::nullopt;
  int64_t end = std::min(*start + block_size_, source.size);
  if (Can(Capability::kExactLength)) end = source.requests.EndOfRun(*start, end);
  LookAhead(end, source);
  return FileRange{*start, end};
}

void ReadSeries::LookAhead(int64_t end, const Source& source) {
  if (end < source.size && source.requests.ReachBeyond(end)) {
    reaches_end_ = source.requests.ReachBeyond(source.size - 1);
  } else if (!has_many_tasks_) {
    MarkLast(TransferFlag::kLastPiece);
    reaches_end_ = end == source.size;
  }
}

}  // namespace tarn
