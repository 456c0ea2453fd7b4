#include "storlib/network_provider/connections.h"

#include <algorithm>
#include <string>
#include <vector>

#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "platform/text/ascii.h"
#include "storlib/drives.h"
#include "storlib/mounting_points.h"
#include "storlib/network_provider/answer.h"
#include "storlib/network_provider/redirector.h"
#include "storlib/storage_by_name.h"

namespace tarn {

using platform::SystemError;

namespace {

constexpr uint32_t kMayConnect = StorLibNpShare::kMayConnect;

// The very share, not one below the name.
int FindShare(std::u16string_view name, StorLibNpShare* share) {
  std::vector<StorLibNpShare> shares;
  if (int error = StorLibNpListShares(name, &shares)) return error;
  auto is_it = [&](const StorLibNpShare& each) { return platform::EqualsIgnoreCase(each.name, name); };
  auto found = std::ranges::find_if(shares, is_it);
  if (found == shares.end()) return NetworkError::kBadNetworkName;
  *share = std::move(*found);
  return 0;
}

int Connect(const std::u16string& drive, const StorLibNpShare& share) {
  constexpr size_t kTooManyBytes = 515;
  constexpr uint32_t kFlags = StorLibMounting::kNetwork | StorLibMounting::kSession | kMayConnect;
  uint32_t storage = 0;
  if (!(share.options & kMayConnect) || !StorLibGetStorageIdByName(share.name, &storage))
    return NetworkError::kCancelled;
  std::u16string link = drive + share.name.substr(1);
  std::ranges::replace(link, u'\\', u';');
  if (link.size() * sizeof(char16_t) >= kTooManyBytes) return SystemError::kInsufficientBuffer;
  return ErrorUnless(StorLibAddMountingPoint(storage, kFlags, {}, link, nullptr));
}

}  // namespace

int StorLibNpAddConnection3(void* /*owner_window*/, const StorLibNetResource& resource) {
  if (int error = StorLibNpCheckResource(resource)) return error;
  std::u16string remote = resource.remote_name ? resource.remote_name : u"";
  std::u16string drive = resource.local_name ? resource.local_name : u"";
  std::vector<StorLibNpShare> known;
  if (int error = StorLibNpListShares(remote, &known)) return error;
  if (remote.empty() || known.empty()) return NetworkError::kBadNetworkName;
  if (drive.empty()) return 0;
  if (!StorLibIsDriveName(drive)) return NetworkError::kBadDevice;
  std::u16string target;
  if (StorLibNpReadDrive(drive, &target)) return NetworkError::kAlreadyAssigned;
  StorLibNpShare share;
  if (int error = FindShare(remote, &share)) return error;
  return Connect(drive, share);
}

int StorLibNpCancelConnection(std::u16string_view drive) {
  uint32_t storage = 0;
  std::u16string name;
  StorLibNpShare share;
  if (!StorLibGetStorageIdByName(std::u16string(drive), &storage) ||
      StorLibNpFindConnection(drive, &name) != 0 || FindShare(name, &share) != 0)
    return NetworkError::kNotConnected;
  if (!(share.options & kMayConnect)) return SystemError::kAccessDenied;
  return ErrorUnless(StorLibDeleteMountingPoint(storage, StorLibMounting::kSession, {}, drive));
}

int StorLibNpGetConnection(std::u16string_view drive, char16_t* share, uint32_t* size) {
  std::u16string name;
  if (StorLibNpFindConnection(drive, &name) != 0) return NetworkError::kNotConnected;
  size_t needed = name.size() + 1;
  if (int error = CheckRoom(needed, size)) return error;
  std::copy_n(name.c_str(), needed, share);
  return 0;
}

int StorLibNpGetUniversalName(std::u16string_view path, uint32_t level, void* buffer, uint32_t* size) {
  bool is_remote_name = level == StorLibRemoteName::kLevel;
  if (!is_remote_name && level != StorLibUniversalName::kLevel) return SystemError::kInvalidParameter;
  if (!StorLibIsDriveName(path.substr(0, 2))) return SystemError::kNotSupported;
  std::u16string share;
  if (StorLibNpFindConnection(path.substr(0, 2), &share) != 0) return NetworkError::kNotConnected;
  std::u16string_view rest = path.substr(2);
  std::u16string universal = share + std::u16string(rest);

  size_t head = is_remote_name ? sizeof(StorLibRemoteName) : sizeof(StorLibUniversalName);
  size_t needed = head + TextSize(universal) + (is_remote_name ? TextSize(share) + TextSize(rest) : 0);
  if (int error = CheckRoom(needed, size)) return error;
  auto* bytes = static_cast<uint8_t*>(buffer);
  TextWriter writer(bytes + head);
  StorLibRemoteName names = {writer.Put(universal), nullptr, nullptr};  // begins like a StorLibUniversalName
  if (is_remote_name) names = {names.universal_name, writer.Put(share), writer.Put(rest)};
  std::memcpy(bytes, &names, head);
  return 0;
}

}  // namespace tarn
