// A TLS peer's certificates as the engine hands them over, and what the application is told and asked.
#include <doctest/doctest.h>

#include <array>
#include <filesystem>

#include "forge.h"
#include "netlib/asn1/pem.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/trust/host_name.h"
#include "netlib/pki/trust/platform_validation.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

constexpr char kUntrusted[] =
    "A certification chain processed correctly but terminated in a root certificate not trusted by the trust "
    "provider.";

struct Engine : PeerValidationEngine {
  Settings settings;
  std::string allowed = "sha256-ecdsa";
  bool overrule = false;
  int asked_status = -1;
  std::string asked_text, errors;
  int alert = 0;

  Settings GetSettings() const override { return settings; }
  bool AllowsSignature(const char* hash, const char* signature) const override {
    return allowed == std::string(hash) + "-" + signature;
  }
  int FireSslStatus(const char*) override { return 0; }
  int FireError(int, const char* text) override {
    errors += text;
    return 0;
  }
  int ReportError(int code, const char* text) override {
    errors += text;
    return code;
  }
  int FirePeerAuthentication(const char* chain, CertificateOwnerBase&, int status, const char* text,
                             bool* accept) override {
    CHECK(std::string_view(chain).starts_with("-----BEGIN CERTIFICATE-----"));
    asked_status = status;
    asked_text = text;
    *accept = status == 0 || overrule;
    return 0;
  }
  void SendAlert(int, int description) override { alert = description; }
};

}  // namespace

TEST_CASE("a server's certificate is accepted, refused, or left to the application") {
  Forge forge;
  const X509Certificate root = forge.Issuer("CN=Root", "CN=Root"),
                        middle = forge.Issuer("CN=Middle", "CN=Root");
  const X509Certificate host =
      forge.Make("CN=x", "CN=Middle", {.extensions = {AltNames("dns:host.example")}});
  const X509Certificate client =
      forge.Make("CN=y", "CN=Middle", {.extensions = {Purposes(ExtendedKeyUsage::kClient)}});
  const X509Certificate expired = forge.Make("CN=z", "CN=Middle", {.days = 0});
  String root_pem, host_pem;
  REQUIRE(PemEncode(root.der, PemLabel::kCertificate, root_pem) == 0);
  REQUIRE(PemEncode(host.der, PemLabel::kCertificate, host_pem) == 0);
  const std::string digest(CertHashByName(root, "SHA256").View()),
      host_digest(CertHashByName(host, "SHA256").View());

  using Settings = PeerValidationEngine::Settings;
  const Settings sound = {.server_name = "host.example", .server_ca_certificates = root_pem.View()};
  auto with = [&](auto change) {
    Settings settings = sound;
    change(settings);
    return settings;
  };
  struct {
    std::string_view name;
    const X509Certificate* certificate;
    Settings settings;
    bool accepted;
    int status;
    std::string_view text;
  } cases[] = {
      {"sound", &host, sound, true, 0, "OK"},
      {"nobody trusted", &host, with([](Settings& s) { s.server_ca_certificates = {}; }), false,
       platform::CertError::kUntrustedRoot, kUntrusted},
      {"a root excluded", &host, with([&](Settings& s) { s.excluded_ca_certificates = digest; }), false,
       platform::CertError::kUntrustedRoot, kUntrusted},
      {"excluded itself", &host, with([&](Settings& s) { s.excluded_ca_certificates = host_digest; }), false,
       platform::CertError::kUntrustedRoot, kUntrusted},
      {"further certificates", &host,
       with([&](Settings& s) { std::swap(s.server_ca_certificates, s.ca_certificates); }), true, 0, "OK"},
      {"another host", &host, with([](Settings& s) { s.server_name = "x"; }), false, PkiError::kCheckFailed,
       "Server name does not match server certificate"},
      {"any host", &host, with([](Settings& s) {
         s.server_name = "x";
         s.security_flags = PeerValidationEngine::kAnyHost;
       }),
       true, 0, "OK"},
      {"a client's", &client, with([](Settings& s) { s.security_flags = PeerValidationEngine::kAnyHost; }),
       false, platform::CertError::kWrongUsage, "The certificate is not valid for the requested usage."},
      {"expired", &expired, with([](Settings& s) { s.security_flags = PeerValidationEngine::kAnyHost; }),
       false, platform::CertError::kExpired, "A required certificate is not within its validity period."},
      {"accepted before", &host, with([&](Settings& s) {
         s.server_ca_certificates = {};
         s.accepted_certificate = host_pem.View();
       }),
       true, -1, ""},
      {"a signature that the list has", &host,
       with([](Settings& s) { s.signature_algorithms = "sha256-ecdsa"; }), true, 0, "OK"},
  };
  platform::TempFolder machine;  // which trusts nobody
  platform::ManualClock clock(platform::GetSystemTimeAsFileTime() + 10 * platform::kFileTimePerSecond);
  for (auto& c : cases) {
    CAPTURE(c.name);
    Engine engine;
    engine.settings = c.settings;
    CertificateOwnerBase peer;
    REQUIRE(peer.SetPeerCertificate(c.certificate->der) == 0);
    CHECK(CertChainValidate(engine, peer, {c.certificate->der, middle.der}, 0) == c.accepted);
    CHECK(engine.asked_status == c.status);
    CHECK(engine.asked_text == c.text);
    CHECK(engine.alert == (c.accepted ? 0 : 46));
    if (c.status <= 0 && c.accepted) continue;
    engine.overrule = true;
    CHECK(CertChainValidate(engine, peer, {c.certificate->der, middle.der}, 0));
  }

  Engine strict;
  strict.settings = with([](Settings& s) { s.signature_algorithms = "sha384-rsa"; });
  strict.allowed = "sha384-rsa";
  CertificateOwnerBase peer;
  REQUIRE(peer.SetPeerCertificate(host.der) == 0);
  CHECK_FALSE(CertChainValidate(strict, peer, {host.der, middle.der}, 0));
  CHECK(strict.errors ==
        "Unsupported certificate signature algorithm (ECDSA_SHA256). Supported signature algorithms: "
        "sha384-rsa");
}

