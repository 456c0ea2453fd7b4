// The way of a whole installation: from a cabinet to drivers, devices and modules, and back.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/cabinet.h"
#include "drvsuplib/install/install_cab.h"
#include "install/test_product.h"
#include "platform/files/in_use.h"
#include "platform/files/machine.h"
#include "platform/system/tokens.h"
#include "tarnapi/control.h"
#include "tarnapi/install.h"
#include "tarnapi/storage.h"

using namespace tarn;
using platform::Machine;
using platform::SystemError;

namespace {

const std::u16string kService = u"tarn24", kFirst = u"{1}", kSecond = u"{2}";
constexpr uint32_t kAll = kBusModule | kDriverModule | kShellModule;

class CompanionLog {
 public:
  explicit CompanionLog(const TestMachine& machine) : path_(machine.Host("companion.log")) {
    setenv("COMPANION_LOG", path_.c_str(), 1);
  }
  ~CompanionLog() {
    unsetenv("COMPANION_LOG");
    unsetenv("COMPANION_RESULT");
  }
  std::string Text() const {
    std::ifstream file(path_);
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  const std::string path_;
};

bool Remove(const std::u16string& cabinet, const std::u16string& product, uint32_t* restart,
            const std::u16string& directory = {}) {
  return TarnInitialize(product.c_str()) &&
         TarnUninstall(cabinet, product, directory, TarnInstallFlag::kSkipSignerCheck, restart);
}

bool IsInstalled(const std::u16string& product, uint32_t module, uint32_t version) {
  TarnModuleStatus status;
  REQUIRE(TarnGetModuleStatus(product, module, &status));
  return status.is_installed && static_cast<uint32_t>(status.version) == version;
}

}  // namespace

TEST_CASE("two products come and go, and nothing is left") {
  TestMachine machine;
  TestProduct product(machine);
  const CompanionLog log(machine);
  const std::u16string first = product.Cabinet(1), second = product.Cabinet(2);
  const std::set<std::string> before = Snapshot(machine);
  uint32_t restart = 0;
  REQUIRE(TarnInstall(first, kFirst, u"", 0, kAll, &restart));
  CHECK(restart == 0);
  for (uint32_t module : {kBusModule, kDriverModule, kShellModule}) CHECK(IsInstalled(kFirst, module, 1));
  CHECK(TarnServiceName() == kService);
  uint32_t start_type = 9;
  CHECK((DsGetDriverStartType(kService, &start_type) && start_type == 0));  // as its INF says
  CHECK(std::filesystem::exists(machine.Host("Windows/SysWOW64/tarnShellHelper24.dll")));
  {
    const platform::StubbornService in_use(kService);
    REQUIRE(TarnInstall(second, kFirst, u"", 0, kAll, &restart));
    CHECK((restart & kDriverModule) != 0);
  }
  Machine::Restart();
  for (uint32_t module : {kBusModule, kDriverModule, kShellModule}) CHECK(IsInstalled(kFirst, module, 2));

  REQUIRE(TarnInstall(first, kSecond, u"", 0, kAll, &restart));
  CHECK(IsInstalled(kSecond, kDriverModule, 2));
  REQUIRE(Remove(first, kFirst, &restart));
  CHECK(IsInstalled(kSecond, kDriverModule, 2));
  CHECK(IsInstalled(kSecond, kShellModule, 2));
  REQUIRE(Remove(first, kSecond, &restart));
  CHECK(restart == 0);
  CHECK(Differences(before, Snapshot(machine)) == "");
  CHECK(log.Text() == "install tarn24-{1}\ninstall tarn24-{1}\ninstall tarn24-{2}\nremove tarn24-{2}\n");
}

TEST_CASE("each module's need for a restart has its bit, and a companion may ask for one") {
  TestMachine machine;
  TestProduct product(machine);
  const CompanionLog log(machine);
  const std::u16string cabinet = product.UnsignedCabinet(1);
  setenv("COMPANION_RESULT", "0x80070BC2", 1);  // 3010
  uint32_t restart = 0;
  REQUIRE(TarnInstall(cabinet, kFirst, u"", TarnInstallFlag::kSkipSignerCheck, kDriverModule | kShellModule,
                      &restart));
  CHECK(restart == kShellModule);
  const platform::StubbornService in_use(kService);
  REQUIRE(Remove(cabinet, kFirst, &restart));
  CHECK(restart == (kShellModule | kDriverModule));
}

TEST_CASE("an installation that fails is taken back") {
  TestMachine machine;
  TestProduct product(machine);
  const CompanionLog log(machine);
  const std::u16string cabinet = product.UnsignedCabinet(1);
  const std::set<std::string> before = Snapshot(machine);
  setenv("COMPANION_RESULT", "5", 1);
  uint32_t restart = 0;
  CHECK_FALSE(TarnInstall(cabinet, kFirst, u"", TarnInstallFlag::kSkipSignerCheck, kAll, &restart));
  CHECK(platform::GetLastError() == SystemError::kAccessDenied);
  CHECK(Differences(before, Snapshot(machine)) == "");
}

TEST_CASE("an older version makes way, with the companion that is named after it") {
  TestMachine machine;
  TestProduct product(machine);
  const CompanionLog log(machine);
  const std::u16string cabinet = product.UnsignedCabinet(1);
  const std::set<std::string> before = Snapshot(machine);
  bool driver_restart = false;
  REQUIRE(DsiInstallDriver(u"tarn22", Installation(u"tarn22-{1}", machine.Binary("old/tarn22.sys", 1)),
                           &driver_restart));
  for (const char* folder : {"System32", "SysWOW64"})
    std::ofstream(machine.Host("Windows/" + std::string(folder) + "/tarnShellHelper22.dll"))
        << CompanionCode();
  uint32_t restart = 0;
  const uint32_t flags = TarnInstallFlag::kRemoveOlderVersions | TarnInstallFlag::kSkipSignerCheck;
  REQUIRE(TarnInstall(cabinet, kFirst, u"", flags, kAll, &restart));
  CHECK(restart == kDriverModule);  // nobody answers for the older driver whether it may stop
  Machine::Restart();
  CHECK_FALSE(Exists(u"tarn22"));
  CHECK(log.Text() == "remove tarn22-{1}\ninstall tarn24-{1}\n");
  REQUIRE(Remove(cabinet, kFirst, &restart));
  CHECK(Differences(before, Snapshot(machine)) == "");
}

TEST_CASE("products in an installation directory, which the Windows directory can't be") {
  TestMachine machine;
  TestProduct product(machine);
  const std::u16string cabinet = product.UnsignedCabinet(1);
  uint32_t restart = 0;
  auto install = [&](const std::u16string& name, const std::u16string& directory) {
    return TarnInstall(cabinet, name, directory, TarnInstallFlag::kSkipSignerCheck,
                       kDriverModule | kShellModule, &restart);
  };
  REQUIRE(install(kFirst, u"C:\\apps\\one\\"));
  REQUIRE(install(kSecond, u"C:\\apps\\one"));
  CHECK(restart == kDriverModule);  // the file that both share was in use
  Machine::Restart();
  CHECK(Exists(u"tarn24-0"));
  CHECK(Exists(u"tarn24-1"));
  const std::string guest_module = machine.Host("apps/one/WOW64/tarnShellHelper24.dll");
  CHECK(std::filesystem::exists(guest_module));
  REQUIRE(Remove(cabinet, kFirst, &restart, u"C:\\apps\\one"));
  CHECK(std::filesystem::exists(machine.Host("apps/one/tarn24.sys")));
  CHECK(std::filesystem::exists(guest_module));
  REQUIRE(Remove(cabinet, kSecond, &restart, u"C:\\apps\\one"));
  CHECK(std::filesystem::is_empty(machine.Host("apps/one")));
  REQUIRE(install(kFirst, u"c:\\WINDOWS\\apps"));
  CHECK(std::filesystem::exists(machine.Host("Windows/System32/drivers/tarn24.sys")));
}

TEST_CASE("what an installation refuses before it touches anything") {
  TestMachine machine;
  TestProduct product(machine);
  const std::u16string cabinet = product.UnsignedCabinet(1);
  const std::set<std::string> before = Snapshot(machine);
  uint32_t restart = 0;
  auto error = [&](const std::u16string& path, const std::u16string& name) {
    return ErrorUnless(TarnInstall(path, name, u"", TarnInstallFlag::kSkipSignerCheck, kAll, &restart));
  };
  CHECK(error(cabinet, u"") == SystemError::kInvalidParameter);
  for (const char16_t* name : {u"..\\x", u"/x", u"a:b"})
    CHECK(error(cabinet, name) == SystemError::kInvalidParameter);
  const platform::Impersonation user(
      std::make_shared<platform::Token>(7, std::vector<platform::Privilege>()));
  CHECK(error(u"C:\\maker", kFirst) == SystemError::kFileNotFound);
  CHECK(error(cabinet, kFirst) == SystemError::kPrivilegeNotHeld);
  CHECK(Differences(before, Snapshot(machine)) == "");
}

TEST_CASE("an update without a product renews what is installed, and never removes it") {
  TestMachine machine;
  TestProduct product(machine);
  uint32_t restart = 0;
  REQUIRE(TarnInstall(product.UnsignedCabinet(1), kFirst, u"", TarnInstallFlag::kSkipSignerCheck, kAll,
                      &restart));
  CabModules update = {.cabinet = product.UnsignedCabinet(2),
                       .modules = {u"tarnpnpbus.inf", u"tarn24.sys"},
                       .driver_file = u"tarn24.sys",
                       .skip_signer_check = true};
  REQUIRE(DsInstallCab(update, {}, &restart));
  CHECK(IsInstalled(kFirst, kDriverModule, 2));
  CHECK(IsInstalled(kFirst, kBusModule, 2));
  update.modules = {u"missing.inf"};
  CHECK_FALSE(DsInstallCab(update, {}, &restart));
  CHECK(IsInstalled(kFirst, kDriverModule, 2));
}
