#include "platform/driver/kernel/told_times.h"

namespace tarn::platform::driver {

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
  file.busy_until = {};
  file.late_after = Clock::now() + kWhile;
  return file.told = time;
}

void ToldTimes::TellNext(uint64_t node) {
  std::lock_guard lock(mutex_);
  if (File& file = At(node); file.node == node) file.busy_until = {};
}

bool ToldTimes::NoteWrite(uint64_t node, bool is_page) {
  // A busy machine may hold a program up in the middle of a write().
  constexpr std::chrono::milliseconds kMoment(500);
  std::lock_guard lock(mutex_);
  File& file = At(node);
  if (is_page && file.node != node) file = {node, {}, {}, {}};
  if (is_page || file.node != node) return false;
  const bool has_all_pages = HoldsBack(file);
  file.busy_until = Clock::now() + kMoment;
  return has_all_pages;
}

}  // namespace tarn::platform::driver
