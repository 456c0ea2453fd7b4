// Revocation by lists of `openssl ca -gencrl` and answers of `openssl ocsp`, true and forged ones, in both modes.
#include "netlib/pki/trust/revocation.h"

#include <doctest/doctest.h>

#include "netlib/asn1/pem.h"
#include "netlib/http/errors.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/x509/times.h"
#include "platform/clock/times.h"
#include "platform/sockets/sockets.h"
#include "tests_pki.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

X509Certificate ReadCertificate(const WorkFolder& folder, const char* name) {
  std::vector<PemBlock> blocks;
  X509Certificate certificate;
  REQUIRE(PemParse(folder.Read(name).View(), blocks) == 0);
  REQUIRE(X509CertificateParse(blocks[0].body, certificate) == 0);
  return certificate;
}

// Two issuers of one name; a good certificate (serial 01), a revoked one (02) and a responder of the true issuer's.
class Issuers : public WorkFolder {
 public:
  Issuers() {
    Write(
        "ca.cnf",
        "[ca]\ndefault_ca=x\n[x]\ndatabase=index.txt\ndefault_md=sha256\ndefault_crl_days=30\n"
        "[host]\nauthorityInfoAccess=OCSP;URI:http://ocsp.test/,caIssuers;URI:http://ca.test/ca.der\n"
        "crlDistributionPoints=URI:http://crl.test/ca.crl\n"
        "[responder]\nextendedKeyUsage=OCSPSigning\n[nearly]\nextendedKeyUsage=1.3.6.1.5.5.7.3.90\n[plain]"
        "\nkeyUsage=digitalSignature\n"
        "[its]\nissuingDistributionPoint=critical,@its_point\n[its_point]\nfullname=URI:http://crl.test/"
        "ca.crl\n"
        "onlyuser=TRUE\n[elsewhere]\nissuingDistributionPoint=critical,@elsewhere_point\n[elsewhere_point]\n"
        "fullname=URI:http://crl.test/"
        "other.crl\n[issuers]\nissuingDistributionPoint=critical,@issuers_point\n"
        "[issuers_point]\nonlyCA=TRUE\n[attributes]\nissuingDistributionPoint=critical,@attributes_point\n"
        "[attributes_point]\nonlyAA=TRUE\n[reasons]\nissuingDistributionPoint=critical,@reasons_point\n"
        "[reasons_point]\nonlysomereasons=keyCompromise\n[changes]\n2.5.29.27=critical,ASN1:INTEGER:1\n"
        "[unknown]\n1.2.3.4=critical,ASN1:NULL\n");
    Write("index.txt",
          "V\t491231235959Z\t\t01\tunknown\t/"
          "CN=good\nR\t491231235959Z\t240229235959Z,keyCompromise\t02\tunknown\t/CN=bad\n");
    REQUIRE(
        Runs("for ca in ca other; do openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes "
             "-subj /CN=CA -days 400 -keyout $ca.key -out $ca.pem; done"));
    Issue("good", 1, "host");
    Issue("bad", 2, "host");
    Issue("responder", 3, "responder");
    Issue("plain", 4, "plain");
    Issue("nearly", 5, "nearly");
    good = ReadCertificate(*this, "good.pem");
    bad = ReadCertificate(*this, "bad.pem");
    ca = ReadCertificate(*this, "ca.pem");
  }

  void Issue(const std::string& name, int serial, const char* extensions) const {
    REQUIRE(Runs("openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=" + name +
                 " -keyout " + name +
                 ".key -out r.pem && openssl x509 -req -in r.pem -CA ca.pem -CAkey ca.key -set_serial " +
                 std::to_string(serial) + " -days 300 -extfile ca.cnf -extensions " + extensions + " -out " +
                 name + ".pem"));
  }

  X509Certificate good, bad, ca;
};

constexpr int kNoServer = 10061;

