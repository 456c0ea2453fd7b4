#include "cache/control.h"

#include <algorithm>

#include "cache/base/errors.h"
#include "cache/base/log.h"
#include "cache/base/without_throwing.h"
#include "cache/engine.h"
#include "platform/clock/times.h"

namespace tarn {
namespace {

constexpr uint64_t kSecond = 1000, kMinute = 60 * kSecond;  // milliseconds
constexpr int64_t kHourInSeconds = 3600;
constexpr int64_t kMiB = 1 << 20;
constexpr int64_t kMostForBlock = kMiB / 2;  // in the container, besides its bytes

int64_t FileTimeOf(int64_t seconds) {
  return static_cast<int64_t>(platform::FileTimeFromUnixMillis(std::max<int64_t>(seconds, 0) * 1000));
}

}  // namespace

// What one look at the files found.
struct CacheControl::Pass {
  const uint64_t tick = platform::GetTickCount64();
  const int64_t now = SecondsSince1970();
  const int32_t cleanup;
  const bool is_hourly;
  const bool is_storage_too_large;

  std::vector<FilePtr> to_unload = {};
  std::vector<FilePtr> to_flush = {};
  std::vector<FilePtr> to_trim = {};
  std::deque<Leaving> leaving = {};
  FilePtr to_delete = nullptr;
};

int CacheControl::Start() {
  CacheLog(LogLevel::kProgress, "Starting background control task");
  token_ = std::make_shared<CancelToken>();
  auto task = std::make_shared<PoolTask>(TaskKind::kAtOnce, token_,
                                         [this](CancelToken& token) { return Run(token); });
  if (int error = TaskPool::Instance().StartTask(task)) return error;
  task_ = std::move(task);
  CacheLog(LogLevel::kProgress, "Control task added");
  return 0;
}

int CacheControl::Stop() {
  if (task_ == nullptr) return 0;
  CacheLog(LogLevel::kWarnings, "Canceling control task");
  token_->Cancel();
  const int result = std::exchange(task_, nullptr)->Wait();
  if (result == CacheError::kCancelled) {
    CacheLog(LogLevel::kWarnings, "Control task was canceled");
    return 0;
  }
  CacheLog(LogLevel::kErrors, "Control task finished with an error %d", result);
  return result;
}

void CacheControl::StartCleanup(int32_t hours) {
  CacheLog(LogLevel::kDetails, "Cache Cleanup initiated");
  cleanup_ = std::max(hours, kNoCleanup);
}
void CacheControl::CancelCleanup() {
  CacheLog(LogLevel::kDetails, "Cache Cleanup canceled");
  cleanup_ = kNoCleanup;
}

int CacheControl::Run(CancelToken& token) {
  const auto interval = static_cast<uint64_t>(engine_.cache().settings.stats_refresh_interval);
  const uint64_t pause = interval == 0 ? kSecond : std::min(interval, kSecond);
  CacheLog(LogLevel::kProgress, "Control task started");
  int last_error = 0, resets = resets_;
  uint64_t next_look = platform::TickAfter(kSecond);
  uint64_t next_hour = platform::TickAfter(kHourInSeconds * kSecond);
  while (!token.IsCancelled()) {
    if (interval > 0) (void)WithoutThrowing([this] { return ReportStatus(), 0; });
    const uint64_t tick = platform::GetTickCount64();
    if (tick < next_look) {
      if (token.Wait(std::min(pause, next_look - tick))) break;
      continue;
    }
    const bool is_hourly = tick >= next_hour;
    if (is_hourly) next_hour = platform::TickAfter(kHourInSeconds * kSecond);
    bool is_again = false;
    const int resets_before = resets_;
    const int error = WithoutThrowing([&] { return LookAround(is_hourly, token, &is_again); });
    if (!is_again) next_look = platform::TickAfter(kSecond), surplus_ = 0;
    if (error == 0 || error == CacheError::kInvalidContext || error == CacheError::kCancelled) continue;
    CacheLog(LogLevel::kErrors, "Error 0x%x happened in control task", error);
    if (IsKeptUntilReset(error) && error != CacheError::kBackendFileFailed)
      last_error = error, resets = resets_before;
  }
  if (resets != resets_) last_error = 0;
  if (last_error != 0)
    CacheLog(LogLevel::kErrors, "Last error in control task: '%s' (error code 0x%x)", u"", last_error);
  CacheLog(LogLevel::kProgress, "Control task finished");
  return last_error != 0 ? last_error : int{CacheError::kCancelled};
}

void CacheControl::ReportStatus() {
  CacheActivity activity;
  CacheStatistics statistics;
  OpenCache& cache = engine_.cache();
  if (!cache.activity.TakeReport(&activity)) return;
  if (engine_.GetStatistics(&statistics) == 0) cache.callbacks.GuardedFireStatus(statistics, activity);
}

int CacheControl::LookAround(bool is_hourly, CancelToken& token, bool* is_again) {
  OpenCache& cache = engine_.cache();
  const int32_t cleanup = cleanup_;
  if (cleanup != kNoCleanup) cache.callbacks.GuardedFireStartCleanup();
  if (surplus_ <= 0) surplus_ = engine_.SurplusStorage();
  Pass pass{.cleanup = cleanup, .is_hourly = is_hourly, .is_storage_too_large = surplus_ > 0};
  if (pass.is_storage_too_large)
    CacheLog(LogLevel::kProgress, "Storage size exceeds size limit. Starting cleanup");
  std::erase_if(passed_over_, [&](const auto& entry) { return entry.second <= pass.tick; });
  if (!is_hourly && pass.tick < next_choice_) pass.to_delete = TakeNextToGo(pass);
  if (pass.to_delete == nullptr) ChooseFiles(pass);

  int first_error = 0;
  for (const FilePtr& file : pass.to_unload) {
    if (token.IsCancelled()) return CacheError::kCancelled;
    if (const int error = file->GoOn(); first_error == 0) first_error = error;
  }
  if (const int error = FlushChosen(pass); first_error == 0) first_error = error;
  if (token.IsCancelled()) return CacheError::kCancelled;
  bool is_handled = false, is_next_due = false;
  if (const int error = DeleteChosen(pass, &is_handled, &is_next_due); first_error == 0) first_error = error;
  if (cleanup != kNoCleanup && !is_handled) {
    int32_t expected = cleanup;
    cleanup_.compare_exchange_strong(expected, kNoCleanup);  // unless somebody asked for another one
    cache.callbacks.GuardedFireEndCleanup();
  }
  if (token.IsCancelled()) return CacheError::kCancelled;
  if (!is_handled)
    if (const int error = TrimChosen(pass); first_error == 0) first_error = error;
  // When no other file may go, a look for each that is closed meanwhile would cost too much. But somebody may wait for the
  // cleanup's end.
  *is_again = is_next_due && (cleanup != kNoCleanup || !leaving_.empty());
  return first_error;
}

// Choosing

void CacheControl::ChooseFiles(Pass& pass) {
  OpenCache& cache = engine_.cache();
  const bool is_any_due = !cache.backend.IsOffline() && cache.watched.TakeDue(pass.now);
  const bool looks_at_all =
      is_any_due || pass.is_hourly || pass.cleanup != kNoCleanup || pass.is_storage_too_large;
  for (const FilePtr& file : looks_at_all ? engine_.Files() : engine_.FilesInMemory()) Choose(file, pass);
  std::ranges::stable_sort(pass.leaving, {}, &Leaving::turn);
  leaving_ = std::move(pass.leaving);
  next_choice_ = platform::TickAfter(kSecond);
  pass.to_delete = TakeNextToGo(pass);
}

void CacheControl::Choose(const FilePtr& file, Pass& pass) {
  OpenCache& cache = engine_.cache();
  const FileFacts facts = file->Facts();
  if (facts.waits_to_unload) pass.to_unload.push_back(file);
  if (file->IsLocal()) return;
  NoteNextLook(*file, facts, pass);
  if (cache.backend.IsOffline()) return;
  if (facts.is_open || facts.waits_to_flush) {
    if (IsDueForFlush(*file, facts, pass.tick)) pass.to_flush.push_back(file);
    if (!FlushesByItself()) return;
    const int64_t limit = ComputeBlockLimit(cache.settings, cache.block_size);
    if (facts.is_open && limit > 0 && static_cast<int64_t>(file->blocks().Count()) > limit)
      pass.to_trim.push_back(file);
    return;
  }
  if (const auto turn = TurnToGo(file, facts, pass)) pass.leaving.push_back({*turn, file});
}

std::optional<int64_t> CacheControl::TurnToGo(const FilePtr& file, const FileFacts& facts,
                                              const Pass& pass) const {
  if (facts.is_open || facts.waits_to_flush || facts.is_pinned || passed_over_.contains(file)) return {};
  if (IsDueForDeletion(*file, facts, pass)) return INT64_MIN;
  if (pass.is_storage_too_large && pass.now > file->purge_postponed_until) return facts.last_unload;
  return {};
}

CacheControl::FilePtr CacheControl::TakeNextToGo(const Pass& pass) {
  while (!leaving_.empty() && !engine_.cache().backend.IsOffline()) {
    const Leaving next = std::move(leaving_.front());
    leaving_.pop_front();
    const FilePtr file = next.file.lock();
    if (file == nullptr) continue;
    const auto turn = TurnToGo(file, file->Facts(), pass);
    if (turn && *turn <= next.turn && !file->HasUnsavedChanges()) return file;  // not used since
  }
  return nullptr;
}

// One with changes says so itself once it is closed without them.
void CacheControl::NoteNextLook(CachedFile& file, const FileFacts& facts, const Pass& pass) const {
  if (facts.is_pinned || (pass.now > facts.purge_after && file.HasUnsavedChanges())) return;
  engine_.cache().watched.NoteDue(std::max<int64_t>(facts.purge_after, file.purge_postponed_until));
}

bool CacheControl::FlushesByItself() const {
  const int32_t mode = engine_.cache().settings.cache_mode;
  return engine_.cache().auto_flush && mode != CacheMode::kNeverFlush && mode != CacheMode::kPassThrough;
}

bool CacheControl::IsDueForFlush(CachedFile& file, const FileFacts& facts, uint64_t tick) const {
  const CacheSettings& settings = engine_.cache().settings;
  if (tick < file.flush_postponed_until || !file.HasUnsavedChanges()) return false;
  if (file.writer().IsDue(tick)) return true;
  if (!FlushesByItself()) return false;
  const bool is_old =  // it may have been written since the tick
      tick >= file.LastWriteTick() + static_cast<uint64_t>(settings.flush_after_time) * kSecond;
  // The flush that its close asked for has failed, or waits out its delay.
  if (facts.waits_to_flush) return is_old && !file.writer().IsRunning();
  const bool is_large = static_cast<int64_t>(file.blocks().ChangedCount()) * engine_.cache().block_size >=
                        settings.flush_after_size * kMiB;
  switch (settings.flush_policy) {
    case FlushPolicy::kBySize:
      return is_large;
    case FlushPolicy::kByTime:
      return is_old;
    case FlushPolicy::kByEither:
      return is_old || is_large;
    case FlushPolicy::kByBoth:
      return is_old && is_large;
    default:
      return false;
  }
}

bool CacheControl::IsDueForDeletion(CachedFile& file, const FileFacts& facts, const Pass& pass) const {
  const CacheSettings& settings = engine_.cache().settings;
  const bool was_closed = facts.last_unload != FileProperties::kNeverUnloaded;
  const int64_t unused_for = was_closed ? std::max<int64_t>(pass.now - facts.last_unload, 0) : 0;
  if (pass.cleanup != kNoCleanup && unused_for >= pass.cleanup * kHourInSeconds) return true;
  if (pass.now <= file.purge_postponed_until) return false;
  if (pass.now > facts.purge_after) return true;
  return pass.is_hourly && settings.purge_on_close == 3 && unused_for >= settings.purge_unused_after;
}

// Doing

int CacheControl::FlushChosen(const Pass& pass) {
  OpenCache& cache = engine_.cache();
  if (pass.to_flush.empty() || cache.backend.StickyError() != 0) return 0;
  CacheLog(LogLevel::kDetails, "[control task] Files to flush: %d", pass.to_flush.size());
  int first_error = 0;
  for (const FilePtr& file : pass.to_flush) {
    const std::u16string id = file->Id();
    int32_t postponed = 0;
    cache.callbacks.GuardedFireBeforeFlush(id.c_str(), file->Context(), FileTimeOf(file->Facts().last_unload),
                                           &postponed);
    if (postponed > 0) {
      file->flush_postponed_until = pass.tick + static_cast<uint64_t>(postponed) * kSecond;
      continue;
    }
    CacheLog(LogLevel::kDetails, "[control task] Starting file flush %s", id);
    FlushStatus status;
    const OperationCount::Pass use = file->Use();
    const int error = use ? file->Flush(FlushCall::kStart, 0, &status) : file->GoOn();
    if (first_error == 0) first_error = error;
  }
  return first_error;
}

int32_t CacheControl::AskBeforePurge(CachedFile& file) const {
  int32_t postponed = 0;
  engine_.cache().callbacks.GuardedFireBeforePurge(file.Id().c_str(), file.Context(),
                                                   FileTimeOf(file.Facts().last_unload), &postponed);
  if (postponed > 0) file.purge_postponed_until = SecondsSince1970() + postponed;
  return postponed;
}

int CacheControl::DeleteChosen(const Pass& pass, bool* is_handled, bool* is_next_due) {
  const FilePtr& file = pass.to_delete;
  if (file == nullptr) return 0;
  const IdCount since = file->IdChanges();
  if (AskBeforePurge(*file) > 0) {
    *is_next_due = pass.cleanup == kNoCleanup;  // which ends with it
    return 0;
  }
  *is_handled = true;
  const std::u16string id = file->Id();
  CacheLog(LogLevel::kProgress, "[control task] Deleting file %s", id);
  // It may have been opened and changed since it was chosen.
  const int64_t last_unload = file->Facts().last_unload;
  const auto may_go = [&] {
    const FileFacts now = file->Facts();
    return now.last_unload == last_unload && !now.is_pinned && !file->HasUnsavedChanges();
  };
  const int error = engine_.DeleteFile(file, may_go, since);
  *is_next_due = error == 0 || error == CacheError::kFileNotFound;
  const int64_t block_size = engine_.cache().block_size;
  surplus_ -= (file->Size() / block_size + 1) * (block_size + kMostForBlock);
  // The application may have deleted, opened or renamed it while it was asked.
  if (*is_next_due || error == CacheError::kBadFileState || error == kOtherId) return 0;
  passed_over_[file] = pass.tick + kMinute;
  return error;
}

int CacheControl::TrimChosen(const Pass& pass) {
  OpenCache& cache = engine_.cache();
  const auto limit = static_cast<size_t>(ComputeBlockLimit(cache.settings, cache.block_size));
  int first_error = 0;
  for (const FilePtr& file : pass.to_trim) {
    const OperationCount::Pass use = file->Use();
    if (!use || file->writer().IsRunning() || pass.now <= file->purge_postponed_until) continue;
    if (AskBeforePurge(*file) > 0) continue;
    CacheLog(LogLevel::kDetails, "[control task] Purge unchanged blocks in '%s'", file->Id());
    size_t dropped = 0;
    const int error = file->DropUnchanged(limit, &dropped);
    if (first_error == 0) first_error = error;
  }
  return first_error;
}

}  // namespace tarn