TEST_CASE("a signature by MD5 proves nobody, in any version and on both ways") {
  platform::TempFolder machine;
  pubkey::KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName("RSA", 2048, key) == 0);
  X509Certificate root;
  REQUIRE(CertificateCreate({.subject_key = &key,
                             .subject = "CN=Root",
                             .serial = "01",
                             .end_day = 9,
                             .extensions = std::array{BasicConstraints(true)},
                             .hash_name = "MD5"},
                            root) == 0);
  String root_pem;
  REQUIRE(PemEncode(root.der, PemLabel::kCertificate, root_pem) == 0);
  std::filesystem::create_directories(machine.Host("etc/ssl/certs"));
  std::ofstream(machine.Host("etc/ssl/certs/root.pem")) << root_pem.View();
  for (const char* hash : {"MD5", "SHA1"}) {
    CAPTURE(hash);
    const int expected = hash == std::string_view("MD5") ? platform::CertError::kBadSignature : 0;
    X509Certificate host;
    REQUIRE(CertificateCreate({.subject_key = &key,
                               .subject = "CN=host.example",
                               .serial = "02",
                               .end_day = 9,
                               .issuer = "CN=Root",
                               .issuer_key = &key,
                               .hash_name = hash},
                              host) == 0);
    Engine engine;
    engine.settings = {.server_name = "host.example",
                       .signature_algorithms = "sha256-ecdsa",
                       .version = 0x0304,
                       .server_ca_certificates = root_pem.View()};
    CertificateOwnerBase peer;
    REQUIRE(peer.SetPeerCertificate(host.der) == 0);
    CHECK(CertChainValidate(engine, peer, {host.der}, 0) == (expected == 0));
    CHECK(engine.asked_status == expected);

    const PlatformCertificate context(
        Crypt32().CreateContext(host.der.Bytes(), static_cast<uint32_t>(host.der.Length())));
    ComponentBase socket;
    PlatformVerdict verdict;
    CHECK(CertValidateServerCertificate(socket, {.certificate = context.Get(), .server_name = "host.example"},
                                        verdict) == expected);
  }
}

