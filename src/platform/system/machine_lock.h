// Who changes what is installed on the machine does it alone, among all processes and threads. A thread that has the lock
// may take it again.
//
//   MachineLock lock;
//   …                                   // what another installer changed before is seen from here on
#pragma once

namespace tarn::platform {

bool IsMachineLockedElsewhere();  // by another process

class MachineLock {
 public:
  MachineLock();
  ~MachineLock();
  MachineLock(const MachineLock&) = delete;
  MachineLock& operator=(const MachineLock&) = delete;
};

}  // namespace tarn::platform
