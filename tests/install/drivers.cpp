// One driver for several products: who has it, which version, and what a restart is needed for.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/bus_device.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/driver.h"
#include "drvsuplib/install/product.h"
#include "drvsuplib/misc/silolib.h"
#include "install/test_inf.h"
#include "platform/driver/bus/control_device.h"
#include "platform/files/in_use.h"
#include "platform/files/machine.h"
#include "platform/threads/sleep.h"

using namespace tarn;
using platform::Machine;

namespace {

const std::u16string kService = u"tarn24", kFirst = u"tarn24-{1}", kSecond = u"tarn24-{2}";

bool Install(const std::u16string& product, const std::u16string& source, bool* restart,
             bool overwrite = false) {
  return DsiInstallDriver(kService, Installation(product, source, overwrite), restart);
}

bool Uninstall(const std::u16string& product, bool* restart) {
  return DsiUninstallDriver(kService, product, nullptr, restart);
}

}  // namespace

TEST_CASE("two products share a driver, and the last one takes it with it") {
  TestMachine machine;
  const std::u16string old_driver = machine.Binary("old/tarn24.sys", 1),
                       driver = machine.Binary("tarn24.sys", 2);
  const std::set<std::string> files = machine.Files();
  bool restart = false;
  REQUIRE(Install(kFirst, driver, &restart));
  REQUIRE(Install(kSecond, old_driver, &restart));
  CHECK(platform::IsDriverRunning(kService));
  CHECK(VersionOf(kService) == 2);  // the older one changed nothing
  std::u16string file;
  CHECK(DsGetServiceImageName(kService, &file));
  CHECK((file == kInstalledDriver));

  REQUIRE(Uninstall(kFirst, &restart));
  CHECK(platform::IsDriverRunning(kService));
  REQUIRE(Uninstall(kSecond, &restart));
  CHECK_FALSE(Exists(kService));
  CHECK(machine.Files() == files);
  CHECK(PendingCount() == 0);
  CHECK_FALSE(restart);
}

TEST_CASE("which binary stays") {
  struct {
    uint32_t installed, next;
    bool overwrite;
    uint32_t stays;
  } cases[] = {{2, 3, false, 3}, {2, 1, false, 2}, {2, 1, true, 2}, {3, 3, false, 3}};
  for (auto& c : cases) {
    CAPTURE(c.next);
    TestMachine machine;
    bool restart = false;
    REQUIRE(Install(kFirst, machine.Binary("a/tarn24.sys", c.installed), &restart));
    REQUIRE(Install(kFirst, machine.Binary("b/tarn24.sys", c.next), &restart, c.overwrite));
    CHECK(VersionOf(kService) == c.stays);
    CHECK_FALSE(restart);
  }
}

TEST_CASE("a driver that won't stop is updated, removed and installed again at the restart") {
  TestMachine machine;
  const std::u16string first = machine.Binary("a/tarn24.sys", 1), second = machine.Binary("b/tarn24.sys", 2);
  bool restart = false;
  REQUIRE(Install(kFirst, first, &restart));
  REQUIRE_FALSE(restart);
  for (platform::FileUse use : {platform::FileUse::kLoaded, platform::FileUse::kFixed}) {
    CAPTURE(static_cast<int>(use));
    const platform::StubbornService stubborn(kService);
    platform::MarkFile(kInstalledDriver, use);
    restart = false;
    REQUIRE(Install(kFirst, second, &restart, true));
    CHECK(restart);
    REQUIRE(Uninstall(kFirst, &restart));
    CHECK_FALSE(DsDoesDriverInstallationGuidExist(kService, kFirst));
    REQUIRE(Install(kFirst, second, &restart));
    Machine::Restart();
    CHECK(platform::IsDriverRunning(kService));
    CHECK(VersionOf(kService) == 2);
    CHECK(PendingCount() == 0);
  }
  {
    const platform::StubbornService stubborn(kService);
    REQUIRE(Uninstall(kFirst, &restart));
  }
  Machine::Restart();
  CHECK_FALSE(Exists(kService));
  CHECK(machine.Files().empty());
}

TEST_CASE("a driver goes on as long as volumes stand on it") {
  TestMachine machine;
  bool restart = false;
  REQUIRE(Install(kFirst, machine.Binary("tarn24.sys", 1), &restart));
  platform::CountStorages(1);
  CHECK(platform::StopService(kService) != 0);
  CHECK(platform::IsDriverRunning(kService));
  platform::CountStorages(-1);
  CHECK(platform::StopService(kService) == 0);
}

TEST_CASE("products in one folder have services of their own and one file") {
  TestMachine machine;
  const ProductId products[] = {ProductId(kFirst, u"tarn24"), ProductId(kSecond, u"tarn24")};
  bool restart = false;
  for (const ProductId& product : products) {
    DriverInstallation module = Installation(product.text(), machine.Binary("new/tarn24.sys", 1));
    module.directory = u"C:\\app";
    std::filesystem::create_directories(machine.Host("app"));
    REQUIRE(DsiProcessDriverModule(ModuleMode::kInstall, 0, {}, product, module, &restart));
  }
  CHECK(Exists(u"tarn24-0"));
  CHECK(Exists(u"tarn24-1"));
  auto remove = [&](const ProductId& product) {
    return DsiProcessDriverModule(ModuleMode::kRemove, RemovalFlag::kCurrentVersion, {}, product,
                                  Installation(product.text(), u"C:\\new\\tarn24.sys"), &restart);
  };
  REQUIRE(remove(products[0]));
  CHECK_FALSE(Exists(u"tarn24-0"));
  CHECK(std::filesystem::exists(machine.Host("app/tarn24.sys")));
  REQUIRE(remove(products[1]));
  CHECK_FALSE(Exists(u"tarn24-1"));
  Machine::Restart();
  CHECK_FALSE(std::filesystem::exists(machine.Host("app/tarn24.sys")));
}

