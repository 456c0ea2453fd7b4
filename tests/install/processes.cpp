// Several processes have one machine: what one installs, the others find.
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include "drvsuplib/install/claims.h"
#include "install/test_product.h"
#include "platform/files/machine.h"
#include "platform/system/machine_lock.h"
#include "platform/system/state_file.h"
#include "tarnapi/install.h"

using namespace tarn;
using platform::RegistryText;

namespace {

const std::u16string kService = u"tarn24";

std::u16string Product(int number) {
  return u"tarn24-{" + std::u16string(1, static_cast<char16_t>(u'0' + number)) + u"}";
}

// Another process of the same machine. It reports success.
class Process {
 public:
  explicit Process(const std::function<bool()>& run) : id_(fork()) {
    if (id_ == 0) _exit(run() ? 0 : 1);
  }
  bool Succeeded() const {
    int status = 1;
    return waitpid(id_, &status, 0) == id_ && status == 0;
  }

 private:
  const pid_t id_;
};

bool Install(int product, const std::u16string& driver) {
  bool restart = false;
  return DsiInstallDriver(kService, Installation(Product(product), driver), &restart);
}

}  // namespace

TEST_CASE("processes that install different products at the same time all succeed") {
  constexpr int kProducts = 8;
  TestMachine machine;
  const std::u16string driver = machine.Binary("tarn24.sys", 1);
  std::vector<Process> processes;
  for (int i = 0; i < kProducts; ++i) processes.emplace_back([&, i] { return Install(i, driver); });
  for (const Process& process : processes) CHECK(process.Succeeded());
  for (int i = 0; i < kProducts; ++i) CHECK(DsDoesDriverInstallationGuidExist(kService, Product(i)));
  CHECK(platform::IsDriverRunning(kService));
}

TEST_CASE("the same with whole cabinets, for which each needs a folder and the others' patience") {
  constexpr int kProducts = 4, kProcesses = 10;  // an application may also run several times
  TestMachine machine;
  TestProduct maker(machine);
  const std::u16string cabinet = maker.UnsignedCabinet(1);
  std::vector<Process> processes;
  for (int i = 0; i < kProcesses; ++i)
    processes.emplace_back([&, guid = std::u16string(1, static_cast<char16_t>(u'0' + i % kProducts))] {
      uint32_t restart = 0;
      return TarnInstall(cabinet, guid, u"", TarnInstallFlag::kSkipSignerCheck,
                         kBusModule | kDriverModule | kShellModule, &restart);
    });
  for (const Process& process : processes) CHECK(process.Succeeded());
  uint32_t claims = 0;
  for (const char16_t* service : {u"tarn24", u"tarnpnpbus"})
    CHECK((DsGetDriverInstallationGuidCount(service, &claims) && claims == kProducts));
  CHECK(platform::ListDevices(nullptr).size() == kProducts);
}

