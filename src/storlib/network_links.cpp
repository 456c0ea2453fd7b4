#include "storlib/network_links.h"

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/log.h"
#include "platform/errors.h"
#include "platform/modules/volumes.h"
#include "platform/system/notices.h"
#include "platform/text/ascii.h"
#include "storlib/mounting_points.h"
#include "storlib/storage_by_name.h"

namespace tarn {

using platform::SystemError;

namespace {

struct OptionRow {
  uint32_t link;
  uint32_t mounting;
};
constexpr OptionRow kOptions[] = {{0x4, 0x1}, {0x8, 0x2}, {0x10, 0x4}, {0x20, 0x8}, {0x400, 0x10}};

// What went wrong stays the last error.
bool CreateShareWithLink(uint32_t storage, const StorLibScope& scope, const std::u16string& share,
                         bool read_only) {
  std::u16string link = StorLibMakeShareLinkName(share);
  (void)StorLibRemoveExistingMountingPoint(scope, link);
  if (!StorLibpCreateSymLink(storage, {scope.silo}, StorLibLinkFlag::kBehindShare, link, true)) return false;
  if (StorLibCreateShare(link, share, read_only)) return true;
  int error = platform::GetLastError();
  (void)StorLibRemoveExistingMountingPoint(scope, link);
  return Fail(error);
}

}  // namespace

bool StorLibCreateNetworkSymLink(uint32_t storage, const StorLibScope& scope, uint32_t flags,
                                 std::u16string* name) {
  StorLibNetworkName parts;
  if (!StorLibSplitNetworkName(*name, &parts) || parts.share.empty())
    return Fail(SystemError::kInvalidParameter);
  bool is_shared = flags & (StorLibMounting::kReadOnlyShare | StorLibMounting::kFullShare);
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
  if (is_shared && !CreateShareWithLink(storage, scope, parts.share, read_only)) return false;

  uint32_t link_flags = StorLibLinkFlag::kNetwork;
  if (flags & StorLibMounting::kSession) link_flags |= StorLibLinkFlag::kSession;
  for (const OptionRow& row : kOptions)
    if (flags & row.mounting) link_flags |= row.link;
  if (StorLibpCreateSymLink(storage, scope, link_flags, *name, flags & StorLibMounting::kAsynchronous))
    return true;
  int error = platform::GetLastError();
  if (is_shared) StorLibRemoveShare(storage, scope, parts.share);
  return Fail(error);
}

uint32_t StorLibNetworkOptionsOf(uint32_t link_flags) {
  uint32_t options = 0;
  for (const OptionRow& row : kOptions)
    if (link_flags & row.link) options |= row.mounting;
  return options;
}

std::u16string StorLibMakeShareLinkName(const std::u16string& share) {
  return share + u"-{A84C667F-1E8C-462d-9C14-CA999087A4FC}";
}

bool StorLibCreateShare(const std::u16string& link, const std::u16string& share, bool read_only) {
  platform::Share properties = {share, u"\\\\.\\" + link + u"\\", read_only};
  int error = platform::NetShareAdd(properties);
  if (error == platform::kShareExists) {
    (void)platform::NetShareDel(share);
    error = platform::NetShareAdd(properties);
  }
  if (error == 0) return true;
  DsLogCallFailure("NetShareAdd", error);
  return Fail(error);
}

bool StorLibDeleteShare(const std::u16string& share) {
  int error = platform::NetShareDel(share);
  if (error == 0) return true;
  DsLogCallFailure("NetShareDel", error);
  return Fail(error);
}

void StorLibRemoveShare(uint32_t storage, const StorLibScope& scope, const std::u16string& share) {
  (void)StorLibDeleteShare(share);
  uint32_t removed = 0;
  if (!StorLibpRemoveLink(storage, scope, false, StorLibMakeShareLinkName(share), true, &removed))
    DsLogCallFailure("StorLibpRemoveLink");
}

bool StorLibRemoveExistingMountingPoint(const StorLibScope& scope, const std::u16string& name) {
  StorLibNetworkName parts;
  bool is_network = StorLibSplitNetworkName(name, &parts);
  uint32_t storage = 0;
  if (!StorLibGetStorageIdByName(is_network ? parts.drive : name, &storage)) return false;
  return StorLibDeleteLink(storage, scope, name, false, true) ||
         (platform::GetLastError() == SystemError::kFileNotFound &&
          StorLibDeleteLink(storage, scope, name, true, true));
}

}  // namespace tarn
