// Routines that the installer itself doesn't call.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/file_identity.h"
#include "drvsuplib/install/uncalled/elevated.h"
#include "drvsuplib/install/uncalled/network_provider.h"
#include "drvsuplib/install/uncalled/resource_cabinet.h"
#include "drvsuplib/install/uncalled/routines.h"
#include "install/test_product.h"
#include "platform/files/in_use.h"
#include "platform/modules/resources.h"
#include "platform/modules/shell32.h"

using namespace tarn;
using platform::RegistryText;
using platform::SystemError;

namespace {

const std::u16string kService = u"tarn24", kProduct = u"tarn24-{1}";

void InstallFor(TestMachine& machine, const std::u16string& product) {
  bool restart = false;
  REQUIRE(DsInstallDriver(kService, Installation(product, machine.Binary("tarn24.sys", 1)), &restart));
}

}  // namespace

TEST_CASE("files: their identity, their contents, their end") {
  TestMachine machine;
  const std::u16string driver = machine.Binary("a/tarn24.sys", 1), other = machine.Binary("b/tarn24.sys", 1);
  CHECK(DsIsSameFile(driver, u"c:\\A\\TARN24.sys"));
  CHECK_FALSE(DsIsSameFile(driver, other));
  CHECK(DsIsBinaryContainSignature(driver, "driver"));
  CHECK_FALSE(DsIsBinaryContainSignature(driver, "drivers"));
  CHECK(platform::GetLastError() == SystemError::kNotFound);
  CHECK(DsDeleteFile(driver));
  CHECK(DsDeleteFile(driver));
  platform::MarkFile(other.c_str(), platform::FileUse::kLoaded);
  CHECK_FALSE(DsDeleteFile(other));
}

TEST_CASE("what systems and cabinets have for old signatures") {
  TestMachine machine;
  CHECK_FALSE(DsIsSha2SigningSupported());
  CHECK_FALSE(DsHasSha1Subfolder(u"C:\\cab"));
  std::filesystem::create_directories(machine.Host("cab/i386/SHA1"));
  CHECK(DsHasSha1Subfolder(u"C:\\cab"));
}

TEST_CASE("installations with a product, or counted") {
  TestMachine machine;
  const DriverInstallation driver = Installation(u"", machine.Binary("tarn24.sys", 1));
  bool restart = false;
  uint32_t count = 0;
  CHECK_FALSE(DsInstallDriver(kService, driver, &restart));
  CHECK_FALSE(DsUninstallDriver(kService, u"", nullptr, &restart));
  REQUIRE(DsInstallDriverCounted(kService, driver, true, &restart));
  REQUIRE(DsInstallDriverCounted(kService, driver, false, &restart));
  CHECK((DsGetInstallationCounter(kService, &count) && count == 1));
  CHECK_FALSE(DsSetDriverLoadOrderGroup(std::u16string(65, u'a')));
  CHECK(platform::GetLastError() == 8348);
}

TEST_CASE("a product keeps values with its driver") {
  TestMachine machine;
  InstallFor(machine, kProduct);
  platform::RegistryValue value = RegistryText(u"as it was");
  REQUIRE(DsGetProductParameter(kService, kProduct, u"a", &value));
  CHECK(value.data == RegistryText(u"as it was").data);
  REQUIRE(DsSetProductParameter(kService, kProduct, u"a", RegistryText(u"b")));
  REQUIRE(DsGetProductParameter(kService, kProduct, u"a", &value));
  CHECK(value.data == RegistryText(u"b").data);
  CHECK_FALSE(DsSetProductParameter(kService, u"tarn24-{2}", u"a", value));
}

TEST_CASE("names from and for INF files") {
  TestMachine machine;
  const std::u16string inf = BusInf(machine, "cab", 1);
  std::u16string text;
  REQUIRE(DsGetInfLegacyDriverServiceName(inf, 0, &text));
  CHECK(text == u"tarn23");
  REQUIRE(DsGetInfLegacyDriverServiceName(inf, 1, &text));
  CHECK(text == u"tarn.2");
  CHECK_FALSE(DsGetInfLegacyDriverServiceName(inf, 2, &text));
  CHECK(platform::GetLastError() == SystemError::kFileNotFound);
  REQUIRE(DsComposeWindowsInfPath(inf, &text));
  CHECK(text == u"C:\\Windows\\INF\\tarnpnpbus.inf");
  CHECK_FALSE(DsComposeWindowsInfPath(u"tarn.inf", &text));
  REQUIRE(DsComposeVersionedInfName(inf, u"C:\\x", &text));
  CHECK(text == u"C:\\x\\tarnpnpbus24.inf");
}

