#include "tarnapi/media.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/threads/sleep.h"
#include "tarnapi/control.h"
#include "tarnapi/mcache.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kShortestTimeout = 3000;
constexpr size_t kMostNameCharacters = 10;
constexpr int kReadyTries = 10;
constexpr uint32_t kBetweenTries = 500;

// The driver's two words of features: from the entries that are there …
struct EntryRow {
  uint64_t entries;
  uint32_t feature;
};
constexpr EntryRow kEntryFeatures[] = {
    {TarnEntry::kNamedStreams, 0x1},
    {TarnEntry::kSetFileSecurity | TarnEntry::kGetFileSecurity, 0x2},
    {TarnEntry::kFileNameByFileId, 0x10},
    {TarnEntry::kFlushFile, 0x20},
    {TarnEntry::kCleanupFile, 0x100},
    {TarnEntry::kSetValidDataLength, 0x400},
    {TarnEntry::kEnumerateHardLinks, 0x800},
    {TarnEntry::kCreateHardLink, 0x1000},
    {TarnEntry::kFsctl, 0x4000},
    {TarnEntry::kGetObjectId | TarnEntry::kSetObjectId, 0x80000},
    {TarnEntry::kIoctl, 0x100000},
    {TarnEntry::kLocks, 0x1000000},
    {TarnEntry::kOffload, 0x20000000},
};

// … and from the capability bits.
struct CapabilityRow {
  int bit;
  uint32_t feature1;
  uint32_t feature2;
};
constexpr CapabilityRow kCapabilityFeatures[] = {
    {0, 0x4, 0},       {1, 0x8, 0},        {2, 0x10000080, 0}, {3, 0x200, 0},       {5, 0x2000, 0},
    {6, 0x8000, 0},    {7, 0x10000, 0},    {8, 0x20000, 0},    {9, 0x40000, 0},     {11, 0x400000, 0},
    {12, 0x800000, 0}, {14, 0x4000000, 0}, {15, 0x8000000, 0}, {16, 0x40000000, 0}, {17, 0x80000000, 0},
    {18, 0, 0x1},      {19, 0, 0x2},       {20, 0, 0x4},       {21, 0, 0x8},        {22, 0, 0x10},
    {23, 0, 0x40},     {24, 0, 0x80},      {25, 0, 0x100},     {26, 0, 0x200},      {27, 0, 0x400},
    {28, 0, 0x800},    {29, 0, 0x1000},    {30, 0, 0x2000},
};
constexpr uint32_t kAlways1 = 0x200000, kAlways2 = 0x20;
constexpr uint32_t kUnlessBit13 = 0x2000000;

void FillMediaRecord(const TarnMountOptions& options, uint8_t (&record)[kMediaRecordSize]) {
  const TarnCallbackSet& set = options.set;
  uint32_t feature1 = kAlways1, feature2 = kAlways2;
  for (const EntryRow& row : kEntryFeatures)
    if (set.Has(row.entries)) feature1 |= row.feature;
  for (const CapabilityRow& row : kCapabilityFeatures)
    if (set.capabilities >> row.bit & 1) feature1 |= row.feature1, feature2 |= row.feature2;
  if (!(set.capabilities >> 13 & 1)) feature1 |= kUnlessBit13;
  StoreLittle(record, options.timeout);
  StoreLittle(record + 4, static_cast<uint16_t>(options.max_name_length * sizeof(char16_t)));
  StoreLittle(record + 6, static_cast<uint16_t>(options.max_path_length * sizeof(char16_t)));
  StoreLittle(record + 8, set.cluster_size);
  StoreLittle(record + 12, feature1);
  StoreLittle(record + 16, feature2);
  StoreLittle(record + 20, static_cast<uint16_t>(options.file_system_name.size() * sizeof(char16_t)));
  StoreText(record + 22, options.file_system_name);
}

bool WaitUntilReady(uint32_t id) {
  for (int i = 0; i < kReadyTries; ++i) {
    if (TarnIsStorageVolumeReady(id)) return true;
    if (i + 1 < kReadyTries) platform::Sleep(kBetweenTries);
  }
  return false;
}

