#include "platform/driver/tasks/call.h"

#include "platform/system/process.h"
#include "platform/threads/thread_slots.h"

namespace tarn::platform::driver {

Originator CurrentOriginator() {
  static thread_local const Originator originator = {GetCurrentProcessId(), GetCurrentThreadId()};
  return originator;
}

}  // namespace tarn::platform::driver
