#include "platform/devices.h"

#include <algorithm>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "platform/device.h"
#include "platform/errors.h"

namespace tarn::platform {

namespace {

class EventHandle final : public Device {
 public:
  explicit EventHandle(std::shared_ptr<Event> behind) : event(std::move(behind)) {}
  int Control(uint32_t, std::span<uint8_t>, std::span<uint8_t>, uint32_t*) override {
    return SystemError::kInvalidFunction;
  }

  const std::shared_ptr<Event> event;
};

// Leaky, like all that other threads may still use while the process ends.
struct Table {
  std::shared_mutex mutex;  // guards all below
  std::unordered_map<DeviceHandle, std::shared_ptr<Device>> devices;
  DeviceHandle next = 4;
  std::vector<DeviceNamespace*> namespaces;
};

Table& Handles() {
  static auto* const table = new Table;
  return *table;
}

}  // namespace

DeviceHandle AddDevice(std::shared_ptr<Device> device) {
  Table& table = Handles();
  std::unique_lock lock(table.mutex);
  DeviceHandle handle = table.next;
  table.next += 4;
  table.devices.emplace(handle, std::move(device));
  return handle;
}

std::shared_ptr<Device> DeviceOfHandle(DeviceHandle handle) {
  Table& table = Handles();
  std::shared_lock lock(table.mutex);
  auto found = table.devices.find(handle);
  return found == table.devices.end() ? nullptr : found->second;
}

DeviceHandle AddEventHandle(std::shared_ptr<Event> event) {
  return AddDevice(std::make_shared<EventHandle>(std::move(event)));
}

std::shared_ptr<Event> EventOfHandle(DeviceHandle handle) {
  auto device = std::dynamic_pointer_cast<EventHandle>(DeviceOfHandle(handle));
  return device ? device->event : nullptr;
}

DeviceNamespace::DeviceNamespace(Open open) : open_(std::move(open)) {
  std::unique_lock lock(Handles().mutex);
  Handles().namespaces.push_back(this);
}

DeviceNamespace::~DeviceNamespace() {
  std::unique_lock lock(Handles().mutex);
  std::erase(Handles().namespaces, this);
}

DeviceHandle OpenDevice(const char16_t* path) {
  std::vector<DeviceNamespace::Open> openers;
  {
    std::shared_lock lock(Handles().mutex);
    for (DeviceNamespace* names : Handles().namespaces) openers.push_back(names->open_);
  }
  SetLastError(SystemError::kFileNotFound);
  for (size_t i = openers.size(); i > 0; --i)
    if (auto device = openers[i - 1](path)) return AddDevice(std::move(device));
  return kNoDevice;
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

void CloseDevice(DeviceHandle handle) {
  if (handle == kNoDevice || handle == 0) return;
  std::shared_ptr<Device> device;
  {
    Table& table = Handles();
    std::unique_lock lock(table.mutex);
    auto found = table.devices.find(handle);
    if (found == table.devices.end()) return;
    device = std::move(found->second);
    table.devices.erase(found);
  }
  int error = GetLastError();
  device->OnClose();
  device.reset();
  SetLastError(error);
}

}  // namespace tarn::platform