// A world in which every address answers with the same bytes; without any, with none.
RevocationMeans Answering(const String* answer, int64_t days = 0) {
  platform::ManualClock clock(platform::GetSystemTimeAsFileTime() +
                              static_cast<platform::FileTime>(days * kSecondsPerDay) *
                                  platform::kFileTimePerSecond);
  RevocationMeans means;
  REQUIRE(SystemRevocationMeans(means) == 0);
  means.fetch = [answer](const char*, const char*, ByteView, ByteString& out) {
    return answer != nullptr ? answer->CopyTo(out) : kNoServer;
  };
  return means;
}

}  // namespace

TEST_CASE(
    "a list revokes what it names, and only a sound and current one lets pass where that is asked for") {
  Issuers issuers;
  auto make = [&](const char* name, const char* ca, const char* more) {
    REQUIRE(issuers.Runs(std::string("openssl ca -config ca.cnf -gencrl -cert ") + ca + ".pem -keyfile " +
                         ca + ".key " + more + " -out crl.pem && openssl crl -in crl.pem -outform der -out " +
                         name));
    return issuers.Read(name);
  };
  const String current = make("a", "ca", ""), pem = issuers.Read("crl.pem");
  const String old = make("b", "ca", "-crl_lastupdate 20200101000000Z -crl_nextupdate 20200201000000Z");
  const String early = make("c", "ca", "-crl_lastupdate 20450101000000Z -crl_nextupdate 20450201000000Z");
  const String forged = make("d", "other", "");
  const String cut(current.View().substr(0, 100));

  const std::string none = "Failed to get a valid response from the CRL server: http://crl.test/ca.crl";
  const std::string revoked = "The certificate was revoked. The revocation date is: 20240229235959";
  const std::string bad_signature =
      "Server CRL cert check failed: CRL signature doesn't match CA calculated.";
  struct {
    std::string_view name;
    const String* list;
    const X509Certificate* certificate;
    int soft, hard;
    std::string message;
  } cases[] = {
      {"good", &current, &issuers.good, 0, 0, ""},
      {"good, PEM", &pem, &issuers.good, 0, 0, ""},
      {"revoked", &current, &issuers.bad, 280, 280, revoked},
      {"revoked by an old list", &old, &issuers.bad, 280, 280, revoked},
      {"an old list", &old, &issuers.good, 0, 280, none},
      {"a list from the future", &early, &issuers.good, 0, 280, none},
      {"signed by another of that name", &forged, &issuers.good, 280, 280, bad_signature},
      {"cut short", &cut, &issuers.good, 0, 280, none},
      {"no server", nullptr, &issuers.good, 0, 280, none},
      {"no address", &current, &issuers.ca, 0, 280,
       "CRL check failed: CRL is not supported by the certificate."},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    std::string message;
    const RevocationMeans means = Answering(c.list);
    CHECK(CrlCheck(*c.certificate, &issuers.ca, means, RevocationMode::kSoft, message) == c.soft);
    CHECK(CrlCheck(*c.certificate, &issuers.ca, means, RevocationMode::kHard, message) == c.hard);
    CHECK(message == c.message);
  }
  // Signed by the true issuer, but not all of them speak for the certificate.
  for (const char* part : {"its", "elsewhere", "issuers", "attributes", "reasons", "changes", "unknown"}) {
    CAPTURE(part);
    std::string message;
    const String list = make("e", "ca", (std::string("-crlexts ") + part).c_str());
    const int missing = std::string_view(part) == "its" ? 0 : int{PkiError::kBadData};
    CHECK(CrlCheck(issuers.good, &issuers.ca, Answering(&list), RevocationMode::kSoft, message) == 0);
    CHECK(CrlCheck(issuers.good, &issuers.ca, Answering(&list), RevocationMode::kHard, message) == missing);
    CHECK(CrlCheck(issuers.bad, &issuers.ca, Answering(&list), RevocationMode::kSoft, message) ==
          PkiError::kBadData);
  }
  std::string message;
  const X509Certificate* const path[] = {&issuers.good, &issuers.ca};
  CHECK(CrlCheckChain(path, Answering(&current), RevocationMode::kHard, message) == 0);
}

