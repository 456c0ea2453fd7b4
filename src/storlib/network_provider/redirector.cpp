#include "storlib/network_provider/redirector.h"

#include <mutex>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/ntdll.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/modules/devices.h"
#include "platform/text/ascii.h"
#include "storlib/drives.h"
#include "storlib/links.h"
#include "storlib/network_links.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kNextConnection = 0x142004, kChooseName = 0x142008;

std::mutex service_mutex;  // guards service_name
std::u16string service_name;

std::u16string Name(std::u16string_view before, std::u16string_view after) {
  std::lock_guard lock(service_mutex);
  if (service_name.empty()) return platform::SetLastError(DriverError::kNotInitialized), std::u16string();
  return std::u16string(before) + service_name + std::u16string(after);
}

int Choose(platform::DeviceHandle device, uint64_t session, std::u16string_view name) {
  std::vector<uint8_t> request(sizeof session + name.size() * sizeof(char16_t));
  StoreLittle(request.data(), session);
  StoreText(request.data() + sizeof session, name);
  return ErrorUnless(
      platform::DeviceIoControl(device, kChooseName, request.data(), static_cast<uint32_t>(request.size())));
}

int ReadNext(platform::DeviceHandle device, StorLibNpShare* share) {
  constexpr size_t kHeader = 4;
  uint8_t answer[516] = {};
  uint32_t size = 0;
  if (!platform::DeviceIoControl(device, kNextConnection, nullptr, 0, answer, sizeof answer, &size))
    return platform::GetLastError();
  size_t name_bytes = LoadLittle<uint16_t>(answer + 2);
  if (size < kHeader || name_bytes > size - kHeader) return SystemError::kInternalError;
  *share = {StorLibNetworkOptionsOf(LoadLittle<uint16_t>(answer)) & 0x3,
            LoadText(answer + kHeader, name_bytes)};
  return 0;
}

}  // namespace

void StorLibNpSetServiceName(std::u16string name) {
  std::lock_guard lock(service_mutex);
  service_name = std::move(name);
}

std::u16string StorLibNpGetDeviceName() {
  return Name(u"\\Device\\", u"Nr");
}

std::u16string StorLibNpGetControlPath() {
  return Name(u"\\\\.\\", u"NrIoctl");
}

int StorLibNpListShares(std::u16string_view name, std::vector<StorLibNpShare>* shares) {
  std::u16string path = StorLibNpGetControlPath();
  uint64_t session = 0;
  if (path.empty() || !StorLibGetCurrentAuthenticationId(&session)) return platform::GetLastError();
  platform::DeviceHandle device = platform::OpenDevice(path.c_str());
  if (device == platform::kNoDevice) return DsLogCallFailure("CreateFile"), platform::GetLastError();
  std::vector<StorLibNpShare> found;
  StorLibNpShare share;
  int error = Choose(device, session, name);
  while (error == 0 && (error = ReadNext(device, &share)) == 0) found.push_back(share);
  platform::CloseDevice(device);
  if (error != SystemError::kNoMoreItems) return DsLogCallFailure("DeviceIoControl", error), error;
  *shares = std::move(found);
  return 0;
}

bool StorLibNpReadDrive(std::u16string_view drive, std::u16string* target) {
  constexpr uint32_t kQuery = 1;
  std::u16string name = u"\\DosDevices\\" + std::u16string(drive);
  UnicodeString counted;
  NtdllInitUnicodeString(&counted, name.c_str());
  platform::ObjectAttributes object = {.name = &counted, .attributes = platform::kIgnoreCase};
  NtHandle link = 0;
  if (NtdllOpenSymbolicLinkObject(&link, kQuery, &object) != 0) return false;
  char16_t text[260];
  UnicodeString answer = {0, sizeof text, text};
  bool is_read = NtdllQuerySymbolicLinkObject(link, &answer, nullptr) == 0;
  NtdllClose(link);
  if (is_read) target->assign(text, answer.length / sizeof *text);
  return is_read;
}

int StorLibNpFindConnection(std::u16string_view drive, std::u16string* share) {
  constexpr std::u16string_view kAlias = u"\\??\\";  // of another drive
  std::u16string target, device = StorLibNpGetDeviceName();
  bool is_read = StorLibNpReadDrive(drive, &target);
  if (is_read && target.starts_with(kAlias) && StorLibIsDriveName(target.substr(kAlias.size())))
    is_read = StorLibNpReadDrive(target.substr(kAlias.size()), &target);
  if (!is_read || device.empty() || !platform::StartsWithIgnoreCase(target, device + u"\\"))
    return NetworkError::kNotConnected;
  target.erase(0, device.size());
  if (target.starts_with(u"\\;")) target.erase(0, target.find(u'\\', 1));  // the drive once more
  *share = u"\\" + target;
  return 0;
}

}  // namespace tarn
