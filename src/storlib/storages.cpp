#include "storlib/storages.h"

#include <array>
#include <mutex>
#include <utility>
#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/numbers.h"
#include "platform/errors.h"
#include "platform/system/registry.h"
#include "platform/threads/thread.h"
#include "storlib/drives.h"
#include "storlib/links.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint16_t kSectorStep = 512, kLargestSector = 4096;
constexpr size_t kCreationRecordSize = 32;
constexpr size_t kMostNameBytes = 0xFFFE;

struct TypeRow {
  uint16_t type;
  uint16_t device_type;  // as the bus knows it
};
constexpr TypeRow kTypes[] = {{1, 7}, {2, 2}, {3, 0x1F}, {4, 0x24}, {5, 0x8007}};

// A flag and its bit in the two words of the creation record, the second one above the first.
struct FlagRow {
  uint32_t flag;
  uint32_t bit;
};
constexpr uint32_t kSecondWord = 0x10000;
constexpr uint32_t kAnnouncedDrives = 0x2000;
constexpr FlagRow kFlags[] = {
    {0x1, 0x4},
    {0x2, 0x2},
    {0x8, 0x8},
    {0x10, 0x1},
    {0x10000, 0x10},
    {0x4000, 0x1 * kSecondWord},
    {0x8000, 0x2 * kSecondWord},
    {kAnnouncedDrives, 0x4 * kSecondWord},
};

// One more, for the silent type on newer systems; storages aren't asked for it.
constexpr FlagRow kNewerFlag = {0x100, 0x8 * kSecondWord};

bool IsNewerSystem() {
  constexpr int kFirstNewer = 2004;
  constexpr std::u16string_view kVersion = u"SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion";
  platform::RegistryValue release;
  if (platform::RegistryRead(kVersion, u"ReleaseId", &release) != 0) return false;
  if (release.type != platform::RegistryType::kText) return false;
  std::u16string text = release.Text();
  return StrToInt(std::string(text.begin(), text.end()).c_str()) >= kFirstNewer;
}

std::vector<uint8_t> CreationRecord(const StorLibStorage& storage, uint16_t device_type) {
  constexpr uint16_t kDataBlock = 4;
  uint16_t data_size = storage.has_data_block ? kDataBlock : 0;
  uint32_t words = 0;
  for (const FlagRow& row : kFlags)
    if (storage.flags & row.flag) words |= row.bit;
  if (storage.type == kSilentType && (storage.flags & kNewerFlag.flag) && IsNewerSystem())
    words |= kNewerFlag.bit;
  std::vector<uint8_t> record(kCreationRecordSize + data_size + storage.name.size() * sizeof(char16_t));
  StoreLittle(&record[0], uint32_t{device_type});
  StoreLittle(&record[4], words);
  StoreLittle(&record[8], uint32_t{storage.sector_size});
  StoreLittle(&record[12], data_size);
  StoreLittle(&record[14], static_cast<uint16_t>(storage.name.size() * sizeof(char16_t)));
  if (storage.guid) std::copy(storage.guid->begin(), storage.guid->end(), &record[16]);
  StoreText(record.data() + kCreationRecordSize + data_size, storage.name);
  return record;
}

// What this process keeps for each storage of bus 0.
struct Watched {
  std::shared_ptr<platform::Event> stop;  // of the notification thread; null without one
  platform::DeviceHandle kept = platform::kNoDevice;
};
std::mutex watched_mutex;  // guards watched
std::array<Watched, kMostStorages> watched;

Watched* WatchedOf(uint32_t id) {
  return (id & 0xFFFF) < kMostStorages ? &watched[id & 0xFFFF] : nullptr;
}

void WatchEjection(uint32_t id, std::shared_ptr<platform::Event> ejection,
                   std::shared_ptr<platform::Event> stop, const std::function<void(uint32_t)>& ejected) {
  platform::Event* events[] = {ejection.get(), stop.get()};
  bool was_ejected = platform::WaitForMultipleObjects(events, false, platform::kWaitForever) == 0;
  {
    std::lock_guard lock(watched_mutex);  // a new storage may have taken the place already
    if (WatchedOf(id)->stop == stop) WatchedOf(id)->stop.reset();
  }
  if (was_ejected) ejected(id);
}

