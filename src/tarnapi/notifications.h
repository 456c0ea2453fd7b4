// Telling the driver that something on the volume has changed from behind. It drops what it keeps of the path, and so does the
// kernel: who tells synchronously waits a little for that. What the driver refuses for now, because the caller serves one of its
// requests, is sent later, first in, first out. As long as something is on its way the function returns true with kIoPending as
// the last error.
#pragma once

#include <cstdint>
#include <functional>
#include <string_view>

namespace tarn {

struct TarnChange {
  enum : uint32_t { kAdded = 1, kRemoved = 2, kModified = 3, kExistsChanged = 6, kRenamed = 7 };
};

// A renamed path is the old one, CR LF and the new one; a batch joins several paths with CR LF.
[[nodiscard]] bool TarnStorageNameIoctl(uint32_t storage, uint32_t action, std::u16string_view path,
                                        bool synchronous);
[[nodiscard]] bool TarnNotifyFileRange(uint32_t storage, uint64_t first, uint64_t second,
                                       std::u16string_view path, bool synchronous);
[[nodiscard]] bool TarnSignalStorage(uint32_t storage);

// Runs a call on the helper thread that also sends the above, in the order in which they came. False when there is no
// such thread and none can be started: the call is dropped.
[[nodiscard]] bool TarnQueueDeferredCall(std::function<void()> call);

}  // namespace tarn
