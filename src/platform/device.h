// The other side of platform/devices.h: what plays a device derives from Device and hands out handles for it.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "platform/devices.h"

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

// Answers OpenDevice for the paths that it knows, ahead of the machine's own devices: null for others. The latest one
// is asked first; it is asked no more once this is gone.
class DeviceNamespace {
 public:
  using Open = std::function<std::shared_ptr<Device>(std::u16string_view path)>;

  explicit DeviceNamespace(Open open);
  ~DeviceNamespace();
  DeviceNamespace(const DeviceNamespace&) = delete;
  DeviceNamespace& operator=(const DeviceNamespace&) = delete;

 private:
  friend DeviceHandle OpenDevice(const char16_t* path);
  Open open_;
};

}  // namespace tarn::platform
