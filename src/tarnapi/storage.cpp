#include "tarnapi/storage.h"

#include <algorithm>
#include <map>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/registry.h"
#include "tarnapi/control.h"
#include "tarnapi/tarnsup/thunks.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kServicesKey = u"SYSTEM\\CurrentControlSet\\Services";
constexpr std::u16string_view kServiceBaseName = u"tarn24";
constexpr std::u16string_view kProductPrefix = u"tarn24-";
constexpr size_t kMostProductCharacters = 199;

bool Fail(int error) {
  platform::SetLastError(error);
  return false;
}

// The first service of ours that belongs to the product.
std::u16string FindService(const std::u16string& product) {
  std::u16string name;
  platform::RegistryValue value;
  for (int i = 0; platform::RegistryEnumKey(kServicesKey, i, &name) == 0; ++i) {
    std::u16string key = std::u16string(kServicesKey) + u"\\" + name;
    if (name.starts_with(kServiceBaseName) && platform::RegistryRead(key, u"Guid-" + product, &value) == 0)
      return name;
  }
  return {};
}

// "{00000000-0000-0000-0000-000000000000}"
bool ParseGuid(const std::vector<uint8_t>& text, platform::Guid* guid) {
  constexpr size_t kGuidBytes = 78;
  if (text.size() != kGuidBytes) return false;
  constexpr int kOrder[] = {3, 2, 1, 0, 5, 4, 7, 6, 8, 9, 10, 11, 12, 13, 14, 15};
  int digits = 0;
  for (size_t i = 0; i < text.size(); i += sizeof(char16_t)) {
    char16_t c = LoadLittle<uint16_t>(&text[i]);
    int value = c >= u'0' && c <= u'9'                 ? c - u'0'
                : (c | 32) >= u'a' && (c | 32) <= u'f' ? (c | 32) - u'a' + 10
                                                       : -1;
    if (value < 0) continue;
    if (digits == 32) return false;
    uint8_t& byte = (*guid)[kOrder[digits / 2]];
    byte = static_cast<uint8_t>(digits % 2 == 0 ? value << 4 : byte | value);
    ++digits;
  }
  return digits == 32;
}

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
  std::u16string product = product_guid ? product_guid : u"";
  if (product.empty() || product.size() + kProductPrefix.size() > kMostProductCharacters) {
    Fail(SystemError::kInvalidParameter);
    DsLogCallFailure("TarnMangleProductGuid");
    return false;
  }
  std::u16string service = FindService(std::u16string(kProductPrefix) + product);
  if (service.empty()) return Fail(DriverError::kDriverNotInstalled);
  platform::RegistryValue bus;
  std::u16string parameters = std::u16string(kServicesKey) + u"\\" + service + u"\\Parameters";
  if (platform::RegistryRead(parameters, u"StorLibBusGuid", &bus) != 0) {
    DsLogCallFailure("DsGetServiceParameter");
    return false;
  }
  constexpr int kInvalidData = 13;
  platform::Guid guid = {};
  if (!ParseGuid(bus.data, &guid)) return Fail(kInvalidData);
  TarnSetServiceName(service);
  StorLibSetBusGuid(guid);
  return true;
}

bool TarnCreateStorage(const TarnStorageOptions& options, uint32_t* id) {
  if (options.type >= std::size(kBusTypes)) return Fail(SystemError::kInvalidParameter);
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

bool TarnDeleteStorage(uint32_t id) {
  TarnStopPool(id);
  return StorLibDeleteStorage(id);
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

UrqWorkerPool* TarnPoolOf(uint32_t id) {
  std::lock_guard lock(Registry().mutex);
  auto found = Registry().pools.find(id);
  return found == Registry().pools.end() ? nullptr : found->second.get();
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

TarnStorage::TarnStorage(const TarnCallbackSet& set, uint32_t timeout) : set_(set), timeout_(timeout) {}

TarnStorage::~TarnStorage() {
  TarnCurrent() = {};
  if (is_mounted_) Callbacks().Unmount();
}

TarnFileRecord& TarnStorage::NewFile() {
  auto file = std::make_unique<TarnFileRecord>(*this);
  TarnFileRecord& record = *file;
  std::lock_guard lock(mutex_);
  files_.emplace(&record, std::move(file));
  return record;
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
  if (file.open_count == 0 && file.kept_count == 0 && file.handles.empty()) files_.erase(&file);
}

int TarnStorage::ThreadInitializing() {
  return Callbacks().WorkerThreadCreation();
}

void TarnStorage::ThreadTerminating() {
  Callbacks().WorkerThreadTermination();
}

int TarnStorage::HandleRequest(uint8_t* record) {
  TarnThunk thunk = TarnThunkOf(LoadLittle<uint16_t>(record));
  return thunk ? thunk(*this, record) : SystemError::kInvalidFunction;
}

void TarnStorage::CloseAllFiles() {
  while (!files_.empty()) {
    TarnFileRecord& file = *files_.begin()->first;
    if (file.handles.empty()) {
      files_.erase(&file);
      continue;
    }
    TarnHandleRecord& handle = *file.handles.front();
    if (!handle.is_closed_early) {
      if (!handle.is_cleaned_up) TarnCleanUpHandle(*this, handle);
      TarnCloseHandle(*this, handle, false);
    }
    FreeHandle(handle);
  }
}

void TarnStorage::LastThreadTerminating() {
  CloseAllFiles();
  Callbacks().WorkerThreadTermination();
  auto self =
      std::move(held_by_pool_);  // may be the last that holds this: nothing of it is used from here on
}

}  // namespace tarn
