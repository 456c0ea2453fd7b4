// Suites, groups, schemes and alerts by name and number, and the lists of settings.
#include "netlib/tls/base/names.h"

#include <doctest/doctest.h>

#include "netlib/crypto/fips_mode.h"
#include "netlib/tls/base/cipher_suites.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/base/settings.h"

using namespace tarn;
using namespace tarn::tls;
using Ids = std::vector<uint16_t>;

TEST_CASE("a suite's name tells its parts") {
  struct {
    // Lengths are in bytes: export suites have 5 of key, 3DES has 24. The hash is the one that the
    // name ends in, so RC4 with MD5 has 16. The version is the lowest that may use the suite, as
    // it stands on the wire.
    int id, kind, key_length, hash_length, version;
    const char* cipher;
  } cases[] = {
      {0x1302, TlsKeyExchangeKind::kTls13, 32, 48, 0x0304, "AES-GCM"},
      {0x1303, TlsKeyExchangeKind::kTls13, 32, 32, 0x0304, "CHACHA20-POLY1305"},
      {0x0008, TlsKeyExchangeKind::kRsaExport, 5, 20, 0x0301, "DES"},
      {0x0019, TlsKeyExchangeKind::kDhAnonymousExport, 5, 20, 0x0301, "DES"},
      {0x0004, TlsKeyExchangeKind::kRsa, 16, 16, 0x0301, "RC4"},
      {0x00A4, TlsKeyExchangeKind::kDhDss, 16, 32, 0x0303, "AES-GCM"},
      {0x00A0, TlsKeyExchangeKind::kDhRsa, 16, 32, 0x0303, "AES-GCM"},
      {0xC024, TlsKeyExchangeKind::kEcdheEcdsa, 32, 48, 0x0303, "AES"},
      {0xC017, TlsKeyExchangeKind::kEcdhAnonymous, 24, 20, 0x0301, "3DES"},
  };
  for (auto& c : cases) {
    CAPTURE(c.id);
    const TlsCipherSuite* suite = TlsFindSuite(c.id);
    REQUIRE(suite != nullptr);
    CHECK(suite->key_exchange == c.kind);
    CHECK(suite->key_length == c.key_length);
    CHECK(suite->HashLength() == c.hash_length);
    CHECK(suite->minimum_version == c.version);
    CHECK(suite->cipher == std::string_view(c.cipher));
  }
  // The count changes with each suite that the engine gains or loses. Number 0x0001 isn't among
  // them, though the test of names below shows that logs can still name it.
  CHECK(TlsSupportedSuiteList().size() == 77);
  CHECK(TlsFindSuite(0x0001) == nullptr);
}

TEST_CASE("settings choose what is offered") {
  constexpr uint32_t kAll = TlsProtocolMask::kAll, kTls13 = TlsProtocolMask::kTls13;
  const Ids all = TlsBuildOfferedSuites("*", TlsVersion::kTls13, kAll);
  // "*" doesn't mean every supported suite: 45 of the 77 are offered.
  CHECK(all.size() == 45);
  CHECK(all[0] == 0x1302);
  // The three suites of TLS 1.3 stand first. A highest version of 1.2 drops them and leaves the
  // order of the rest as it was.
  CHECK(TlsBuildOfferedSuites("*", TlsVersion::kTls12, kAll) == Ids(all.begin() + 3, all.end()));
  struct {
    // Blank items and unknown names are skipped without an error, and a list that keeps nothing is
    // empty. Being named doesn't help a suite that the version rules out. A "*" behind a name
    // gives the same list as "*" alone, without a double.
    const char* setting;
    int version;
    uint32_t protocols;
    Ids ids;
  } cases[] = {
      {"*", 0x0304, kTls13, {0x1302, 0x1303, 0x1301}},
      {"TLS_RSA_WITH_AES_128_CBC_SHA; ;TLS_DH_ANON_WITH_RC4_128_MD5", 0x0304, kAll, {0x002F}},
      {"TLS_AES_128_GCM_SHA256;TLS_RSA_WITH_AES_128_CBC_SHA", 0x0303, kAll, {0x002F}},
      {"TLS_RSA_EXPORT_WITH_DES40_CBC_SHA", 0x0304, kAll, {}},
      {"nothing known", 0x0304, kAll, {}},
      {"TLS_AES_128_GCM_SHA256;*", 0x0304, kTls13, {0x1302, 0x1303, 0x1301}},
  };
  for (auto& c : cases) {
    CAPTURE(c.setting);
    CHECK(TlsBuildOfferedSuites(c.setting, c.version, c.protocols) == c.ids);
  }
  FipsMode fips;
  // The same call gave 45 suites before the FipsMode object was made.
  CHECK(TlsBuildOfferedSuites("*", TlsVersion::kTls13, kAll).size() == 17);
  CHECK(TlsBuildOfferedSuites("TLS_RSA_WITH_3DES_EDE_CBC_SHA", TlsVersion::kTls13, kAll).empty());
}

