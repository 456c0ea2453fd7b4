// Saves what open files have changed, in the background: a block, or a file's properties, that rested for a second, and one
// that never rests five seconds after its first unsaved change. Up to eight are saved side by side, since the container then
// shares the waiting for the disk.
//
//   CacheSaver saver;
//   if (int error = saver.Start()) return error;
//   …
//   saver.NoteUse(block, CacheUse::kWritten);                      // any thread, also under a cache's locks
//
// A save that failed is tried again after a second. Whoever can't wait calls Save or CloseStream himself.
#pragma once

#include <array>
#include <memory>
#include <unordered_map>

#include "cache/base/task_pool.h"

namespace tarn {

enum class CacheUse { kRead, kWritten };

// A part of a cached file that is saved as one.
class Savable {
 public:
  virtual ~Savable() = default;
  [[nodiscard]] virtual int Save() = 0;                       // nothing when nothing changed
  [[nodiscard]] virtual int CloseStream() { return Save(); }  // saves before
  // Its file has to say so at the next write, flush and close.
  virtual void NoteFailedSave(int error) = 0;
};

class CacheSaver {
 public:
  using PartPtr = std::shared_ptr<Savable>;  // keeps its file alive, too

  CacheSaver() = default;
  ~CacheSaver() { Stop(); }
  CacheSaver(const CacheSaver&) = delete;
  CacheSaver& operator=(const CacheSaver&) = delete;

  [[nodiscard]] int Start();
  void Stop();  // for good; ends what is under way, and the rest stays as it is
  void NoteUse(const PartPtr& part, CacheUse use);

 private:
  struct Use {
    uint64_t last = 0;  // ticks
    uint64_t must_save = UINT64_MAX;
  };
  struct Job {
    PartPtr part;
    bool is_at_rest = false;
  };
  static constexpr size_t kJobsAtOnce = 8;
  using Jobs = std::array<Job, kJobsAtOnce>;

  int Run();
  size_t AwaitJobs(Jobs* jobs);  // how many; none at the end
  void Save(const Job& job);

  const std::shared_ptr<CancelToken> end_ = std::make_shared<CancelToken>();
  TaskPool::TaskPtr task_;

  CacheMutex mutex_{LockPlace::kLast};  // guards all below
  std::condition_variable ended_;
  std::unordered_map<PartPtr, Use> used_;
};

}  // namespace tarn
