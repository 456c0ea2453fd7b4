// Products come and go at random, in versions up and down, with a driver that sometimes won't stop and a file that sometimes
// can't even be renamed. Whatever happened, after a last restart the highest version installed runs, or nothing is left.
#pragma once

#include <doctest/doctest.h>

#include <optional>
#include <random>

#include "install/test_machine.h"
#include "platform/errors.h"
#include "platform/files/in_use.h"
#include "platform/files/machine.h"

namespace tarn {

class RandomDriver {
 public:
  explicit RandomDriver(uint32_t seed) : random_(seed) {
    for (uint32_t version = 1; version <= kVersions; ++version)
      binaries_.push_back(machine_.Binary("v" + std::to_string(version) + "/tarn24.sys", version));
  }

  void Run(int steps) {
    while (steps-- > 0) Step();
    Restart();
    if (products_.empty()) {
      CHECK_FALSE(Exists(u"tarn24"));
      CHECK(machine_.Files().empty());
    } else {
      CHECK(platform::IsDriverRunning(u"tarn24"));
      CHECK(VersionOf(u"tarn24") == version_);
      CHECK(machine_.Files() == std::set<std::string>{"tarn24.sys"});
    }
  }

 private:
  static constexpr uint32_t kVersions = 3, kProducts = 3;

  uint32_t Pick(uint32_t count) { return static_cast<uint32_t>(random_() % count); }

  void Step() {
    const std::u16string product =
        u"tarn24-" + std::u16string(1, static_cast<char16_t>(u'a' + Pick(kProducts)));
    switch (Pick(6)) {
      case 0:
        return Restart();
      case 1:
        stubborn_.emplace(u"tarn24");
        return;
      case 2:
        if (platform::UseOfFile(kInstalledDriver) == platform::FileUse::kLoaded)
          platform::MarkFile(kInstalledDriver, platform::FileUse::kFixed);
        return;
      case 3:
        // The second removal of a driver that waits for its end is refused.
        if (!DsiUninstallDriver(u"tarn24", product, nullptr, &restart_))
          REQUIRE(platform::GetLastError() == platform::ServiceError::kMarkedForDelete);
        products_.erase(product);
        return;
      default:
        const uint32_t version = Pick(kVersions) + 1;
        CAPTURE(version);
        REQUIRE(DsiInstallDriver(u"tarn24", Installation(product, binaries_[version - 1], Pick(2) == 0),
                                 &restart_));
        version_ = products_.empty() ? version : std::max(version, version_);
        products_.insert(product);
    }
  }

  void Restart() {
    stubborn_.reset();
    platform::Machine::Restart();
  }

  std::mt19937 random_;
  TestMachine machine_;
  std::vector<std::u16string> binaries_;
  std::optional<platform::StubbornService> stubborn_;
  std::set<std::u16string> products_;
  uint32_t version_ = 0;
  bool restart_ = false;
};

}  // namespace tarn
