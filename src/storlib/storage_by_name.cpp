#include "storlib/storage_by_name.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"
#include "platform/errors.h"
#include "storlib/bus.h"
#include "storlib/links.h"

namespace tarn {

using platform::SystemError;

namespace {

template <typename Value>
bool Ask(platform::DeviceHandle device, uint32_t code, Value* value) {
  return platform::DeviceIoControl(device, code, nullptr, 0, value, sizeof *value);
}

bool HasLinkWithEnd(uint32_t storage, std::u16string_view end) {
  uint32_t count = 0;
  if (!StorLibGetSymLinkCount(storage, &count)) return false;
  StorLibLink link;
  for (uint32_t i = 0; i < count; ++i)
    if (StorLibGetSymLink(storage, i, &link) && link.name.ends_with(end)) return true;
  return false;
}

// The redirector answers for a network name and knows no storages, but "\\server\share" is how a link's name
// ends: ";server;share".
bool FindNetworkStorage(std::u16string name, uint32_t* storage) {
  if (name.find(u'\\') > 1 || name.size() < 2) return Fail(SystemError::kFileNotFound);
  name.erase(0, 1);
  std::ranges::replace(name, u'\\', u';');
  uint32_t count = 0;
  if (!StorLibBusDeviceIoControl(0, StorLibControl::kStorageCount, nullptr, 0, &count, sizeof count))
    return false;
  for (uint32_t i = 0; i < count; ++i) {
    uint32_t id = 0;
    if (!StorLibGetStorageIdByIndex(i, &id) || !HasLinkWithEnd(id, name)) continue;
    *storage = id;
    return true;
  }
  return Fail(SystemError::kFileNotFound);
}

bool GetStorageId(platform::DeviceHandle device, const std::u16string& name, uint32_t* storage) {
  platform::Guid configured = StorLibGetBusGuid(), bus = {};
  bool is_configured = configured != platform::Guid{};
  if (!Ask(device, StorLibControl::kBusGuid, &bus))
    return is_configured ? FindNetworkStorage(name, storage) : Fail(SystemError::kFileNotFound);
  if (is_configured && bus != configured) return Fail(SystemError::kFileNotFound);
  uint32_t index = 0, number = 0;
  if (!Ask(device, StorLibControl::kStorageIndex, &index)) return false;
  if (!is_configured && !Ask(device, StorLibControl::kBusNumber, &number)) return false;
  *storage = number << 16 | index;
  return true;
}

}  // namespace

bool StorLibGetStorageIdByName(const std::u16string& name, uint32_t* storage) {
  std::u16string path = StorLibMakeNtPath(name);
  if (path.empty()) {
    DsLogWrite(platform::EventType::kError,
               DsLogFormat("\"%S\", %d", name.c_str(), platform::GetLastError()));
    return false;
  }
  platform::DeviceHandle device = StorLibOpenNtPath(path);
  if (device == platform::kNoDevice) {
    DsLogWrite(platform::EventType::kError,
               DsLogFormat("NtCreateFile called for \"%S\" (NT name \"%S\") returned error %d", name.c_str(),
                           path.c_str(), platform::GetLastError()));
    return false;
  }
  bool found = GetStorageId(device, name, storage);
  NtdllClose(device);
  return found;
}

}  // namespace tarn
