// This process and others of the machine.
#pragma once

#include <cstdint>
#include <string>

namespace tarn::platform {

uint32_t GetCurrentProcessId();
std::string ExecutablePath();  // empty when it cannot be read

}  // namespace tarn::platform
