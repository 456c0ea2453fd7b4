// The codes that the library sends to its driver: some to the driver itself, most to one storage. Functions return false
// with the last error set.
//
//   StorLibSend(storage, TarnControl::kMetadataCacheSize, uint32_t{2048})
#pragma once

#include <cstdint>
#include <string>

#include "storlib/bus.h"

namespace tarn {

struct TarnControl {
  enum : uint32_t {
    // To the driver.
    kReadyToUninstall = 0x92000,
    kInstallationCompleted = 0x92004,
    kNrDeviceQueryInfoHandling = 0x9200C,
    kDriverVersion = 0x92010,
    kGetWriteMemoryLimits = 0x92018,
    kSetWriteMemoryLimits = 0x9201C,
    kDriverLogging = 0x923CC,

    // To a storage; one u32 unless said otherwise.
    kSignal = 0x920D0,      // nothing
    kNotifyPath = 0x920E4,  // see notifications.h
    kProcessRestrictions = 0x920F8,
    kMetadataCacheDisabled = 0x92148,
    kMetadataCacheSize = 0x9214C,
    kUnusedMetadataLifetime = 0x92150,
    kNonExistentFilesCacheDisabled = 0x92164,
    kNonExistentFilesCacheSize = 0x92168,
    kTakeSnapshot = 0x92170,
    kSnapshotSize = 0x92304,
    kNextSnapshotEntry = 0x92308,
    kSignature = 0x92314,
    kFeatureOn = 0x92320,
    kFeatureOff = 0x92324,
    kGetFileCacheMode = 0x9232C,
    kFileCacheMode0 = 0x92334,
    kFileCacheMode3 = 0x92338,
    kFileCacheMode2 = 0x9233C,
    kFileCacheMode1 = 0x92340,
    kParameter64 = 0x92378,  // u64
    kMaxReadBlockSize = 0x92384,
    kMaxWriteBlockSize = 0x92388,
    kPassFileHandle = 0x92394,
    kStorageSwitch = 0x92398,
    kUsnJournalPolicy = 0x923A0,
    kStorageTimeout = 0x923C8,
    kForcedCloseDelay = 0x923CC,
    kCacheDuringLock = 0x923D0,  // two u32
    kLockRetryInterval = 0x923D4,
    kNotifyFileRange = 0x923D8,
  };
};

// The name under which the driver is installed; TarnInitialize finds it. Without one every code to the driver fails
// with kNotInitialized.
void TarnSetServiceName(std::u16string name);
std::u16string TarnServiceName();

[[nodiscard]] bool TarnDriverControlIoctl(const std::u16string& service, uint32_t code, void* input = nullptr,
                                          uint32_t input_size = 0, void* output = nullptr,
                                          uint32_t output_size = 0);

// The version as one number, 0x180000234B0000 for 24.0.9035.0.
[[nodiscard]] bool TarnGetDriverVersion(const std::u16string& service, uint64_t* version);

struct TarnWriteMemoryLimits {
  static constexpr uint32_t kUnchanged = 0xFFFFFFFF;
  uint32_t physical_memory_write_use = kUnchanged;
  uint32_t requests_absolute = kUnchanged;
  uint32_t requests_percent = kUnchanged;
};
[[nodiscard]] bool TarnGetWriteMemoryLimits(TarnWriteMemoryLimits* limits);
[[nodiscard]] bool TarnSetWriteMemoryLimits(TarnWriteMemoryLimits limits);

[[nodiscard]] bool TarnSetLoggingEnabled(bool enabled);

// For an installer: asks the driver whether its files may be replaced, and tells it when they have been. One that isn't
// there yet needs no telling.
[[nodiscard]] bool TarnReadyToUninstall(const std::u16string& service);
[[nodiscard]] bool TarnNotifyInstallationCompleted();

enum class TarnFeature : uint32_t { kPurgeOnClose = 1, kWriteThrough = 2 };
[[nodiscard]] bool TarnSetStorageFeature(uint32_t storage, TarnFeature feature, bool on);

constexpr uint32_t kUserModeFileCache = 3;
[[nodiscard]] bool TarnGetFileCacheMode(uint32_t storage, uint32_t* mode);

// Whether the volume answers as one of ours: kNotOurVolume when it is another's.
[[nodiscard]] bool TarnIsStorageVolumeReady(uint32_t storage);
[[nodiscard]] bool TarnIsTarnVolume(std::u16string_view path);

}  // namespace tarn
