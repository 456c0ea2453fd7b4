// Putting a medium into a storage, and taking it out again.
#pragma once

#include "platform/driver/bus/storage.h"

namespace tarn::platform::driver {

// Keeps programs from opening files while the medium may be taken away.
class MediumLock {
 public:
  MediumLock() = default;
  ~MediumLock();
  MediumLock(const MediumLock&) = delete;
  MediumLock& operator=(const MediumLock&) = delete;

  int Take(const std::shared_ptr<Volume>& volume);  // kAccessDenied when files stay open

 private:
  std::shared_ptr<Volume> volume_;
};

bool ControlMedium(ControlCall& call, Storage& storage, MediumLock* lock,
                   int* error);  // false for any other code

}  // namespace tarn::platform::driver