TEST_CASE("slow servers hold nobody up for longer than a minute") {
  platform::ManualClock clock(platform::GetSystemTimeAsFileTime());
  RevocationMeans means;
  String answer;
  REQUIRE(SystemRevocationMeans(means) == 0);
  CHECK(means.fetch("ftp://x/", nullptr, {}, answer) == HttpError::kBadScheme);
  clock.Advance(60'000);
  CHECK(means.fetch("ftp://x/", nullptr, {}, answer) == platform::SocketError::kTimedOut);
}

TEST_CASE("a responder's word counts when the issuer trusts it and it is fresh") {
  Issuers issuers;
  std::string signer = "ca";
  // What a responder would send, for the very question that came.
  auto answering = [&](int64_t days) {
    RevocationMeans means = Answering(nullptr, days);
    means.fetch = [&](const char* url, const char*, ByteView question, ByteString& out) {
      if (std::string_view(url) != "http://ocsp.test/") return kNoServer;
      issuers.Write("q.der", TextOf(question));
      REQUIRE(issuers.Runs("openssl ocsp -index index.txt -CA ca.pem -rsigner " + signer + ".pem -rkey " +
                           signer + ".key -ndays 3 -reqin q.der -respout a.der"));
      return issuers.Read("a.der").CopyTo(out);
    };
    return means;
  };
  const std::string stale = "Failed to get a valid response from the OCSP server: http://ocsp.test/";
  const std::string revoked = "Certificate is revoked, RevocationTime: 20240229235959, RevokeReason: 1";
  const std::string untrusted = "Untrusted certificate is used to sign the response";
  struct {
    const char* signer;
    const X509Certificate* certificate;
    int days, soft, hard;
    std::string message;
  } cases[] = {
      {"ca", &issuers.good, 0, 0, 0, ""},
      {"responder", &issuers.good, 0, 0, 0, ""},
      {"ca", &issuers.bad, 0, 275, 275, revoked},
      {"ca", &issuers.good, 10, 0, 280, stale},
      {"ca", &issuers.good, -10, 0, 280, stale},
      {"ca", &issuers.bad, 10, 275, 275, revoked},
      {"plain", &issuers.good, 0, 275, 275, untrusted},
      {"nearly", &issuers.good, 0, 275, 275, untrusted},
      {"other", &issuers.good, 0, 275, 275, "Invalid signature value"},
  };
  for (auto& c : cases) {
    CAPTURE(c.message);
    CAPTURE(c.days);
    signer = c.signer;
    std::string message;
    const RevocationMeans means = answering(c.days);
    CHECK(OcspCheck(*c.certificate, &issuers.ca, means, RevocationMode::kSoft, message) == c.soft);
    CHECK(OcspCheck(*c.certificate, &issuers.ca, means, RevocationMode::kHard, message) == c.hard);
    CHECK(message == c.message);
  }

  std::string message;
  signer = "ca";
  RevocationMeans means = answering(0);
  CHECK(OcspCheck(issuers.good, nullptr, means, RevocationMode::kSoft, message) == 0);
  CHECK(OcspCheck(issuers.good, nullptr, means, RevocationMode::kHard, message) == 280);
  CHECK(message == "Failed to get the Issuer from the url: http://ca.test/ca.der");
  const auto ask = means.fetch;
  std::string issuer = "other.pem";
  means.fetch = [&](const char* url, const char* type, ByteView question, ByteString& out) {
    return std::string_view(url) == "http://ca.test/ca.der" ? issuers.Read(issuer).CopyTo(out)
                                                            : ask(url, type, question, out);
  };
  CHECK(OcspCheck(issuers.good, nullptr, means, RevocationMode::kSoft, message) == 275);
  CHECK(message == "Failed to find the Issuer of the certificate: CN=good");
  issuer = "ca.pem";
  CHECK(OcspCheck(issuers.good, nullptr, means, RevocationMode::kHard, message) == 0);
}
