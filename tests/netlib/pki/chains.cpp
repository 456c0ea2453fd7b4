// A table of chains, each judged by the library's own check, by the platform's stand-in and by openssl.
//
// The cases travel as folders of files, so that other sets can be run through the same judges: certificate.pem,
// sent.pem, trusted.pem, and case.txt with "name=value" lines for host, purpose (server or client) and time (seconds
// since 1970), all optional. With TARN_CHAIN_CASES naming a folder of such folders, the last test prints the verdicts.
#include <doctest/doctest.h>

#include <filesystem>
#include <iostream>

#include "forge.h"
#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/pem.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/host_name.h"
#include "netlib/pki/trust/path_search.h"
#include "netlib/pki/trust/platform_validation.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

namespace fs = std::filesystem;

struct ChainCase {
  std::vector<X509Certificate> certificate, sent, trusted;
  std::map<std::string, std::string> settings;

  std::string Get(const char* name) const {
    const auto found = settings.find(name);
    return found != settings.end() ? found->second : "";
  }
};

std::string ReadFile(const fs::path& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<X509Certificate> ReadCertificates(const fs::path& path) {
  std::vector<PemBlock> blocks;
  std::vector<X509Certificate> certificates;
  (void)PemParse(ReadFile(path), blocks);
  for (const PemBlock& block : blocks)
    if (X509CertificateParse(block.body, certificates.emplace_back()) != 0) certificates.pop_back();
  return certificates;
}

ChainCase ReadCase(const fs::path& folder) {
  ChainCase c = {ReadCertificates(folder / "certificate.pem"),
                 ReadCertificates(folder / "sent.pem"),
                 ReadCertificates(folder / "trusted.pem"),
                 {}};
  std::istringstream lines(ReadFile(folder / "case.txt"));
  for (std::string line; std::getline(lines, line);)
    if (const size_t equals = line.find('='); equals != line.npos)
      c.settings[line.substr(0, equals)] = line.substr(equals + 1);
  return c;
}

void WriteCertificates(const fs::path& path, const std::vector<X509Certificate>& certificates) {
  std::ofstream file(path, std::ios::binary);
  for (const X509Certificate& certificate : certificates) {
    String text;
    REQUIRE(PemEncode(certificate.der, PemLabel::kCertificate, text) == 0);
    file << text.View();
  }
}

// The moment of a case, in every clock.
platform::FileTime TimeOf(const ChainCase& c) {
  const std::string time = c.Get("time");
  if (time.empty()) return platform::GetSystemTimeAsFileTime();
  return platform::FileTimeFromUnixMillis(std::stoll(time) * 1000);
}

// "ok", or what is wrong.
std::string JudgeHere(const ChainCase& c) {
  if (c.certificate.empty()) return "unreadable";
  std::vector<PathCertificatePtr> sent, trusted;
  for (const X509Certificate& certificate : c.sent) sent.push_back(PathCertificate::Of(certificate));
  for (const X509Certificate& certificate : c.trusted) trusted.push_back(PathCertificate::Of(certificate));
  String now;
  platform::ManualClock clock(TimeOf(c));
  REQUIRE(TimeTextInSeconds(0, now) == 0);
  const PathOptions options = {.time = std::string(now.View()), .ask_platform = nullptr};
  const TrustPath path = PathSearch(PathCertificate::Of(c.certificate[0]), sent, trusted, options).Run();
  if (path.status & PathStatus::kUntrusted) return "untrusted";
  if (path.status & PathStatus::kNotInTime) return "time";
  const bool is_client = c.Get("purpose") == "client";
  if (!AllowsPurpose(path.Checked(), is_client ? ExtendedKeyUsage::kClient : ExtendedKeyUsage::kServer))
    return "purpose";
  if (!c.Get("host").empty() && !PathMatchesHostName(path.Checked(), c.Get("host"))) return "host";
  return "ok";
}

std::string JudgeOnPlatform(const ChainCase& c) {
  if (c.certificate.empty()) return "unreadable";
  platform::TempFolder machine;
  fs::create_directories(machine.Host("etc/ssl/certs"));
  WriteCertificates(machine.Host("etc/ssl/certs/trusted.pem"), c.trusted);
  platform::ManualClock clock(TimeOf(c));
  const PlatformStore store(Crypt32().OpenStore(platform::CertStoreProvider::kMemory, 0, nullptr));
  auto add = [&](const X509Certificate& certificate) {
    platform::CryptoHandle added = 0;
    Crypt32().AddEncoded(store.Get(), certificate.der.Bytes(),
                         static_cast<uint32_t>(certificate.der.Length()), 3, &added);
    return PlatformCertificate(added);
  };
  const PlatformCertificate own = add(c.certificate[0]);
  for (const X509Certificate& certificate : c.sent) add(certificate);
  if (!own) return "unreadable";
  const std::string host = c.Get("host");
  ComponentBase socket;
  PlatformVerdict verdict;
  const int status = CertValidateServerCertificate(socket,
                                                   {.certificate = own.Get(),
                                                    .server_name = host.empty() ? nullptr : host.c_str(),
                                                    .is_client = c.Get("purpose") == "client"},
                                                   verdict);
  return status == 0                                  ? "ok"
         : status == platform::CertError::kExpired    ? "time"
         : status == platform::CertError::kWrongUsage ? "purpose"
         : status == platform::CertError::kWrongHost  ? "host"
                                                      : "untrusted";
}

std::string JudgeByOpenssl(const ChainCase& c, const WorkFolder& folder, const fs::path& files) {
  std::string command = "openssl verify -partial_chain -trusted_first -auth_level 0 -purpose ssl" +
                        (c.Get("purpose") == "client" ? std::string("client") : std::string("server")) +
                        " -no-CApath -no-CAstore -CAfile " + (files / "trusted.pem").string();
  if (!c.sent.empty()) command += " -untrusted " + (files / "sent.pem").string();
  if (!c.Get("host").empty()) command += " -verify_hostname " + c.Get("host");
  if (!c.Get("time").empty()) command += " -attime " + c.Get("time");
  return folder.Runs(command + " " + (files / "certificate.pem").string()) ? "ok" : "refused";
}

}  // namespace

