// Programs of another kind than the machine's have a helper out of the cabinet do the work.
#include <doctest/doctest.h>

#include "drvsuplib/errors.h"
#include "drvsuplib/install/folders.h"
#include "install/test_product.h"
#include "netlib/base/bytes/endian.h"
#include "platform/modules/kernel32.h"
#include "tarnapi/install.h"

using namespace tarn;

namespace {

constexpr uint16_t kOtherMachine = platform::kOwnMachine == platform::MachineType::kX64
                                       ? platform::MachineType::kArm64
                                       : platform::MachineType::kX64;
const std::u16string kProduct = u"{1}";

}  // namespace

TEST_CASE("the helper gets the request, and its answer is the result") {
  struct {
    const char* name;
    std::string script;  // behind one that keeps the request
    int error;
    uint32_t restart;
  } cases[] = {
      {"installed", "printf '\\001\\000\\001\\000'", 0, kBusModule | kShellModule},
      {"failed", "printf '\\002\\000\\000\\000'; exit 87", 87, kDriverModule},
      {"says nothing", "exit 0", 0, 0},
      {"says more", "printf '\\001\\000\\000\\000'; head -c 500000 /dev/zero", 0, kBusModule},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    TestMachine machine;
    const Maker maker(machine.Host("maker"));
    const std::string folder(std::filesystem::path(DsGetArchSubfolder(kOtherMachine).substr(1)).string());
    std::filesystem::create_directories(maker.Host("files/" + folder));
    std::ofstream(maker.Host("files/" + folder + "/wow64sup.exe"))
        << "#!/bin/sh\ncat >" << machine.Host("request") << "\n"
        << c.script << "\n";
    maker.Pack("a.cab", "files");
    const platform::ForeignMachine foreign(kOtherMachine);
    uint32_t restart = 0;
    const int error =
        ErrorUnless(TarnInstall(TestProduct::Path("a.cab"), kProduct, u"C:\\app",
                                TarnInstallFlag::kSkipSignerCheck, kBusModule | kDriverModule, &restart));
    CHECK(error == c.error);
    CHECK(restart == c.restart);

    std::ifstream file(machine.Host("request"), std::ios::binary);
    const std::string request(std::istreambuf_iterator<char>(file), {});
    REQUIRE(request.size() == 2 * (14 + 6 + 3 + 13));
    struct {
      size_t offset;
      uint32_t value;
    } fields[] = {{0, 1}, {4, 0x10}, {8, 30 | 14 << 16}, {12, 8 | 1 << 16}, {16, 3}};
    for (auto& field : fields) CHECK(LoadLittle<uint32_t>(&request[field.offset]) == field.value);
    std::string text;
    for (size_t i = 20; i < request.size(); i += 2) text += request[i] ? request[i] : '|';
    CHECK(text == "C:\\maker\\a.cab|C:\\app|{1}|");
  }
}

TEST_CASE("a cabinet without a helper, and a request that is too long") {
  TestMachine machine;
  const Maker maker(machine.Host("maker"));
  std::filesystem::create_directories(maker.Host("files"));
  std::ofstream(maker.Host("files/a")) << "a";
  maker.Pack("a.cab", "files");
  const platform::ForeignMachine foreign(kOtherMachine);
  uint32_t restart = 0;
  CHECK_FALSE(TarnInstall(TestProduct::Path("a.cab"), kProduct, u"", TarnInstallFlag::kSkipSignerCheck,
                          kDriverModule, &restart));
  CHECK(platform::GetLastError() == platform::SystemError::kFileNotFound);
  CHECK_FALSE(TarnInstall(TestProduct::Path("a.cab"), kProduct, std::u16string(40'000, u'x'),
                          TarnInstallFlag::kSkipSignerCheck, kDriverModule, &restart));
  CHECK(platform::GetLastError() == platform::SystemError::kInvalidParameter);
}
