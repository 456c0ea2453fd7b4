// What the platform keeps for each thread: its id, and slots that call back when a thread ends.
#pragma once

#include <cstdint>

namespace tarn::platform {

// Never 0, and unique among the living threads.
uint32_t GetCurrentThreadId();
bool IsThreadRunning(uint32_t id);  // one of this process

constexpr uint32_t kNoSlot = 0xFFFFFFFF;

// A slot with a pointer for each thread, null at first; kNoSlot when the system has none left. The callback,
// which may be null, runs on a thread that ends with a pointer in the slot, and gets that pointer.
uint32_t FlsAlloc(void (*callback)(void*));
bool FlsSetValue(uint32_t slot, void* value);
void FlsFree(uint32_t slot);  // no callback runs from here on

}  // namespace tarn::platform
