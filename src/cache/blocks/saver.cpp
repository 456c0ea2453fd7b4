/*
 * Runs one background task that waits for parts to become due, saves them side by side and starts
 * over. NoteUse records the times under the mutex, AwaitJobs picks from them, and the saving
 * itself happens without that lock, so parts can be noted meanwhile.
 */
#include "cache/blocks/saver.h"

#include <algorithm>

#include "cache/base/side_by_side.h"
#include "cache/base/without_throwing.h"
#include "platform/clock/times.h"

namespace tarn {
namespace {

constexpr uint64_t kRest = 1000, kLongestUnsaved = 5000;  // milliseconds
constexpr uint64_t kLook = 250;  // whether the process ends, which only the token tells

}  // namespace

void CacheSaver::Stop() {
  end_->Cancel();
  {
    // The lock makes sure that the task is either waiting already or will still see the token;
    // without it the wake-up could fall between its check and its wait.
    CacheLock lock(mutex_);
    ended_.notify_all();
  }
  if (task_ != nullptr) std::exchange(task_, nullptr)->Wait();
  std::unordered_map<PartPtr, Use> let_go;  // outlives the lock, and may be the last to hold a file
  CacheLock lock(mutex_);
  let_go.swap(used_);
}

int CacheSaver::Start() {
  auto task = std::make_shared<PoolTask>(TaskKind::kAtOnce, end_, [this](CancelToken&) { return Run(); });
  if (int error = TaskPool::Instance().StartTask(task)) return error;
  task_ = std::move(task);
  return 0;
}

void CacheSaver::NoteUse(const PartPtr& part, CacheUse use) {
  const uint64_t now = platform::GetTickCount64();
  CacheLock lock(mutex_);
  (void)WithoutThrowing([&] {  // else it is saved after its next use, or when its file is closed
    Use& noted = used_[part];
    noted.last = now;
    // The minimum keeps the first deadline: writes at 1000 and 3000 are due at 6000, not 8000.
    if (use == CacheUse::kWritten) noted.must_save = std::min(noted.must_save, now + kLongestUnsaved);
    return 0;
  });
}

size_t CacheSaver::AwaitJobs(Jobs* jobs) {
  CacheLock lock(mutex_);
  size_t count = 0;
  while (count == 0) {
    uint64_t due = platform::GetTickCount64() + kLook;
    for (const auto& [part, use] : used_) due = std::min({due, use.last + kRest, use.must_save});
    if (lock.WaitUntil(ended_, due, [this] { return end_->IsCancelled(); })) return 0;

    const uint64_t now = platform::GetTickCount64();
    for (auto at = used_.begin(); at != used_.end() && count < jobs->size();) {
      const bool is_at_rest = at->second.last + kRest <= now;
      if (is_at_rest || at->second.must_save <= now) (*jobs)[count++] = {at->first, is_at_rest};
      // A busy part stays in the map with its deadline off until the next write sets one. A part
      // at rest is removed.
      if (at->second.must_save <= now) at->second.must_save = UINT64_MAX;
      at = is_at_rest ? used_.erase(at) : std::next(at);
    }
  }
  return count;
}

void CacheSaver::Save(const Job& job) {
  const int error =
      WithoutThrowing([&] { return job.is_at_rest ? job.part->CloseStream() : job.part->Save(); });
  if (error == 0) return;
  job.part->NoteFailedSave(error);
  // Puts the part back with a fresh time, so it is tried again after the rest period.
  NoteUse(job.part, CacheUse::kWritten);
}

int CacheSaver::Run() {
  for (;;) {
    Jobs jobs;
    const size_t count = AwaitJobs(&jobs);
    if (count == 0) return 0;
    (void)RunSideBySide(count, [&](size_t i) { return Save(jobs[i]), 0; });
  }
}

}  // namespace tarn
