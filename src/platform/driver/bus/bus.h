// The storage bus: which storages there are, and the handles that lead to them.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "platform/driver/tasks/control_call.h"
#include "platform/system/guid.h"

namespace tarn::platform::driver {

class Storage;

std::shared_ptr<Device> OpenBus();

// The bus's GUID as the driver's service has it, in the registry's form; empty on a machine without the driver.
std::u16string BusGuidText();

std::shared_ptr<Storage> FindStorage(uint32_t index);  // null when there is none
std::vector<std::shared_ptr<Storage>> AllStorages();

}  // namespace tarn::platform::driver
