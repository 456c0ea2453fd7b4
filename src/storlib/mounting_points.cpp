#include "storlib/mounting_points.h"

#include <algorithm>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/ascii.h"
#include "platform/errors.h"
#include "platform/notices.h"
#include "platform/volumes.h"
#include "storlib/drives.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr std::u16string_view kBehindShareSuffix = u"-{A84C667F-1E8C-462d-9C14-CA999087A4FC}";
constexpr uint32_t kEitherShare = StorLibMounting::kReadOnlyShare | StorLibMounting::kFullShare;

struct FlagRow {
  uint32_t link;
  uint32_t mounting;
};
constexpr FlagRow kNetworkFlags[] = {{0x4, 0x1}, {0x8, 0x2}, {0x10, 0x4}, {0x20, 0x8}, {0x400, 0x10}};

std::u16string BehindShare(const std::u16string& share) {
  return share + std::u16string(kBehindShareSuffix);
}

bool AddShare(const std::u16string& name, bool read_only) {
  platform::Share share = {name, u"\\\\.\\" + BehindShare(name) + u"\\", read_only};
  int error = platform::NetShareAdd(share);
  if (error == platform::kShareExists) {
    (void)platform::NetShareDel(name);
    error = platform::NetShareAdd(share);
  }
  if (error == 0) return true;
  DsLogCallFailure("NetShareAdd", error);
  return Fail(error);
}

void RemoveShare(uint32_t storage, const StorLibScope& scope, const std::u16string& name) {
  if (int error = platform::NetShareDel(name)) DsLogCallFailure("NetShareDel", error);
  uint32_t removed = 0;
  if (!StorLibpRemoveLink(storage, scope, false, BehindShare(name), true, &removed))
    DsLogCallFailure("StorLibpRemoveLink");
}

bool CreateShare(uint32_t storage, const StorLibScope& scope, const std::u16string& name, bool read_only) {
  if (!StorLibpCreateSymLink(storage, scope, StorLibLinkFlag::kBehindShare, BehindShare(name), true))
    return false;
  if (AddShare(name, read_only)) return true;
  int error = platform::GetLastError();
  uint32_t removed = 0;
  (void)StorLibpRemoveLink(storage, scope, false, BehindShare(name), true, &removed);
  return Fail(error);
}

bool StorLibCreateNetworkSymLink(uint32_t storage, const StorLibScope& scope, uint32_t flags,
                                 std::u16string* name) {
  StorLibNetworkName parts;
  if (!StorLibSplitNetworkName(*name, &parts) || parts.share.empty())
    return Fail(SystemError::kInvalidParameter);
  bool is_shared = flags & kEitherShare;
  bool needs_server = flags & StorLibMounting::kOtherServer;
  std::u16string computer = platform::GetComputerName();
  if (needs_server && (is_shared || parts.server.empty())) return Fail(SystemError::kInvalidParameter);
  if (is_shared && !parts.server.empty() && !platform::EqualsIgnoreCase(parts.server, computer))
    return Fail(SystemError::kInvalidParameter);
  if (parts.server.empty()) parts.server = computer;
  *name = parts.Join();

  // An older link first: its share has the same name and would go with it.
  (void)StorLibDeleteLink(storage, scope, *name, flags & StorLibMounting::kSession, true);
  bool read_only = !(flags & StorLibMounting::kFullShare);
  if (is_shared && !CreateShare(storage, scope, parts.share, read_only)) return false;

  uint32_t link_flags = StorLibLinkFlag::kNetwork;
  if (flags & StorLibMounting::kSession) link_flags |= StorLibLinkFlag::kSession;
  for (const FlagRow& row : kNetworkFlags)
    if (flags & row.mounting) link_flags |= row.link;
  if (StorLibpCreateSymLink(storage, scope, link_flags, *name, flags & StorLibMounting::kAsynchronous))
    return true;
  int error = platform::GetLastError();
  if (is_shared) RemoveShare(storage, scope, parts.share);
  return Fail(error);
}

