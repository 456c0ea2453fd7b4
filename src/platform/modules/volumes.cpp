#include "platform/modules/volumes.h"

#include <limits.h>
#include <unistd.h>

#include "platform/driver/bus/bus.h"
#include "platform/driver/bus/links.h"
#include "platform/driver/bus/redirector.h"
#include "platform/driver/bus/storage.h"
#include "platform/errors.h"
#include "platform/files/machine.h"
#include "platform/text/ascii.h"

namespace tarn::platform {

namespace {

std::u16string Decimal(uint32_t number) {
  std::string digits = std::to_string(number);
  return {digits.begin(), digits.end()};
}

int DriveOf(std::u16string_view name) {
  if (name.size() != 2 || name[1] != u':') return -1;
  int index = ToLowerAscii(name[0]) - u'a';
  return index >= 0 && index < 26 ? index : -1;
}

// The machine's own drives are one volume each, with an identifier made of the letter.
VolumeNames NamesOfDrive(int index) {
  Guid guid = {};
  guid[0] = static_cast<uint8_t>(index + 1);
  std::u16string drive = {static_cast<char16_t>(u'A' + index), u':', u'\\'};
  return {u"\\\\?\\Volume" + StringFromGUID2(guid) + u"\\",
          u"\\Device\\HarddiskVolume" + Decimal(index + 1),
          {drive}};
}

VolumeNames NamesOfStorage(const driver::Storage& storage) {
  VolumeNames names = {u"\\\\?\\" + storage.VolumeName() + u"\\", storage.DeviceName(), {}};
  for (const driver::Link& link : driver::LinksOf(storage.index()))
    if (!(link.flags & driver::LinkFlag::kNetwork)) names.mount_paths.push_back(link.name + u"\\");
  return names;
}

bool IsOwnDrive(int index) {
  return !Machine::Current().DriveFolder(static_cast<char>('A' + index)).empty();
}

}  // namespace

uint32_t GetLogicalDrives() {
  uint32_t drives = 0;
  for (int index = 0; index < 26; ++index)
    if (IsOwnDrive(index)) drives |= 1u << index;
  for (const auto& storage : driver::AllStorages())
    for (const driver::Link& link : driver::LinksOf(storage->index()))
      if (int index = DriveOf(driver::DriveOfLink(link.name)); index >= 0) drives |= 1u << index;
  return drives;
}

int QueryDosDevice(std::u16string_view drive, std::u16string* target) {
  int index = DriveOf(drive);
  if (index < 0) return FailWith(SystemError::kFileNotFound);
  if (IsOwnDrive(index)) return *target = NamesOfDrive(index).device, 0;
  for (const auto& storage : driver::AllStorages())
    for (const driver::Link& link : driver::LinksOf(storage->index())) {
      if (DriveOf(driver::DriveOfLink(link.name)) != index) continue;
      bool is_network = link.flags & driver::LinkFlag::kNetwork;
      *target = is_network ? driver::RedirectedPath(link.name) : storage->DeviceName();
      return 0;
    }
  return FailWith(SystemError::kFileNotFound);
}

std::u16string GetComputerName() {
  constexpr size_t kLongest = 15;
  char host[HOST_NAME_MAX + 1] = {};
  if (gethostname(host, HOST_NAME_MAX) != 0) return u"LOCALHOST";
  std::string_view name = host;
  name = name.substr(0, std::min(name.find('.'), kLongest));
  std::u16string upper;
  for (char c : name) upper += static_cast<unsigned char>(ToUpperAscii(c));
  return upper;
}

std::vector<VolumeNames> FindVolumes() {
  std::vector<VolumeNames> volumes;
  for (int index = 0; index < 26; ++index)
    if (IsOwnDrive(index)) volumes.push_back(NamesOfDrive(index));
  for (const auto& storage : driver::AllStorages()) volumes.push_back(NamesOfStorage(*storage));
  return volumes;
}

}  // namespace tarn::platform
