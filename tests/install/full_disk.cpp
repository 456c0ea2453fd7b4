// Every change of files in the installation of a second product fails once: the first one keeps its driver.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "install/test_product.h"
#include "platform/errors.h"
#include "platform/files/faults.h"
#include "platform/files/machine.h"
#include "tarnapi/install.h"
#include "tarnapi/storage.h"

using namespace tarn;

TEST_CASE("a full disk costs no other product its driver") {
  constexpr uint32_t kAll = kBusModule | kDriverModule | kShellModule;
  TestMachine machine;
  TestProduct product(machine);
  const std::u16string first = product.UnsignedCabinet(1), second = product.UnsignedCabinet(2);
  constexpr uint32_t kFlags = TarnInstallFlag::kSkipSignerCheck | TarnInstallFlag::kOverwriteSameVersion;
  uint32_t restart = 0;
  REQUIRE(TarnInstall(first, u"{1}", u"", kFlags, kAll, &restart));
  bool has_failed = true;
  for (int number = 0; has_failed; ++number) {
    CAPTURE(number);
    {
      const platform::FailingFileChange full_disk(number);
      const int error = ErrorUnless(TarnInstall(second, u"{2}", u"", kFlags, kAll, &restart));
      has_failed = full_disk.HasFailed();
      // A claim that could not be written shows only when the service is looked up.
      const bool is_told =
          error == platform::SystemError::kDiskFull || error == DriverError::kDriverNotInstalled;
      CHECK((error == 0 || (has_failed && is_told)));
    }
    CHECK(std::filesystem::is_empty(machine.Host("Windows/Temp")));
    platform::Machine::Restart();
    CHECK(platform::IsDriverRunning(u"tarn24"));
    for (uint32_t module : {kBusModule, kDriverModule, kShellModule}) {
      TarnModuleStatus status;
      REQUIRE(TarnGetModuleStatus(u"{1}", module, &status));
      CHECK(status.is_installed);
    }
    if (TarnInitialize(u"{2}")) CHECK(TarnUninstall(second, u"{2}", u"", kFlags, &restart));
  }
}
