#include "netlib/base/threads/waitable_event.h"

#include "platform/errors.h"

namespace tarn {

int WaitForEvents(std::span<WaitableEvent* const> events, bool wait_for_all, uint32_t milliseconds) {
  constexpr size_t kMostEvents = 15;
  if (events.size() > kMostEvents) return -1;
  int result = platform::WaitForMultipleObjects(events, wait_for_all, milliseconds);
  return result == platform::SystemError::kWaitTimeout ? -1 : result;
}

}  // namespace tarn
