// Installers in several threads of one process, while others use the driver.
#include <doctest/doctest.h>

#include <atomic>
#include <thread>

#include "drvsuplib/install/claims.h"
#include "install/test_machine.h"

using namespace tarn;

TEST_CASE("threads install and remove their products beside each other") {
  constexpr int kThreads = 4, kRounds = 5;
  const std::u16string service = u"tarn24", steady = u"tarn24-{0}";
  TestMachine machine;
  const std::u16string driver = machine.Binary("tarn24.sys", 1);
  bool restart = false;
  REQUIRE(DsiInstallDriver(service, Installation(steady, driver), &restart));
  std::atomic<bool> is_over = false;
  std::atomic<int> failures = 0;
  std::thread user([&] {
    while (!is_over) failures += !platform::IsDriverRunning(service);
  });
  std::vector<std::thread> installers;
  for (int i = 1; i <= kThreads; ++i)
    installers.emplace_back([&, product = u"tarn24-" + std::u16string(1, static_cast<char16_t>(u'0' + i))] {
      bool needs_restart = false;
      for (int round = 0; round < kRounds; ++round) {
        failures += !DsiInstallDriver(service, Installation(product, driver), &needs_restart);
        failures += !DsiUninstallDriver(service, product, nullptr, &needs_restart);
      }
    });
  for (std::thread& thread : installers) thread.join();
  is_over = true;
  user.join();
  CHECK(failures == 0);
  uint32_t claims = 0;
  CHECK((DsGetDriverInstallationGuidCount(service, &claims) && claims == 1));
}
