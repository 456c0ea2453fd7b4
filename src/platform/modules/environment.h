// Where programs may put files for a while, and the machine's environment. Functions return the length without the
// terminator, or the size needed when the text doesn't fit; 0 on failure, with the last error.
#pragma once

#include <cstdint>

namespace tarn::platform {

// The host's: TMPDIR, else /tmp; with a separator at its end. Nobody has looked whether the folder is there.
uint32_t GetTempPathW(uint32_t size, char16_t* text);
uint32_t GetTempPath2W(uint32_t size, char16_t* text);  // looked up at run time: older machines lack it

// "SystemRoot", in any case, is the machine's Windows directory; everything else is the process's own.
uint32_t GetEnvironmentVariableW(const char16_t* name, char16_t* text, uint32_t size);

}  // namespace tarn::platform
