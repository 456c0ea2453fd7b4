// Which pieces of a file the backend is asked for, and with which flags. `ReadingCapabilities` decide: the whole file at once,
// everything from the start on, blocks around what is requested, or just that. The reader's lock guards all this.
//
//   series.Begin(block_size);
//   while (auto piece = series.Next(source)) …          // nothing is left, or only what others fetch already
//   if (series.IsUnfinished()) …                        // the backend should hear that no more comes
#pragma once

#include <cstdint>
#include <list>
#include <optional>
#include <vector>

#include "cache/base/capabilities.h"
#include "cache/blocks/file_blocks.h"
#include "cache/files/file_ranges.h"
#include "cache/files/id_count.h"
#include "cache/files/read_requests.h"

namespace tarn {

struct ReadPiece {
  FileRange range = {};  // empty for a call that only carries its flags
  int32_t count = 0;     // to ask for, which may go on behind the end of the file
  int32_t flags = 0;
  // What is stored of it. The rest was here already, or is newer by now than what comes.
  std::vector<FileRange> missing = {};
  int64_t done = 0;  // so far it has been brought
  // Of the file, when the piece was chosen: where the backend ends, zeros follow up to here.
  int64_t size = 0;
  IdCount id_changes = kAnyId;  // the same of its id
};

class ReadSeries {
 public:
  // What a piece is chosen by.
  struct Source {
    const FileBlocks& blocks;
    ReadRequests& requests;
    const std::list<ReadPiece>& under_way;  // by other tasks
    int64_t size;
    IdCount id_changes;
  };

  ReadSeries(int32_t capabilities, bool has_many_tasks)
      : capabilities_(capabilities), has_many_tasks_(has_many_tasks) {}

  void Begin(int32_t block_size);
  int32_t block_size() const { return block_size_; }
  bool ReadsOn() const { return Can(Capability::kSequential); }  // and never anywhere else

  std::optional<ReadPiece> Next(const Source& source);
  // How far the last piece came. Where the file ends for the backend, that is the end of the file.
  void NoteRead(int64_t end) { last_end_ = end; }
  // The backend has other bytes there by now. It may go on in the version of the file that it began with, so whoever needs them has
  // it begin anew; also when the file has got another id, which was another one's then.
  void NoteRenewed(FileRange range);
  // How far zeros follow where the file ends for the backend: not over what is missing, and was renewed since.
  int64_t EndOfZeros(FileRange rest, const FileBlocks& blocks) const;

  bool IsUnfinished() const;
  ReadPiece Notice(int32_t flag);

 private:
  bool Can(int32_t capability) const { return (capabilities_ & capability) != 0; }
  std::optional<FileRange> Pick(const Source& source);
  bool IsOutdated(FileRange range, const Source& source) const;
  FileRange FirstOutdated(FileRange range, const FileBlocks& blocks) const;
  std::optional<FileRange> PickFromStart(const Source& source);
  std::optional<FileRange> PickAround(const Source& source);
  std::optional<FileRange> PickRequested(const Source& source);
  void Restart();
  void LookAhead(int64_t end, const Source& source);
  void MarkLast(int32_t flag);

  const int32_t capabilities_;
  const bool has_many_tasks_;
  int32_t block_size_ = 0;
  IdCount id_changes_ = 0;
  FileRanges renewed_;
  bool is_all_renewed_ = false;
  std::optional<int64_t> last_end_;
  int32_t next_flags_ = 0;
  int32_t last_flags_ = 0;  // 0 before the first call
  bool reaches_end_ = false;
};

}  // namespace tarn