TEST_CASE("chains are judged alike by both engines and by openssl") {
  constexpr char kRoot[] = "C=DE, CN=Root", kMiddle[] = "C=DE, CN=Middle", kLower[] = "C=DE, CN=Lower",
                 kHost[] = "CN=host.example";
  Forge forge;
  const X509Certificate root = forge.Issuer(kRoot, kRoot), middle = forge.Issuer(kMiddle, kRoot),
                        lower = forge.Issuer(kLower, kMiddle), host = forge.Make(kHost, kMiddle, {});
  auto make = [&](const char* subject, const char* issuer, Forge::Options options) {
    return forge.Make(subject, issuer, std::move(options));
  };
  auto flipped = [](X509Certificate certificate, int from_end) {
    certificate.der.Bytes()[certificate.der.Length() - from_end] ^= 1;
    return certificate;
  };
  // The algorithm outside is ECDSA with SHA-384, where the one inside says SHA-256.
  X509Certificate two_algorithms = host;
  two_algorithms.der.Bytes()[two_algorithms.der.View().rfind(FromHex("2A8648CE3D040302").View()) + 7] = 3;

  X509Certificate longer = host;
  DerWriter with_null;
  with_null.Sequence([&] {
    with_null.AppendEncoded(Asn1Element(host.der).Contents());
    with_null.AppendNull();
  });
  REQUIRE(with_null.AssignTo(longer.der) == 0);

  const X509Certificate impostor = make(
      kRoot, "impostor", {.extensions = {BasicConstraints(true)}, .issuer_name = kRoot, .key = "impostor"});
  const X509Certificate by_impostor = make(kHost, "impostor", {.issuer_name = kRoot});
  const X509Certificate plain_root = make("CN=Plain", "CN=Plain", {});
  const X509Certificate old_root =
      make("CN=Old", "CN=Old", {.extensions = {BasicConstraints(true)}, .days = 1});
  const X509Certificate ring_a = forge.Issuer("CN=A", "CN=B"), ring_b = forge.Issuer("CN=B", "CN=A");
  const X509Certificate dead_end =
      make(kMiddle, "CN=Gone", {.extensions = {BasicConstraints(true)}, .serial = "02"});
  const X509Certificate powerless = make(kMiddle, kRoot, {.serial = "03"}),
                        narrow_root = make(kRoot, kRoot, {.extensions = {BasicConstraints(true, 0)}});
  const X509Extension unknown = Extension("1.2.3.4", true, [](DerWriter& writer) { writer.AppendNull(); });
  const X509Extension server_only = Purposes(ExtendedKeyUsage::kServer);
  auto constrained = [&](std::vector<Subtree> permitted, std::vector<Subtree> excluded = {}) {
    return forge.Issuer(kMiddle, kRoot, {NameConstraints(permitted, excluded)});
  };
  auto named = [&](const char* names) { return make(kHost, kMiddle, {.extensions = {AltNames(names)}}); };
  const X509Extension with_minimum = Extension(ExtensionOid::kNameConstraints, true, [](DerWriter& writer) {
    writer.AppendEncoded(FromHex("3014 A012 3010 820B6578616D706C652E6F7267 800100"));
  });
  const std::string zero_mask("\x0A\0\0\0\xFF\0\0\0", 8);
  const int64_t now = platform::UnixMillisFromFileTime(platform::GetSystemTimeAsFileTime()) / 1000;
  const std::string in_50_days = std::to_string(now + 50 * kSecondsPerDay),
                    yesterday = std::to_string(now - kSecondsPerDay);

  using List = std::vector<X509Certificate>;
  struct {
    std::string_view name;
    X509Certificate certificate;
    List sent, trusted;
    std::string_view settings, here, platform, openssl;
  } cases[] = {
      {"plain", host, {middle}, {root}, "", "ok", "ok", "ok"},
      {"through a useless one", host, {lower, middle}, {root}, "", "ok", "ok", "ok"},
      {"no issuer sent", host, {}, {root}, "", "untrusted", "untrusted", "refused"},
      {"nobody is trusted", host, {middle, root}, {}, "", "untrusted", "untrusted", "refused"},
      {"changed signature", flipped(host, 5), {middle}, {root}, "", "untrusted", "untrusted", "refused"},
      {"two algorithms", two_algorithms, {middle}, {root}, "", "untrusted", "untrusted", "refused"},
      {"something behind the signature", longer, {middle}, {root}, "", "untrusted", "unreadable", "refused"},
      {"a root's look-alike", by_impostor, {impostor}, {root}, "", "untrusted", "untrusted", "refused"},
      {"itself trusted", host, {}, {host}, "", "ok", "ok", "ok"},
      {"an issuer in the middle trusted", host, {middle}, {middle}, "", "ok", "ok", "ok"},
      {"not yet valid", host, {middle}, {root}, yesterday, "time", "time", "refused"},
      {"expired", make(kHost, kMiddle, {.days = 1}), {middle}, {root}, in_50_days, "time", "time", "refused"},
      {"expired root", make(kHost, "CN=Old", {}), {}, {old_root}, in_50_days, "time", "time", "refused"},
      {"names in another case",
       make(kHost, kRoot, {.issuer_name = "C=de, CN=ROOT "}),
       {},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"names in another order",
       make(kHost, kRoot, {.issuer_name = "CN=Root, C=DE"}),
       {},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"an issuer that may not",
       make("CN=x", kHost, {}),
       {host, middle},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"path length",
       make(kHost, kLower, {}),
       {lower, forge.Issuer(kMiddle, kRoot)},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"path too long",
       make(kHost, kLower, {}),
       {lower, make(kMiddle, kRoot, {.extensions = {BasicConstraints(true, 0)}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"no right to sign",
       host,
       {make(kMiddle, kRoot, {.extensions = {BasicConstraints(true), Usage(KeyUsage::kCrlSigning)}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"for servers",
       make(kHost, kMiddle, {.extensions = {server_only}}),
       {middle},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"for servers, as a client",
       make(kHost, kMiddle, {.extensions = {server_only}}),
       {middle},
       {root},
       "purpose=client",
       "purpose",
       "purpose",
       "refused"},
      // libcrypto alone doesn't know the purpose "any".
      {"for anything",
       make(kHost, kMiddle, {.extensions = {Purposes(ExtendedKeyUsage::kAny)}}),
       {middle},
       {root},
       "",
       "ok",
       "ok",
       "refused"},
      {"an issuer of clients",
       host,
       {forge.Issuer(kMiddle, kRoot, {Purposes(ExtendedKeyUsage::kClient)})},
       {root},
       "",
       "purpose",
       "purpose",
       "refused"},
      {"unknown and critical",
       make(kHost, kMiddle, {.extensions = {unknown}}),
       {middle},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"an extension twice",
       make(kHost, kMiddle, {.extensions = {server_only, server_only}}),
       {middle},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      // A root made here without any extension; libcrypto wants some.
      {"a root without extensions",
       make(kHost, "CN=Plain", {}),
       {},
       {plain_root},
       "",
       "ok",
       "untrusted",
       "refused"},
      {"a permitted host",
       named("dns:a.example.org"),
       {constrained({{0x82, "example.org"}})},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"a host that isn't",
       named("dns:example.net"),
       {constrained({{0x82, "example.org"}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"nearly a permitted host",
       named("dns:badexample.org"),
       {constrained({{0x82, "example.org"}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"a common name like a host",
       host,
       {constrained({{0x82, "example.org"}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"an excluded address",
       named("ip:10.1.2.3"),
       {constrained({}, {{0x87, zero_mask}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"another address",
       named("ip:11.1.2.3"),
       {constrained({}, {{0x87, zero_mask}})},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"a mailbox elsewhere",
       named("email:a@b.net"),
       {constrained({{0x81, "b.org"}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"a permitted address of the web",
       named("uri:https://www.b.org/x"),
       {constrained({{0x86, ".b.org"}})},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"a constrained kind that nobody checks",
       named("rid:1.2.3"),
       {constrained({{0x88, "\x2A"}})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"constraints without contents",
       host,
       {forge.Issuer(kMiddle, kRoot, {Extension(ExtensionOid::kNameConstraints, true, [](DerWriter&) {})})},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      {"constraints that say where they begin",
       named("dns:a.example.org"),
       {forge.Issuer(kMiddle, kRoot, {with_minimum})},
       {root},
       "",
       "ok",
       "ok",
       "ok"},
      {"a common name for every host",
       make("CN=*", kMiddle, {}),
       {constrained({{0x82, "example.org"}})},
       {root},
       "host=www.example.net",
       "host",
       "host",
       "refused"},
      // openssl holds only the pattern against the constraints, not the host.
      {"a wildcard for an excluded host",
       named("dns:*.example.org"),
       {constrained({}, {{0x82, "www.example.org"}})},
       {root},
       "host=www.example.org",
       "host",
       "untrusted",
       "ok"},
      {"a wildcard beside an excluded host",
       named("dns:*.example.org"),
       {constrained({}, {{0x82, "www.example.org"}})},
       {root},
       "host=ftp.example.org",
       "ok",
       "ok",
       "ok"},
      {"two that issued each other",
       make(kHost, "CN=A", {}),
       {ring_a, ring_b},
       {root},
       "",
       "untrusted",
       "untrusted",
       "refused"},
      // openssl alone never goes back to the second one.
      {"an issuer that leads nowhere first", host, {dead_end, middle}, {root}, "", "ok", "ok", "refused"},
      {"an issuer that may not issue first", host, {powerless, middle}, {root}, "", "ok", "ok", "refused"},
      {"a trusted one that forbids it first", host, {middle}, {narrow_root, root}, "", "ok", "ok", "refused"},
      {"the right host",
       named("dns:*.example.org"),
       {middle},
       {root},
       "host=www.example.org",
       "ok",
       "ok",
       "ok"},
      {"another host",
       named("dns:www.example.org"),
       {middle},
       {root},
       "host=host.example",
       "host",
       "host",
       "refused"},
      {"a host by its common name", host, {middle}, {root}, "host=HOST.example", "ok", "ok", "ok"},
      // The secure channel, which asks the platform, looks at the names a second time.
      {"an address by its common name",
       make("CN=10.1.2.3", kMiddle, {}),
       {middle},
       {root},
       "host=10.1.2.3",
       "ok",
       "host",
       "ok"},
      {"a wildcard for two labels",
       named("dns:*.example.org"),
       {middle},
       {root},
       "host=a.b.example.org",
       "host",
       "host",
       "refused"},
  };
  WorkFolder folder;
  const fs::path files = folder.Host("case");
  fs::create_directories(files);
  for (auto& c : cases) {
    CAPTURE(c.name);
    const std::string settings(c.settings);
    WriteCertificates(files / "certificate.pem", {c.certificate});
    WriteCertificates(files / "sent.pem", c.sent);
    WriteCertificates(files / "trusted.pem", c.trusted);
    std::ofstream(files / "case.txt")
        << (settings.empty() || settings.find('=') != settings.npos ? "" : "time=") << settings;
    const ChainCase read = ReadCase(files);
    CHECK(JudgeHere(read) == c.here);
    CHECK(JudgeOnPlatform(read) == c.platform);
    CHECK(JudgeByOpenssl(read, folder, files) == c.openssl);
  }
}

TEST_CASE("every authority of a CA file is trusted") {
  platform::TempFolder machine;
  Forge forge;
  std::string file;
  for (const char* name : {"CN=A", "CN=B"}) {
    String pem;
    REQUIRE(PemEncode(forge.Issuer(name, name).der, PemLabel::kCertificate, pem) == 0);
    file += pem.View();
  }
  for (const char* name : {"CN=A", "CN=B"}) {
    CertRefList list;
    list.entries.emplace_back(forge.Make("CN=host", name, {}));
    TrustPath path;
    String text;
    REQUIRE(WinCertBuildChain(list, {.trusted_files = file}, 0, path, text) == 0);
    CHECK(path.status == 0);
  }
}

TEST_CASE("a root that the machine trusts counts though the peer sends it signed by an older one") {
  platform::TempFolder machine;
  Forge forge;
  fs::create_directories(machine.Host("etc/ssl/certs"));
  WriteCertificates(machine.Host("etc/ssl/certs/root.pem"), {forge.Issuer("CN=Root", "CN=Root")});
  const X509Certificate old = forge.Issuer("CN=Root", "CN=Old"),
                        middle = forge.Issuer("CN=Middle", "CN=Root");
  CertRefList list;
  list.entries.emplace_back(forge.Make("CN=host", "CN=Middle", {}));
  TrustPath path;
  String text;
  REQUIRE(WinCertBuildChain(list, {.sent = {middle.der, old.der}}, 0, path, text) == 0);
  CHECK(path.status == 0);

  for (const X509Certificate& own : {middle, old}) list.entries.emplace_back(own);
  REQUIRE(WinCertBuildChain(list, {}, 0, path, text) == 0);
  CHECK(path.certificates.back()->certificate.der == old.der);  // some peers know that one alone
}

TEST_CASE("other sets of chains, where they are given") {
  const char* given = getenv("TARN_CHAIN_CASES");
  if (given == nullptr) return;
  for (const auto& entry : fs::directory_iterator(given)) {
    const ChainCase c = ReadCase(entry.path());
    std::cout << entry.path().filename().string() << ": " << JudgeHere(c) << ", platform "
              << JudgeOnPlatform(c) << "\n";
  }
}
