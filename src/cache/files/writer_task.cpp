// When a file's writer runs, and who hears of its end.
#include <algorithm>
#include <atomic>
#include <utility>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"
#include "cache/files/cached_file.h"
#include "cache/files/flush_pass.h"
#include "cache/files/writer.h"

namespace tarn {
namespace {

constexpr uint64_t kSecond = 1000;  // milliseconds
constexpr uint64_t kRest = 30 * kSecond;
constexpr int kMostPasses = 2;  // who waits for a task mustn't wait for all that others ask for meanwhile

// After thousands of small files there would be as many threads, and programs would wait for the container behind all of them.
constexpr int kMostPostFlushActions = 2;
std::atomic<int> post_flush_actions{0};

}  // namespace

int FileWriter::Start(uint64_t delay_seconds, TaskPool::TaskPtr* awaited) {
  CacheLock lock(mutex_);
  const uint64_t delay = (Hurries() ? std::min<uint64_t>(delay_seconds, 1) : delay_seconds) * kSecond;
  if (task_ != nullptr) {
    CacheLog(LogLevel::kDetails, "Writer task is already running");
    // A pass that is under way may have passed the newest changes.
    due_ = std::min(due_, platform::TickAfter(awaited != nullptr ? 0 : delay));
    TaskPool::Instance().Hasten(*task_, delay);
    if (awaited != nullptr) *awaited = task_;
    return 0;
  }
  CacheLog(LogLevel::kDetails, "Starting background writer task");
  if (!HasWork()) {
    CacheLog(LogLevel::kProgress, "Writer task not run, nothing to flush");
    return 0;
  }
  auto token = std::make_shared<CancelToken>();
  auto task = std::make_shared<PoolTask>(
      TaskKind::kWriteBack, token,
      [file = file_.HoldForTask()](CancelToken& cancelled) { return file->writer().Run(cancelled); },
      &file_.cache());
  if (int error = TaskPool::Instance().StartTask(task, delay)) return error;
  if (awaited != nullptr) *awaited = task;
  task_ = std::move(task);
  token_ = std::move(token);
  CacheLog(LogLevel::kProgress, "Writer task added");
  return 0;
}

int FileWriter::StartAndWait(uint64_t delay_seconds) {
  for (const uint64_t delay : {delay_seconds, uint64_t{0}}) {  // once more for what was written meanwhile
    TaskPool::TaskPtr task;
    if (int error = Start(delay, &task)) return error;
    if (task == nullptr) break;
    if (int error = task->Wait()) return error;
  }
  return 0;
}

int FileWriter::Run(CancelToken& token) {
  CacheLog(LogLevel::kDetails, "Writer task started");
  for (int passes = 1;; ++passes) {
    {
      CacheLock lock(mutex_);
      lock.Wait(changed_, [this] { return !is_held_back_; });
      due_ = platform::kNever;
      // This pass may come in the middle of a save: the rest of that hurries, too.
      if (std::exchange(is_anew_, false) && !HasRested()) hurries_until_ = platform::kNever;
      hurries_until_ = std::min(hurries_until_, platform::TickAfter(kRest));
    }
    bool is_as_begun = true;
    const int result = WithoutThrowing([&] {
      FlushPass pass(file_, token);
      const int error = pass.Run();
      is_as_begun = pass.IsAsBegun();
      return error;
    });
    CacheLock lock(mutex_);
    AwaitResize(lock);
    if (IsKeptUntilReset(result)) error_ = result;
    const bool is_left = error_ == 0 && HasQueued();
    const bool goes_on =
        !is_as_begun || lacks_end_ || (passes < kMostPasses && due_ <= platform::GetTickCount64());
    if (is_left && result == 0 && goes_on) {
      CacheLog(LogLevel::kDetails, "Restarting the writer task, as the queue is not empty");
      continue;
    }
    due_ = is_left ? std::min(due_, platform::TickAfter(kRest)) : platform::kNever;
    if (result != 0 && result != CacheError::kCancelled) hurries_until_ = 0;  // the backend is spared
    if (result == CacheError::kCancelled)
      CacheLog(LogLevel::kDetails, "Writer task finished due to TRD_CACHE_INTERNAL_OPERATION_CANCELED");
    else if (result != 0)
      CacheLog(LogLevel::kErrors, "Error %d", result);
    else
      CacheLog(LogLevel::kDetails, "Writer task finished");
    if (result == 0 && !HasQueued()) BeginPostFlushAction();
    task_ = nullptr;
    token_ = nullptr;
    return result;
  }
}

bool FileWriter::HasRested() const {
  return platform::GetTickCount64() >= file_.LastWriteTick() + kSecond;
}

bool FileWriter::IsDue(uint64_t tick) const {
  CacheLock lock(mutex_);
  const bool is_due = due_ <= tick || (Hurries() && HasRested());
  return task_ == nullptr && is_due && HasQueued();
}

// Who cuts a file saves it anew. If the last version is being sent, or about to be, the backend gets what there is of this one just then:
// with parts of the last one, or as if it were all.
void FileWriter::NoteNewVersion() {
  is_anew_ = true;
  if (task_ != nullptr) {  // also one that has just sent all of the last version: it goes on with this one
    hurries_until_ = platform::kNever;
  } else if (!HasQueued()) {
    hurries_until_ = 0;
  } else if (Hurries()) {  // the last one had no rest, and this one may have none
    hurries_until_ = platform::kNever;
    due_ = std::min(due_, platform::TickAfter(kSecond));
  }
}

// On a task of its own, as it waits for the calls in the file, and one of them may wait for this writer. What can't begin is left
// to the control task.
void FileWriter::BeginPostFlushAction() {
  if (post_flush_action_ == nullptr || post_flush_actions >= kMostPostFlushActions) return;
  const auto start = [this] {
    ++post_flush_actions;
    std::shared_ptr<void> place(nullptr, [](void*) { --post_flush_actions; });
    auto task =
        std::make_shared<PoolTask>(TaskKind::kAtOnce, std::make_shared<CancelToken>(),
                                   [place = std::move(place), file = file_.HoldForTask(),
                                    action = post_flush_action_](CancelToken&) { return action(*file), 0; });
    return TaskPool::Instance().StartTask(task);
  };
  if (WithoutThrowing(start) == 0) post_flush_action_ = nullptr;
}

bool FileWriter::SetPostFlushAction(PostFlushAction action) {
  CacheLock lock(mutex_);
  const bool had_one = post_flush_action_ != nullptr;
  post_flush_action_ = std::move(action);
  return had_one || post_flush_action_ != nullptr;
}

bool FileWriter::IsRunning() const {
  CacheLock lock(mutex_);
  return task_ != nullptr;
}

int FileWriter::DoBetween(FunctionRef<int()> work) {
  {
    CacheLock lock(mutex_);
    // A task that has nothing to send any more may wait out its delay, or be about to end.
    if (task_ != nullptr && (HasQueued() || !under_way_.empty())) return 0;
    is_held_back_ = true;
  }
  const int error = WithoutThrowing(work);
  CacheLock lock(mutex_);
  is_held_back_ = false;
  changed_.notify_all();
  return error;
}

void FileWriter::WithLock(FunctionRef<void()> work) {
  CacheLock lock(mutex_);
  work();
}

void FileWriter::Stop() {
  TaskPool::TaskPtr task;
  std::shared_ptr<CancelToken> token;
  {
    CacheLock lock(mutex_);
    task = task_;
    token = token_;
  }
  if (task != nullptr) {
    token->Cancel();
    task->Wait();
  }
  CacheLock lock(mutex_);
  due_ = platform::kNever;
  if (task_ != task) return;  // it has run
  task_ = nullptr;
  token_ = nullptr;
}

int FileWriter::Error() const {
  CacheLock lock(mutex_);
  return error_;
}

void FileWriter::ResetError() {
  CacheLock lock(mutex_);
  error_ = 0;
}

}  // namespace tarn