// Of the drives whose end is news to other programs.
std::u16string DriveLettersOf(uint32_t id) {
  std::u16string letters;
  uint32_t count = 0;
  if (StorLibGetStorageType(id) == kSilentType || !StorLibGetSymLinkCount(id, &count)) return letters;
  StorLibLink link;
  for (uint32_t i = 0; i < count && StorLibGetSymLink(id, i, &link); ++i)
    if (StorLibIsDriveName(link.name)) letters += link.name[0];
  return letters;
}

void ReportMissingBus() {
  platform::Guid bus = StorLibGetBusGuid();
  DsLogWrite(platform::EventType::kError,
             DsLogFormat("{%04x-%02x-%02x-%01x%01x-%01x%01x%01x%01x%01x%01x}", LoadLittle<uint32_t>(&bus[0]),
                         LoadLittle<uint16_t>(&bus[4]), LoadLittle<uint16_t>(&bus[6]), bus[8], bus[9],
                         bus[10], bus[11], bus[12], bus[13], bus[14], bus[15]));
}

}  // namespace

bool StorLibCreateStorage(const StorLibStorage& storage, uint32_t* id) {
  const TypeRow* type = nullptr;
  for (const TypeRow& row : kTypes)
    if (row.type == storage.type) type = &row;
  bool sector_fits = storage.sector_size > 0 && storage.sector_size <= kLargestSector &&
                     storage.sector_size % kSectorStep == 0;
  if (type == nullptr || !sector_fits || storage.name.size() * sizeof(char16_t) > kMostNameBytes)
    return Fail(SystemError::kInvalidParameter);
  std::vector<uint8_t> record = CreationRecord(storage, type->device_type);
  if (!StorLibBusDeviceIoControl(0, StorLibControl::kCreateStorage, record.data(),
                                 static_cast<uint32_t>(record.size()), id, sizeof *id)) {
    if (platform::GetLastError() == SystemError::kFileNotFound) ReportMissingBus();
    return false;
  }
  if (storage.flags & kAnnouncedDrives)
    for (char16_t letter : DriveLettersOf(*id)) StorLibSendSymLinkBroadcastNotification(letter, true, false);
  return true;
}

bool StorLibDeleteStorage(uint32_t id, bool asynchronous) {
  if (WatchedOf(id) == nullptr) return Fail(SystemError::kInvalidParameter);
  std::u16string letters = DriveLettersOf(id);
  for (char16_t letter : letters) StorLibShellNotifyDrive(letter, false);
  (void)StorLibNotifyStorage(id, false);
  StorLibStopNotificationThread(id);
  if (!StorLibBusDeviceIoControl(0, StorLibControl::kDeleteStorage, &id, sizeof id)) return false;
  for (char16_t letter : letters) StorLibSendSymLinkBroadcastNotification(letter, false, asynchronous);
  return true;
}

uint16_t StorLibGetStorageType(uint32_t id) {
  uint16_t device_type = 0;
  if (!StorLibQuery(id, StorLibControl::kStorageType, &device_type)) return kNoShortValue;
  for (const TypeRow& row : kTypes)
    if (row.device_type == device_type) return row.type;
  Fail(SystemError::kInternalError);
  return kNoShortValue;
}

uint32_t StorLibGetStorageFlags(uint32_t id) {
  uint32_t words = 0, flags = 0;
  if (!StorLibQuery(id, StorLibControl::kCharacteristics, &words)) return kNoStorageFlags;
  for (const FlagRow& row : kFlags)
    if (words & row.bit) flags |= row.flag;
  return flags;
}

uint16_t StorLibGetStorageShortValue(uint32_t id) {
  uint16_t size = 0;
  return StorLibQuery(id, StorLibControl::kSectorSize, &size) ? size : kNoShortValue;
}

platform::Guid StorLibGetStorageGuid(uint32_t id) {
  platform::Guid guid = {};
  return StorLibQuery(id, StorLibControl::kStorageGuid, &guid) ? guid : platform::Guid{};
}

bool StorLibGetVolumeGuidName(uint32_t id, std::u16string* name) {
  constexpr size_t kHeader = 40, kMostBytes = 90;
  uint8_t record[kHeader + kMostBytes] = {};
  if (!StorLibStorageDeviceIoControl(id, StorLibControl::kVolumeGuidName, nullptr, 0, record, sizeof record))
    return false;
  size_t length = std::min<size_t>(LoadLittle<uint32_t>(record + 4), kMostBytes);
  *name = LoadText(record + kHeader, length);
  return true;
}

