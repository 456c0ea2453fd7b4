// The path-validation certificates of NIST (PKITS), as far as no revocation list, policy or inherited parameter decides:
// a file's name says what is right.
#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/holder/crypt32_functions.h"
#include "netlib/pki/trust/path_search.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

namespace fs = std::filesystem;

// A file that can't be parsed gives null. For a certificate under test that counts as invalid,
// which is the right answer where its encoding is what is wrong.
PathCertificatePtr Read(const fs::path& file) {
  std::ifstream stream(file, std::ios::binary);
  const std::string der{std::istreambuf_iterator<char>(stream), {}};
  X509Certificate certificate;
  const int error = X509CertificateParse(BytesOf(der), certificate);
  return error == 0 ? PathCertificate::Of(std::move(certificate)) : nullptr;
}

// Whether the platform finds a path, with all issuers at hand.
bool IsValidOnPlatform(const PathCertificate& certificate, const std::vector<PathCertificatePtr>& issuers) {
  const PlatformStore store(Crypt32().OpenStore(platform::CertStoreProvider::kMemory, 0, nullptr));
  // The store keeps each certificate after the returned handle is gone. So the issuers' handles
  // can be dropped at once, and only the one for the certificate itself is held for GetChain.
  const auto add = [&](const PathCertificate& one) {
    const String& der = one.certificate.der;
    platform::CryptoHandle added = 0;
    Crypt32().AddEncoded(store.Get(), der.Bytes(), static_cast<uint32_t>(der.Length()),
                         platform::CertDisposition::kReplace, &added);
    return PlatformCertificate(added);
  };
  const PlatformCertificate own = add(certificate);
  for (const PathCertificatePtr& issuer : issuers) add(*issuer);
  platform::CertChain chain;
  // A successful call says only that a chain was built; its status tells whether the chain is
  // good.
  return Crypt32().GetChain(own.Get(), &chain) == 1 && chain.status == 0;
}

}  // namespace

TEST_CASE("every path of the suite is judged as its name says") {
  const fs::path folder = "/usr/lib/python3/dist-packages/cryptography_vectors/x509/PKITS_data/certs";
  REQUIRE_MESSAGE(fs::exists(folder), "the package python3-cryptography-vectors is missing");
  const std::regex chosen(
      "(Valid|Invalid).*(Signature|SignaturesTest4|Date|NameChaining|NameUIDs|AttributeTypes|UTF8String|"
      "CertificatePath|"
      "basicConstraints|cAFalse|pathLen|keyCertSignFalse|keyUsageNotCriticalTest3|nameConstraints|"
      "CriticalCertificateExtension).*EE.crt");
  std::vector<PathCertificatePtr> issuers;
  std::vector<fs::path> files;
  for (const auto& entry : fs::directory_iterator(folder)) {
    const std::string name = entry.path().filename();
    // Names with "CRL" are left out even when the pattern fits, as no revocation lists are used
    // here.
    if (std::regex_match(name, chosen) && name.find("CRL") == name.npos) files.push_back(entry.path());
    // Whatever isn't an end entity is offered as an issuer, bad ones included, so the search has
    // to turn those down itself.
    if (name.find("EE.crt") == name.npos)
      if (PathCertificatePtr issuer = Read(entry.path())) issuers.push_back(std::move(issuer));
  }
  const std::vector<PathCertificatePtr> trusted = {Read(folder / "TrustAnchorRootCertificate.crt")};
  REQUIRE(trusted[0] != nullptr);
  // Guards against a pattern or folder that matches too little, since the loop below would then
  // pass without testing much.
  CHECK(files.size() > 75);
  // A fixed time keeps the results the same when the certificates expire. Without ask_platform the
  // search must decide alone.
  const PathOptions options = {.time = "20200101000000", .ask_platform = nullptr};
  platform::TempFolder machine;
  // The platform's side finds its trusted root in this folder, so the file must be there before
  // the first chain is asked for.
  fs::create_directories(machine.Host("etc/ssl/certs"));
  String root;
  REQUIRE(PemEncode(trusted[0]->certificate.der, PemLabel::kCertificate, root) == 0);
  std::ofstream(machine.Host("etc/ssl/certs/root.pem")) << root.View();
  // 1577836800000 milliseconds are 2020-01-01 00:00:00 UTC, the same moment as in the options
  // above, so both sides judge at one time.
  platform::ManualClock clock(platform::FileTimeFromUnixMillis(1577836800000));
  for (const fs::path& file : files) {
    const std::string name = file.filename();
    CAPTURE(name);
    const PathCertificatePtr certificate = Read(file);
    const bool is_valid =
        certificate != nullptr && PathSearch(certificate, issuers, trusted, options).Run().status == 0;
    // Both judges are held to the name separately, so a failure shows which one is wrong.
    CHECK(is_valid == name.starts_with("Valid"));
    CHECK((certificate != nullptr && IsValidOnPlatform(*certificate, issuers)) == name.starts_with("Valid"));
  }
}
