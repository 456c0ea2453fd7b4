// The machine's devices by name: the driver's control device, the storage bus, the silo and redirector devices of every
// installed service, the storages behind their mounting points, and every file of the machine, which is no device of
// ours and answers each control code with kInvalidFunction.
#pragma once

#include <memory>

#include "platform/driver/tasks/control_call.h"

namespace tarn::platform::driver {

[[nodiscard]] int OpenByPath(std::u16string_view path, std::shared_ptr<Device>* device);

}  // namespace tarn::platform::driver
