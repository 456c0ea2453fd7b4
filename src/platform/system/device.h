// The other side of a handle: what plays a device derives from Device and hands out handles for it.
#pragma once

#include <memory>
#include <span>

#include "platform/system/handles.h"

namespace tarn::platform {

class Device {
 public:
  virtual ~Device() = default;

  // An error number. `returned` starts at 0; what is written to the output arrives whatever the result.
  virtual int Control(uint32_t code, std::span<uint8_t> input, std::span<uint8_t> output,
                      uint32_t* returned) = 0;

  // The handle is gone: calls that are under way end soon. The object lives until they have.
  virtual void OnClose() {}
};

DeviceHandle AddDevice(std::shared_ptr<Device> device);
std::shared_ptr<Device> DeviceOfHandle(DeviceHandle handle);  // null when it is none

}  // namespace tarn::platform
