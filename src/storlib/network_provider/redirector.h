// The driver's network redirector: it knows the shares that the network mounting points of this machine make.
// Functions return an error code, 0 for success.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn {

// Before anything else, with the name under which the driver is installed. Without it the names are empty and
// everything fails with kNotInitialized.
void StorLibNpSetServiceName(std::u16string name);
std::u16string StorLibNpGetDeviceName();   // "\Device\…", below which its drives lead
std::u16string StorLibNpGetControlPath();  // "\\.\…"

struct StorLibNpShare {
  enum : uint32_t { kMayConnect = 1 };  // StorLibMounting's network options 0x1 and 0x2

  uint32_t options = 0;
  std::u16string name;  // "\\server\share"
};
// The shares that the calling thread's logon session sees: all of them, a server's, or one, by "", "\\server" or
// "\\server\share" in any case.
[[nodiscard]] int StorLibNpListShares(std::u16string_view name, std::vector<StorLibNpShare>* shares);

// What a drive leads to, "\Device\…"; false for a free one.
[[nodiscard]] bool StorLibNpReadDrive(std::u16string_view drive, std::u16string* target);
// The share that it leads to; kNotConnected for a drive of another kind.
[[nodiscard]] int StorLibNpFindConnection(std::u16string_view drive, std::u16string* share);

}  // namespace tarn
