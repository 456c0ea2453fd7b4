#include "storlib/mounting_points.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/modules/volumes.h"
#include "storlib/drives.h"
#include "storlib/network_links.h"

namespace tarn {

using platform::SystemError;

namespace {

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
  return flags | StorLibMounting::kNetwork | StorLibNetworkOptionsOf(link_flags);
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

bool StorLibDeleteMountingPoint(uint32_t storage, uint32_t flags, const StorLibScope& given,
                                std::u16string_view name) {
  StorLibScope scope = given;  // a look-up without a session would miss the caller's own links
  if (scope.session == 0 && !StorLibGetCurrentAuthenticationId(&scope.session)) return false;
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
    StorLibRemoveShare(storage, scope, parts.share);
  return true;
}

bool StorLibDeleteLink(uint32_t storage, const StorLibScope& scope, std::u16string_view name,
                       bool session_local, bool asynchronous) {
  uint32_t flags = (session_local ? uint32_t{StorLibMounting::kSession} : 0) |
                   (asynchronous ? uint32_t{StorLibMounting::kAsynchronous} : 0);
  return StorLibDeleteMountingPoint(storage, flags, scope, name);
}

}  // namespace tarn
