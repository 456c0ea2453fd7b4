// Devices that are reached through control codes: the product's driver, its storage bus, and what these hand out.
// None of them exists on Linux; src/platform/driver plays them all, in this process.
//
//   DeviceHandle device = OpenDevice(u"\\\\.\\tarn24");
//   if (device == kNoDevice) return GetLastError();
//   bool sent = DeviceIoControl(device, code, &input, sizeof input, &output, sizeof output, &returned);
//
// Handles are plain numbers, since control codes carry them as 64-bit fields. A failure is the calling thread's last
// error; one that does not fit the output (kMoreData) still delivers what fits. Any thread may call.
#pragma once

#include <cstdint>

#include "platform/system/handles.h"

namespace tarn::platform {

// kNoDevice on failure: kFileNotFound for a device that isn't there. A mounting point opens its storage, also in the
// native form "\\??\\Z:"; other files and folders open too, and answer each code with kInvalidFunction.
DeviceHandle OpenDevice(const char16_t* path);

// Returns when the device has answered, which may take until another thread closes the handle. `returned` may be null.
// A code that works in place gets its block as input and no output.
bool DeviceIoControl(DeviceHandle device, uint32_t code, void* input, uint32_t input_size,
                     void* output = nullptr, uint32_t output_size = 0, uint32_t* returned = nullptr);

}  // namespace tarn::platform
