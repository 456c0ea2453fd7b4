#include "storlib/links.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "drvsuplib/misc/silolib.h"
#include "drvsuplib/record_text.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/system/tokens.h"
#include "platform/text/ascii.h"
#include "storlib/bus.h"
#include "storlib/drives.h"
#include "storlib/storages.h"

namespace tarn {

using platform::SystemError;

namespace {

struct LinkRecord {
  enum : size_t { kFlags = 0, kNameBytes = 4, kSilo = 8, kCaller = 24, kSession = 32, kName = 40 };
};

std::vector<uint8_t> MakeRecord(const StorLibLink& link, uint64_t caller) {
  std::vector<uint8_t> record(LinkRecord::kName + link.name.size() * sizeof(char16_t));
  StoreLittle(&record[LinkRecord::kFlags], link.flags);
  StoreLittle(&record[LinkRecord::kNameBytes], static_cast<uint32_t>(link.name.size() * sizeof(char16_t)));
  std::memcpy(&record[LinkRecord::kSilo], link.silo.data(), link.silo.size());
  StoreLittle(&record[LinkRecord::kCaller], caller);
  StoreLittle(&record[LinkRecord::kSession], link.session);
  StoreText(record.data() + LinkRecord::kName, link.name);
  return record;
}

// An expected error is an answer, not a fault to report.
bool Send(uint32_t storage, uint32_t code, std::vector<uint8_t> record, int expected_error,
          uint32_t* answer = nullptr) {
  platform::DeviceHandle device = StorLibOpenStorageDevice(storage);
  if (device == platform::kNoDevice) return false;
  bool sent = platform::DeviceIoControl(device, code, record.data(), static_cast<uint32_t>(record.size()),
                                        answer, answer ? sizeof *answer : 0);
  if (!sent && platform::GetLastError() != expected_error) DsLogCallFailure("DeviceIoControl");
  platform::CloseDevice(device);
  return sent;
}

// The drive that a name stands for, 0 for none.
char16_t LetterOf(std::u16string_view name) {
  bool is_network_drive = name.size() > 2 && name[2] == u';';
  std::u16string_view drive = is_network_drive ? name.substr(0, 2) : name;
  return StorLibIsDriveName(drive) ? drive[0] : u'\0';
}

// Whether the calling program sees a link at all.
bool IsCallers(uint32_t flags, const StorLibLink& link, uint64_t caller) {
  bool is_others = (flags & StorLibLinkFlag::kSession) && link.session != caller;
  return !is_others && SiloLibIsCurrentSilo(link.silo);
}

std::vector<uint8_t> MakeQuery(const StorLibScope& scope) {
  platform::Guid silo = StorLibResolveSiloId(scope.silo);
  std::vector<uint8_t> query(sizeof scope.session + silo.size());
  StoreLittle(query.data(), scope.session);
  std::memcpy(&query[sizeof scope.session], silo.data(), silo.size());
  return query;
}

}  // namespace

bool StorLibGetCurrentAuthenticationId(uint64_t* session) {
  std::shared_ptr<platform::Token> token = platform::OpenThreadToken();
  if (token == nullptr) token = platform::OpenProcessToken();
  if (token == nullptr) {
    DsLogCallFailure("OpenProcessToken");
    return false;
  }
  *session = token->authentication_id();
  return true;
}

platform::Guid StorLibResolveSiloId(const std::optional<platform::Guid>& silo) {
  if (silo) return *silo;
  platform::Guid current = {};
  return SiloLibIoctl22200C(&current) ? current : kHostSilo;
}

bool StorLibSplitNetworkName(std::u16string_view name, StorLibNetworkName* parts) {
  size_t first = name.find(u';');
  size_t second = first == name.npos ? first : name.find(u';', first + 1);
  if (second == name.npos) return false;
  parts->drive = name.substr(0, first);
  parts->server = name.substr(first + 1, second - first - 1);
  parts->share = name.substr(second + 1);
  return true;
}

bool StorLibpCreateSymLink(uint32_t storage, const StorLibScope& scope, uint32_t link_flags,
                           std::u16string_view name, bool asynchronous) {
  uint64_t caller = 0;
  if (!StorLibGetCurrentAuthenticationId(&caller)) return false;
  if (name.empty()) return Fail(SystemError::kInvalidParameter);
  StorLibLink link = {link_flags, StorLibResolveSiloId(scope.silo), scope.session ? scope.session : caller,
                      std::u16string(name)};
  if (!Send(storage, StorLibControl::kCreateLink, MakeRecord(link, caller), SystemError::kAlreadyExists)) {
    if (platform::GetLastError() != SystemError::kAlreadyExists)
      DsLogWrite(platform::EventType::kError, DsLogFormat("%S, %08x%08x, %08x", link.name.c_str(),
                                                          static_cast<uint32_t>(link.session >> 32),
                                                          static_cast<uint32_t>(link.session), link_flags));
    return false;
  }
  bool is_plain_network = (link_flags & StorLibLinkFlag::kNetwork) && StorLibIsDriveName(name);
  char16_t letter = is_plain_network ? u'\0' : LetterOf(name);
  if (letter != 0 && IsCallers(link_flags, link, caller))
    StorLibSendSymLinkBroadcastNotification(letter, true, asynchronous);
  return true;
}

bool StorLibpCreateMountManagerLink(uint32_t storage, const StorLibScope& scope, std::u16string_view name) {
  uint16_t type = StorLibGetStorageType(storage);
  if (type == kNoShortValue) {
    if (platform::GetLastError() != SystemError::kInvalidFunction) return false;
    type = kSilentType;
  }
  if (!StorLibIsValidMountingPointName(name, false)) return Fail(SystemError::kInvalidParameter);
  StorLibLink link = {0, StorLibResolveSiloId(scope.silo), 0, std::u16string(name)};
  if (!Send(storage, StorLibControl::kCreateMountManagerLink, MakeRecord(link, 0),
            SystemError::kAlreadyExists))
    return false;
  if (type != kSilentType && StorLibIsDriveName(name) && SiloLibIsCurrentSilo(link.silo))
    StorLibSendSymLinkBroadcastNotification(name[0], true, false);
  return true;
}

bool StorLibGetSymLinkCountFull(uint32_t storage, const StorLibScope& scope, uint32_t* count) {
  std::vector<uint8_t> query = MakeQuery(scope);
  return StorLibStorageDeviceIoControl(storage, StorLibControl::kLinkCount, query.data(),
                                       static_cast<uint32_t>(query.size()), count, sizeof *count);
}

bool StorLibGetSymLinkFull(uint32_t storage, uint32_t index, const StorLibScope& scope, StorLibLink* link) {
  constexpr size_t kFirstNameBytes = 510;
  std::vector<uint8_t> query = MakeQuery(scope);
  query.resize(query.size() + sizeof index);
  StoreLittle(query.data() + query.size() - sizeof index, index);
  std::vector<uint8_t> record(LinkRecord::kName + kFirstNameBytes);
  for (;;) {
    bool sent = StorLibStorageDeviceIoControl(storage, StorLibControl::kLinkAt, query.data(),
                                              static_cast<uint32_t>(query.size()), record.data(),
                                              static_cast<uint32_t>(record.size()));
    size_t name_bytes = LoadLittle<uint32_t>(&record[LinkRecord::kNameBytes]);
    bool fits = LinkRecord::kName + name_bytes <= record.size();
    if (!sent && (platform::GetLastError() != SystemError::kMoreData || fits)) return false;
    if (!fits) {
      record.assign(LinkRecord::kName + name_bytes, 0);
      continue;
    }
    link->flags = LoadLittle<uint32_t>(&record[LinkRecord::kFlags]);
    std::memcpy(link->silo.data(), &record[LinkRecord::kSilo], link->silo.size());
    link->session = LoadLittle<uint64_t>(&record[LinkRecord::kSession]);
    link->name = LoadText(record.data() + LinkRecord::kName, name_bytes);
    return true;
  }
}

bool StorLibGetSymLinkCount(uint32_t storage, uint32_t* count) {
  StorLibScope scope;
  return StorLibGetCurrentAuthenticationId(&scope.session) &&
         StorLibGetSymLinkCountFull(storage, scope, count);
}

bool StorLibGetSymLink(uint32_t storage, uint32_t index, StorLibLink* link) {
  StorLibScope scope;
  return StorLibGetCurrentAuthenticationId(&scope.session) &&
         StorLibGetSymLinkFull(storage, index, scope, link);
}

bool StorLibFindNetworkLink(uint32_t storage, const StorLibScope& scope, bool session_local,
                            std::u16string_view drive, StorLibLink* link) {
  drive = drive.substr(0, drive.find(u';'));
  uint32_t count = 0;
  if (!StorLibGetSymLinkCountFull(storage, scope, &count)) return false;
  for (uint32_t i = 0; i < count; ++i) {
    if (!StorLibGetSymLinkFull(storage, i, scope, link)) return false;
    bool is_session_local = link->flags & StorLibLinkFlag::kSession;
    std::u16string_view name = link->name;
    if ((link->flags & StorLibLinkFlag::kNetwork) && is_session_local == session_local &&
        platform::EqualsIgnoreCase(name.substr(0, name.find(u';')), drive))
      return true;
  }
  return Fail(SystemError::kFileNotFound);
}

bool StorLibpRemoveLink(uint32_t storage, const StorLibScope& scope, bool session_local,
                        std::u16string_view name, bool asynchronous, uint32_t* removed_flags) {
  uint64_t caller = 0;
  if (!StorLibGetCurrentAuthenticationId(&caller)) return false;
  uint32_t flags = session_local ? uint32_t{StorLibLinkFlag::kSession} : 0;
  StorLibLink link = {flags, StorLibResolveSiloId(scope.silo), scope.session ? scope.session : caller,
                      std::u16string(name)};
  uint16_t type = StorLibGetStorageType(storage);
  char16_t letter = LetterOf(name);
  bool is_news = letter != 0 && IsCallers(flags, link, caller);
  if (is_news) StorLibShellNotifyDrive(letter, false);
  if (!Send(storage, StorLibControl::kDeleteLink, MakeRecord(link, caller), SystemError::kFileNotFound,
            removed_flags))
    return false;
  bool is_silent = *removed_flags == 0x100 && type == kSilentType;
  if (is_news && !is_silent) StorLibSendSymLinkBroadcastNotification(letter, false, asynchronous);
  return true;
}

}  // namespace tarn