bool StorLibCreateMedia(uint32_t id, uint8_t (&record)[kMediaRecordSize], platform::DeviceHandle* worker,
                        platform::DeviceHandle* media) {
  platform::DeviceHandle handles[2] = {platform::kNoDevice, platform::kNoDevice};
  if (!StorLibStorageDeviceIoControl(id, StorLibControl::kCreateMedia, record, sizeof record, handles,
                                     sizeof handles))
    return false;
  *worker = handles[0];
  *media = handles[1];
  return true;
}

bool StorLibInsertMediaWaitForCompletion(platform::DeviceHandle media) {
  if (platform::DeviceIoControl(media, StorLibControl::kInsertMedia, nullptr, 0)) return true;
  DsLogCallFailure("DeviceIoControl");
  return false;
}

bool StorLibRemoveMediaEx(uint32_t id, bool force) {
  platform::DeviceHandle device = StorLibOpenStorageDevice(id);
  if (device == platform::kNoDevice) return false;
  auto send = [&](uint32_t code, void* input, uint32_t size) {
    bool sent = platform::DeviceIoControl(device, code, input, size);
    bool is_expected =
        code == StorLibControl::kLockVolume && platform::GetLastError() == SystemError::kAccessDenied;
    if (!sent && !is_expected) DsLogCallFailure("DeviceIoControl");
    return sent;
  };
  bool locked = send(StorLibControl::kLockVolume, nullptr, 0);
  bool removed = false;
  if (locked || force) {
    uint32_t announced = 1;
    send(StorLibControl::kAnnounceDismount, &announced, sizeof announced);
    send(StorLibControl::kDismountVolume, nullptr, 0);
    removed = send(StorLibControl::kRemoveMedia, nullptr, 0);
  } else {
    DsLogWrite(platform::EventType::kInformation,
               DsLogFormat("Lock volume failed, %d", platform::GetLastError()));
  }
  platform::CloseDevice(device);
  return removed;
}

bool StorLibStartNotificationThread(uint32_t id, std::function<void(uint32_t)> ejected) {
  Watched* slot = WatchedOf(id);
  if (slot == nullptr) return Fail(SystemError::kInvalidParameter);
  platform::DeviceHandle handle = 0;
  if (!StorLibQuery(id, StorLibControl::kEjectionEvent, &handle)) return false;
  std::shared_ptr<platform::Event> ejection = platform::EventOfHandle(handle);
  platform::CloseDevice(handle);
  if (ejection == nullptr) return Fail(SystemError::kInvalidHandle);
  auto stop = std::make_shared<platform::Event>(platform::EventReset::kManual);
  std::lock_guard lock(watched_mutex);
  if (slot->stop != nullptr) return Fail(SystemError::kAlreadyExists);
  // Nobody waits for the thread: the callback may delete the very storage on it.
  if (!platform::RunOnThreadOfItsOwn([=] { WatchEjection(id, ejection, stop, ejected); })) {
    DsLogCallFailure("CreateThread");
    return false;
  }
  slot->stop = std::move(stop);
  return true;
}

void StorLibStopNotificationThread(uint32_t id) {
  std::lock_guard lock(watched_mutex);
  Watched* slot = WatchedOf(id);
  if (slot == nullptr || slot->stop == nullptr) return;
  slot->stop->Set();
  slot->stop.reset();
}

bool StorLibNotifyStorage(uint32_t id, bool keep) {
  Watched* slot = WatchedOf(id);
  if (slot == nullptr) return Fail(SystemError::kInvalidParameter);
  std::lock_guard lock(watched_mutex);
  bool is_kept = slot->kept != platform::kNoDevice;
  if (keep == is_kept) return true;
  uint32_t value = keep;
  platform::DeviceHandle answered = platform::kNoDevice;
  bool sent = StorLibStorageDeviceIoControl(id, StorLibControl::kKeepStorage, &value, sizeof value, &answered,
                                            sizeof answered);
  if (keep) {
    if (sent) slot->kept = answered;
  } else {  // whatever the driver says: the device may be gone already
    platform::CloseDevice(std::exchange(slot->kept, platform::kNoDevice));
  }
  return sent;
}

}  // namespace tarn
