#include "drvsuplib/install/bus_device.h"

#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/claims.h"
#include "drvsuplib/install/device_instances.h"
#include "drvsuplib/install/inf.h"
#include "install/test_inf.h"
#include "platform/driver/bus/storage.h"
#include "platform/driver/test_storage.h"
#include "platform/files/machine.h"

using namespace tarn;
using platform::Machine;

namespace {

const std::u16string kFirst = u"tarn24-{1}", kSecond = u"tarn24-{2}";

uint32_t DeviceCount() {
  uint32_t count = 0;
  return DsGetDeviceInstancesCount({kBusHardwareId}, &count) ? count : 99;
}

}  // namespace

TEST_CASE("the bus has a device for each product, and goes with the last one") {
  TestMachine machine;
  const std::u16string inf = BusInf(machine, "cab", 1);
  bool restart = false;
  REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));
  CHECK_FALSE(restart);
  CHECK(DeviceCount() == 1);
  CHECK(DsAreDeviceInstancesStarted({kBusHardwareId}));
  CHECK(platform::IsBusRunning());
  std::u16string copy;
  REQUIRE(DsGetInstalledInfFileNameByHardwareId(kBusHardwareId, &copy));
  CHECK(copy == u"C:\\Windows\\inf\\oem0.inf");
  Machine::Restart();
  CHECK(DsAreDeviceInstancesStarted({kBusHardwareId}));
  REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));  // nothing is new
  CHECK_FALSE(restart);
  CHECK(DeviceCount() == 1);
  REQUIRE(DsInstallInfDevice(inf, kSecond, false, &restart));
  CHECK(restart);  // its service was there before
  CHECK(DeviceCount() == 2);

  restart = false;
  REQUIRE(DsUninstallInfDevice(inf, kFirst, false, true, &restart));
  CHECK(Exists(kBusService));
  REQUIRE(DsUninstallInfDevice(inf, kSecond, false, true, &restart));
  CHECK_FALSE(Exists(kBusService));
  CHECK(DeviceCount() == 0);
  CHECK(machine.Files().empty());
  CHECK_FALSE(restart);
}

TEST_CASE("the INF says where the driver lies, and the old one runs on when the new one isn't there") {
  TestMachine machine;
  std::string text = BusInfText();
  const std::string other = "elsewhere.sys", driver = "tarnpnpbus.sys";
  text.replace(text.find(other), other.size(), driver);
  const std::u16string inf = BusInf(machine, "cab", 1, text);
  machine.Binary("cab/medium/sub/" + driver, 2);
  bool restart = false;
  REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));
  CHECK(VersionOf(kBusService) == 2);
  std::filesystem::remove(machine.Host("cab/medium/sub/" + driver));
  CHECK_FALSE(DsInstallInfDevice(inf, kSecond, true, &restart));
  CHECK(platform::GetLastError() == platform::SystemError::kFileNotFound);
  CHECK(DeviceCount() == 1);
  CHECK(DsAreDeviceInstancesStarted({kBusHardwareId}));
}

TEST_CASE("a bus in use goes at the restart") {
  TestMachine machine;
  const std::u16string inf = BusInf(machine, "cab", 1);
  bool restart = false;
  REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));
  {
    const platform::StubbornService stubborn(kBusService);
    REQUIRE(DsUninstallInfDevice(inf, kFirst, false, true, &restart));
    CHECK(restart);
    CHECK_FALSE(DsInstallInfDevice(inf, kFirst, false, &restart));
    CHECK(platform::GetLastError() == platform::ServiceError::kMarkedForDelete);
  }
  Machine::Restart();
  CHECK_FALSE(Exists(kBusService));
  CHECK(DeviceCount() == 0);
  CHECK(machine.Files().empty());
  REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));
  CHECK(platform::IsBusRunning());
}

TEST_CASE("a removal can take the claims of a product's older versions along") {
  TestMachine machine;
  const std::u16string inf = BusInf(machine, "cab", 1);
  bool restart = false;
  for (const char16_t* product : {u"tarn22-{a}", u"tarn22-{b}", u"tarn24-{a}"})
    REQUIRE(DsInstallInfDevice(inf, product, false, &restart));
  REQUIRE(DsUninstallInfDevice(inf, u"tarn24-{a}", true, false, &restart));
  uint32_t claims = 0;
  CHECK((DsGetDriverInstallationGuidCount(kBusService, &claims) && claims == 2));
  CHECK_FALSE(DsDoesDriverInstallationGuidExist(kBusService, u"tarn22-{a}"));
}

TEST_CASE("one class of devices is refused, in lower case") {
  TestMachine machine;
  bool restart = false;
  const std::string text = BusInfText("1/1/2026,1.0", "{4d36e97d-e325-11ce-bfc1-08002be10318}");
  CHECK_FALSE(DsInstallInfDevice(BusInf(machine, "cab", 1, text), kFirst, false, &restart));
  CHECK(platform::GetLastError() == NetworkError::kBadDevice);
}

TEST_CASE("only a very old bus that nobody shares is sent a storage") {
  struct {
    uint32_t high, low;
    bool is_shared;
    size_t storages;
  } cases[] = {{0x10000, 3, false, 1}, {0x10000, 4, false, 0}, {0x10001, 3, false, 0}, {0x10000, 3, true, 0}};
  for (auto& c : cases) {
    CAPTURE(c.high);
    CAPTURE(c.low);
    TestMachine machine;
    const std::u16string inf = BusInf(machine, "cab", 1);
    std::fstream file(machine.Host("cab/tarnpnpbus.sys"), std::ios::in | std::ios::out | std::ios::binary);
    const uint32_t version[] = {c.high, c.low};
    file.seekp(-static_cast<int>(sizeof version), std::ios::end);
    file.write(reinterpret_cast<const char*>(version), sizeof version);
    file.close();
    bool restart = false;
    REQUIRE(DsInstallInfDevice(inf, kFirst, false, &restart));
    if (c.is_shared) REQUIRE(DsSetDriverInstallationGuid(kBusService, kSecond));
    CHECK(DsCreatePnpBusDevice(kFirst));
    const auto storages = platform::driver::AllStorages();
    CHECK(storages.size() == c.storages);
    for (const auto& storage : storages)
      CHECK(platform::driver::OpenBusDevice().Send(0x2A2008,
                                                   platform::driver::Bytes().Add(storage->index())) == 0);
  }
}