TEST_CASE("a removal takes the product's older versions along") {
  TestMachine machine;
  bool restart = false;
  const ModuleList older = {u"tarn22", u"tarn20"};
  REQUIRE(
      DsiInstallDriver(u"tarn22", Installation(u"tarn22-{1}", machine.Binary("tarn22.sys", 1)), &restart));
  REQUIRE(Install(kFirst, machine.Binary("tarn24.sys", 1), &restart));
  REQUIRE(DsiProcessDriverModule(ModuleMode::kRemove, RemovalFlag::kOlderVersions, older,
                                 ProductId(kFirst, u"tarn24"), Installation(kFirst, u"C:\\tarn24.sys"),
                                 &restart));
  CHECK_FALSE(Exists(u"tarn22"));
  CHECK(Exists(kService));
}

TEST_CASE("a full disk costs nobody his driver") {
  TestMachine machine;
  bool restart = false;
  REQUIRE(Install(kFirst, machine.Binary("a/tarn24.sys", 1), &restart));
  CHECK_FALSE(Install(kSecond, u"C:\\missing\\tarn24.sys", &restart));
  CHECK(platform::GetLastError() == platform::SystemError::kFileNotFound);
  std::filesystem::remove_all(machine.Host("a/tarn24.sys"));
  CHECK(platform::IsDriverRunning(kService));
}

TEST_CASE("counted installations have a counter in common") {
  TestMachine machine;
  const std::u16string driver = machine.Binary("tarn24.sys", 1), counted(kCountedInstallation);
  bool restart = false;
  uint32_t count = 0;
  REQUIRE(Install(counted, driver, &restart));
  REQUIRE(Install(counted, driver, &restart));
  CHECK((DsGetInstallationCounter(kService, &count) && count == 2));
  REQUIRE(Uninstall(counted, &restart));
  CHECK((DsGetInstallationCounter(kService, &count) && count == 1));
  REQUIRE(Uninstall(counted, &restart));
  CHECK_FALSE(Exists(kService));
}

TEST_CASE("the status of a driver, also of one that other products have") {
  TestMachine machine;
  bool restart = false;
  DriverStatus status;
  REQUIRE(DsGetInfDeviceInfo(kService, kFirst, &status));
  CHECK_FALSE(status.is_installed);
  REQUIRE(Install(kFirst, machine.Binary("tarn24.sys", 7), &restart));
  REQUIRE(DsGetInfDeviceInfo(kService, kFirst, &status));
  CHECK(status.is_installed);
  CHECK(status.service.state == platform::ServiceState::kRunning);
  CHECK(status.version == 0x00180000'00000007);
  REQUIRE(DsGetInfDeviceInfo(kService, kSecond, &status));
  CHECK_FALSE(status.is_installed);
  CHECK_FALSE(DsGetInfDeviceInfo(kService, u"", &status));
}

TEST_CASE("in a container drivers are left alone") {
  using platform::driver::DriverState;
  const DriverState before = platform::driver::GetDriverState();
  struct {
    bool has_silos;
    platform::Guid silo;
    bool installs;
  } cases[] = {{true, {7}, false}, {true, {}, true}, {false, {7}, true}};
  for (auto& c : cases) {
    CAPTURE(c.installs);
    TestMachine machine;
    const std::u16string inf = BusInf(machine, "cab", 1);
    bool restart = false;
    REQUIRE(Install(kFirst, machine.Binary("tarn24.sys", 1), &restart));
    REQUIRE(SiloLibOpenControlDevice(kService));
    DriverState state = before;
    state.has_silos = c.has_silos;
    state.current_silo = c.silo;
    platform::driver::SetDriverState(state);
    CHECK(DsiProcessDriverModule(ModuleMode::kInstall, 0, {}, ProductId(kSecond, kService),
                                 Installation(kSecond, u"C:\\tarn24.sys"), &restart));
    CHECK(DsDoesDriverInstallationGuidExist(kService, kSecond) == c.installs);
    CHECK(DsInstallInfDevice(inf, kSecond, false, &restart));
    CHECK(Exists(kBusService) == c.installs);
  }
  platform::driver::SetDriverState(before);
}

TEST_CASE("a driver gets its parameters while it is stopped, and has to be the right one") {
  TestMachine machine;
  DriverInstallation installation = Installation(kFirst, machine.Binary("tarn24.sys", 1));
  installation.marker = "a driver";
  bool restart = false;
  for (const char16_t* text : {u"first", u"second"}) {
    installation.parameters = {{u"Name", platform::RegistryText(text)}};
    REQUIRE(DsiInstallDriver(kService, installation, &restart));
    platform::RegistryValue value;
    REQUIRE(DsGetServiceParameter(kService, u"Name", &value));
    CHECK(value.Text() == text);
    CHECK(platform::IsDriverRunning(kService));
  }
  CHECK_FALSE(restart);
  installation.marker = "another driver";
  CHECK_FALSE(DsiInstallDriver(kService, installation, &restart));
  CHECK(platform::GetLastError() == kBadDriver);
}
