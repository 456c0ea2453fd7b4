// The names that lead to a storage, as the storage bus keeps them: "Z:", a folder, "drive;server;share". Each belongs to a
// container and in it to everybody or to one logon session. Functions return false with the last error set.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "platform/system/guid.h"

namespace tarn {

struct StorLibLinkFlag {
  enum : uint32_t {
    kSession = 0x1,  // for one logon session only
    kNetwork = 0x2,
    kReadOnlyShare = 0x10,
    kFullShare = 0x20,
    kBehindShare = 0x40,
    kMountManager = 0x300,  // either bit
  };
};

// For whom a name is: what is missing is the calling thread's own.
struct StorLibScope {
  std::optional<platform::Guid> silo;
  uint64_t session = 0;
};

struct StorLibLink {
  uint32_t flags = 0;
  platform::Guid silo = {};
  uint64_t session = 0;
  std::u16string name;
};

[[nodiscard]] bool StorLibGetCurrentAuthenticationId(uint64_t* session);
platform::Guid StorLibResolveSiloId(const std::optional<platform::Guid>& silo);

// "drive;server;share", of which the first two may be empty.
struct StorLibNetworkName {
  std::u16string drive, server, share;

  std::u16string Join() const { return drive + u";" + server + u";" + share; }
};
[[nodiscard]] bool StorLibSplitNetworkName(std::u16string_view name, StorLibNetworkName* parts);

// Adds the name and announces its drive. A taken name fails with kAlreadyExists.
[[nodiscard]] bool StorLibpCreateSymLink(uint32_t storage, const StorLibScope& scope, uint32_t link_flags,
                                         std::u16string_view name, bool asynchronous);
[[nodiscard]] bool StorLibpCreateMountManagerLink(uint32_t storage, const StorLibScope& scope,
                                                  std::u16string_view name);

// Those that the scope sees, from 0 on. Past the last one the error is SystemError::kPastTheLast.
[[nodiscard]] bool StorLibGetSymLinkCountFull(uint32_t storage, const StorLibScope& scope, uint32_t* count);
[[nodiscard]] bool StorLibGetSymLinkFull(uint32_t storage, uint32_t index, const StorLibScope& scope,
                                         StorLibLink* link);
// The same for what the calling thread sees.
[[nodiscard]] bool StorLibGetSymLinkCount(uint32_t storage, uint32_t* count);
[[nodiscard]] bool StorLibGetSymLink(uint32_t storage, uint32_t index, StorLibLink* link);
// The network name of a drive; kFileNotFound when it has none.
[[nodiscard]] bool StorLibFindNetworkLink(uint32_t storage, const StorLibScope& scope, bool session_local,
                                          std::u16string_view drive, StorLibLink* link);

// Takes one name away, with all announcements, and says what it was.
[[nodiscard]] bool StorLibpRemoveLink(uint32_t storage, const StorLibScope& scope, bool session_local,
                                      std::u16string_view name, bool asynchronous, uint32_t* removed_flags);

}  // namespace tarn
