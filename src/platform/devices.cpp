/*
 * Maps handles to shared device objects and sends opening, control and closing through that map.
 * Events and files travel in the same map, wrapped so that they can be told apart from real
 * devices when they are looked up. Opening asks the registered namespaces first and the driver's
 * own names after them. The locks cover only the tables: openers, control calls and OnClose run
 * without them, so that they may use handles themselves.
 */
#include "platform/devices.h"

#include <array>
#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "platform/device.h"
#include "platform/driver/device_names.h"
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

// Null for an unknown handle and also for one that holds another kind of object, because the cast
// checks the wrapper's type.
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
  // Handles are multiples of kStep, so dividing first uses all the shards: 4 goes to shard 1, 8 to
  // shard 2, and 256 to shard 0.
  static auto& shards = *new std::array<Shard, kShards>;
  return shards[handle / kStep % kShards];
}

struct Namespaces {
  std::mutex mutex;  // guards list
  // Plain pointers, which stay valid because a namespace can't be copied and takes itself off the
  // list when it is destroyed.
  std::vector<DeviceNamespace*> list;
};

Namespaces& AllNamespaces() {
  static auto& namespaces = *new Namespaces;
  return namespaces;
}

}  // namespace

DeviceHandle AddDevice(std::shared_ptr<Device> device) {
  static std::atomic<DeviceHandle> last{0};
  // Adding and reading are one atomic step, so two threads can't get the same handle. The first
  // one is 4.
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

DeviceNamespace::DeviceNamespace(Open open) : open_(std::move(open)) {
  std::lock_guard lock(AllNamespaces().mutex);
  AllNamespaces().list.push_back(this);
}

DeviceNamespace::~DeviceNamespace() {
  std::lock_guard lock(AllNamespaces().mutex);
  std::erase(AllNamespaces().list, this);
}

DeviceHandle OpenDevice(const char16_t* path) {
  // Copied under the lock and called after it, since an opener may itself open devices or register
  // a namespace, which would lock the mutex again.
  std::vector<DeviceNamespace::Open> openers;
  {
    std::lock_guard lock(AllNamespaces().mutex);
    for (DeviceNamespace* names : AllNamespaces().list) openers.push_back(names->open_);
  }
  // Openers may change the last error on their way; a successful open puts the caller's value
  // back.
  int last_error = GetLastError();
  std::shared_ptr<Device> device;
  for (size_t i = openers.size(); i > 0 && device == nullptr; --i) device = openers[i - 1](path);
  int error = device ? 0 : driver::OpenByPath(path, &device);
  SetLastError(error ? error : last_error);
  return error ? kNoDevice : AddDevice(std::move(device));
}

bool DeviceIoControl(DeviceHandle handle, uint32_t code, void* input, uint32_t input_size, void* output,
                     uint32_t output_size, uint32_t* returned) {
  uint32_t count = 0;
  // This reference keeps the device alive through the call, even if another thread closes the
  // handle meanwhile.
  std::shared_ptr<Device> device = DeviceOfHandle(handle);
  int error = device ? device->Control(code, {static_cast<uint8_t*>(input), input_size},
                                       {static_cast<uint8_t*>(output), output_size}, &count)
                     : SystemError::kInvalidHandle;
  // The count is passed on after a failure too, as devices can return output along with an error.
  if (returned != nullptr) *returned = count;
  if (error != 0) SetLastError(error);
  return error == 0;
}

void CloseDevice(DeviceHandle handle) {
  std::shared_ptr<Device> device;
  {
    Shard& shard = ShardOf(handle);
    std::lock_guard lock(shard.mutex);
    auto found = shard.devices.find(handle);
    if (found == shard.devices.end()) return;
    // Taken out of the map before OnClose, so new lookups already fail by then and a second close
    // finds nothing to do.
    device = std::move(found->second);
    shard.devices.erase(found);
  }
  int error = GetLastError();
  device->OnClose();
  // Let go before the last error is restored, so that a destructor that runs here can't change it
  // for the caller.
  device.reset();
  SetLastError(error);
}

}  // namespace tarn::platform