// A free letter where the application leaves the choice.
bool ChooseName(uint32_t kind, std::u16string* name) {
  std::u16string drive;
  if (kind == StorLibMounting::kNetwork) {
    if (name->empty()) return Fail(SystemError::kInvalidParameter);
    if (!name->starts_with(u';')) return true;
  } else if (!name->empty()) {
    return true;
  }
  if (!StorLibFindFreeDriveLetter(&drive)) return false;
  name->insert(0, drive);
  return true;
}

}  // namespace

uint32_t StorLibMountingFlagsOf(uint32_t link_flags) {
  uint32_t flags = link_flags & StorLibLinkFlag::kSession ? uint32_t{StorLibMounting::kSession} : 0;
  if (link_flags & StorLibLinkFlag::kMountManager) return flags | StorLibMounting::kMountManager;
  if (!(link_flags & StorLibLinkFlag::kNetwork)) return flags | StorLibMounting::kSymbolicLink;
  for (const FlagRow& row : kNetworkFlags)
    if (link_flags & row.link) flags |= row.mounting;
  return flags | StorLibMounting::kNetwork;
}

bool StorLibAddMountingPoint(uint32_t storage, uint32_t flags, const StorLibScope& scope,
                             std::u16string_view name, std::u16string* used) {
  uint32_t kind = flags & StorLibMounting::kKind;
  if (kind == 0) kind = StorLibMounting::kSymbolicLink;
  std::u16string chosen(name);
  if ((flags & StorLibMounting::kFreeLetter) && !ChooseName(kind, &chosen)) return false;
  bool is_session_local = flags & StorLibMounting::kSession;
  uint32_t link_flags = is_session_local ? uint32_t{StorLibLinkFlag::kSession} : 0;
  bool is_added = false;
  switch (kind) {
    case StorLibMounting::kSymbolicLink:
      if (!StorLibIsValidMountingPointName(chosen, true)) return Fail(SystemError::kInvalidParameter);
      is_added =
          StorLibpCreateSymLink(storage, scope, link_flags, chosen, flags & StorLibMounting::kAsynchronous);
      break;
    case StorLibMounting::kMountManager:
      if (is_session_local) return Fail(SystemError::kInvalidParameter);
      is_added = StorLibpCreateMountManagerLink(storage, scope, chosen);
      break;
    case StorLibMounting::kNetwork:
      is_added = StorLibCreateNetworkSymLink(storage, scope, flags, &chosen);
      break;
    default:
      return Fail(SystemError::kInvalidParameter);
  }
  if (is_added && used) *used = std::move(chosen);
  return is_added;
}

bool StorLibDeleteMountingPoint(uint32_t storage, uint32_t flags, const StorLibScope& scope,
                                std::u16string_view name) {
  bool is_session_local = flags & StorLibMounting::kSession;
  std::u16string full(name);
  StorLibLink network;
  if (name.find(u';') == name.npos) {
    if (StorLibFindNetworkLink(storage, scope, is_session_local, name, &network))
      full = network.name;
    else if (platform::GetLastError() != SystemError::kFileNotFound)
      DsLogWrite(platform::EventType::kError,
                 DsLogFormat("\"%S\", %d", full.c_str(), platform::GetLastError()));
  }
  StorLibNetworkName parts;
  if (full.find(u';') != full.npos) {
    if (!StorLibSplitNetworkName(full, &parts)) return Fail(SystemError::kInvalidParameter);
    if (parts.server.empty()) parts.server = platform::GetComputerName();
    full = parts.Join();
  }
  uint32_t removed = 0;
  if (!StorLibpRemoveLink(storage, scope, is_session_local, full, flags & StorLibMounting::kAsynchronous,
                          &removed))
    return false;
  if (removed & (StorLibLinkFlag::kReadOnlyShare | StorLibLinkFlag::kFullShare))
    RemoveShare(storage, scope, parts.share);
  return true;
}

bool StorLibDeleteLink(uint32_t storage, const StorLibScope& scope, std::u16string_view name,
                       bool session_local, bool asynchronous) {
  uint32_t flags = (session_local ? uint32_t{StorLibMounting::kSession} : 0) |
                   (asynchronous ? uint32_t{StorLibMounting::kAsynchronous} : 0);
  return StorLibDeleteMountingPoint(storage, flags, scope, name);
}

}  // namespace tarn
