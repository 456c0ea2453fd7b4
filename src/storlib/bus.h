// The storage bus and its devices, each reached by one control code at a time. A storage's id holds its bus in the upper
// 16 bits and its place there in the lower ones. Functions return false with the last error set, which survives the
// report to the event log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/modules/devices.h"
#include "platform/system/guid.h"

namespace tarn {

constexpr uint32_t kNoStorage = 0xFFFFFFFF;
constexpr uint32_t kMostStorages = 255;  // on one bus

struct StorLibControl {
  enum : uint32_t {
    kCreateStorage = 0x2A2004,  // to the bus
    kDeleteStorage = 0x2A2008,
    kStorageCount = 0x2A200C,
    kStorageIdAt = 0x2A2010,
    kOpenStorage = 0x2A2014,
    kOpenByName = 0x2A2018,
    kCreateMedia = 0x242004,  // to a storage
    kInsertMedia = 0x242008,
    kRemoveMedia = 0x24200C,
    kEjectionEvent = 0x242014,
    kStorageType = 0x242018,
    kCharacteristics = 0x24201C,
    kSectorSize = 0x242020,
    kStorageGuid = 0x242024,
    kCreateMountManagerLink = 0x242030,
    kCreateLink = 0x242034,
    kDeleteLink = 0x242038,
    kLinkCount = 0x24203C,
    kLinkAt = 0x242040,
    kStorageIndex = 0x242044,
    kBusGuid = 0x242048,
    kBusNumber = 0x24204C,
    kKeepStorage = 0x242054,
    kAddFileName = 0x24206C,
    kRemoveFileName = 0x242070,
    kVolumeGuidName = 0x242088,
    kLockVolume = 0x90018,
    kDismountVolume = 0x90020,
    kAnnounceDismount = 0x93FFC,
  };
};

// Which bus counts as bus 0; named by the installed driver. All zero: none.
void StorLibSetBusGuid(const platform::Guid& guid);
platform::Guid StorLibGetBusGuid();
std::u16string StorLibGuidToString(const platform::Guid& guid);  // in braces, upper case

[[nodiscard]] bool StorLibBusDeviceIoControl(uint16_t bus, uint32_t code, void* input, uint32_t input_size,
                                             void* output = nullptr, uint32_t output_size = 0,
                                             uint32_t* returned = nullptr);
[[nodiscard]] bool StorLibStorageDeviceIoControl(uint32_t storage, uint32_t code, void* input = nullptr,
                                                 uint32_t input_size = 0, void* output = nullptr,
                                                 uint32_t output_size = 0, uint32_t* returned = nullptr);

// Codes that send one value or get one.
template <typename Value>
[[nodiscard]] bool StorLibSend(uint32_t storage, uint32_t code, Value value) {
  return StorLibStorageDeviceIoControl(storage, code, &value, sizeof value);
}
template <typename Value>
[[nodiscard]] bool StorLibQuery(uint32_t storage, uint32_t code, Value* value) {
  return StorLibStorageDeviceIoControl(storage, code, nullptr, 0, value, sizeof *value);
}

constexpr uint32_t kStorageAccess = 0x1200A0;  // execute, read attributes, read control, synchronize
platform::DeviceHandle StorLibOpenStorageDevice(uint32_t storage, uint32_t access = kStorageAccess,
                                                bool overlapped = false);
platform::DeviceHandle StorLibOpenDeviceByName(std::u16string_view path, uint32_t access, bool overlapped);

[[nodiscard]] bool StorLibGetStorageIdByIndex(uint32_t index, uint32_t* storage);

// What a kernel's name leads to; kNoDevice with the last error set.
platform::DeviceHandle StorLibOpenNtPath(const std::u16string& path);

// "C:\x" becomes "\??\C:\x", "\\server\share" "\Device\Mup\server\share"; empty for an empty path.
std::u16string StorLibMakeNtPath(std::u16string_view path);

}  // namespace tarn
