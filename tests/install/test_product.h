// Cabinets with everything that a product brings, and what an installation leaves behind.
#pragma once

#include <fstream>
#include <iterator>
#include <set>
#include <string>

#include "install/maker.h"
#include "install/test_inf.h"
#include "install/test_machine.h"

namespace tarn {

// A module that says in $COMPANION_LOG what it was asked for, and answers with $COMPANION_RESULT.
inline const std::string& CompanionCode() {
  static const std::string code = [] {
    constexpr const char* kSource = R"(
#include <stdio.h>
#include <stdlib.h>
unsigned DllInstall(int install, const unsigned short* command) {
  const char *log = getenv("COMPANION_LOG"), *result = getenv("COMPANION_RESULT");
  FILE* file = log ? fopen(log, "a") : NULL;
  if (file) {
    fprintf(file, install ? "install " : "remove ");
    for (; *command; ++command) fputc(*command, file);
    fputc('\n', file);
    fclose(file);
  }
  return result ? (unsigned)strtoul(result, NULL, 0) : 0;
}
)";
    const platform::TempFolder folder;
    std::ofstream(folder.Host("module.c")) << kSource;
    const std::string path = folder.Host("module.so");
    REQUIRE(std::system(("cc -shared -fPIC -o " + path + " " + folder.Host("module.c")).c_str()) == 0);
    std::ifstream file(path, std::ios::binary);
    return std::string(std::istreambuf_iterator<char>(file), {});
  }();
  return code;
}

// Says how the driver starts.
constexpr const char* kDriverInf = R"([Version]
Signature = "$Windows NT$"
[Manufacturer]
Maker = Devices,NTamd64,NTarm64
[Devices.NTamd64]
Driver = Install, root\tarn24
[Devices.NTarm64]
Driver = Install, root\tarn24
[Install.NT]
CopyFiles = Files
[Install.NT.Services]
AddService = tarn24, 0, Service
[Service]
ServiceType = 2
StartType = 0
ErrorControl = 1
ServiceBinary = %12%\tarn24.sys
)";

class TestProduct {
 public:
  explicit TestProduct(TestMachine& machine) : maker(machine.Host("maker")), machine_(machine) {
    maker.MakeAuthority("trusted");
    maker.MakeSigner("maker", "trusted", "/CN=Merrowby Softworks, Inc.");
    std::filesystem::copy(maker.Host("trusted.pem"), machine.Host("roots.pem"));
  }

  // All modules with the version 24.0.0.N.
  std::u16string UnsignedCabinet(uint32_t version) {
    const std::string name = std::to_string(version), files = "maker/files" + name;
    machine_.Binary(files + "/x64/tarn24.sys", version);
    BusInf(machine_, files + "/x64", version);
    for (const char* folder : {"/x64", "/i386"}) {
      const std::string module = files + folder + "/tarnShellHelper24.dll";
      machine_.Binary(module, version);
      std::ifstream version_record(machine_.Host(module), std::ios::binary);
      const std::string record(std::istreambuf_iterator<char>(version_record), {});
      std::ofstream(machine_.Host(module), std::ios::binary) << CompanionCode() << record;
    }
    machine_.Binary(files + "/tarnevtmsg.dll", version);
    std::ofstream(machine_.Host(files + "/tarn24.inf")) << kDriverInf;
    maker.Pack(name + "u.cab", "files" + name);
    return Path(name + "u.cab");
  }
  std::u16string Cabinet(uint32_t version) {
    const std::string name = std::to_string(version);
    UnsignedCabinet(version);
    maker.Sign(name + "u.cab", name + ".cab", "maker");
    return Path(name + ".cab");
  }

  static std::u16string Path(const std::string& name) {
    return u"C:\\maker\\" + std::u16string(name.begin(), name.end());
  }

  const Maker maker;

 private:
  TestMachine& machine_;
};

// The whole registry, the system's files and what waits for the restart, but for the event log's texts, which stay.
inline std::set<std::string> Snapshot(const TestMachine& machine, const std::u16string& key = u"SYSTEM") {
  std::set<std::string> lines;
  const auto add = [&](const std::u16string& text) { lines.insert(std::filesystem::path(text).string()); };
  if (key == u"SYSTEM") lines = machine.Files();
  lines.erase("tarnevtmsg.dll");
  std::u16string name;
  platform::RegistryValue value;
  for (int i = 0; platform::RegistryEnumValue(key, i, &name, &value) == 0; ++i)
    add(key + u"\\" + name + u"=" + std::u16string(value.data.begin(), value.data.end()));
  for (int i = 0; platform::RegistryEnumKey(key, i, &name) == 0; ++i) {
    if (name == u"EventLog") continue;
    lines.merge(Snapshot(machine, key + u"\\" + name));
  }
  return lines;
}

// What was added or is missing, a line each.
inline std::string Differences(const std::set<std::string>& before, const std::set<std::string>& after) {
  std::string lines;
  for (const std::string& line : before)
    if (!after.contains(line)) lines += "- " + line + "\n";
  for (const std::string& line : after)
    if (!before.contains(line)) lines += "+ " + line + "\n";
  return lines;
}

}  // namespace tarn
