// Handles to devices, and to events and open files, so that control codes can carry them as 64-bit fields. Any thread may
// call; modules/devices.h opens devices and sends them codes.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/files/files.h"
#include "platform/threads/events.h"

namespace tarn::platform {

using DeviceHandle = uint64_t;
constexpr DeviceHandle kNoDevice = ~DeviceHandle{0};

// What is pending on the handle ends, and so does its share in what is behind it. Leaves the last error as it was.
// kNoDevice and 0 are passed over.
void CloseDevice(DeviceHandle device);

// A look-up answers null for every other handle. Wait for an event as for any other.
DeviceHandle AddEventHandle(std::shared_ptr<Event> event);
std::shared_ptr<Event> EventOfHandle(DeviceHandle handle);
DeviceHandle AddFileHandle(File file);
std::shared_ptr<File> FileOfHandle(DeviceHandle handle);

}  // namespace tarn::platform
