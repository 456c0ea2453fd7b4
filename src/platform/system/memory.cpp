#include "platform/system/memory.h"

#include <sys/mman.h>
#include <unistd.h>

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

size_t PageSize() {
  return static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

ReservedMemory::ReservedMemory(size_t size) : size_(size) {
  void* base = mmap(nullptr, size, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (base != MAP_FAILED) base_ = static_cast<uint8_t*>(base);
}

ReservedMemory::~ReservedMemory() {
  if (base_ != nullptr) munmap(base_, size_);
}

bool ReservedMemory::Commit(size_t offset, size_t size) {
  return mprotect(base_ + offset, size, PROT_READ | PROT_WRITE) == 0;
}

void ReservedMemory::Decommit(size_t offset, size_t size) {
  madvise(base_ + offset, size, MADV_DONTNEED);
  mprotect(base_ + offset, size, PROT_NONE);
}

}  // namespace tarn::platform