TEST_CASE("numbers have the names that logs show") {
  CHECK(TlsCipherSuiteName(0x0001) == "TLS_RSA_WITH_NULL_MD5 (0x0001)");
  CHECK(TlsCipherSuiteName(0xC0AF) == "TLS_ECDHE_ECDSA_WITH_AES_256_CCM_8 (0xc0af)");
  CHECK(TlsCipherSuiteName(0xCCA9) == "TLS_ECDHE_ECDSA_WITH_CHACHA20_POLY1305_SHA256 (0xcca9)");
  // Numbers above 0xFFFF are those of SSL 2.0 and are shown with six digits, others with four.
  CHECK(TlsCipherSuiteName(0x010080) == "SSL2_RC4_128_WITH_MD5 (0x010080)");
  CHECK(TlsCipherSuiteName(0x0FFF) == "Unknown (0x0fff)");
  CHECK(TlsCipherSuiteName(0x12345) == "Unknown (0x012345)");
  CHECK(
      TlsSuiteListText(Ids{0x1301, 0x002F}) ==
      "Cipher Suites:\r\n    TLS_AES_128_GCM_SHA256 (0x1301);\r\n    TLS_RSA_WITH_AES_128_CBC_SHA (0x002f)");
  // The flag decides whether number 1 has a name at all.
  CHECK(std::string(TlsAlertName(1, false)) == "UNKOWN_ALERT");
  CHECK(std::string(TlsAlertName(1, true)) == "ENDOFEARLYDATA");
  CHECK(TlsGroupName(21) == "ecdhe_secp224r1");
  CHECK(TlsGroupName(5) == "Unknown group name for id: 5");
}

TEST_CASE("lists of groups, schemes and signature algorithms are read in any case") {
  Ids ids;
  CHECK(TlsGroupsFromList(" ECDHE_X25519 ,ffdhe_8192", &ids));
  CHECK(ids == Ids{29, 260});
  // This group has a name for logs, as the test above shows, but one that can't be offered makes
  // the whole list fail.
  CHECK(!TlsGroupsFromList("ecdhe_x25519,ecdhe_secp224r1", &ids));
  CHECK(TlsSchemesFromList("ed25519,RSA_PSS_SHA256", &ids));
  CHECK(ids == Ids{0x0807, 0x0804});
  // The high byte is the hash and the low byte the signature: 0x0401 is SHA-256 with RSA.
  // "all-all" becomes 0xFFFF, while an item without a signature or with an unknown hash is left
  // out.
  CHECK(TlsEncodeSignatureAlgorithms("SHA256-rsa, sha1-dsa,sha256,md9-rsa,all-all") ==
        Ids{0x0401, 0x0202, 0xFFFF});
  CHECK(TlsSigAlgListContains("sha256-rsa,sha1-dsa", "sha1", "dsa"));
  CHECK(!TlsSigAlgListContains("sha256-rsa,sha1-dsa", "sha1", "rsa"));  // one item has to allow both
  CHECK(TlsSigAlgListContains("all-rsa", "sha1", "rsa"));
  FipsMode fips;
  // In FIPS mode groups that aren't allowed drop out quietly, and the list still counts as good.
  // Of three, number 23 remains.
  CHECK(TlsGroupsFromList("ecdhe_x25519,ecdhe_secp256r1,ffdhe_8192", &ids));
  CHECK(ids == Ids{23});
}
