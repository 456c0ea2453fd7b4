// Every change of files in the installation of a second product fails once: the first one keeps its driver.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "install/test_product.h"
#include "platform/errors.h"
#include "platform/files/faults.h"
#include "platform/system/machine.h"
#include "tarnapi/install.h"
#include "tarnapi/storage.h"

using namespace tarn;

TEST_CASE("a full disk costs no other product its driver") {
  constexpr uint32_t kAll = kBusModule | kDriverModule | kShellModule;
  TestMachine machine;
  TestProduct product(machine);
  const std::u16string first = product.UnsignedCabinet(1), second = product.UnsignedCabinet(2);
  setenv("TMPDIR", machine.Host("tmp").c_str(), 1);
  std::filesystem::create_directories(machine.Host("tmp"));
  uint32_t restart = 0;
  for (int number = 0;; ++number) {
    CAPTURE(number);
    REQUIRE(TarnInstall(first, u"{1}", u"", TarnInstallFlag::kSkipSignerCheck, kAll, &restart));
    bool is_done, has_failed;
    int error;
    {
      const platform::FailingFileChange full_disk(number);
      is_done = TarnInstall(second, u"{2}", u"", TarnInstallFlag::kSkipSignerCheck, kAll, &restart);
      error = platform::GetLastError();
      has_failed = full_disk.HasFailed();
    }
    // A claim that could not be written shows only when the service is looked up.
    if (!is_done && error != DriverError::kDriverNotInstalled)
      CHECK(error == platform::SystemError::kDiskFull);
    CHECK(std::filesystem::is_empty(machine.Host("tmp")));
    platform::Machine::Restart();
    TarnModuleStatus status;
    REQUIRE(TarnGetModuleStatus(u"{1}", kDriverModule, &status));
    CHECK(status.is_installed);
    CHECK(platform::IsDriverRunning(u"tarn24"));
    REQUIRE(TarnGetModuleStatus(u"{1}", kShellModule, &status));
    CHECK(status.is_installed);
    if (!has_failed) break;
    for (const char16_t* name : {u"{1}", u"{2}"})
      if (TarnInitialize(name))
        (void)!TarnUninstall(first, name, u"", TarnInstallFlag::kSkipSignerCheck, &restart);
    CHECK_FALSE(Exists(u"tarn24"));
  }
  unsetenv("TMPDIR");
}
