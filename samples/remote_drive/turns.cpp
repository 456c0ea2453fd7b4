/*
 * A large file whose first piece finds no free place is noted in waiting_, and the thread in
 * SendWaiting calls send_ for it once there is one. Begin and End keep on_their_way_ current, and
 * at_once_ grows or falls back by how files end. One mutex guards all this, and send_ runs without
 * it.
 */
#include "turns.h"

#include <algorithm>
#include <cerrno>

#include "../shared/now.h"
#include "try_now.h"

using std::chrono::seconds;

bool Turns::Begin(const std::string& path, int64_t position, int64_t size) {
  constexpr int64_t kLarge = 256 << 10;
  const std::lock_guard lock(mutex_);
  // Only a first piece can be held back. Later ones renew the file's time on its way, so that
  // MayGo doesn't give it up.
  const bool waits = size >= kLarge && position == 0 && !on_their_way_.contains(path) && !MayGo(size);
  if (waits)
    waiting_[path] = {size, Now()};
  else
    waiting_.erase(path);
  if (!waits && size >= kLarge) on_their_way_[path] = {size, Now()};
  return !waits;
}

void Turns::End(const std::string& path, bool has_arrived) {
  constexpr seconds kQuick{2};
  constexpr int kMost = 16;
  const std::lock_guard lock(mutex_);
  const auto ended = on_their_way_.extract(path);
  // Without an entry, as for a small file, at_once_ stays as it is.
  if (ended.empty()) return;
  const bool is_quick = has_arrived && Now() < ended.mapped().since + kQuick;
  at_once_ = is_quick ? std::min(at_once_ + 1, kMost) : kLeast;
  changed_.notify_all();
}

bool Turns::IsWaiting(const std::string& path) {
  const std::lock_guard lock(mutex_);
  return waiting_.contains(path);
}

bool Turns::MayGo(int64_t size) {
  constexpr seconds kGivenUp{60};  // it was renamed, for example
  constexpr int kMuch = 4;
  const auto now = Now();
  std::erase_if(on_their_way_, [&](const auto& file) { return now > file.second.since + kGivenUp; });
  // Beside two files of 40 MiB one of 10 MiB still goes, as 40 isn't less than 4 * 10; one of 11
  // MiB waits while at_once_ is 2.
  const auto before =
      std::ranges::count_if(on_their_way_, [&](const auto& file) { return file.second.size < kMuch * size; });
  return before < at_once_;
}

void Turns::SendWaiting(const std::stop_token& end) {
  std::unique_lock lock(mutex_);
  while (!end.stop_requested()) {
    auto next = waiting_.end();
    const auto has_next = [&] {
      next = waiting_.end();
      for (auto file = waiting_.begin(); file != waiting_.end(); ++file)
        if ((next == waiting_.end() || file->second.since > next->second.since) && MayGo(file->second.size))
          next = file;
      return next != waiting_.end();
    };
    // Begin doesn't notify, nor does an entry that is given up, so this looks again after ten
    // seconds.
    if (!changed_.wait_for(lock, end, seconds(10), has_next)) continue;
    const auto file = waiting_.extract(next);
    int error = ENOMEM;  // the cache tries again
    (void)TryNow([&] {
      // Entered before the call, or Begin could put the file back among the waiting; unlocked for
      // it, since Begin locks mutex_ too.
      on_their_way_[file.key()] = {file.mapped().size, Now()};
      lock.unlock();
      error = send_(file.key());
    });
    if (!lock.owns_lock()) lock.lock();
    if (error != 0) on_their_way_.erase(file.key());
  }
}
