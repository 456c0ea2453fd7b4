/*
 * Registers a small package and drives it through the function table, fetched by name from
 * secur32.dll as a program would. The package checks that the values it handed out, 7 for
 * credentials and a step count for the context, come back to it unchanged.
 */
#include "platform/security/packages.h"

#include <doctest/doctest.h>

#include "platform/modules/modules.h"

using namespace tarn::platform;

namespace {

// Answers each token with the next number, until the third.
struct CountingPackage : SecurityPackage {
  SecurityStatus AcquireCredentials(CredentialUse, const SecurityIdentity* identity, const void*,
                                    uintptr_t* credentials) override {
    CHECK(identity->user == "me");
    *credentials = 7;
    return 0;
  }
  void FreeCredentials(uintptr_t credentials) override { CHECK(credentials == 7); }
  // The context value itself is the counter and has to start at zero: 1 and 2 ask for more, 3 is
  // done.
  SecurityStatus InitializeContext(uintptr_t credentials, const ContextStep&, uintptr_t* context) override {
    CHECK(credentials == 7);
    return ++*context == 3 ? SecurityCode::kOk : SecurityCode::kContinueNeeded;
  }
  void DeleteContext(uintptr_t context) override { CHECK(context == 3); }
};

}  // namespace

TEST_CASE("each call reaches the package that the credentials are from") {
  auto* init = reinterpret_cast<const SecurityFunctions* (*)()>(
      FindSystemFunction("secur32.dll", "InitSecurityInterfaceA"));
  REQUIRE((init != nullptr));
  const SecurityFunctions& table = *init();
  // Static because the package is registered by reference and must outlive this test.
  static CountingPackage package;
  RegisterSecurityPackage("Counting", package);

  SecurityHandle credentials, context;
  SecurityIdentity me{.user = "me", .domain = "", .password = ""};
  CHECK(table.acquire_credentials("Other", CredentialUse::kOutbound, &me, nullptr, &credentials) ==
        SecurityCode::kUnknownPackage);
  // The failed call left no usable credentials in the handle.
  CHECK(table.initialize_context(credentials, {}, &context) == SecurityCode::kInvalidHandle);
  // Registered as "Counting", so names are matched whatever their case.
  REQUIRE(table.acquire_credentials("counting", CredentialUse::kOutbound, &me, nullptr, &credentials) == 0);
  // Starts at 1 because the final, successful call does not enter the loop body.
  int steps = 1;
  while (table.initialize_context(credentials, {}, &context) == SecurityCode::kContinueNeeded) ++steps;
  CHECK(steps == 3);
  CHECK(table.encrypt_message(context, {}) == SecurityCode::kNotSupported);
  CHECK(table.delete_context(&context) == 0);
  CHECK(table.delete_context(&context) == SecurityCode::kInvalidHandle);
  CHECK(table.free_credentials(&credentials) == 0);
}
