#pragma once

#include <unistd.h>

#include <filesystem>

#include "platform/driver/memory_library.h"

namespace tarn::platform::driver {

// A folder in which the kernel shows the library's files; without the device there is nothing to test.
struct Mounted {
  explicit Mounted(int threads = 4, std::function<int(RequestType, Record&)> before = {},
                   uint32_t time_limit = 0)
      : library(Settings(threads, std::move(before), time_limit)) {
    folder = std::filesystem::temp_directory_path() / ("tarn-mount-" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    std::u16string link = folder.u16string();
    is_there = library.storage.device.Send(0x242030, LinkRecord(link)) == 0;
    if (!is_there) MESSAGE("no mount here: " << GetLastError());
  }
  ~Mounted() {
    library.Stop();
    std::error_code ignored;
    std::filesystem::remove(folder, ignored);
  }

  static MemoryLibrary::Settings Settings(int threads, std::function<int(RequestType, Record&)> before,
                                          uint32_t time_limit) {
    MemoryLibrary::Settings settings;
    settings.time_limit = time_limit;
    settings.threads = threads;
    settings.before = std::move(before);
    return settings;
  }
  static Bytes LinkRecord(std::u16string_view name) {
    return Bytes().Add(0u).Add(static_cast<uint32_t>(name.size() * 2)).Zeros(32).Add(name);
  }

  MemoryLibrary library;
  std::filesystem::path folder;
  bool is_there;
};

}  // namespace tarn::platform::driver
