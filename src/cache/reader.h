// Reads a file for the application, and gets what is missing from the backend: requests wait in a queue, tasks fetch them
// in pieces that the backend can deliver (`ReadingCapabilities`), and whoever waits goes on when his bytes are here.
//
//   bool is_complete = true;
//   if (int error = file.reader().Read(position, buffer, &is_complete)) return error;
//
// Any thread may call, with no lock behind `reader` held; Read, Fetch and Stop with none at all.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "cache/file_blocks.h"
#include "cache/task_pool.h"

namespace tarn {

class CachedFile;

class FileReader {
 public:
  explicit FileReader(CachedFile& file) : file_(file) {}
  ~FileReader();

  // `is_complete` is false when the bytes are the cache's, although the backend fails.
  [[nodiscard]] int Read(int64_t position, std::span<uint8_t> buffer, bool* is_complete);

  // Returns when the range is here, or with what prevents it. `token` ends the wait of a task: kCancelled.
  [[nodiscard]] int Fetch(FileRange range, const CancelToken* token = nullptr);
  // The same in the background.
  void Prefetch(FileRange range);

  // Bytes of the range are here by other means, or no longer wanted.
  void NotifyRange(FileRange range);
  // A piece that the backend was asked for overlaps the range.
  bool IsReading(FileRange range) const;

  // Ends what is under way, for a file that closes. It can be used again.
  [[nodiscard]] int Stop();

  // The first failure that is kept; every read of missing bytes returns it until it is reset.
  int Error() const;
  void ResetError();

 private:
  CachedFile& file_;
};

}  // namespace tarn
