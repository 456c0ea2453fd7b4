/*
 * Counts down the changes of files while a FailingFileChange lives, and fails the one that finds
 * 0.
 */
#include "platform/files/faults.h"

#include <atomic>

#include "platform/errors.h"

namespace tarn::platform {

static std::atomic<bool> is_counting{false};
static std::atomic<int> changes_left{0};  // below 0: the one that fails has been

FailingFileChange::FailingFileChange(int number) {
  changes_left = number;
  is_counting = true;
}

FailingFileChange::~FailingFileChange() {
  is_counting = false;
}

bool FailingFileChange::HasFailed() const {
  return changes_left < 0;
}

int CountFileChange() {
  // From 2 on, calls find 2, 1 and 0: the third fails, later ones find negative numbers.
  if (!is_counting || changes_left-- != 0) return 0;
  return FailWith(SystemError::kDiskFull);
}

}  // namespace tarn::platform
