// Making a storage's volume reachable under a name and taking the name away again. Functions return false with the last
// error set.
//
//   std::u16string name;  // "D:"
//   StorLibAddMountingPoint(storage, StorLibMounting::kFreeLetter, {}, u"", &name);
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storlib/links.h"

namespace tarn {

struct StorLibMounting {
  enum : uint32_t {
    // One of three kinds; none is kSymbolicLink.
    kKind = 0x70000,
    kSymbolicLink = 0x10000,
    kMountManager = 0x20000,
    kNetwork = 0x40000,  // "drive;server;share"

    // Of a network name.
    kNetworkOptions = 0x1F,
    kReadOnlyShare = 0x4,  // others reach the volume as a share of this machine
    kFullShare = 0x8,
    kOtherServer = 0x10,  // the server has to be named

    kSession = 0x10000000,
    kAsynchronous = 0x20000000,  // nobody waits for the announcements
    kFreeLetter = 0x40000000,
  };
};

// `used` becomes the name that was added; it may be null.
[[nodiscard]] bool StorLibAddMountingPoint(uint32_t storage, uint32_t flags, const StorLibScope& scope,
                                           std::u16string_view name, std::u16string* used);
// Of the flags only kSession and kAsynchronous count. kFileNotFound when there is none.
[[nodiscard]] bool StorLibDeleteMountingPoint(uint32_t storage, uint32_t flags, const StorLibScope& scope,
                                              std::u16string_view name);

[[nodiscard]] bool StorLibDeleteLink(uint32_t storage, const StorLibScope& scope, std::u16string_view name,
                                     bool session_local, bool asynchronous);

// What a link's flags were as a mounting point's.
uint32_t StorLibMountingFlagsOf(uint32_t link_flags);

}  // namespace tarn
