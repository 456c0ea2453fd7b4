// What a file's reparse data makes of it: a symbolic link, a pipe, a socket or a device, in the published layouts.
#pragma once

#include <sys/types.h>

#include <string>

#include "platform/driver/tasks/buffer.h"

namespace tarn::platform::driver {

struct ReparseTag {
  enum : uint32_t { kSymbolicLink = 0xA000000C, kSpecialFile = 0x80000014 };
};

Buffer MakeLinkData(const std::u16string& target, bool is_relative);
std::string TargetOf(const Buffer& data);  // empty for anything but a symbolic link

struct SpecialFile {
  mode_t type = 0;  // S_IFIFO, S_IFSOCK, S_IFCHR or S_IFBLK; 0 for any other file
  dev_t device = 0;
};
Buffer MakeSpecialData(const SpecialFile& file);
SpecialFile SpecialFileOf(const Buffer& data);

}  // namespace tarn::platform::driver
