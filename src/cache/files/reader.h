// Reads a file for the application, and gets what is missing from the backend: requests wait in a queue, tasks fetch them
// in pieces that the backend can deliver (`ReadingCapabilities`), and whoever waits goes on when his bytes are here.
//
//   bool is_complete = true;
//   if (int error = file.reader().Read(position, buffer, &is_complete)) return error;
//
// Any thread may call, with no lock behind `reader` held; Read, Fetch, EndPassThrough and Stop with none at all.
#pragma once

#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <span>

#include "cache/base/task_pool.h"
#include "cache/blocks/file_blocks.h"
#include "cache/files/id_count.h"
#include "cache/files/read_requests.h"
#include "cache/files/read_series.h"

namespace tarn {

class CachedFile;

class FileReader {
 public:
  explicit FileReader(CachedFile& file);

  // `is_complete` is false when the bytes are the cache's, although the backend fails. Who waits for the backend goes on with the
  // file under another id.
  [[nodiscard]] int Read(int64_t position, std::span<uint8_t> buffer, IdCount since, bool* is_complete);
  // For the last close in CacheMode::kPassThrough: the backend hears that no more is read, if anything was.
  [[nodiscard]] int EndPassThrough();

  // Returns when the range is here, or with what prevents it. `token` ends the wait of a task with kCancelled.
  [[nodiscard]] int Fetch(FileRange range, const CancelToken* token = nullptr);
  // The same in the background.
  void Prefetch(FileRange range);

  // The backend's bytes of the range don't count any more, if they were asked for before this call. It is made after newer
  // ones were stored, and before any are dropped.
  void NotifyRange(FileRange range);
  // The backend has other bytes there now: those that were sent, or what a file has grown.
  void NotifyRenewed(FileRange range);

  // Ends what is under way, for a file that closes. It can be used again.
  void Stop();

  // The last failure that is kept; every read of missing bytes returns it until it is reset.
  int Error() const { return error_; }
  void ResetError() { error_ = 0; }

 private:
  int LastingError() const;
  int32_t BlockSize() const;
  int64_t EndOfWait(FileRange range) const;
  [[nodiscard]] int PassThrough(int64_t position, std::span<uint8_t> buffer);

  // With the lock held:
  void Request(FileRange range, const ReadRequests::WaitPtr& wait, TaskKind kind);
  void StartTasks(TaskKind kind);
  void GiveUp(int error);

  // On a task:
  int Run(int task, const CancelToken& token);
  ReadPiece* TakePiece(int task, const CancelToken& token);
  ReadPiece* AwaitPiece(CacheLock& lock, const CancelToken& token);
  [[nodiscard]] int FetchPiece(ReadPiece& piece, const CancelToken& token);
  bool IsShort(const ReadPiece& piece, int64_t end) const;  // with the lock held
  [[nodiscard]] int StoreMissing(ReadPiece& piece, int64_t end,
                                 const std::function<int(FileRange slice)>& store);
  void FinishPiece(const ReadPiece& piece, int error);

  CachedFile& file_;
  const size_t most_tasks_;
  std::atomic<int> error_{0};
  std::atomic<bool> has_passed_through_{false};

  CacheMutex mutex_{LockPlace::kReader};  // guards all below
  ReadRequests requests_;
  ReadSeries series_;
  int series_error_ = 0;
  std::list<ReadPiece> under_way_;
  std::shared_ptr<CancelToken> token_;      // null until a task is needed
  std::map<int, TaskPool::TaskPtr> tasks_;  // by numbers; those that may still look for work
  int next_task_ = 0;

  // The backend hears when the first of many tasks begins, and when the last one ends. Nobody reads meanwhile.
  bool is_announced_ = false;
  bool is_noticing_ = false;
  std::condition_variable noticed_;
};

}  // namespace tarn
