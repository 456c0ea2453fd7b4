// Drives that lead to a share of the redirector, as a network provider makes, ends and names them. Functions return
// one of NetworkError's or SystemError's codes, 0 for success; kMoreData gives the size needed.
#pragma once

#include <cstdint>
#include <string_view>

#include "storlib/network_provider/resources.h"

namespace tarn {

// Makes the resource's local name a drive of the calling thread's logon session. Without one it only says whether the
// remote name is known. The user is never asked anything, so the window may be null.
[[nodiscard]] int StorLibNpAddConnection3(void* owner_window, const StorLibNetResource& resource);
[[nodiscard]] inline int StorLibNpAddConnection(const StorLibNetResource& resource) {
  return StorLibNpAddConnection3(nullptr, resource);
}
[[nodiscard]] int StorLibNpCancelConnection(std::u16string_view drive);

// "\\server\share" of "Z:"; the size counts characters, the end included.
[[nodiscard]] int StorLibNpGetConnection(std::u16string_view drive, char16_t* share, uint32_t* size);

// How others reach the file "Z:\a".
struct StorLibUniversalName {
  static constexpr uint32_t kLevel = 1;
  const char16_t* universal_name;  // "\\server\share\a"
};
struct StorLibRemoteName {
  static constexpr uint32_t kLevel = 2;
  const char16_t* universal_name;
  const char16_t* connection_name;  // "\\server\share"
  const char16_t* remaining_path;   // "\a"
};
// The level says which of the two the buffer, of `size` bytes, begins with; the texts follow.
[[nodiscard]] int StorLibNpGetUniversalName(std::u16string_view path, uint32_t level, void* buffer,
                                            uint32_t* size);

}  // namespace tarn
