// Putting a medium into a storage, and taking it out again.
#pragma once

#include "platform/driver/bus/storage.h"

namespace tarn::platform::driver {

bool ControlMedium(ControlCall& call, Storage& storage, int* error);  // false for any other code

}  // namespace tarn::platform::driver
