#include "platform/driver/kernel/told_times.h"

#include <utility>

namespace tarn::platform::driver {

// A busy machine may hold a program up in the middle of a write().
constexpr std::chrono::milliseconds kMoment(500);

bool ToldTimes::HoldsBack(const File& file) {
  const Clock::time_point now = Clock::now();
  return now < file.busy_until && now < file.late_after;
}

timespec ToldTimes::Choose(uint64_t node, const timespec& time) {
  constexpr std::chrono::seconds kWhile(10);
  std::lock_guard lock(mutex_);
  File& file = At(node);
  if (file.node != node) return time;
  if (nodes_.FindFiles(node).empty()) file = {};  // whoever opens it next gets what it holds by then
  if (HoldsBack(file)) return file.told;
  file.busy_until = std::exchange(file.busy_afterwards, {});
  file.late_after = Clock::now() + kWhile;
  return file.told = time;
}

void ToldTimes::TellNext(uint64_t node, bool has_new_size) {
  std::lock_guard lock(mutex_);
  File& file = At(node);
  if (file.node != node) return;
  file.busy_until = {};
  file.busy_afterwards = has_new_size ? Clock::now() + kMoment : Clock::time_point();
}

bool ToldTimes::NoteWrite(uint64_t node, bool is_page) {
  std::lock_guard lock(mutex_);
  File& file = At(node);
  if (is_page && file.node != node) file = {node, {}, {}, {}, {}};
  if (is_page || file.node != node) return false;
  const bool has_all_pages = HoldsBack(file);
  file.busy_until = Clock::now() + kMoment;
  return has_all_pages;
}

}  // namespace tarn::platform::driver
