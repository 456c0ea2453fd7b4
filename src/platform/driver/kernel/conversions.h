// What the kernel and the library say each in their own way: errors, times and names.
#pragma once

#include <cstddef>
#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>

#include "platform/driver/volume/media.h"

namespace tarn::platform::driver {

constexpr int kNotPermitted = 1314;   // becomes EPERM
constexpr int kNeverOffered = -5000;  // becomes ENOSYS: the kernel never asks for it again
int ErrnoOf(int error);

timespec ToTimespec(uint64_t time);
uint64_t FromTimespec(const timespec& time);

constexpr size_t kMostNameBytes = 255;  // as programs are told
// What names can't have on their way to the application. See HideSeparators().
std::u16string_view SeparatorsOf(const Media& media);
std::string HostName(std::u16string_view name, std::u16string_view separators);  // as programs know it
std::string HostText(std::u16string_view text);

}  // namespace tarn::platform::driver
