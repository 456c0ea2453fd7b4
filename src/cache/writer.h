// Changes a file and brings the changes to the backend: what the application writes is stored in the blocks and its range is
// queued; a task waits out the delay, takes piece after piece in the way that the backend can take them
// (`WritingCapabilities`), and clears their marks once the backend has them.
//
// Any thread may call, with no lock behind `writer` held; Write, Resize, WaitFlushed and Stop with none at all.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "cache/file_blocks.h"
#include "cache/task_pool.h"

namespace tarn {

class CachedFile;

class FileWriter {
 public:
  explicit FileWriter(CachedFile& file) : file_(file) {}
  ~FileWriter();

  // Behind its end the file grows. `is_complete` is false when the backend fails although it should have had the bytes at
  // once (`CacheMode` 2 and 3).
  [[nodiscard]] int Write(int64_t position, std::span<const uint8_t> bytes, bool* is_complete);
  // What is new reads as zeros, or with `keeps_tail` is the backend's.
  [[nodiscard]] int Resize(int64_t size, bool keeps_tail);

  // Queues what the blocks have changed, for a file that was just loaded.
  [[nodiscard]] int QueueChanges();
  // Queues a range as changed although nothing was written to it.
  void AddChangedRange(FileRange range);

  // Writes back after the delay at the latest. Nothing happens when nothing is queued.
  [[nodiscard]] int Start(uint64_t delay_seconds);
  bool IsRunning() const;   // or waits out its delay
  bool HasChanges() const;  // queued, or on their way to the backend
  // Until nothing is queued or a pass failed; returns how the last pass ended.
  [[nodiscard]] int WaitFlushed();
  // Runs once on the writer's task, without locks, when nothing is left to write. An empty one takes it back: false when
  // it has begun.
  bool SetPostFlushAction(std::function<void()> action);

  // Ends what is under way, for a file that closes or is deleted. What is queued stays.
  [[nodiscard]] int Stop();

  int Error() const;  // of the last pass, when it is one that is kept
  void ResetError();

 private:
  CachedFile& file_;
};

}  // namespace tarn
