// Registering a companion module with an administrator's rights, in a process of its own. Functions return false with the
// last error set.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

// Runs the system's registration program and waits for it. `result` is what the module has sent, else the exit code.
// Modules expect "/n /s ", for a removal "/u ", then "/i:", the command's text in quotation marks, a blank, and their own
// path in quotation marks.
[[nodiscard]] bool RunRegSvr32Process(const std::u16string& parameters, uint32_t* result);

// For the module in that process.
[[nodiscard]] bool DsSetHelperDllInstallResult(uint32_t result);

}  // namespace tarn