TEST_CASE("a check of revocation that can't be made refuses a peer where it has to be made") {
  Forge forge;
  platform::TempFolder machine;
  const X509Certificate host = forge.Make("CN=host", "CN=host", {});
  String pem;
  REQUIRE(PemEncode(host.der, PemLabel::kCertificate, pem) == 0);
  std::filesystem::create_directories(machine.Host("etc/ssl/certs"));
  std::ofstream(machine.Host("etc/ssl/certs/host.pem")) << pem.View();
  const PlatformCertificate context(
      Crypt32().CreateContext(host.der.Bytes(), static_cast<uint32_t>(host.der.Length())));
  struct {
    uint32_t flags;
    int error;
    std::string_view text;
  } cases[] = {
      {RevocationFlag::kCrlSoft | RevocationFlag::kOcspSoft, 0, "OK"},
      {RevocationFlag::kCrlHard, PkiError::kBadData,
       "CRL check failed: CRL is not supported by the certificate."},
      {RevocationFlag::kCrlSoft | RevocationFlag::kOcspHard, PkiError::kBadData,
       "OCSP check failed: OCSP is not supported by the certificate."},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    Engine engine;
    engine.settings = {.server_name = "host", .server_ca_certificates = pem.View()};
    CertificateOwnerBase peer;
    REQUIRE(peer.SetPeerCertificate(host.der) == 0);
    CHECK(CertChainValidate(engine, peer, {host.der}, c.flags) == (c.error == 0));
    CHECK(engine.asked_status == c.error);
    CHECK(engine.asked_text == c.text);

    PlatformVerdict verdict;
    CHECK(CertValidateServerCertificate(
              peer, {.certificate = context.Get(), .server_name = "host", .revocation_flags = c.flags},
              verdict) == c.error);
    CHECK(verdict.status == c.text);
  }

  // Nobody asks where a certificate says that isn't trusted anyway.
  const X509Certificate stranger = forge.Make("CN=host", "CN=stranger", {});
  const PlatformCertificate its_context(
      Crypt32().CreateContext(stranger.der.Bytes(), static_cast<uint32_t>(stranger.der.Length())));
  Engine engine;
  engine.settings = {.server_name = "host"};
  CertificateOwnerBase peer;
  REQUIRE(peer.SetPeerCertificate(stranger.der) == 0);
  CHECK_FALSE(CertChainValidate(engine, peer, {stranger.der}, RevocationFlag::kCrlHard));
  CHECK(engine.asked_status == platform::CertError::kUntrustedRoot);
  PlatformVerdict verdict;
  CHECK(CertValidateServerCertificate(peer,
                                      {.certificate = its_context.Get(),
                                       .server_name = "host",
                                       .revocation_flags = RevocationFlag::kCrlHard},
                                      verdict) == platform::CertError::kBadChain);
}

TEST_CASE("also of a certificate that is trusted by itself its issuer is asked") {
  Forge forge;
  const X509Extension responder = Extension(ExtensionOid::kAuthorityInfoAccess, false, [](DerWriter& writer) {
    writer.Sequence([&] {
      writer.Sequence([&] {
        writer.AppendOid("1.3.6.1.5.5.7.48.1");
        writer.AppendText("http://127.0.0.1:1/", 0x86);  // where nobody answers
      });
    });
  });
  const X509Certificate issuer = forge.Issuer("CN=Issuer", "CN=Issuer"),
                        host = forge.Make("CN=host", "CN=Issuer", {.extensions = {responder}});
  String pem;
  REQUIRE(PemEncode(host.der, PemLabel::kCertificate, pem) == 0);
  Engine engine;
  engine.settings = {.server_name = "host", .server_ca_certificates = pem.View()};
  CertificateOwnerBase peer;
  REQUIRE(peer.SetPeerCertificate(host.der) == 0);
  CHECK_FALSE(CertChainValidate(engine, peer, {host.der, issuer.der}, RevocationFlag::kOcspHard));
  CHECK(engine.asked_text == "Failed to get a valid response from the OCSP server: http://127.0.0.1:1/");
}

