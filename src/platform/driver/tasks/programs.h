// The programs that use a volume, by their process.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace tarn::platform::driver {

[[nodiscard]] int ProgramOf(uint32_t process, std::u16string* path);  // kInvalidParameter when it has ended
// Whether one that ProgramOf() can't look at, as another user's, may have that file name: the system tells everybody its beginning.
bool MayBeProgram(uint32_t process, std::u16string_view file_name);
uint32_t ProcessOfThread(uint32_t thread);  // 0 when there is none
// Tells a process from the next one that gets its id. 0 when there is none.
uint64_t StartOfProcess(uint32_t process);
// Whether the system lets a program do with that user's files what the capability is for, as it lets root: also a container's.
bool HasPowerOver(uint32_t user, uint32_t thread, unsigned capability);
bool IsDying(uint32_t thread);  // killed, or gone already

}  // namespace tarn::platform::driver
