// Logins by the machine's GSS-API, against MIT's KDC.

#include <doctest/doctest.h>

#include <vector>

#include "netlib/kerberos/krb5_kdc.h"
#include "platform/security/packages.h"

using namespace tarn;
using namespace tarn::platform;

namespace {

// One side of a login.
class Side {
 public:
  // Without an identity the package has to use what the user or the machine already has.
  Side(const char* package, CredentialUse use, const SecurityIdentity* identity = nullptr) : use_(use) {
    REQUIRE(functions_->acquire_credentials(package, use, identity, nullptr, &credentials_) == 0);
  }
  // The context goes before the credentials it was made with. There is none if no step has
  // succeeded in making one.
  ~Side() {
    if (context_) functions_->delete_context(&context_);
    functions_->free_credentials(&credentials_);
  }

  // Does one step of the login: hands in the other side's token, if there is one, and puts the
  // answer into `token`. An empty input means the first step of a client, which passes no buffer
  // at all. The context is kept between calls, so a further call goes on with the same login.
  SecurityStatus Take(std::string input, std::string* token, uint32_t room = 4096, const char* target = "") {
    std::vector<char> written(room);
    SecurityBuffer in{static_cast<uint32_t>(input.size()), SecurityBufferType::kToken, input.data()};
    SecurityBuffer out{room, SecurityBufferType::kToken, written.data()};
    const ContextStep step{.target = target,
                           .requirements = 0,
                           .input = {&in, input.empty() ? size_t{0} : size_t{1}},
                           .output = {&out, 1}};
    const auto take =
        use_ == CredentialUse::kInbound ? functions_->accept_context : functions_->initialize_context;
    const SecurityStatus status = take(credentials_, step, &context_);
    // The size may be greater than `room` if the token didn't fit. It is kept for TokenSize(),
    // while the copy below stops at the end of the buffer.
    size_ = out.size;
    *token = std::string(written.data(), std::min(room, out.size));
    return status;
  }
  uint32_t TokenSize() const { return size_; }

 private:
  // Set before the body of the constructor runs, which already calls through it.
  const SecurityFunctions* functions_ = InitSecurityInterface();
  CredentialUse use_;
  SecurityHandle credentials_, context_;
  uint32_t size_ = 0;
};

}  // namespace

TEST_CASE("Kerberos tells why a login fails, also when it was negotiated") {
  setenv("GSS_MECH_CONFIG", "/dev/null", 1);  // else NTLM takes over where Kerberos fails
  test::Krb5Kdc kdc;
  for (const char* query :
       {"addprinc -pw secret ann", "addprinc -pw secret jürgen", "addprinc -randkey HTTP/web.test"})
    kdc.Admin(query);
  // Writes the key of the service to a file, from which the accepting side can read it without a
  // password.
  kdc.Admin("ktadd -k " + kdc.Path("keytab") + " HTTP/web.test");
  kdc.Start();
  kdc.UseHere();
  // A wrong password and an unknown user give the same status. The last row passes no identity,
  // and since nobody has fetched tickets there are no credentials.
  struct {
    const char* user;
    const char* domain;
    const char* password;
    const char* target;
    SecurityStatus status;
  } cases[] = {
      {"ann", "", "secret", "HTTP/web.test", SecurityCode::kOk},
      {"jürgen", test::Krb5Kdc::kRealm, "secret", "HTTP/web.test", SecurityCode::kOk},
      {"ann", "", "wrong", "HTTP/web.test", SecurityCode::kLogonDenied},
      {"nobody", "", "secret", "HTTP/web.test", SecurityCode::kLogonDenied},
      {"ann", "", "secret", "HTTP/other.test", SecurityCode::kUnknownTarget},
      {"ann", "ELSEWHERE", "secret", "HTTP/web.test", SecurityCode::kNoAuthority},
      {nullptr, "", "", "HTTP/web.test", SecurityCode::kNoCredentials},
  };
  // Both packages must give the same codes, so negotiating must not hide the reason that Kerberos
  // gave.
  for (const char* package : {"Kerberos", "Negotiate"}) {
    for (auto& c : cases) {
      CAPTURE(package);
      CAPTURE(c.user);
      CAPTURE(c.target);
      const SecurityIdentity identity{c.user ? c.user : "", c.domain, c.password};
      Side client(package, CredentialUse::kOutbound, c.user ? &identity : nullptr);
      std::string token, answer;
      // The client's first step already talks to the KDC, so these failures show before a server
      // is needed.
      const SecurityStatus status = client.Take("", &token, 4096, c.target);
      if (c.status != SecurityCode::kOk) {
        CHECK(status == c.status);
        continue;
      }
      // Failures are negative; a status that asks for another step is fine here too.
      REQUIRE(status >= 0);
      Side server(package, CredentialUse::kInbound);
      CHECK(server.Take(token, &answer) == SecurityCode::kOk);
      // `server` has finished its login, so a new side takes the token, in which a single bit has
      // been flipped.
      Side strict(package, CredentialUse::kInbound);
      token[token.size() / 2] ^= 1;
      CHECK(strict.Take(token, &answer) < 0);
    }
  }
}

TEST_CASE("a token that is too long for the caller is not cut") {
  setenv("GSS_MECH_CONFIG", "/dev/null", 1);
  test::Krb5Kdc kdc;
  kdc.Admin("addprinc -pw secret ann");
  kdc.Admin("addprinc -randkey HTTP/web.test");
  kdc.Start();
  kdc.UseHere();
  const SecurityIdentity ann{"ann", "", "secret"};
  Side client("Kerberos", CredentialUse::kOutbound, &ann);
  std::string token;
  // The step itself succeeds though 100 bytes are too few. The caller learns it from the size, and
  // the zeros below show that no part of the token was written.
  CHECK(client.Take("", &token, 100, "HTTP/web.test") == SecurityCode::kOk);
  CHECK(client.TokenSize() > 100);
  CHECK(token == std::string(100, '\0'));
}

TEST_CASE("without a name the tickets count that the user has") {
  setenv("GSS_MECH_CONFIG", "/dev/null", 1);
  test::Krb5Kdc kdc;
  const std::string keytab = kdc.Path("keytab");
  kdc.Admin("addprinc -randkey HTTP/web.test");
  kdc.Admin("ktadd -k " + keytab + " HTTP/web.test");
  kdc.Start();
  kdc.UseHere();
  // Fetches tickets with the key from the file instead of a password. The client below names
  // nobody and so logs in as HTTP/web.test, to that same service.
  kdc.Run("kinit -k -t " + keytab + " HTTP/web.test");
  Side client("Negotiate", CredentialUse::kOutbound), server("Negotiate", CredentialUse::kInbound);
  std::string token, answer;
  REQUIRE(client.Take("", &token, 4096, "HTTP/web.test") >= 0);
  CHECK(server.Take(token, &answer) == SecurityCode::kOk);
}
