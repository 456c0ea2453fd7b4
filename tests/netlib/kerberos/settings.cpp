// The Kerberos client's settings, what they do to its requests, and what it logs.

#include <doctest/doctest.h>

#include "netlib/base/text/hex.h"
#include "netlib/kerberos/http_kerberos_client.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"
#include "netlib/kerberos/test_kdc.h"

using namespace tarn;
using test::TestKdc;

namespace {

std::string Set(KerberosClient& client, const std::string& text) {
  const char* result = "";
  const int error = client.ConfigText(text.c_str(), &result);
  return error != 0 ? std::to_string(error) + " " + client.LastErrorText() : result;
}

struct LogOwner : KerberosLogOwner {
  int KerberosLogLevel() const override { return level; }
  int FireLog(int, const char* text, const char* type) override {
    log += std::string(type) + ": " + text + "\n";
    return 0;
  }
  int level = 1;
  std::string log;
};

}  // namespace

TEST_CASE("settings") {
  constexpr char kUsual[] = "des-cbc-md5,rc4-hmac,aes128-cts-hmac-sha1-96";
  KerberosClient client;
  const struct {
    const char* setting;
    const char* answer;
  } steps[] = {
      {"LogLevel", "1"},
      {"KDCOptions", "0"},
      {"IncludePAC", "False"},
      {"UseTCP", "0"},
      {"EncryptionTypes", kUsual},
      {"EncryptionTypes=aes256-cts-hmac-sha1-96,AES128-CTS-HMAC-SHA1-96", ""},
      {"EncryptionTypes", "aes256-cts-hmac-sha1-96,aes128-cts-hmac-sha1-96"},
      {"EncryptionTypes=rc4-hmac, des-cbc-md5", "954 Invalid encryption type:  des-cbc-md5"},
      {"EncryptionTypes", "rc4-hmac"},
      {"EncryptionTypes=18", "954 Invalid encryption type: 18"},
      {"EncryptionTypes=*", ""},
      {"encryptiontypes", kUsual},
      {"KDCOptions=-1", ""},
      {"KDCOptions", "-1"},
      {"UseTCP=True", ""},
      {"UseTCP", "1"},
      {"KeytabFile=", ""},
      {"MaxPacketSize=5", "-1 Unknown config setting."},
  };
  for (const auto& step : steps) {
    CAPTURE(std::string(step.setting));
    CHECK(Set(client, step.setting) == step.answer);
  }
  REQUIRE(client.SetRemoteHost("127.0.0.1") == 0);
  REQUIRE(client.SetActive(true) == 0);
  CHECK(Set(client, "UseTCP=False") == "202 TCP cannot be enabled. UDP is already in use.");
  REQUIRE(client.SetActive(false) == 0);
}

TEST_CASE("a login that can't begin says why") {
  KerberosClient client;
  const auto authenticate = [&] {
    const int error = client.Authenticate();
    return std::to_string(error) + " " + client.LastErrorText();
  };
  CHECK(authenticate() == "202 Invalid KDC host");
  REQUIRE(client.SetRemoteHost("127.0.0.1") == 0);
  CHECK(authenticate() == "951 Invalid username.");
  client.SetUser("ann@");
  CHECK(authenticate() == "951 Invalid username.");
  Set(client, "CredentialsCacheFile=/nowhere");
  CHECK(authenticate() == "202 Invalid credentials cache file name");
}

TEST_CASE("what requests say, and that no secret is logged") {
  LogOwner owner;
  HttpKerberosClient client(owner);
  KrbLogin login;
  KdcExchange exchange(client, client, login);
  TestKdc kdc;
  login.user = "ann/of/three";
  login.realm = TestKdc::kRealm;
  login.service = "HTTP/localhost";
  login.enctypes = {KrbEnctype::kAes256Sha1, KrbEnctype::kRc4};
  login.kdc_options = 0xFFFEFFFF;  // all but that names may change
  login.include_pac = true;
  REQUIRE(login.password.AssignSz(TestKdc::kPassword) == 0);
  kdc.fault.hints = [](KrbWriter&) {};
  owner.level = 3;
  client.SetLogKerberosPackets(true);

  exchange.Reset();
  std::vector<std::string> requests;
  while (exchange.NeedsRequest()) {
    String request;
    REQUIRE(exchange.BuildRequest(request) == 0);
    requests.push_back(HexText(request));
    REQUIRE(exchange.TakeReply(BytesOf(kdc.Answer(request))) == 0);
  }
  constexpr char kUser[] =
      "3019"
      "a003020101"
      "a1123010"
      "1b03616e6e"
      "1b026f66"
      "1b057468726565";
  constexpr char kPac[] =
      "a10402020080a209040730"
      "05a0030101ff",
                 kTimestamp[] = "a103020102";
  REQUIRE(requests.size() == 3);
  const struct {
    size_t request;
    const char* part;
    bool is_there;
  } cases[] = {
      {0, "a007030500d7fefff4", true},
      {2, "a007030500fffeffff", true},
      {0, kUser, true},
      {0, kPac, true},
      {0, kTimestamp, false},
      {1, kTimestamp, true},
      {2, kPac, false},
      {0, "a511180f31393730303130313030303030305a", true},
      {0, "a8083006020112020117", true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.request);
    CAPTURE(std::string(c.part));
    CHECK((requests[c.request].find(c.part) != std::string::npos) == c.is_there);
  }

  CHECK(owner.log.starts_with("Kerberos: [Kerberos] KDC Options: "));
  CHECK(owner.log.find("[Kerberos] Direction: 0, Description: KRB_AS_REQ") != std::string::npos);
  CHECK(owner.log.find("[Kerberos] Encryption type: AES256-CTS-HMAC-SHA1-96 (18)") != std::string::npos);
  CHECK(owner.log.find(TestKdc::kPassword) == std::string::npos);
  CHECK(owner.log.find(HexText(kdc.UserKey().bytes)) == std::string::npos);
}
