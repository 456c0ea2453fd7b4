#include "platform/driver/call.h"

#include "platform/process.h"
#include "platform/thread_slots.h"

namespace tarn::platform::driver {

Originator CurrentOriginator() {
  static thread_local const Originator originator = {GetCurrentProcessId(), GetCurrentThreadId()};
  return originator;
}

}  // namespace tarn::platform::driver
