// An event that threads signal and wait for, and the wait for several of them.
#pragma once

#include <cstdint>
#include <span>

#include "platform/threads/events.h"

namespace tarn {

using WaitableEvent = platform::Event;
using platform::EventReset;
using platform::kWaitForever;

// The index of the signalled event, the lowest one when there are more; 0 when all were waited for. -1
// when the time is over, for no events and for more than 15.
int WaitForEvents(std::span<WaitableEvent* const> events, bool wait_for_all, uint32_t milliseconds);

}  // namespace tarn