TEST_CASE("a new machine pretends to have a driver until another process has installed one") {
  platform::TempFolder folder;
  CHECK(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  CHECK(platform::IsDriverRunning(kService));
  const std::string source = folder.Host("tarn24.sys");
  std::ofstream(source) << "a driver";
  const Process other([&] {
    platform::PrepareInstallation();
    return Install(2, u"C:\\tarn24.sys");
  });
  REQUIRE(other.Succeeded());
  CHECK_FALSE(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  CHECK(DsDoesDriverInstallationGuidExist(kService, Product(2)));
  CHECK(platform::DriverVersion(kService) == 0x00180000'234B0000);  // the binary doesn't say
}

TEST_CASE("a first installation that fails changes nothing for later processes") {
  platform::TempFolder folder;
  const Process other([&] {
    platform::PrepareInstallation();
    return !Install(2, u"C:\\missing.sys");
  });
  REQUIRE(other.Succeeded());
  CHECK(DsDoesDriverInstallationGuidExist(kService, Product(1)));
}

TEST_CASE("nor does one whose process is killed, or that fails half-way") {
  const platform::TempFolder folder;
  std::ofstream(folder.Host("tarn24.sys")) << "a driver";
  const auto begin = [] {
    platform::PrepareInstallation();
    return Install(2, u"C:\\tarn24.sys") && DsDoesDriverInstallationGuidExist(kService, Product(2));
  };
  const Process killed([&]() -> bool {
    const platform::MachineLock lock;
    const platform::FirstInstallation first;
    _exit(begin() ? 0 : 1);
  });
  REQUIRE(killed.Succeeded());
  CHECK(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  {
    const platform::MachineLock lock;
    const platform::FirstInstallation first;
    CHECK(begin());
    CHECK_FALSE(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  }
  CHECK(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  CHECK(platform::IsDriverRunning(kService));
}

TEST_CASE("a mounted volume outlives the installation of another process") {
  platform::TempFolder folder;
  REQUIRE(platform::IsDriverRunning(kService));
  platform::CountStorages(1);
  const Process other([&] {
    platform::CountStorages(-1);
    platform::PrepareInstallation();
    std::ofstream(folder.Host("tarn24.sys")) << "a driver";
    bool restart = false;
    return DsiInstallDriver(u"tarn24-0", Installation(Product(2), u"C:\\tarn24.sys"), &restart);
  });
  REQUIRE(other.Succeeded());
  CHECK(platform::IsDriverRunning(kService));
  CHECK(platform::IsDriverRunning(u"tarn24-0"));
  CHECK_FALSE(DsDoesDriverInstallationGuidExist(kService, Product(1)));
  platform::CountStorages(-1);
  CHECK_FALSE(platform::IsDriverRunning(kService));
}

TEST_CASE("the first use after the computer's restart does what was left to it") {
  TestMachine machine;
  REQUIRE(Install(1, machine.Binary("a/tarn24.sys", 1)));
  {
    const platform::StubbornService stubborn(kService);
    bool restart = false;
    REQUIRE(DsiUninstallDriver(kService, Product(1), nullptr, &restart));
    REQUIRE(restart);
  }
  REQUIRE(platform::RegistryWrite(platform::kSessionManager, platform::kBootId,
                                  RegistryText(u"an older one")) == 0);
  { platform::TestRegistry forget; }  // as a new process, which knows the saved state alone
  REQUIRE(platform::OpenSCManager(platform::ScmAccess::kConnect) == 0);
  CHECK_FALSE(Exists(kService));
  CHECK(machine.Files().empty());
}

TEST_CASE("names in the saved registry may hold anything") {
  TestMachine machine;
  const std::u16string strange = u"Guid-a\nkey SOFTWARE%\u00E9\xD800";
  const std::u16string key = u"SYSTEM\\CurrentControlSet\\Services\\x";
  REQUIRE(platform::RegistryWriteAll(key, {{strange, RegistryText(u"1")}, {u"", {}}}) == 0);
  const Process other(
      [&] { return platform::RegistryWrite(u"SOFTWARE\\b", u"c", platform::RegistryNumber(1)) == 0; });
  REQUIRE(other.Succeeded());  // so this process reads the file
  std::u16string name;
  platform::RegistryValue value;
  REQUIRE(platform::RegistryEnumValue(key, 0, &name, &value) == 0);
  CHECK(name == strange);
  CHECK(value.data == RegistryText(u"1").data);
  REQUIRE(platform::RegistryEnumValue(key, 1, &name, &value) == 0);
  CHECK((name.empty() && value.data.empty()));
}

TEST_CASE("a registry that was cut off keeps what is whole") {
  TestMachine machine;
  REQUIRE(Install(1, machine.Binary("tarn24.sys", 1)));
  std::ifstream saved(machine.Host("registry"));
  const std::string text(std::istreambuf_iterator<char>(saved), {});
  platform::StateFile state(machine.Host(""));
  std::vector<platform::RegistryKey> whole, keys;
  REQUIRE(state.Read(&whole) == 0);
  for (size_t size = 0; size < text.size(); size += 11) {
    std::ofstream(machine.Host("registry")) << text.substr(0, size);
    REQUIRE(state.Read(&keys) == 0);
    CHECK(keys.size() <= whole.size());
  }
}
