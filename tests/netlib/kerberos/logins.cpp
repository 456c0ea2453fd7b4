// Logins at a KDC that nobody here wrote.

#include <doctest/doctest.h>

#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/krb5_kdc.h"

using namespace tarn;
using test::Krb5Kdc;

namespace {

// The AES types only; the password test asks for rc4-hmac by itself.
constexpr char kAllTypes[] =
    "aes256-cts-hmac-sha1-96,aes128-cts-hmac-sha1-96,aes256-cts-hmac-sha384-192,aes128-cts-hmac-sha256-128";

// A client that finds the KDC through the krb5.conf of that KDC, so no host or port is set. A test
// can replace the enctypes with a later Set.
struct Client : KerberosClient {
  explicit Client(const Krb5Kdc& kdc) {
    SetTimeout(10);
    SetSpn("HTTP/localhost");
    Set("Krb5Config=" + kdc.Path("krb5.conf"));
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
      // Checked first so that a failed login shows its text before the REQUIRE stops the test.
      CHECK(LastErrorText() == std::string());
      REQUIRE(error == 0);
      String token;
      REQUIRE(GetAuthToken(token) == 0);
      CHECK(token.Length() > 100);
    }
  }
};

}  // namespace

TEST_CASE("a password") {
  Krb5Kdc kdc;
  kdc.UseHere();
  // ann needs no preauthentication, ben and ben/of/three do. This decides below how a wrong
  // password shows itself.
  kdc.Admin(
      "addprinc -pw secret ann\naddprinc -pw secret +requires_preauth ben\n"
      "addprinc -pw secret +requires_preauth ben/of/three\naddprinc -randkey HTTP/localhost\n");
  kdc.Start();
  for (const char* user : {"ann@TEST.LAN", "ben@TEST.LAN", "ben/of/three@TEST.LAN"})
    for (const char* way : {"UseTCP=0", "UseTCP=1"})
      for (const char* type : {"aes128-cts-hmac-sha1-96", "aes256-cts-hmac-sha1-96",
                               "aes128-cts-hmac-sha256-128", "aes256-cts-hmac-sha384-192", "rc4-hmac"}) {
        CAPTURE(std::string(user));
        CAPTURE(std::string(way));
        CAPTURE(std::string(type));
        Client client(kdc);
        client.Set(way);
        client.Set(std::string("EncryptionTypes=") + type);
        client.SetUser(user);
        REQUIRE(client.SetPassword("secret") == 0);
        client.CheckLogin();

        // The same client has just logged in twice, so this also shows that no key of the right
        // password is kept.
        REQUIRE(client.SetPassword("wrong") == 0);
        // With preauthentication the KDC checks the password itself and refuses with 0x18. For ann
        // it sends its reply regardless, and the mistake shows only when the client can't decrypt
        // it, hence kWrongKey.
        const bool is_told_at_once = std::string(user) != "ann@TEST.LAN";
        CHECK(client.Authenticate() ==
              (is_told_at_once ? KerberosError::kRefused : KerberosError::kWrongKey));
        CHECK(client.LastErrorText() ==
              std::string(is_told_at_once
                              ? "Received KRB-ERROR response. Error Code: 0x18 "
                                "(KDC_ERR_PREAUTH_FAILED). Pre-authentication information was invalid."
                              : "Integrity check error."));
      }

  Client client(kdc);
  client.SetUser("nobody@TEST.LAN");
  CHECK(client.AuthenticateWithRetries() == KerberosError::kRefused);
  CHECK(std::string(client.LastErrorText()).find("0x6 (KDC_ERR_C_PRINCIPAL_UNKNOWN)") != std::string::npos);
}

TEST_CASE("a keytab with several principals, changed keys and holes") {
  Krb5Kdc kdc;
  // Also names the keytab: the ktadd commands below give no file and write to KRB5_KTNAME.
  kdc.UseHere();
  // Each ktadd makes a new random key with the next version. After the second one for batch/job
  // its older entries are still in the keytab, but only the newest key fits the KDC. Removing
  // "other", added first, leaves the gap in front.
  kdc.Admin(
      "addprinc -randkey +requires_preauth batch/job\naddprinc -randkey other\naddprinc -randkey ann\n"
      "addprinc -randkey HTTP/localhost\nktadd other\nktadd batch/job\nktadd ann\nktremove other all\n"
      "ktadd batch/job\n");
  kdc.Start();
  for (const char* user : {"batch/job@TEST.LAN", "ann@TEST.LAN"}) {
    CAPTURE(std::string(user));
    Client client(kdc);
    client.Set("KeytabFile=" + kdc.Path("keytab"));
    client.SetUser(user);
    client.CheckLogin();
  }
}

TEST_CASE("the caches that kinit leaves") {
  Krb5Kdc kdc;
  // Needed for kinit, which stands behind a pipe and so doesn't get the variables that Run puts
  // before the echo.
  kdc.UseHere();
  kdc.Admin("addprinc -pw secret ann\naddprinc -pw secret ben\naddprinc -randkey HTTP/localhost\n");
  kdc.Start();
  const std::string file = kdc.Path("cache"), folder = "DIR:" + kdc.Path("caches");
  kdc.Run("mkdir " + kdc.Path("caches"));
  kdc.Run("echo secret | kinit -c " + file + " ann");
  kdc.Run("echo secret | kinit -c " + folder + " ann");
  // Without -c kinit keeps ann's cache in the folder and adds another for ben, so the folder has
  // tickets of both while the file has only ann's.
  kdc.Run("echo secret | KRB5CCNAME=" + folder + " kinit ben");
  for (const char* user : {"ann@TEST.LAN", "ben@TEST.LAN", ""})
    for (const std::string& cache : {file, folder}) {
      CAPTURE(std::string(user));
      CAPTURE(cache);
      Client client(kdc);
      client.SetUser(user);
      client.Set("CredentialsCacheFile=" + cache);
      // The one pair that has to fail: ben has no ticket in the file. An empty user is content
      // with whoever the cache belongs to.
      if (cache == file && std::string(user) == "ben@TEST.LAN") {
        CHECK(client.AuthenticateWithRetries() == KerberosError::kInvalid);
        CHECK(client.LastErrorText() ==
              std::string("No valid credential entries fount in the kerberos cache file"));
      } else {
        client.CheckLogin();
      }
    }
}
