#include "storlib/bus.h"

#include <mutex>
#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/system/registry.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kSynchronous = 0x20;
constexpr int kNoMoreLinks = static_cast<int>(0xC000008C);  // the end of an enumeration, no failure
constexpr size_t kGuidTextBytes = 78;

std::mutex bus_mutex;  // guards bus_guid
platform::Guid bus_guid = {};

// The text that a registry value holds for another bus than the configured one.
std::u16string OtherBusGuidText(uint16_t bus) {
  constexpr std::u16string_view kKey = u"SOFTWARE\\StorLib\\Bus Enumerator";
  std::string digits = std::to_string(bus);
  platform::RegistryValue value;
  if (platform::RegistryRead(kKey, std::u16string(digits.begin(), digits.end()), &value) != 0) {
    platform::SetLastError(SystemError::kNotFound);
    return {};
  }
  if (value.data.size() != kGuidTextBytes) {
    platform::SetLastError(13);
    return {};
  }
  return LoadText(value.data.data(), value.data.size() - sizeof(char16_t));  // without its end
}

std::u16string BusGuidText(uint16_t bus) {
  if (bus != 0) return OtherBusGuidText(bus);
  platform::Guid guid = StorLibGetBusGuid();
  if (guid != platform::Guid{}) return StorLibGuidToString(guid);
  platform::SetLastError(DriverError::kNoBusConfigured);
  return {};
}

platform::DeviceHandle StorLibBusDeviceOpen(uint16_t bus) {
  std::u16string guid = BusGuidText(bus);
  if (guid.empty()) return DsLogCallFailure("StorLibGetBusGuidString"), platform::kNoDevice;
  platform::DeviceHandle device = platform::OpenDevice((u"\\\\.\\" + guid).c_str());
  if (device == platform::kNoDevice) DsLogCallFailure("CreateFile");
  return device;
}

// Sends the code and closes the handle.
bool SendAndClose(platform::DeviceHandle device, uint32_t code, void* input, uint32_t input_size,
                  void* output, uint32_t output_size, uint32_t* returned) {
  if (device == platform::kNoDevice) return false;
  bool sent = platform::DeviceIoControl(device, code, input, input_size, output, output_size, returned);
  if (!sent && platform::GetLastError() != kNoMoreLinks) {
    DsLogCallFailure("DeviceIoControl");
    DsLogWrite(platform::EventType::kError, DsLogFormat("Request code for DeviceIoControl = %d", code));
  }
  platform::CloseDevice(device);
  return sent;
}

}  // namespace

void StorLibSetBusGuid(const platform::Guid& guid) {
  std::lock_guard lock(bus_mutex);
  bus_guid = guid;
}

platform::Guid StorLibGetBusGuid() {
  std::lock_guard lock(bus_mutex);
  return bus_guid;
}

std::u16string StorLibGuidToString(const platform::Guid& guid) {
  return platform::StringFromGUID2(guid);
}

bool StorLibBusDeviceIoControl(uint16_t bus, uint32_t code, void* input, uint32_t input_size, void* output,
                               uint32_t output_size, uint32_t* returned) {
  return SendAndClose(StorLibBusDeviceOpen(bus), code, input, input_size, output, output_size, returned);
}

platform::DeviceHandle StorLibOpenStorageDevice(uint32_t storage, uint32_t access, bool overlapped) {
  uint32_t index = storage & 0xFFFF;
  if (index >= kMostStorages) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return platform::kNoDevice;
  }
  uint32_t request[] = {access, overlapped ? 0 : kSynchronous, index};
  platform::DeviceHandle device = platform::kNoDevice;
  uint16_t bus = static_cast<uint16_t>(storage >> 16);
  if (!StorLibBusDeviceIoControl(bus, StorLibControl::kOpenStorage, request, sizeof request, &device,
                                 sizeof device))
    return platform::kNoDevice;
  return device;
}

platform::DeviceHandle StorLibOpenDeviceByName(std::u16string_view path, uint32_t access, bool overlapped) {
  struct Record {
    enum : size_t { kAccess = 0, kOptions = 4, kNameBytes = 8, kName = 10 };
  };
  std::u16string name = StorLibMakeNtPath(path);
  size_t name_bytes = name.size() * sizeof(char16_t);
  if (name.empty() || name_bytes > UINT16_MAX) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return platform::kNoDevice;
  }
  std::vector<uint8_t> record(Record::kName + name_bytes);
  StoreLittle(&record[Record::kAccess], access);
  StoreLittle(&record[Record::kOptions], overlapped ? 0 : kSynchronous);
  StoreLittle(&record[Record::kNameBytes], static_cast<uint16_t>(name_bytes));
  StoreText(&record[Record::kName], name);
  platform::DeviceHandle device = platform::kNoDevice;
  bool opened = StorLibBusDeviceIoControl(0, StorLibControl::kOpenByName, record.data(),
                                          static_cast<uint32_t>(record.size()), &device, sizeof device);
  return opened ? device : platform::kNoDevice;
}

bool StorLibStorageDeviceIoControl(uint32_t storage, uint32_t code, void* input, uint32_t input_size,
                                   void* output, uint32_t output_size, uint32_t* returned) {
  return SendAndClose(StorLibOpenStorageDevice(storage), code, input, input_size, output, output_size,
                      returned);
}

bool StorLibGetStorageIdByIndex(uint32_t index, uint32_t* storage) {
  return StorLibBusDeviceIoControl(0, StorLibControl::kStorageIdAt, &index, sizeof index, storage,
                                   sizeof *storage);
}

platform::DeviceHandle StorLibOpenNtPath(const std::u16string& path) {
  constexpr uint32_t kShareAll = 3, kOptions = 8;
  UnicodeString name;
  NtdllInitUnicodeString(&name, path.c_str());
  NtObject object = {.name = &name, .attributes = platform::kIgnoreCase};
  NtHandle device = platform::kNoDevice;
  IoStatus answer;
  NtStatus status = NtdllOpenFile(&device, kStorageAccess, &object, &answer, kShareAll, kOptions);
  if (status == 0) return device;
  platform::SetLastError(static_cast<int>(NtdllNtStatusToDosError(status)));
  return platform::kNoDevice;
}

std::u16string StorLibMakeNtPath(std::u16string_view path) {
  for (std::u16string_view prefix : {u"\\\\.\\", u"\\\\?\\", u"\\?\\"})
    if (path.starts_with(prefix)) {
      path.remove_prefix(prefix.size());
      break;
    }
  if (path.empty()) {
    platform::SetLastError(SystemError::kInvalidParameter);
    return {};
  }
  if (path.starts_with(u"\\\\")) return u"\\Device\\Mup" + std::u16string(path.substr(1));
  return path.starts_with(u'\\') ? std::u16string(path) : u"\\??\\" + std::u16string(path);
}

}  // namespace tarn
