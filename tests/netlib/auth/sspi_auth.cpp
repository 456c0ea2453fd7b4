#include "netlib/auth/sspi_auth.h"

#include <doctest/doctest.h>
#include <sanitizer/lsan_interface.h>

#include <fstream>

#include "netlib/auth/errors.h"
#include "netlib/auth/ntlm_auth.h"
#include "platform/files/temp_folder.h"
#include "platform/modules/modules.h"

using namespace tarn;
using platform::SecurityCode;
using platform::SecurityStatus;

namespace {

// Answers every step with the next of some results.
struct ScriptedPackage : platform::SecurityPackage {
  struct Result {
    SecurityStatus status;
    uint32_t size;
  };

  SecurityStatus AcquireCredentials(platform::CredentialUse, const platform::SecurityIdentity* identity,
                                    const void*, uintptr_t* credentials) override {
    user = identity ? identity->domain + "/" + identity->user + "/" + identity->password : "the user's own";
    *credentials = 1;
    return acquired;
  }
  void FreeCredentials(uintptr_t) override {}
  SecurityStatus InitializeContext(uintptr_t, const platform::ContextStep& step,
                                   uintptr_t* context) override {
    if (*context == 0) *context = ++contexts;
    inputs = step.input.size();
    step.output[0].size = result.size;
    return result.status;
  }
  void DeleteContext(uintptr_t) override { --contexts; }

  SecurityStatus acquired = 0;
  Result result{};
  std::string user;
  uintptr_t contexts = 0;
  size_t inputs = 0;
};

// gss-ntlmssp never gives back what it has of libcrypto.
using MayLeak = __lsan::ScopedDisabler;

}  // namespace

TEST_CASE("what a package answers") {
  static ScriptedPackage package;
  platform::RegisterSecurityPackage("Scripted", package);
  struct {
    SecurityStatus acquired;
    ScriptedPackage::Result first, second;
    int error;
    const char* text;
  } cases[] = {
      {0, {SecurityCode::kContinueNeeded, 4096}, {0, 0}, 0, ""},
      {0, {0x00090317, 10}, {0, 10}, 0, ""},
      {SecurityCode::kNoCredentials,
       {},
       {},
       AuthError::kNoCredentials,
       "Could not acquire security credentials (0x8009030e): There are no credentials to log in with."},
      {0,
       {SecurityCode::kLogonDenied, 0},
       {},
       AuthError::kNoContext,
       "Could not initialize security context (0x8009030c): The user name or the password is wrong."},
      {0,
       {SecurityCode::kContinueNeeded, 4097},
       {},
       AuthError::kTokenTooLong,
       "Error computing Authentication Token: buffer boundary exceeded."},
      {0,
       {SecurityCode::kContinueNeeded, 1},
       {-5, 0},
       AuthError::kTokenRefused,
       "Error consuming security token (0xfffffffb): Unknown error."},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    SspiAuth auth;
    String token;
    package.acquired = c.acquired;
    package.result = c.first;
    int error = auth.SetCredentials("Scripted", "LAN\\a\\nn", "secret");
    CHECK(package.user == "LAN/a\\nn/secret");
    if (error == 0) error = auth.GetToken({.scheme = "Scripted", .target = "web"}, token);
    if (error == 0) {
      CHECK(token.Length() == (c.first.status == 0x00090317 ? 0 : static_cast<int>(c.first.size)));
      package.result = c.second;
      const String input("challenge");
      error = auth.GetToken({.scheme = "Scripted",
                             .target = "web",
                             .input = input,
                             .extended_protection = true,
                             .channel_binding = "tls-server-end-point:"},
                            token);
      CHECK(package.inputs == 2);
    }
    CHECK(error == c.error);
    CHECK(auth.ErrorText() == c.text);
    package.result = {};
    CHECK(auth.GetToken({.scheme = "Scripted", .target = "web"}, token) ==
          (c.acquired ? AuthError::kNoContext : 0));
    CHECK(package.contexts <= 1);  // the one before is gone
  }
  CHECK(package.contexts == 0);
  SspiAuth auth;
  package.acquired = 0;
  REQUIRE(auth.SetCredentials("Scripted", "", "") == 0);
  CHECK(package.user == "the user's own");
  CHECK(auth.SetCredentials("Other", "", "") == AuthError::kNoCredentials);
  platform::HiddenEntryPoint hidden("secur32.dll", "InitSecurityInterfaceA");
  CHECK(auth.SetCredentials("Scripted", "", "") == AuthError::kNoSecurityLibrary);
}

TEST_CASE("the library's own NTLM and the platform's convince the platform's server") {
  MayLeak gss_ntlmssp;
  platform::TempFolder folder;
  std::ofstream(folder.Host("users")) << "LAN:ann:secret\n";
  setenv("NTLM_USER_FILE", folder.Host("users").c_str(), 1);
  struct {
    const char* password;
    const char* binding;
    bool succeeds;
  } cases[] = {
      {"secret", "", true}, {"secret", "tls:1", true}, {"wrong", "", false}, {"secret", "tls:2", false}};
  for (bool is_own : {true, false}) {
    for (auto& c : cases) {
      CAPTURE(is_own);
      CAPTURE(c.password);
      CAPTURE(c.binding);
      NtlmAuth own;
      SspiAuth platforms, server;
      own.UseVersion2(true);
      TokenEngine& client = is_own ? static_cast<TokenEngine&>(own) : platforms;
      server.ActAsServer(true);
      REQUIRE(server.SetCredentials("NTLM", "", "") == 0);
      REQUIRE(client.SetCredentials("NTLM", "LAN\\ann", c.password) == 0);
      String token, challenge, end;
      REQUIRE(client.GetToken({.scheme = "NTLM", .target = "web"}, token) == 0);
      REQUIRE(server.GetToken({.scheme = "NTLM", .target = "", .input = token}, challenge) == 0);
      REQUIRE(client.GetToken({.scheme = "NTLM",
                               .target = "web",
                               .input = challenge,
                               .extended_protection = true,
                               .channel_binding = c.binding},
                              token) == 0);
      const int error = server.GetToken({.scheme = "NTLM",
                                         .target = "",
                                         .input = token,
                                         .extended_protection = true,
                                         .channel_binding = "tls:1"},
                                        end);
      CHECK((error == 0) == c.succeeds);
    }
  }
}
