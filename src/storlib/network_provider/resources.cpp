#include "storlib/network_provider/resources.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "drvsuplib/errors.h"
#include "platform/errors.h"
#include "platform/text/ascii.h"
#include "storlib/network_provider/answer.h"
#include "storlib/network_provider/redirector.h"

namespace tarn {

using platform::SystemError;

namespace {

std::mutex provider_mutex;  // guards provider_name
std::u16string provider_name;

std::u16string ProviderName() {
  std::lock_guard lock(provider_mutex);
  return provider_name;
}

// A record with texts of its own.
struct Resource {
  StorLibNetResource record;
  std::u16string local_name, remote_name, provider = ProviderName();

  size_t Size() const {
    size_t size = sizeof record;
    for (const std::u16string* text : {&local_name, &remote_name, &provider})
      if (!text->empty()) size += TextSize(*text);
    return size;
  }
};

using Net = StorLibNetResource;
constexpr Net kNetwork = {Net::kGlobal, Net::kAnyType, Net::kNetwork, Net::kContainer};
constexpr Net kServer = {Net::kGlobal, Net::kAnyType, Net::kServer, Net::kContainer};
constexpr Net kShare = {Net::kGlobal, Net::kDisk, Net::kShare, Net::kConnectable};
constexpr Net kConnection = {Net::kConnected, Net::kDisk, Net::kShare, Net::kConnectable};

// The records one after another, then all their texts; returns where the texts end.
uint8_t* Write(std::span<const Resource> resources, uint8_t* buffer) {
  TextWriter writer(buffer + resources.size() * sizeof(Net));
  auto put = [&](const std::u16string& text) { return text.empty() ? nullptr : writer.Put(text); };
  for (const Resource& resource : resources) {
    Net record = resource.record;
    record.local_name = put(resource.local_name);
    record.remote_name = put(resource.remote_name);
    record.provider = put(resource.provider);
    std::memcpy(buffer, &record, sizeof record);
    buffer += sizeof record;
  }
  return writer.End();
}

std::u16string_view TextOf(const char16_t* text) {
  return text ? std::u16string_view(text) : std::u16string_view();
}

// "\\server" for one part, "\\server\share" for two.
std::u16string_view FirstParts(std::u16string_view name, int count) {
  size_t end = 1;
  for (int i = 0; i < count && end != name.npos; ++i) end = name.find(u'\\', end + 1);
  return name.substr(0, end);
}

int ListConnections(std::vector<Resource>* resources) {
  std::vector<StorLibNpShare> shares;
  if (int error = StorLibNpListShares(u"", &shares)) return error;
  for (char16_t letter = u'A'; letter <= u'Z'; ++letter) {
    std::u16string drive = {letter, u':'}, name;
    if (StorLibNpFindConnection(drive, &name) != 0) continue;
    auto is_its = [&](const StorLibNpShare& share) { return platform::EqualsIgnoreCase(share.name, name); };
    if (std::ranges::any_of(shares, is_its)) resources->push_back({kConnection, drive, name});
  }
  return 0;
}

int ListServers(std::vector<Resource>* resources) {
  std::vector<StorLibNpShare> shares;
  if (int error = StorLibNpListShares(u"", &shares)) return error;
  for (const StorLibNpShare& share : shares) {
    std::u16string_view name = FirstParts(share.name, 1);
    auto is_it = [&](const Resource& server) { return platform::EqualsIgnoreCase(server.remote_name, name); };
    if (std::ranges::none_of(*resources, is_it)) resources->push_back({kServer, {}, std::u16string(name)});
  }
  return 0;
}

int ListSharesOf(std::u16string_view server, std::vector<Resource>* resources) {
  if (FirstParts(server, 1) != server) return NetworkError::kNotAContainer;
  std::vector<StorLibNpShare> shares;
  if (int error = StorLibNpListShares(server, &shares)) return error;
  if (shares.empty()) return NetworkError::kBadNetworkName;
  for (const StorLibNpShare& share : shares) resources->push_back({kShare, {}, share.name});
  return 0;
}

}  // namespace

struct StorLibNpEnumeration {
  std::vector<Resource> resources;
  size_t next = 0;
};

int StorLibNpSetProviderName(std::u16string_view name) {
  constexpr size_t kMostBytes = 160;
  if (TextSize(name) > kMostBytes) return DriverError::kBufferOverflow;
  std::lock_guard lock(provider_mutex);
  provider_name = name;
  return 0;
}

int StorLibNpCheckResource(const StorLibNetResource& resource) {
  constexpr size_t kMostNameBytes = 510, kMostCommentBytes = 160;
  if (resource.provider && *resource.provider && resource.provider != ProviderName())
    return NetworkError::kBadNetworkName;
  if (resource.type == Net::kPrinter) return NetworkError::kNoNetwork;
  bool fits = TextOf(resource.remote_name).size() * sizeof(char16_t) <= kMostNameBytes &&
              TextOf(resource.comment).size() * sizeof(char16_t) <= kMostCommentBytes;
  return fits ? 0 : SystemError::kMoreData;
}

int StorLibNpGetResourceInformation(const StorLibNetResource& resource, void* buffer, uint32_t* size,
                                    const char16_t** rest) {
  if (int error = StorLibNpCheckResource(resource)) return error;
  std::u16string_view name = TextOf(resource.remote_name), known = FirstParts(name, 2);
  std::vector<StorLibNpShare> shares;
  if (int error = StorLibNpListShares(known, &shares)) return error;
  if (name.empty() || shares.empty()) return NetworkError::kBadNetworkName;
  Resource answer = {FirstParts(name, 1) == known ? kServer : kShare, {}, std::u16string(known)};
  std::u16string_view path = name.substr(known.size());
  size_t needed = answer.Size() + (path.empty() ? 0 : TextSize(path));
  if (int error = CheckRoom(needed, size)) return error;
  uint8_t* end = Write({&answer, 1}, static_cast<uint8_t*>(buffer));
  *rest = path.empty() ? nullptr : TextWriter(end).Put(path);
  return 0;
}

int StorLibNpGetResourceParent(const StorLibNetResource& resource, void* buffer, uint32_t* size) {
  if (int error = StorLibNpCheckResource(resource)) return error;
  std::u16string_view name = TextOf(resource.remote_name), server = FirstParts(name, 1);
  Resource parent =
      server == name ? Resource{kNetwork, {}, {}} : Resource{kServer, {}, std::u16string(server)};
  if (int error = CheckRoom(parent.Size(), size)) return error;
  Write({&parent, 1}, static_cast<uint8_t*>(buffer));
  return 0;
}

int StorLibNpOpenEnum(uint32_t scope, uint32_t type, uint32_t usage, const StorLibNetResource* server,
                      StorLibNpEnumeration** enumeration) {
  if (type == Net::kPrinter) return NetworkError::kNoNetwork;
  if (server != nullptr)
    if (int error = StorLibNpCheckResource(*server)) return error;
  std::u16string_view name = server ? TextOf(server->remote_name) : std::u16string_view();
  auto opened = std::make_unique<StorLibNpEnumeration>();
  int error = SystemError::kNotSupported;
  if (scope == Net::kConnected) error = ListConnections(&opened->resources);
  if (scope == Net::kGlobal)
    error = name.empty() ? ListServers(&opened->resources) : ListSharesOf(name, &opened->resources);
  if (error != 0) return error;
  if (usage != 0 && scope == Net::kGlobal)
    std::erase_if(opened->resources, [&](const Resource& each) { return !(each.record.usage & usage); });
  *enumeration = opened.release();
  return 0;
}

int StorLibNpEnumResource(StorLibNpEnumeration* enumeration, uint32_t* count, void* buffer, uint32_t* size) {
  std::span<const Resource> left = std::span(enumeration->resources).subspan(enumeration->next);
  if (*count == 0) return SystemError::kInvalidParameter;
  if (left.empty()) return SystemError::kNoMoreItems;
  size_t fitting = 0, bytes = 0;
  while (fitting < std::min<size_t>(*count, left.size()) && bytes + left[fitting].Size() <= *size)
    bytes += left[fitting++].Size();
  if (fitting == 0) return CheckRoom(left[0].Size(), size);
  Write(left.first(fitting), static_cast<uint8_t*>(buffer));
  enumeration->next += fitting;
  *count = static_cast<uint32_t>(fitting);
  return 0;
}

void StorLibNpCloseEnum(StorLibNpEnumeration* enumeration) {
  delete enumeration;
}

}  // namespace tarn
