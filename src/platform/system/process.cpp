#include "platform/system/process.h"

#include <unistd.h>

#include <climits>

namespace tarn::platform {

uint32_t GetCurrentProcessId() {
  return static_cast<uint32_t>(getpid());
}

uint32_t GetCurrentUserId() {
  return geteuid();
}
uint32_t GetCurrentGroupId() {
  return getegid();
}

std::string ExecutablePath() {
  char path[PATH_MAX];
  ssize_t length = readlink("/proc/self/exe", path, sizeof path);
  return length < 0 ? std::string() : std::string(path, length);
}

}  // namespace tarn::platform
