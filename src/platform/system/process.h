// This process and others of the machine.
#pragma once

#include <cstdint>
#include <string>

namespace tarn::platform {

uint32_t GetCurrentProcessId();
uint32_t GetCurrentUserId();  // whose files the process makes
uint32_t GetCurrentGroupId();
std::string ExecutablePath();  // empty when it cannot be read

}  // namespace tarn::platform
