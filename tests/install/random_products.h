// The same with whole cabinets: random installations and removals of two products, in versions up and down, while drivers
// won't stop, and restarts. In the end each product that was installed last has everything, or the machine is as it was.
#pragma once

#include <optional>
#include <random>

#include "install/test_product.h"
#include "platform/errors.h"
#include "platform/files/machine.h"
#include "tarnapi/install.h"
#include "tarnapi/storage.h"

namespace tarn {

class RandomProducts {
 public:
  RandomProducts() {
    for (uint32_t version = 1; version <= kVersions; ++version)
      cabinets_.push_back(product_.UnsignedCabinet(version));
    before_ = Snapshot(machine_);
  }

  // Ends with a machine without products, ready for the next run.
  void Run(uint32_t seed, int steps) {
    random_.seed(seed);
    steps_.clear();
    CAPTURE(steps_);
    while (steps-- > 0) Step();
    Restart();
    for (const std::u16string& guid : installed_) {
      for (uint32_t module : {kBusModule, kDriverModule, kShellModule}) {
        TarnModuleStatus status;
        CAPTURE(module);
        REQUIRE(TarnGetModuleStatus(guid, module, &status));
        CHECK(status.is_installed);
        CHECK(static_cast<uint32_t>(status.version) == version_);
      }
      CHECK(platform::IsBusRunning());
    }
    while (!installed_.empty()) Remove(*installed_.begin());
    Restart();
    CHECK(Differences(before_, Snapshot(machine_)) == "");
  }

 private:
  static constexpr uint32_t kVersions = 3;

  uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }

  void Step() {
    const std::u16string guid = Pick(2) ? u"{1}" : u"{2}";
    switch (Pick(6)) {
      case 0:
        return Restart();
      case 1:
        steps_ += " driver busy,";
        stubborn_driver_.emplace(u"tarn24");
        return;
      case 2:
        steps_ += " bus busy,";
        stubborn_bus_.emplace(u"tarnpnpbus");
        return;
      case 3:
        return Remove(guid);
      default:
        return Install(guid, Pick(kVersions) + 1);
    }
  }

  void Install(const std::u16string& guid, uint32_t version) {
    uint32_t restart = 0;
    steps_ +=
        " install " + std::string(guid.begin(), guid.end()) + " version " + std::to_string(version) + ",";
    const uint32_t flags =
        TarnInstallFlag::kSkipSignerCheck | (Pick(2) ? TarnInstallFlag::kOverwriteSameVersion : 0u);
    if (TarnInstall(cabinets_[version - 1], guid, u"", flags, kBusModule | kDriverModule | kShellModule,
                    &restart)) {
      version_ = installed_.empty() ? version : std::max(version, version_);
      installed_.insert(guid);
    } else {  // a bus that waits for its end has to be gone first; what was there is taken back
      REQUIRE(platform::GetLastError() == platform::ServiceError::kMarkedForDelete);
      installed_.erase(guid);
    }
  }

  void Remove(std::u16string guid) {
    if (!installed_.contains(guid)) return;
    steps_ += " remove " + std::string(guid.begin(), guid.end()) + ",";
    uint32_t restart = 0;
    REQUIRE(TarnInitialize(guid.c_str()));
    REQUIRE(TarnUninstall(cabinets_[0], guid, u"", TarnInstallFlag::kSkipSignerCheck, &restart));
    installed_.erase(guid);
  }

  void Restart() {
    steps_ += " restart,";
    stubborn_driver_.reset();
    stubborn_bus_.reset();
    platform::Machine::Restart();
  }

  std::mt19937 random_;
  std::string steps_;  // for who has to find out why
  TestMachine machine_;
  TestProduct product_{machine_};
  std::vector<std::u16string> cabinets_;
  std::set<std::string> before_;
  std::optional<platform::StubbornService> stubborn_driver_, stubborn_bus_;
  std::set<std::u16string> installed_;
  uint32_t version_ = 0;
};

}  // namespace tarn
