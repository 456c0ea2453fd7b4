/*
 * Finds out who makes a call: the ids of the running thread, asked for once per thread, or the
 * process of a thread named alone.
 */
#include "platform/driver/tasks/call.h"

#include "platform/driver/tasks/programs.h"
#include "platform/system/process.h"
#include "platform/threads/thread_slots.h"

namespace tarn::platform::driver {

Originator CurrentOriginator() {
  static thread_local const Originator originator = {GetCurrentProcessId(), GetCurrentThreadId()};
  return originator;
}

Originator WithProcess(Originator originator) {
  if (originator.process == 0) originator.process = ProcessOfThread(originator.thread);
  return originator;
}

}  // namespace tarn::platform::driver
