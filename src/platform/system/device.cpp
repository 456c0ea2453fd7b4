#include "platform/system/device.h"

#include <array>
#include <atomic>
#include <mutex>
#include <unordered_map>

#include "platform/errors.h"

namespace tarn::platform {

namespace {

// Something that answers no control code and only travels as a handle.
template <typename Object>
class ObjectHandle final : public Device {
 public:
  explicit ObjectHandle(std::shared_ptr<Object> behind) : object(std::move(behind)) {}
  int Control(uint32_t, std::span<uint8_t>, std::span<uint8_t>, uint32_t*) override {
    return SystemError::kInvalidFunction;
  }

  const std::shared_ptr<Object> object;
};

template <typename Object>
std::shared_ptr<Object> ObjectOfHandle(DeviceHandle handle) {
  auto device = std::dynamic_pointer_cast<ObjectHandle<Object>>(DeviceOfHandle(handle));
  return device ? device->object : nullptr;
}

// Handles that follow each other lie in different shards, so that busy workers don't wait for one lock.
struct Shard {
  std::mutex mutex;  // guards devices
  std::unordered_map<DeviceHandle, std::shared_ptr<Device>> devices;
};

constexpr DeviceHandle kStep = 4;
constexpr size_t kShards = 64;

// Leaky, like all that other threads may still use while the process ends.
Shard& ShardOf(DeviceHandle handle) {
  static auto& shards = *new std::array<Shard, kShards>;
  return shards[handle / kStep % kShards];
}

}  // namespace

DeviceHandle AddDevice(std::shared_ptr<Device> device) {
  static std::atomic<DeviceHandle> last{0};
  DeviceHandle handle = last += kStep;
  Shard& shard = ShardOf(handle);
  std::lock_guard lock(shard.mutex);
  shard.devices.emplace(handle, std::move(device));
  return handle;
}

std::shared_ptr<Device> DeviceOfHandle(DeviceHandle handle) {
  Shard& shard = ShardOf(handle);
  std::lock_guard lock(shard.mutex);
  auto found = shard.devices.find(handle);
  return found == shard.devices.end() ? nullptr : found->second;
}

DeviceHandle AddEventHandle(std::shared_ptr<Event> event) {
  return AddDevice(std::make_shared<ObjectHandle<Event>>(std::move(event)));
}

std::shared_ptr<Event> EventOfHandle(DeviceHandle handle) {
  return ObjectOfHandle<Event>(handle);
}

DeviceHandle AddFileHandle(File file) {
  return AddDevice(std::make_shared<ObjectHandle<File>>(std::make_shared<File>(std::move(file))));
}

std::shared_ptr<File> FileOfHandle(DeviceHandle handle) {
  return ObjectOfHandle<File>(handle);
}

void CloseDevice(DeviceHandle handle) {
  std::shared_ptr<Device> device;
  {
    Shard& shard = ShardOf(handle);
    std::lock_guard lock(shard.mutex);
    auto found = shard.devices.find(handle);
    if (found == shard.devices.end()) return;
    device = std::move(found->second);
    shard.devices.erase(found);
  }
  int error = GetLastError();
  device->OnClose();
  device.reset();
  SetLastError(error);
}

}  // namespace tarn::platform
