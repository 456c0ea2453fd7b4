#include "tarnapi/storage.h"

#include <algorithm>
#include <map>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/service.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/silolib.h"
#include "drvsuplib/misc/text.h"
#include "platform/errors.h"
#include "storlib/network_provider/redirector.h"
#include "tarnapi/control.h"
#include "tarnapi/installed.h"
#include "tarnapi/mcache.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint16_t kBusTypes[] = {1, 2, 4, 5};  // by the component's number
constexpr uint32_t kSameCharacteristics = 0x1 | 0x2 | 0x8 | 0x10 | 0x100 | 0x2000 | 0x4000 | 0x8000;
constexpr uint32_t kRemoteDevice = 0x20000, kRemoteDeviceOnBus = 0x10000;

// The pools of the mounted storages. Leaky, like all that other threads may still use while the process ends.
struct Pools {
  std::mutex mutex;  // guards pools
  std::map<uint32_t, UrqWorkerPoolPtr> pools;
};
Pools& Registry() {
  static auto* const pools = new Pools;
  return *pools;
}

}  // namespace

bool TarnInitialize(const char16_t* product_guid) {
  std::u16string service = TarnFindService(product_guid ? product_guid : u"");
  if (service.empty()) return false;
  platform::RegistryValue bus;
  if (!DsGetServiceParameter(service, u"StorLibBusGuid", &bus)) return false;
  platform::Guid guid = {};
  if (!StringToGuidW(bus.Text(), &guid)) return Fail(SystemError::kInvalidData);
  if (!SiloLibOpenControlDevice(service)) return false;
  TarnSetServiceName(service);
  StorLibSetBusGuid(guid);
  StorLibNpSetServiceName(service);
  return true;
}

bool TarnCreateStorage(const TarnStorageOptions& options, uint32_t* id) {
  if (options.type >= std::size(kBusTypes)) {
    constexpr int kError = SystemError::kInvalidParameter;
    DsLogWrite(platform::EventType::kError, DsLogFormat("%d - %d", options.type, kError));
    return Fail(kError);
  }
  StorLibStorage storage = {.type = kBusTypes[options.type],
                            .flags = options.characteristics & kSameCharacteristics,
                            .sector_size = options.sector_size,
                            .guid = options.guid,
                            .name = options.name_prefix};
  if (options.characteristics & kRemoteDevice) storage.flags |= kRemoteDeviceOnBus;
  if (StorLibCreateStorage(storage, id)) return true;
  if (platform::GetLastError() != DriverError::kStorageOfOlderBus) return false;
  storage.has_data_block = false;
  return StorLibCreateStorage(storage, id);
}

bool TarnDeleteStorage(uint32_t id, bool asynchronous) {
  TarnStopPool(id);
  TarnMemoryServiceRelease(id);  // a storage that is gone could not be asked to give it back
  return StorLibDeleteStorage(id, asynchronous);
}

uint32_t TarnGetStorageType(uint32_t id) {
  uint16_t type = StorLibGetStorageType(id);
  const auto* found = std::find(std::begin(kBusTypes), std::end(kBusTypes), type);
  if (found != std::end(kBusTypes)) return static_cast<uint32_t>(found - kBusTypes);
  if (type != kNoShortValue) Fail(DriverError::kBadStorageType);
  return kNoShortValue;
}

uint32_t TarnGetStorageCharacteristics(uint32_t id) {
  uint32_t flags = StorLibGetStorageFlags(id);
  if (flags == kNoStorageFlags) return flags;
  return (flags & kSameCharacteristics) | (flags & kRemoteDeviceOnBus ? kRemoteDevice : 0);
}

void TarnRememberPool(uint32_t id, UrqWorkerPoolPtr pool) {
  std::lock_guard lock(Registry().mutex);
  Registry().pools[id] = std::move(pool);
}

void TarnStopPool(uint32_t id) {
  UrqWorkerPoolPtr pool;
  {
    std::lock_guard lock(Registry().mutex);
    auto found = Registry().pools.find(id);
    if (found == Registry().pools.end()) return;
    pool = std::move(found->second);
    Registry().pools.erase(found);
  }
  UrqStopWorkerPool(std::move(pool));  // waits
}

TarnCurrentRequest& TarnCurrent() {
  thread_local TarnCurrentRequest current;
  return current;
}

TarnStorage::TarnStorage(const TarnCallbackSet& set, uint32_t timeout)
    : max_read_block(set.max_read_block_size),
      max_write_block(set.max_write_block_size),
      set_(set),
      timeout_(timeout) {}

TarnStorage::~TarnStorage() {
  TarnCurrent() = {};
  if (is_mounted_) Callbacks().Unmount();
}

TarnFileRecord& TarnStorage::NewFile() {
  std::lock_guard lock(mutex_);
  TarnFileRecord& file = files_.emplace_back(*this);
  file.place = std::prev(files_.end());
  return file;
}

TarnHandleRecord& TarnStorage::NewHandle(TarnFileRecord& file) {
  auto handle = std::make_unique<TarnHandleRecord>(file);
  TarnHandleRecord& record = *handle;
  std::lock_guard lock(mutex_);
  file.handles.push_back(std::move(handle));
  return record;
}

void TarnStorage::CountOpen(TarnHandleRecord& handle) {
  std::lock_guard lock(mutex_);
  ++handle.file.uncleaned_count;
  ++handle.file.open_count;
}

void TarnStorage::FreeHandle(TarnHandleRecord& handle) {
  std::lock_guard lock(mutex_);
  TarnFileRecord& file = handle.file;
  std::erase_if(file.handles, [&](const auto& each) { return each.get() == &handle; });
  if (file.open_count == 0 && file.kept_count == 0 && file.handles.empty()) files_.erase(file.place);
}

int TarnStorage::ThreadInitializing() {
  return Callbacks().WorkerThreadCreation();
}

void TarnStorage::ThreadTerminating() {
  Callbacks().WorkerThreadTermination();
}

void TarnStorage::LastThreadTerminating() {
  CloseAllFiles();
  Callbacks().WorkerThreadTermination();
  auto self =
      std::move(held_by_pool_);  // may be the last that holds this: nothing of it is used from here on
}

}  // namespace tarn
