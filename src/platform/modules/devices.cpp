#include "platform/modules/devices.h"

#include "platform/driver/bus/device_names.h"
#include "platform/errors.h"
#include "platform/system/device.h"

namespace tarn::platform {

DeviceHandle OpenDevice(const char16_t* path) {
  int last_error = GetLastError();
  std::shared_ptr<Device> device;
  int error = driver::OpenByPath(path, &device);
  SetLastError(error ? error : last_error);
  return error ? kNoDevice : AddDevice(std::move(device));
}

bool DeviceIoControl(DeviceHandle handle, uint32_t code, void* input, uint32_t input_size, void* output,
                     uint32_t output_size, uint32_t* returned) {
  uint32_t count = 0;
  std::shared_ptr<Device> device = DeviceOfHandle(handle);
  int error = device ? device->Control(code, {static_cast<uint8_t*>(input), input_size},
                                       {static_cast<uint8_t*>(output), output_size}, &count)
                     : SystemError::kInvalidHandle;
  if (returned != nullptr) *returned = count;
  if (error != 0) SetLastError(error);
  return error == 0;
}

}  // namespace tarn::platform
