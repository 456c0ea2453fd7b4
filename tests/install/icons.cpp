// Icons of volumes, from the application's method to the product's companion module.
#include <doctest/doctest.h>

#include <utility>
#include <vector>

#include "install/test_machine.h"
#include "memory_drive/volume.h"
#include "tarnapi/installed.h"
#include "tarnconnect.h"

using namespace tarn;

namespace {

constexpr const char* kProduct = "{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}";

// It is unloaded between two calls, so the environment remembers.
constexpr const char* kModule = R"(
#include <stdlib.h>
int IconInstalled(const unsigned short* path, const unsigned short* id) { return getenv("ICON") != 0; }
int InstallIcon(const unsigned short* path, const unsigned short* id) {
  return id[0] == 'i' ? setenv("ICON", "1", 1) : 87;
}
int UninstallIcon(const unsigned short* id) { return getenv("ICON") ? unsetenv("ICON") : 1168; }
int SetIcon(unsigned storage, const unsigned short* id) { return storage < 255 && id[0] == 'i'; }
int ResetIcon(unsigned storage) { return storage < 255; }
)";

// What a method returns and answers.
std::pair<int, int64_t> Do(Volume& volume, int32_t method, std::vector<int64_t> values) {
  const auto count = static_cast<int32_t>(values.size());
  std::vector<int32_t> lengths(values.size() + 1);
  values.push_back(-1);
  const int result =
      TarnConnect_TARN_Do(volume.Object(), method, count, values.data(), lengths.data(), nullptr);
  return {result, values.back()};
}
int64_t Text(const char* text) {
  return reinterpret_cast<intptr_t>(text);
}

}  // namespace

TEST_CASE("an application gives its volume an icon") {
  TestMachine machine;
  std::ofstream(machine.Host("module.c")) << kModule;
  const std::string module = machine.Host("Windows/System32/tarnShellHelper24.dll");
  REQUIRE(std::system(("cc -shared -fPIC -o " + module + " " + machine.Host("module.c")).c_str()) == 0);
  constexpr uint32_t kOldestAllowed = 9035 << 16;
  bool restart = false;
  REQUIRE(
      DsiInstallDriver(u"tarn24",
                       Installation(TarnMangleProductGuid(u"{7D1A5C2E-93F4-4B0B-8C61-52E0A6D3B914}").text(),
                                    machine.Binary("tarn24.sys", kOldestAllowed)),
                       &restart));
  Volume volume([](int64_t, int32_t, int32_t, int64_t*, int32_t*) { return 0; }, nullptr);
  using Answer = std::pair<int, int64_t>;
  const int64_t icon = Text("C:\\module.c"), product = Text(kProduct), id = Text("icon");
  CHECK(Do(volume, TARN_Method_InstallIcon, {Text("C:\\no.ico"), product, id}) == Answer(2, 0));
  CHECK(Do(volume, TARN_Method_InstallIcon, {icon, product, Text("?")}) == Answer(87, 0));
  CHECK(Do(volume, TARN_Method_IsIconInstalled, {id}) == Answer(0, 0));
  CHECK(Do(volume, TARN_Method_InstallIcon, {icon, product, id}) == Answer(0, 1));
  CHECK(Do(volume, TARN_Method_InstallIcon, {icon, product, id}) == Answer(0, 0));  // it was there
  CHECK(Do(volume, TARN_Method_IsIconInstalled, {id}) == Answer(0, 1));

  CHECK(Do(volume, TARN_Method_SetIcon, {id}).first == 614);
  REQUIRE(volume.Call(TARN_Method_CreateStorage, {}) == 0);
  CHECK(Do(volume, TARN_Method_SetIcon, {id}).first == 0);
  CHECK(Do(volume, TARN_Method_ResetIcon, {}).first == 0);
  CHECK(volume.Call(TARN_Method_DeleteStorage, {1}) == 0);
  CHECK(Do(volume, TARN_Method_UninstallIcon, {product, id}) == Answer(0, 1));
  CHECK(Do(volume, TARN_Method_UninstallIcon, {product, id}) == Answer(1168, 0));
  std::filesystem::remove(module);
  CHECK(Do(volume, TARN_Method_IsIconInstalled, {id}) == Answer(0, 0));
}

TEST_CASE("the state and version of each module") {
  TestMachine machine;
  const std::u16string guid = u"{1}";
  TarnModuleStatus status;
  CHECK_FALSE(TarnGetModuleStatus(guid, 0x4, &status));
  CHECK_FALSE(TarnGetModuleStatus(u"", kDriverModule, &status));
  for (uint32_t module : {kBusModule, kDriverModule, kShellModule}) {
    CAPTURE(module);
    REQUIRE(TarnGetModuleStatus(guid, module, &status));
    CHECK_FALSE(status.is_installed);
  }
  bool restart = false;
  REQUIRE(
      DsiInstallDriver(u"tarn24", Installation(u"tarn24-{1}", machine.Binary("tarn24.sys", 5)), &restart));
  REQUIRE(DsiInstallDriver(u"tarnpnpbus", Installation(u"tarn24-{1}", machine.Binary("tarnpnpbus.sys", 6)),
                           &restart));
  machine.Binary("Windows/System32/tarnShellHelper24.dll", 7);
  struct {
    uint32_t module, version, state;
  } rows[] = {{kBusModule, 6, 4}, {kDriverModule, 5, 4}, {kShellModule, 7, 0}};
  for (auto& row : rows) {
    CAPTURE(row.module);
    REQUIRE(TarnGetModuleStatus(guid, row.module, &status));
    CHECK(status.is_installed);
    CHECK(status.version == (0x00180000'00000000 | row.version));
    CHECK(status.state == row.state);
  }
}