TEST_CASE("a name with a zero in it, or a piece of another kind of name, is nobody's host") {
  Forge forge;
  X509Certificate certificate = forge.Make("CN=a", "CN=a", {.extensions = {AltNames("uri:http://x/")}});
  CHECK_FALSE(CertMatchHostName(certificate, "http://x/"));
  certificate = forge.Make("O=\"x\\\", CN=host, O=y\", CN=other", "CN=a", {});
  CHECK_FALSE(CertMatchHostName(certificate, "host"));
  CHECK(CertMatchHostName(certificate, "other"));
  const X509Extension with_zero = Extension(ExtensionOid::kSubjectAltName, false, [](DerWriter& writer) {
    writer.Sequence([&] { writer.AppendText(std::string_view("host\0.evil", 10), 0x82); });
  });
  certificate = forge.Make("CN=a", "CN=a", {.extensions = {with_zero}});
  CHECK_FALSE(CertMatchHostName(certificate, "host"));
  certificate = forge.Make("CN=a", "CN=a",
                           {.extensions = {AltNames("dns:*?*?*?*?*?*?*?*?*?*?*?x, ip:10.0.0.1, ip:::1")}});
  CHECK_FALSE(CertMatchHostName(certificate, std::string(3000, 'a')));
  CHECK(CertMatchHostName(certificate, "10.0.0.1"));
  CHECK(CertMatchHostName(certificate, "0::1"));
  CHECK_FALSE(CertMatchHostName(certificate, ""));
}

TEST_CASE("a certificate's wildcard stands for one label, and has two behind it") {
  constexpr struct {
    const char *name, *host;
    bool matches;
  } kCases[] = {
      {"*.example.com", "Shop.example.com", true},
      {"*.example.com", "pay.shop.example.com", false},
      {"*.example.com", "example.com", false},
      {"*.example.com", ".example.com", false},
      {"*.com", "example.com", false},
      {"*", "host", false},
      {"s*.example.com", "shop.example.com", false},
      {"shop.*.com", "shop.example.com", false},
      {"*.0.0.1", "10.0.0.1", false},
  };
  Forge forge;
  for (const auto& c : kCases) {
    CAPTURE(c.name);
    CAPTURE(c.host);
    const std::string dns_name = std::string("dns:") + c.name, common_name = std::string("CN=") + c.name;
    CHECK(CertMatchHostName(forge.Make("CN=a", "CN=a", {.extensions = {AltNames(dns_name.c_str())}}),
                            c.host) == c.matches);
    CHECK(CertMatchHostName(forge.Make(common_name.c_str(), "CN=a", {}), c.host) == c.matches);
  }
}

TEST_CASE("the platform's verdict comes with its text") {
  platform::TempFolder machine;
  Forge forge;
  const X509Certificate root = forge.Issuer("CN=Root", "CN=Root"),
                        host = forge.Make("CN=host.example", "CN=Root", {});
  std::filesystem::create_directories(machine.Host("etc/ssl/certs"));
  String text;
  REQUIRE(PemEncode(root.der, PemLabel::kCertificate, text) == 0);
  std::ofstream(machine.Host("etc/ssl/certs/root.pem")) << text.View();

  const PlatformCertificate context(
      Crypt32().CreateContext(host.der.Bytes(), static_cast<uint32_t>(host.der.Length())));
  const std::string digest(CertHashByName(root, "SHA256").View());
  struct {
    const char* host;
    std::string_view excluded;
    int status;
    std::string_view text;
  } cases[] = {
      {"host.example", "", 0, "OK"},
      {"x.example", "", platform::CertError::kWrongHost,
       "[0x800b010f] The certificate's CN name does not match the passed value."},
      {nullptr, digest, platform::CertError::kUntrustedRoot, ""},
      {"host\xFF.example", "", 285, "Server name does not match server certificate."},
  };
  for (auto& c : cases) {
    CAPTURE(c.text);
    ComponentBase socket;
    PlatformVerdict verdict;
    CHECK(CertValidateServerCertificate(
              socket,
              {.certificate = context.Get(), .server_name = c.host, .excluded_ca_certificates = c.excluded},
              verdict) == c.status);
    if (!c.text.empty()) CHECK(verdict.status == c.text);
    if (c.status == 285) continue;
    CHECK(verdict.subject == "CN=host.example");
    CHECK(verdict.issuer == "CN=Root");
  }
}
