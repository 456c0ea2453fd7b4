// Brings what a file's writer has queued to the backend, once through the file, in the way that the backend can be written
// (`WritingCapabilities`): the whole file in one call, single pieces, or everything from a position on.
//
// For each piece: it is taken out of the queue and copied under the writer's lock, sent without any, and its marks are
// cleared when the backend has taken it, except where the queue names bytes again that were written meanwhile. Where it gets
// the file from its start, it may show nothing before the end has come: all marks stay until then. So a crash at any moment
// leaves what the backend may lack marked as changed.
#pragma once

#include <vector>

#include "cache/files/cached_file.h"

namespace tarn {

class FlushPass {
 public:
  FlushPass(CachedFile& file, CancelToken& token);

  int Run();
  // Neither the block size nor the id has changed: then all begins anew.
  bool IsAsBegun() const { return BlockSize() == block_size_ && file_.IdChanges() == id_changes_; }

 private:
  static constexpr int kMostRestarts = 3;  // a file that is written all the time would never arrive

  // A call's place in the series that the backend is told of.
  struct Series {
    int32_t first = 0, last = 0;  // the flags of its ends
    int32_t place = first;
    bool reaches_end = false;

    void GoOn();  // after a call
  };
  // On the way through a file without gaps.
  struct Course {
    static constexpr int64_t kNowhere = -1;

    int64_t position = kNowhere;
    int64_t secured = 0;  // from the position to here everything is in the cache
    Series series = {};
    int restarts = 0;
  };

  int FlushChanges();
  int FlushWholeFile();
  int FlushFragments();
  int FlushContinuously();

  // Gets and keeps all that the backend may lose while it is written anew: a range up to the end of the file.
  [[nodiscard]] int Secure(FileRange tail);
  // With the writer's lock held. Copies the piece and takes it out of the queue, or says what is missing.
  [[nodiscard]] int Take(FileRange piece, FileRange* missing);
  // Its flags, once it was taken. `rest`: what the pass has yet to send, from the first to the last of it.
  int32_t FlagsOf(FileRange piece, FileRange rest, Series* series) const;
  // Without the lock. The piece that was taken, or what is left of it, is queued again after a failure.
  [[nodiscard]] int Send(FileRange piece, int32_t flags, int64_t* sent);
  int64_t SizeToTell() const;
  [[nodiscard]] int Settle(FileRange piece, int64_t sent);
  [[nodiscard]] int SendEnd();
  [[nodiscard]] int TellSize();

  // With the writer's lock held, the next piece of each way; empty when nothing is left.
  FileRange NextFragment(FileRange rest) const;
  FileRange NextOnCourse(Course* course) const;
  void StartOver(Course* course) const;
  const char* ReasonToRestart(const Course& course, int64_t smallest_size) const;
  bool StartsAtZero() const;
  bool GoesOnAnywhere() const;  // not only at multiples of the block size
  int32_t BlockSize() const;
  bool Can(int32_t capability) const { return (capabilities_ & capability) != 0; }

  CachedFile& file_;
  FileWriter& writer_;
  CancelToken& token_;
  const int32_t capabilities_;
  const int64_t block_size_;
  const IdCount id_changes_;
  std::vector<uint8_t> bytes_;
  FileRange taken_;                   // the piece that is neither sent nor queued again; empty for none
  FileWriter::TransferPtr transfer_;  // its own
  bool arrives_whole_ = false;        // the backend may show nothing of it before the last piece
  int32_t last_flags_ = 0;
};

}  // namespace tarn
