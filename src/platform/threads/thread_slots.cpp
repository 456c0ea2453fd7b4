#include "platform/threads/thread_slots.h"

#include <pthread.h>
#include <signal.h>
#include <unistd.h>

namespace tarn::platform {

uint32_t GetCurrentThreadId() {
  thread_local const uint32_t id = static_cast<uint32_t>(gettid());
  return id;
}

bool IsThreadRunning(uint32_t id) {
  constexpr int kOnlyAsk = 0;
  return id != 0 && tgkill(getpid(), static_cast<pid_t>(id), kOnlyAsk) == 0;
}

uint32_t FlsAlloc(void (*callback)(void*)) {
  pthread_key_t key;
  return pthread_key_create(&key, callback) == 0 ? key : kNoSlot;
}

bool FlsSetValue(uint32_t slot, void* value) {
  return pthread_setspecific(slot, value) == 0;
}

void FlsFree(uint32_t slot) {
  pthread_key_delete(slot);
}

}  // namespace tarn::platform
