// Saves the blocks of an open cache in the background, and closes their streams: a block that rested for a second, and one
// that never rests five seconds after its first unsaved change. Up to eight are saved side by side, since the container
// then shares the waiting for the disk.
//
//   BlockSaver saver([](CacheBlock& block, int error) { … });      // the block's file remembers the error
//   if (int error = saver.Start()) return error;
//   …
//   saver.NoteUse(block, BlockUse::kWritten);                      // any thread, also under a cache's locks
//
// A save that failed is tried again after a second. Whoever can't wait calls the block's own Save or CloseStream.
#pragma once

#include <functional>
#include <memory>
#include <unordered_map>
#include <vector>

#include "cache/block.h"
#include "cache/task_pool.h"

namespace tarn {

enum class BlockUse { kRead, kWritten };

class BlockSaver {
 public:
  using BlockPtr = std::shared_ptr<CacheBlock>;  // keeps the block's folder alive, too
  using FailureHandler = std::function<void(CacheBlock& block, int error)>;

  explicit BlockSaver(FailureHandler on_failure) : on_failure_(std::move(on_failure)) {}
  ~BlockSaver();  // ends what is under way; the other blocks stay as they are
  BlockSaver(const BlockSaver&) = delete;
  BlockSaver& operator=(const BlockSaver&) = delete;

  [[nodiscard]] int Start();
  void NoteUse(const BlockPtr& block, BlockUse use);

 private:
  struct Use {
    uint64_t last = 0;  // ticks
    uint64_t must_save = UINT64_MAX;
  };
  struct Job {
    BlockPtr block;
    bool is_at_rest = false;
  };

  int Run();
  std::vector<Job> AwaitJobs();  // none at the end
  void Save(const Job& job);

  const FailureHandler on_failure_;
  const std::shared_ptr<CancelToken> end_ = std::make_shared<CancelToken>();
  TaskPool::TaskPtr task_;

  CacheMutex mutex_{LockPlace::kLast};  // guards all below
  std::condition_variable ended_;
  std::unordered_map<BlockPtr, Use> used_;
};

}  // namespace tarn