// One try. On failure nothing is left of it but the error.
bool MountOnce(uint32_t id, const TarnMountOptions& options, const std::shared_ptr<TarnStorage>& storage,
               bool is_first) {
  uint8_t record[kMediaRecordSize] = {};
  FillMediaRecord(options, record);
  UrqWorkerPoolPtr pool = UrqCreateWorkerPool(options.pool);
  if (pool == nullptr) return false;
  platform::DeviceHandle worker = platform::kNoDevice, media = platform::kNoDevice;
  if (!StorLibCreateMedia(id, record, &worker, &media)) return false;  // media in it are another mount's

  int error = is_first ? options.set.callbacks->Mount() : 0;
  bool started = false, mounted = false;
  if (error == 0) {
    if (is_first) storage->SetMounted(true);
    storage->HoldFor(storage);
    started = UrqStartWorker(*pool, worker, *storage);
    worker = platform::kNoDevice;  // the pool's, whatever came of it
    if (!started) storage->HoldFor(nullptr);
    error = started ? 0 : platform::GetLastError();
  }
  if (started) {
    if (options.pool_created) options.pool_created(*pool);
    TarnRememberPool(id, std::move(pool));
    mounted = StorLibInsertMediaWaitForCompletion(media) && WaitUntilReady(id);
    if (!mounted) error = platform::GetLastError();
  }
  platform::CloseDevice(worker);
  platform::CloseDevice(media);
  if (mounted) return true;
  (void)StorLibRemoveMediaEx(id, true);
  TarnStopPool(id);
  return Fail(error);
}

// The storage with the same properties, made by the bus that runs now.
bool CreateAgain(uint32_t* id, std::u16string_view name_prefix) {
  TarnStorageOptions options;
  options.type = TarnGetStorageType(*id);
  options.characteristics = TarnGetStorageCharacteristics(*id);
  options.sector_size = StorLibGetStorageShortValue(*id);
  if (options.type == kNoShortValue || options.characteristics == kNoStorageFlags ||
      options.sector_size == kNoShortValue)
    return false;
  platform::SetLastError(0);
  platform::Guid guid = StorLibGetStorageGuid(*id);
  if (platform::GetLastError() != 0) return false;  // zeros alone say that it has none
  if (guid != platform::Guid{}) options.guid = guid;
  options.name_prefix = name_prefix;
  if (!TarnDeleteStorage(*id, true)) DsLogCallFailure("TarnDeleteStorage");
  *id = kNoStorage;
  return TarnCreateStorage(options, id);
}

int CheckOptions(const TarnMountOptions& options) {
  if (options.timeout > 0 && options.timeout < kShortestTimeout) return DriverError::kTimeoutTooShort;
  const TarnCallbackSet& set = options.set;
  bool links_need_names = set.Has(TarnEntry::kEnumerateHardLinks) && !set.Has(TarnEntry::kFileNameByFileId);
  bool is_valid = set.callbacks != nullptr && options.file_system_name.size() <= kMostNameCharacters;
  return is_valid && !links_need_names ? 0 : int{SystemError::kInvalidParameter};
}

// An error code and not the last error: that is the application's when the storage object goes, which tells it of the
// unmount.
int Mount(uint32_t* id, const TarnMountOptions& options) {
  auto storage = std::make_shared<TarnStorage>(options.set, options.timeout);
  if (MountOnce(*id, options, storage, true)) return 0;
  if (platform::GetLastError() != DriverError::kStorageOfOlderBus) return platform::GetLastError();
  if (!CreateAgain(id, options.storage_name_prefix)) return platform::GetLastError();
  if (MountOnce(*id, options, storage, false)) return 0;
  int error = platform::GetLastError();
  return error == DriverError::kStorageOfOlderBus ? int{SystemError::kInternalError} : error;
}

}  // namespace

bool TarnMountMedia(uint32_t* id, const TarnMountOptions& options) {
  int error = CheckOptions(options);
  if (error == 0) error = Mount(id, options);
  if (error == 0) return true;
  DsLogError(error);
  return Fail(error);
}

bool TarnRemoveMedia(uint32_t id, bool force) {
  uint32_t mode = kUserModeFileCache;
  if (!TarnGetFileCacheMode(id, &mode)) DsLogCallFailure("TarnGetFileCacheMode");
  if (!StorLibRemoveMediaEx(id, force)) return false;
  if (mode == kUserModeFileCache) TarnMemoryServiceRelease(id);
  TarnStopPool(id);
  return true;
}

}  // namespace tarn
