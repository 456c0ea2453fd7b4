// The driver's own control device and its silo device. Settings live as long as the process.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/driver/tasks/control_call.h"
#include "platform/system/guid.h"

namespace tarn::platform::driver {

std::shared_ptr<Device> OpenControlDevice(std::u16string_view service);
std::shared_ptr<Device> OpenSiloDevice();

struct WriteMemoryLimits {
  uint32_t physical_use = 0;
  uint32_t absolute = 0;
  uint32_t percent = 0;
};

struct Silo {
  Guid id = {};
  std::u16string name;
};

// What tests set and read. A fresh one is the driver as it starts: in the host's silo, of its binary's version.
struct DriverState {
  uint64_t version = 0;  // in place of the binary's
  WriteMemoryLimits limits;
  uint32_t query_info_handling = 0;
  uint32_t logging = 0;
  bool installation_completed = false;
  bool has_silos = true;
  std::vector<Silo> silos;  // a silo's number is its place, from 1 on
  Guid current_silo = {};   // zeros: the host
};
DriverState GetDriverState();
void SetDriverState(DriverState state);

}  // namespace tarn::platform::driver