TEST_CASE("the service beside a module") {
  TestMachine machine;
  InstallFor(machine, kProduct);
  std::u16string service;
  REQUIRE(DsGetInstalledHelperDllServiceName(kService, u"c:\\windows\\SYSTEM32\\a.dll", &service));
  CHECK(service == kService);
  CHECK_FALSE(DsGetInstalledHelperDllServiceName(kService, u"C:\\a.dll", &service));
  CHECK_FALSE(DsGetInstalledHelperDllServiceName(u"tarn2", u"C:\\Windows\\System32\\a.dll", &service));
}

TEST_CASE("network providers are asked in an order") {
  constexpr std::u16string_view kOrder = u"SYSTEM\\CurrentControlSet\\Control\\NetworkProvider\\Order";
  TestMachine machine;
  InstallFor(machine, kProduct);
  struct {
    const char16_t *before, *with, *after;
  } cases[] = {
      {u"a,b", u"tarn24,a,b", u"a,b"}, {u"a,TARN24,b", u"a,TARN24,b", u"a,b"}, {u"", u"tarn24,", u""}};
  for (auto& c : cases) {
    platform::RegistryValue value;
    REQUIRE(platform::RegistryWrite(kOrder, u"ProviderOrder", RegistryText(c.before)) == 0);
    REQUIRE(DsInstallNetworkProviderDll({.service = kService, .module = u"C:\\np.dll"}));
    REQUIRE(platform::RegistryRead(kOrder, u"ProviderOrder", &value) == 0);
    CHECK(value.data == RegistryText(c.with).data);
    REQUIRE(DsUninstallNetworkProviderDll(kService, kProduct));
    REQUIRE(platform::RegistryRead(kOrder, u"ProviderOrder", &value) == 0);
    CHECK(value.data == RegistryText(c.after).data);
  }
}

TEST_CASE("a module is registered with other rights, and says how it went") {
  TestMachine machine;
  uint32_t result = 0;
  CHECK_FALSE(RunRegSvr32Process(u"/n", &result));
  CHECK(platform::GetLastError() == SystemError::kFileNotFound);
  bool answers = true;
  platform::TestProgram program(u"C:\\Windows\\System32\\regsvr32.exe",
                                [&](const std::u16string& verb, const std::u16string& parameters) {
                                  CHECK((verb == u"runas" && parameters == u"/n"));
                                  if (answers) CHECK(DsSetHelperDllInstallResult(3010));
                                  return 5;
                                });
  REQUIRE(RunRegSvr32Process(u"/n", &result));
  CHECK(result == 3010);
  answers = false;
  REQUIRE(RunRegSvr32Process(u"/n", &result));
  CHECK(result == 5);
  CHECK_FALSE(DsSetHelperDllInstallResult(0));
}

TEST_CASE("a program installs the cabinet that it carries, and writes to nobody's file") {
  TestMachine machine;
  TestProduct product(machine);
  CabModules modules = {.product = ProductId(kProduct, kService),
                        .modules = {u"tarn24.sys"},
                        .driver_file = u"tarn24.sys",
                        .skip_signer_check = true};
  uint32_t restart = 0;
  CHECK_FALSE(DsInstallCabFromResource(7, modules, {}, &restart));
  CHECK(platform::GetLastError() == platform::kNoSuchResource);
  product.UnsignedCabinet(1);
  std::ifstream cabinet(machine.Host("maker/1u.cab"), std::ios::binary);
  const std::string bytes(std::istreambuf_iterator<char>(cabinet), {});
  const platform::TestResource resource(7, std::u16string(platform::kRawData), {bytes.begin(), bytes.end()});
  std::ofstream(machine.Host("precious")) << "mine";
  const std::string name = machine.Host("Windows/Temp/{00000000-0000-0000-0000-000000000000}.cab");
  std::filesystem::create_symlink(machine.Host("precious"), name);
  REQUIRE(DsInstallCabFromResource(7, modules, {}, &restart));
  CHECK(platform::IsDriverRunning(kService));
  CHECK(std::filesystem::file_size(machine.Host("precious")) == 4);
  CHECK_FALSE(std::filesystem::exists(std::filesystem::symlink_status(name)));
}
