// Storages on the bus and the media in them. A storage is a device that a volume can be mounted on; putting media in
// mounts it. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "platform/modules/devices.h"
#include "platform/system/guid.h"
#include "storlib/bus.h"

namespace tarn {

constexpr uint16_t kSilentType = 5;  // its drives are nobody's news

struct StorLibStorage {
  uint16_t type = 1;           // 1 disk, 2 CD-ROM, 3, 4 virtual disk, 5
  uint32_t flags = 0;          // see StorLibGetStorageFlags
  uint16_t sector_size = 512;  // a multiple of 512 up to 4096
  std::optional<platform::Guid> guid;
  std::u16string name;
  bool has_data_block = true;  // an older bus refuses one with kStorageOfOlderBus
};

[[nodiscard]] bool StorLibCreateStorage(const StorLibStorage& storage, uint32_t* id);
// Programs are told that its drives are gone; an asynchronous deletion doesn't wait for them.
[[nodiscard]] bool StorLibDeleteStorage(uint32_t id, bool asynchronous);

constexpr uint16_t kNoShortValue = 0xFFFF;
constexpr uint32_t kNoStorageFlags = 0xFFFFFFFF;
uint16_t StorLibGetStorageType(uint32_t id);        // kNoShortValue on failure
uint32_t StorLibGetStorageFlags(uint32_t id);       // kNoStorageFlags on failure
uint16_t StorLibGetStorageShortValue(uint32_t id);  // the sector size; kNoShortValue on failure
platform::Guid StorLibGetStorageGuid(uint32_t id);  // zero on failure
[[nodiscard]] bool StorLibGetVolumeGuidName(uint32_t id, std::u16string* name);

// Media: `worker` is the device that requests are fetched from, `media` the one that is inserted.
constexpr size_t kMediaRecordSize = 44;
[[nodiscard]] bool StorLibCreateMedia(uint32_t id, uint8_t (&record)[kMediaRecordSize],
                                      platform::DeviceHandle* worker, platform::DeviceHandle* media);
[[nodiscard]] bool StorLibInsertMediaWaitForCompletion(platform::DeviceHandle media);
[[nodiscard]] bool StorLibRemoveMediaEx(uint32_t id, bool force);

// Calls back, on a thread of its own, when somebody ejects the storage. A storage has one; a second is
// kAlreadyExists.
[[nodiscard]] bool StorLibStartNotificationThread(uint32_t id, std::function<void(uint32_t id)> ejected);
void StorLibStopNotificationThread(uint32_t id);

// A kept storage stays although nothing is open on it.
[[nodiscard]] bool StorLibNotifyStorage(uint32_t id, bool keep);

}  // namespace tarn
