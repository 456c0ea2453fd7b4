#include "vault/handle/auto_compaction.h"

#include "platform/errors.h"
#include "vault/base/without_throwing.h"
#include "vault/errors.h"
#include "vault/handle/compaction.h"
#include "vault/handle/handle_state.h"
#include "vault/pages/compaction.h"

namespace tarn::vault {

namespace {

// Whether a compaction that ended so can be followed by others. On a full disk it is worth it when more is free.
bool CanGoOn(int error) {
  return error == 0 || error == VaultError::kInterrupted || error == VaultError::kSharingViolation ||
         error == platform::SystemError::kDiskFull;
}

bool MayShrink(VaultHandle& handle) {
  return !handle.read_only && VaultMayShrink(VaultBitmapCounts(*handle.mount->bitmap));
}

}  // namespace

AutoCompaction::AutoCompaction(VaultHandle& handle) : handle_(handle) {
  if (handle.read_only) return;
  if (handle.compact_percent)
    VaultTxManagerSetCompaction(*handle.mount->transactions, *handle.compact_percent, handle.may_compact);
  VaultTxManagerSetWakeEvent(*handle.mount->transactions, [this](uint32_t free) { Wake(free); });
  VaultTxManagerSetActivityEvent(*handle.mount->transactions,
                                 [this] { last_work_ = Clock::now().time_since_epoch(); });
}

void AutoCompaction::Wake(uint32_t free) {
  if (compactor_ == std::this_thread::get_id()) return;  // its own commits are no reason for another pass
  const BitmapCounts counts = VaultBitmapCounts(*handle_.mount->bitmap);
  if (counts.total <= counts.minimum || (useless_free_ != 0 && free <= useless_free_)) return;
  if (is_wanted_.exchange(true)) return;
  { std::lock_guard lock(lock_); }  // or the thread may be just about to rest
  woken_.notify_all();
}

void AutoCompaction::WhenIdle() {
  if (!is_wanted_ || handle_.compact_delay != 0 || !handle_.is_open) return;
  // Whoever has finished his work hears nothing of it; after a failure it is left to those who ask for it.
  if (!CanGoOn(Compact(false))) useless_free_ = UINT32_MAX;
}

AutoCompaction::Hold::Hold(AutoCompaction& compaction) : compaction_(compaction) {
  std::unique_lock lock(compaction_.lock_);
  ++compaction_.holds_;
  compaction_.rests_.wait(lock, [this] { return !compaction_.IsCompacting(); });
}

int AutoCompaction::Compact(bool yields) {
  {
    std::lock_guard lock(lock_);
    if (holds_ > 0 || IsCompacting()) return VaultError::kInterrupted;
    compactor_ = std::this_thread::get_id();
  }
  is_wanted_ = false;
  const int error = WithoutThrowing([&] { return CompactNow(yields); });
  if (error == VaultError::kInterrupted) is_wanted_ = true;  // the rest is done another time
  {
    std::lock_guard lock(lock_);
    compactor_ = std::thread::id();
  }
  rests_.notify_all();
  return error;
}

int AutoCompaction::CompactNow(bool yields) {
  const uint32_t before = VaultBitmapCounts(*handle_.mount->bitmap).total;
  bool is_done = false;
  const VaultProgress progress{
      .report = [this](uint32_t, uint32_t, uint32_t, bool* cancel) { *cancel = stops_ || holds_ > 0; }};
  const int error = VaultCompact(handle_, &is_done, progress, yields);
  const BitmapCounts after = VaultBitmapCounts(*handle_.mount->bitmap);
  const bool is_full = error == platform::SystemError::kDiskFull;
  useless_free_ = (is_done || is_full) && after.total >= before ? after.free : 0;
  return error;
}

void AutoCompaction::StartThread() {
  if (thread_ != nullptr || handle_.compact_delay == 0 || !MayShrink(handle_)) return;
  stops_ = false;
  thread_ = platform::Thread::Start(
      0, [this, delay = std::chrono::milliseconds(handle_.compact_delay)] { Run(delay); });
}

void AutoCompaction::StopThread() {
  if (thread_ == nullptr) return;
  {
    std::lock_guard lock(lock_);
    stops_ = true;
  }
  woken_.notify_all();
  thread_.reset();
}

void AutoCompaction::Run(std::chrono::milliseconds delay) {
  const CompactionThreadHooks hooks = handle_.compaction_hooks;
  if (hooks.begin && hooks.begin() != 0) return;
  while (WaitForRest(delay)) {
    const int error = Compact(true);
    if (hooks.pass) hooks.pass();
    if (!CanGoOn(error)) return;
  }
}

// False when the thread has to end.
bool AutoCompaction::WaitForRest(std::chrono::milliseconds delay) {
  std::unique_lock lock(lock_);
  woken_.wait(lock, [this] { return is_wanted_ || stops_; });
  for (Clock::time_point end = Clock::now() + delay; !stops_ && Clock::now() < end;) {
    woken_.wait_until(lock, end);
    end = Clock::time_point(last_work_) + delay;
  }
  return !stops_;
}

int VaultSetCompactThreshold(VaultHandle& handle, uint32_t percent, std::function<bool()> may_compact) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (!MayShrink(handle)) return 0;
  handle.compact_percent = percent;
  handle.may_compact = std::move(may_compact);
  VaultTxManagerSetCompaction(*handle.mount->transactions, percent, handle.may_compact);
  handle.compaction->Reconsider();
  return 0;
}

int VaultSetCompactDelay(VaultHandle& handle, uint32_t milliseconds) {
  if (!handle.is_open) return VaultError::kVaultNotOpen;
  if (!MayShrink(handle) || milliseconds == handle.compact_delay) return 0;
  handle.compaction->StopThread();
  handle.compact_delay = milliseconds;
  handle.compaction->StartThread();
  return 0;
}

int VaultSetCompaction(VaultHandle& handle, uint32_t percent, uint32_t milliseconds,
                       std::function<bool()> may_compact) {
  if (int error = VaultSetCompactThreshold(handle, percent, std::move(may_compact))) return error;
  return VaultSetCompactDelay(handle, milliseconds);
}

}  // namespace tarn::vault
