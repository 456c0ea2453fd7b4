// Changes a file and brings the changes to the backend: what the application writes is stored in the blocks and its range is
// queued; a task waits out the delay, then sends piece after piece as the backend can take them (flush_pass.h), and clears
// their marks once the backend has them.
//
// Any thread may call, with no lock from `writer` on held; Write, Resize, EndPassThrough, StartAndWait and Stop with none at
// all.
#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <memory>
#include <span>

#include "cache/base/task_pool.h"
#include "cache/blocks/file_blocks.h"
#include "cache/files/file_ranges.h"
#include "cache/files/id_count.h"
#include "netlib/base/function_ref.h"
#include "platform/clock/timed_wait.h"

namespace tarn {

class CachedFile;

class FileWriter {
 public:
  explicit FileWriter(CachedFile& file) : file_(file) {}

  // Behind its end the file grows. In `CacheMode` 2 and 3 the backend has the bytes first. After a failure nothing is new,
  // and the size is what it was, unless only the container can't keep what the backend has taken.
  [[nodiscard]] int Write(int64_t position, std::span<const uint8_t> bytes, IdCount since);
  // What is new reads as zeros, or with `keeps_tail` is the backend's. For that, and for a file that gets shorter, this waits for
  // what is on its way to the backend: that still has the old size, and would cut off or overwrite what is new there.
  [[nodiscard]] int Resize(int64_t size, bool keeps_tail, IdCount since);
  // For the last close in `CacheMode` 2: the backend hears that no more is written, if anything was.
  [[nodiscard]] int EndPassThrough();

  // Queues what the blocks have changed, for a file that was just loaded.
  void QueueChanges();
  // Sends a range although nothing was written to it. What is here of it counts as changed, also after a crash.
  [[nodiscard]] int AddChangedRange(FileRange range, IdCount since);

  // Writes back what is queued, after the delay at the latest. What is written meanwhile is due half a minute later, or when it is
  // asked for: a file that is written all the time isn't sent all the time. But a new version that breaks the upload of the last
  // one off is due in a second, and so is the rest of one that is sent in the middle of its save.
  [[nodiscard]] int Start(uint64_t delay_seconds) { return Start(delay_seconds, nullptr); }
  // The same, and returns when all that was queued is sent, or a pass failed.
  [[nodiscard]] int StartAndWait(uint64_t delay_seconds);
  bool IsDue(uint64_t tick) const;  // somebody has to call Start for what is left
  bool IsRunning() const;           // or waits out its delay
  // Does what mustn't be done while the file is written back, or nothing if it is.
  [[nodiscard]] int DoBetween(FunctionRef<int()> work);
  void WithLock(FunctionRef<void()> work);
  bool HasChanges() const;  // queued, or on their way to the backend
  // The backend lacks the size, even when there is no byte to send with it.
  void TellSize();
  bool TellsSize() const;
  // Runs once, on a task of its own, when nothing is left to write. An empty one takes it back: false when it has begun.
  using PostFlushAction = std::function<void(CachedFile& file)>;
  bool SetPostFlushAction(PostFlushAction action);

  // Ends what is under way, for a file that closes or is deleted. What is queued stays.
  void Stop();

  int Error() const;  // the last failure that is kept (errors.h), until it is reset
  void ResetError();

 private:
  friend class FlushPass;

  // On its way to the backend.
  struct Transfer {
    FileRange range;
    int64_t file_size;             // as the backend is told
    bool has_met_another = false;  // which may arrive later, and undo it
  };
  using TransferPtr = std::list<Transfer>::iterator;

  bool WritesThrough() const;

  // Without locks:
  // For who has wanted another size before. Else who writes through all the time would keep him waiting.
  void AwaitTurn();
  [[nodiscard]] int WriteThrough(int64_t position, std::span<const uint8_t> bytes, IdCount since);
  [[nodiscard]] int SendZeros(FileRange zeros);
  [[nodiscard]] int SendThrough(int64_t position, std::span<const uint8_t> bytes, int32_t other_success = 0);
  [[nodiscard]] int Grow(int64_t size, bool keeps_tail, IdCount since);
  [[nodiscard]] int Cut(int64_t size, IdCount since);
  // `awaited` is the task that has sent all of it when it ends; null when nothing is queued.
  [[nodiscard]] int Start(uint64_t delay_seconds, TaskPool::TaskPtr* awaited);
  int Run(CancelToken& token);
  [[nodiscard]] int QueueMissedChanges();

  // With the lock held:
  void AwaitResize(CacheLock& lock);
  void AwaitTurn(CacheLock& lock);       // to send, also behind who has wanted another size before
  void AwaitTransfers(CacheLock& lock);  // for another size: they tell the old one
  TransferPtr BeginTransfer(FileRange range, int64_t file_size);
  void EndTransfer(TransferPtr transfer);
  [[nodiscard]] int StoreLocally(int64_t position, std::span<const uint8_t> bytes, int64_t old_size);
  [[nodiscard]] int StoreSent(int64_t position, std::span<const uint8_t> bytes);
  [[nodiscard]] int GrowLocally(FileRange added);
  void BeginGrowth(FileRange added);
  void EndGrowth(int64_t size);
  void Queue(FileRange range);
  void QueueChangesIn(FileRange range);
  bool HasQueued() const { return !queue_.IsEmpty() || misses_changes_ || lacks_end_; }
  bool HasWork() const { return HasQueued() || tells_size_; }
  void NoteNewVersion();
  bool HasRested() const;  // for a second: a save that is under way has no such pause
  bool Hurries() const { return platform::GetTickCount64() < hurries_until_; }
  void BeginPostFlushAction();

  CachedFile& file_;
  std::atomic<bool> has_written_through_{false};

  mutable CacheMutex mutex_{LockPlace::kWriter};  // guards all below, and every change of the file's size
  std::condition_variable changed_;               // what keeps others waiting
  bool is_resizing_ = false;  // on the disk or at the backend, too: nobody else changes the file
  uint64_t asked_sizes_ = 0, begun_sizes_ = 0;
  bool is_held_back_ = false;  // no pass begins
  int64_t smallest_size_ = 0;  // that the file had since a pass last chose what to send
  int64_t size_there_ = 0;     // that the backend's file has, once what the pass has taken is there
  FileRanges queue_;
  bool misses_changes_ = false;  // there was no memory to queue some
  bool lacks_end_ = false;       // of a file that arrives whole: what was sent isn't queued, and may be lost
  std::list<Transfer> under_way_;
  bool tells_size_ = false;
  TaskPool::TaskPtr task_;
  std::shared_ptr<CancelToken> token_;
  uint64_t due_ = platform::kNever;  // tick, for what the last pass has left
  uint64_t hurries_until_ = 0;       // tick; before it a second's rest is enough
  bool is_anew_ = false;             // a save has begun since the last pass did
  PostFlushAction post_flush_action_;
  int error_ = 0;
};

}  // namespace tarn
