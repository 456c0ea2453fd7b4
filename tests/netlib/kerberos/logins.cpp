// Logins at a KDC that nobody here wrote.

#include <doctest/doctest.h>

#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/krb5_kdc.h"

using namespace tarn;
using test::Krb5Kdc;

namespace {

struct Client : KerberosClient {
  std::string Set(const std::string& text) {
    const char* result = "";
    int error = ConfigText(text.c_str(), &result);
    return error ? "error " + std::to_string(error) + " " + LastErrorText() : result;
  }
  int FireLog(int, const std::string& text, const char*) override {
    log += text + "\n";
    return 0;
  }
  std::string log;
};

}  // namespace

TEST_CASE("a login by password") {
  Krb5Kdc kdc;
  kdc.Admin("addprinc -pw secret ann");
  kdc.Admin("addprinc -pw secret +requires_preauth ben");
  kdc.Admin("addprinc -randkey HTTP/localhost");
  kdc.Start();
  for (const char* user : {"ann@TEST.LAN", "ben@TEST.LAN"})
    for (const char* tcp : {"UseTCP=0", "UseTCP=1"})
      for (const char* type : {"aes128-cts-hmac-sha1-96", "aes256-cts-hmac-sha1-96",
                               "aes128-cts-hmac-sha256-128", "aes256-cts-hmac-sha384-192", "rc4-hmac"}) {
        CAPTURE(user);
        CAPTURE(tcp);
        CAPTURE(type);
        Client client;
        client.SetTimeout(5);
        CHECK(client.Set(tcp) == "");
        CHECK(client.Set(std::string("EncryptionTypes=") + type) == "");
        CHECK(client.Set("Krb5Config=" + kdc.Path("krb5.conf")) == "");
        client.SetUser(user);
        REQUIRE(client.SetPassword("secret") == 0);
        client.SetSpn("HTTP/localhost");
        for (int i = 0; i < 2; ++i) {
          const int error = client.AuthenticateWithRetries();
          CAPTURE(client.log);
          CHECK(client.LastErrorText() == std::string());
          REQUIRE(error == 0);
        }
      }
}
