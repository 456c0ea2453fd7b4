/*
 * Checks how modules and their functions are found by name, how loads and calls are counted, and
 * how a test can hide or override them. The counts may be above zero from earlier use, so the
 * tests note a count first and compare with the difference. Both give back the loads they take.
 */
#include "platform/modules/modules.h"

#include <doctest/doctest.h>

#include "platform/crypto/bcrypt.h"
#include "platform/errors.h"

using namespace tarn::platform;

namespace {

auto FindGenRandom(Module* module) {
  return reinterpret_cast<decltype(&BCryptGenRandom)>(FindEntryPoint(module, "BCryptGenRandom"));
}

}  // namespace

TEST_CASE("a module is loaded by its name in any case and counts its loads") {
  const int loads = LoadCount("Bcrypt.dll");
  Module* module = LoadModule("BCRYPT.DLL");
  REQUIRE(module != nullptr);
  CHECK(LoadModule("bcrypt.dll") == module);
  CHECK(LoadCount("Bcrypt.dll") == loads + 2);
  CHECK(FreeModule(module));
  CHECK(FreeModule(module));
  CHECK(LoadCount("Bcrypt.dll") == loads);

  CHECK(LoadModule("Bcrypt") == nullptr);
  CHECK(GetLastError() == SystemError::kModuleNotFound);
  // Unlike a module's name, a function's name has to match in case.
  CHECK((FindEntryPoint(module, "BCryptgenrandom") == nullptr));
  CHECK(GetLastError() == SystemError::kProcedureNotFound);
  CHECK_FALSE(FreeModule(nullptr));
}

TEST_CASE("a test hides modules and functions, answers for them and counts their calls") {
  Module* module = LoadModule("Bcrypt.dll");
  {
    HiddenModule hidden("bcrypt.dll");
    CHECK(LoadModule("Bcrypt.dll") == nullptr);
  }
  {
    HiddenEntryPoint hidden("Bcrypt.dll", "BCryptGenRandom");
    CHECK((FindGenRandom(module) == nullptr));
  }
  auto* random = FindGenRandom(module);
  REQUIRE((random != nullptr));
  const int calls = CallCount("Bcrypt.dll", "BCryptGenRandom");
  uint8_t bytes[16] = {};
  {
    // The pointer in `random` was fetched before this, so forcing a result also reaches callers
    // that already hold the function. The forced call leaves the buffer at its zeros.
    ForcedResult forced("Bcrypt.dll", "BCryptGenRandom", CryptoStatus::kNotSupported);
    CHECK(random(0, bytes, sizeof bytes, BCryptFlag::kUseSystemPreferredRng) == CryptoStatus::kNotSupported);
    CHECK(bytes[0] + bytes[7] + bytes[15] == 0);
  }
  CHECK(random(0, bytes, sizeof bytes, BCryptFlag::kUseSystemPreferredRng) == 0);
  // The forced call counts as well as the real one, hence two.
  CHECK(CallCount("Bcrypt.dll", "BCryptGenRandom") == calls + 2);
  FreeModule(module);
}
