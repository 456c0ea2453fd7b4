// Logins at a KDC that nobody here wrote.

#include <doctest/doctest.h>

#include <cstdlib>

#include "netlib/kerberos/kerberos_client.h"
#include "platform/gss/test_realm.h"

using namespace tarn;
using test::TestRealm;

namespace {

constexpr char kAllTypes[] =
    "aes256-cts-hmac-sha1-96,aes128-cts-hmac-sha1-96,aes256-cts-hmac-sha384-192,aes128-cts-hmac-sha256-128";

struct Client : KerberosClient {
  explicit Client(const TestRealm& realm) {
    SetTimeout(10);
    SetSpn("HTTP/localhost");
    Set("Krb5Config=" + realm.PathOf("krb5.conf"));
    Set(std::string("EncryptionTypes=") + kAllTypes);
  }
  void Set(const std::string& text) {
    const char* result = "";
    CAPTURE(text);
    REQUIRE(ConfigText(text.c_str(), &result) == 0);
  }
  // Twice, since nothing of the first login may get in the way of the second.
  void CheckLogin() {
    for (int i = 0; i < 2; ++i) {
      const int error = AuthenticateWithRetries();
      CHECK(LastErrorText() == std::string());
      REQUIRE(error == 0);
      String token;
      REQUIRE(GetAuthToken(token) == 0);
      CHECK(token.Length() > 100);
    }
  }
};

void RunInShell(const std::string& command) {
  CAPTURE(command);
  REQUIRE(std::system((command + " > /dev/null").c_str()) == 0);
}

}  // namespace

TEST_CASE("a password") {
  TestRealm realm(
      "supported_enctypes = aes256-sha1:normal aes128-sha1:normal aes256-sha2:normal aes128-sha2:normal "
      "rc4-hmac:normal",
      "allow_rc4 = true");
  realm.Administer(
      "addprinc -pw secret ann\naddprinc -pw secret +requires_preauth ben\n"
      "addprinc -pw secret +requires_preauth ben/of/three\naddprinc -randkey HTTP/localhost\n");
  for (const char* user : {"ann@TEST", "ben@TEST", "ben/of/three@TEST"})
    for (const char* way : {"UseTCP=0", "UseTCP=1"})
      for (const char* type : {"aes128-cts-hmac-sha1-96", "aes256-cts-hmac-sha1-96",
                               "aes128-cts-hmac-sha256-128", "aes256-cts-hmac-sha384-192", "rc4-hmac"}) {
        CAPTURE(std::string(user));
        CAPTURE(std::string(way));
        CAPTURE(std::string(type));
        Client client(realm);
        client.Set(way);
        client.Set(std::string("EncryptionTypes=") + type);
        client.SetUser(user);
        REQUIRE(client.SetPassword("secret") == 0);
        client.CheckLogin();

        REQUIRE(client.SetPassword("wrong") == 0);
        const bool is_told_at_once = std::string(user) != "ann@TEST";
        CHECK(client.Authenticate() ==
              (is_told_at_once ? KerberosError::kRefused : KerberosError::kWrongKey));
        CHECK(client.LastErrorText() ==
              std::string(is_told_at_once
                              ? "Received KRB-ERROR response. Error Code: 0x18 "
                                "(KDC_ERR_PREAUTH_FAILED). Pre-authentication information was invalid."
                              : "Integrity check error."));
      }

  Client client(realm);
  client.SetUser("nobody@TEST");
  CHECK(client.AuthenticateWithRetries() == KerberosError::kRefused);
  CHECK(std::string(client.LastErrorText()).find("0x6 (KDC_ERR_C_PRINCIPAL_UNKNOWN)") != std::string::npos);
}

TEST_CASE("a keytab with several principals, changed keys and holes") {
  TestRealm realm;
  realm.Administer(
      "addprinc -randkey +requires_preauth batch/job\naddprinc -randkey other\naddprinc -randkey ann\n"
      "addprinc -randkey HTTP/localhost\nktadd other\nktadd batch/job\nktadd ann\nktremove other all\n"
      "ktadd batch/job\n");
  for (const char* user : {"batch/job@TEST", "ann@TEST"}) {
    CAPTURE(std::string(user));
    Client client(realm);
    client.Set("KeytabFile=" + realm.PathOf("keytab"));
    client.SetUser(user);
    client.CheckLogin();
  }
}

TEST_CASE("the caches that kinit leaves") {
  TestRealm realm;
  realm.Administer("addprinc -pw secret ann\naddprinc -pw secret ben\naddprinc -randkey HTTP/localhost\n");
  const std::string file = realm.PathOf("cache"), folder = "DIR:" + realm.PathOf("caches");
  RunInShell("mkdir " + realm.PathOf("caches"));
  RunInShell("echo secret | kinit -c " + file + " ann");
  RunInShell("echo secret | kinit -c " + folder + " ann");
  RunInShell("echo secret | KRB5CCNAME=" + folder + " kinit ben");
  for (const char* user : {"ann@TEST", "ben@TEST", ""})
    for (const std::string& cache : {file, folder}) {
      CAPTURE(std::string(user));
      CAPTURE(cache);
      Client client(realm);
      client.SetUser(user);
      client.Set("CredentialsCacheFile=" + cache);
      if (cache == file && std::string(user) == "ben@TEST") {
        CHECK(client.AuthenticateWithRetries() == KerberosError::kInvalid);
        CHECK(client.LastErrorText() ==
              std::string("No valid credential entries fount in the kerberos cache file"));
      } else {
        client.CheckLogin();
      }
    }
}
