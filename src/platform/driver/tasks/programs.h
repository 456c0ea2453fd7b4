// The programs that use a volume, by their process.
#pragma once

#include <cstdint>
#include <string>

namespace tarn::platform::driver {

[[nodiscard]] int ProgramOf(uint32_t process, std::u16string* path);  // kInvalidParameter when it has ended
uint32_t ProcessOfThread(uint32_t thread);                            // 0 when there is none
bool IsDying(uint32_t thread);                                        // killed, or gone already

}  // namespace tarn::platform::driver
