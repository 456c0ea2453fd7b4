#include "platform/memory.h"

#include <cstring>
#include <fstream>
#include <string>

namespace tarn::platform {

void WipeMemory(void* bytes, size_t count) {
  explicit_bzero(bytes, count);
}

uint64_t AvailableMemory() {
  std::ifstream lines("/proc/meminfo");
  for (std::string name, unit; lines >> name;) {
    uint64_t kilobytes = 0;
    if (!(lines >> kilobytes)) return 0;
    if (name == "MemAvailable:") return kilobytes * 1024;
    std::getline(lines, unit);
  }
  return 0;
}

}  // namespace tarn::platform
