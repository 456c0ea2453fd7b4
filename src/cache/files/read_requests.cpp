#include "cache/files/read_requests.h"

#include <algorithm>

#include "cache/base/without_throwing.h"

namespace tarn {

void ReadRequests::Add(FileRange range, const WaitPtr& wait) {
  waiting_.emplace(range.start, Request{range.end, wait});
  if (wait->missing++ == 0) wait->turn = ++last_turn_;
}

void ReadRequests::Remove(FileRange range) {
  for (auto at = waiting_.begin(); at != waiting_.end() && at->first < range.end;) {
    const auto entry = at++;
    Request& request = entry->second;
    if (request.end <= range.start) continue;
    const bool is_needed_before = entry->first < range.start;
    const bool is_needed_behind = request.end > range.end;
    if (is_needed_before && is_needed_behind) {
      // Without memory for two of them it stays whole, and is brought once more.
      if (WithoutThrowing([&] { return waiting_.emplace(range.end, request), 0; }) != 0) continue;
      ++request.wait->missing;
    }
    if (is_needed_before) {
      request.end = range.start;
    } else if (is_needed_behind) {
      auto moved = waiting_.extract(entry);
      moved.key() = range.end;
      waiting_.insert(std::move(moved));
    } else {
      if (--request.wait->missing == 0) request.wait->ended.notify_all();
      waiting_.erase(entry);
    }
  }
}

void ReadRequests::Fail(int error) {
  for (auto& [start, request] : waiting_) {
    request.wait->missing = 0;
    request.wait->error = error;
    request.wait->ended.notify_all();
  }
  waiting_.clear();
}

std::optional<int64_t> ReadRequests::TakeTurn(FunctionRef<bool(int64_t start)> may_take) {
  auto next = waiting_.end();
  for (auto at = waiting_.begin(); at != waiting_.end(); ++at) {
    const bool is_earlier = next == waiting_.end() || at->second.wait->turn < next->second.wait->turn;
    if (is_earlier && may_take(at->first)) next = at;
  }
  if (next == waiting_.end()) return std::nullopt;
  next->second.wait->turn = ++last_turn_;
  return next->first;
}

int64_t ReadRequests::EndOfRun(int64_t start, int64_t limit) const {
  int64_t end = start;
  for (auto at = waiting_.lower_bound(start); at != waiting_.end() && at->first <= end && end < limit; ++at)
    end = std::max(end, at->second.end);
  return std::min(end, limit);
}

bool ReadRequests::ReachBeyond(int64_t position) const {
  return std::any_of(waiting_.begin(), waiting_.end(),
                     [&](const auto& request) { return request.second.end > position; });
}

}  // namespace tarn
