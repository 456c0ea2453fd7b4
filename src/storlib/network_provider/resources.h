// What a network provider tells about servers and shares, in the platform's own records. Functions return one of
// NetworkError's or SystemError's codes, 0 for success. An answer goes into the caller's buffer, its texts behind its
// records; when it doesn't fit, kMoreData gives the size needed.
//
//   StorLibNpEnumeration* servers;
//   if (int error = StorLibNpOpenEnum(StorLibNetResource::kGlobal, 0, 0, nullptr, &servers)) return error;
//   while (StorLibNpEnumResource(servers, &count, buffer, &size) == 0) …
//   StorLibNpCloseEnum(servers);
#pragma once

#include <cstdint>
#include <string_view>

namespace tarn {

// A missing text is null.
struct StorLibNetResource {
  enum Scope : uint32_t { kConnected = 1, kGlobal = 2 };
  enum Type : uint32_t { kAnyType = 0, kDisk = 1, kPrinter = 2 };
  enum DisplayType : uint32_t { kNetwork = 6, kServer = 2, kShare = 3 };
  enum Usage : uint32_t { kConnectable = 1, kContainer = 2 };

  uint32_t scope = 0;
  uint32_t type = 0;
  uint32_t display_type = 0;
  uint32_t usage = 0;
  const char16_t* local_name = nullptr;   // "Z:"
  const char16_t* remote_name = nullptr;  // "\\server", "\\server\share"
  const char16_t* comment = nullptr;
  const char16_t* provider = nullptr;
};
static_assert(sizeof(StorLibNetResource) == 48);

// The provider's own name, of at most 79 characters: every record carries it, and those with another one are refused.
[[nodiscard]] int StorLibNpSetProviderName(std::u16string_view name);
[[nodiscard]] int StorLibNpCheckResource(const StorLibNetResource& resource);

// `rest` becomes the path behind the share, null without one.
[[nodiscard]] int StorLibNpGetResourceInformation(const StorLibNetResource& resource, void* buffer,
                                                  uint32_t* size, const char16_t** rest);
[[nodiscard]] int StorLibNpGetResourceParent(const StorLibNetResource& resource, void* buffer,
                                             uint32_t* size);

// Connected drives, or all servers, or the shares of one server, as they are at this moment. Of the latter
// only those with one of the usages, unless that is 0.
struct StorLibNpEnumeration;
[[nodiscard]] int StorLibNpOpenEnum(uint32_t scope, uint32_t type, uint32_t usage,
                                    const StorLibNetResource* server, StorLibNpEnumeration** enumeration);
// At most `count` of them, which becomes how many there are in the buffer; kNoMoreItems after the last one.
[[nodiscard]] int StorLibNpEnumResource(StorLibNpEnumeration* enumeration, uint32_t* count, void* buffer,
                                        uint32_t* size);
void StorLibNpCloseEnum(StorLibNpEnumeration* enumeration);

}  // namespace tarn
