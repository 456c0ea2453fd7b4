// A machine of its own for one test, ready for a first installation, and what is installed on it.
#pragma once

#include <algorithm>
#include <fstream>
#include <set>
#include <string>

#include "drvsuplib/install/driver.h"
#include "platform/files/temp_folder.h"
#include "platform/setup/devices.h"
#include "platform/setup/restart.h"
#include "platform/setup/services.h"
#include "platform/system/pending_renames.h"
#include "platform/system/registry.h"

namespace tarn {

constexpr const char16_t* kInstalledDriver = u"C:\\Windows\\system32\\drivers\\tarn24.sys";

class TestMachine {
 public:
  TestMachine() {
    platform::PrepareInstallation();
    setenv("TMPDIR", folder_.Host("Windows/Temp").c_str(), 1);  // tests run beside each other
  }
  ~TestMachine() {
    platform::StopAllDrivers();
    { const platform::TestRegistry forget; }  // the machine's saved registry would stay open
    setenv("TMPDIR", temp_folder_.c_str(), 1);
  }

  // A binary that carries a version: 24.0.0.N.
  std::u16string Binary(const std::string& name, uint32_t version) {
    const std::string path = folder_.Host(name);
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream file(path, std::ios::binary);
    const uint32_t record[] = {0xFEEF04BD, 0x00010000, 24 << 16, version};
    file << "a driver" << std::string(reinterpret_cast<const char*>(record), sizeof record);
    std::string windows_path = "C:\\" + name;
    std::ranges::replace(windows_path, '/', '\\');
    return {windows_path.begin(), windows_path.end()};
  }

  // Everything below the Windows directory.
  std::set<std::string> Files() const {
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder_.Host("Windows")))
      if (!entry.is_directory()) files.insert(entry.path().filename().string());
    return files;
  }

  std::string Host(const std::string& name) const { return folder_.Host(name); }

 private:
  const std::string temp_folder_ = std::filesystem::temp_directory_path();
  platform::TempFolder folder_;
};

inline uint32_t VersionOf(const std::u16string& service) {
  return static_cast<uint32_t>(platform::DriverVersion(service));
}

inline bool Exists(const std::u16string& service) {
  return platform::OpenService(service) == 0;
}

inline size_t PendingCount() {
  platform::PendingRenames list;
  return list.Read() == 0 ? list.pairs.size() : 0;
}

// How installations ask for the driver here: as the product's only one, with its claim.
inline DriverInstallation Installation(const std::u16string& product, const std::u16string& source,
                                       bool overwrite = false) {
  return {.product = product, .source = source, .overwrite = overwrite, .kind = {2, 1, 1}};
}

}  // namespace tarn
