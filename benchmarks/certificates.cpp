// What certificates cost to read and to trust, beside libcrypto.
#include <openssl/pem.h>
#include <openssl/x509_vfy.h>

#include <cstdio>

#include "netlib/asn1/pem.h"
#include "netlib/pki/keys/algorithm.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/crl.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pki/x509/times.h"
#include "netlib/pubkey/keys.h"
#include "netlib/pubkey/operations.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::pki;

namespace {

// Makes a chain of three RSA certificates in memory and times three jobs on it: parsing one
// certificate, building a trusted path and finding a serial number in a long revocation list.
// MakeChain has to come first, since Trust and Revocation take its certificates, and Revocation
// also signs with the root's key. The library's functions work on the same DER bytes as libcrypto,
// so both sides of a row get equal input.
struct Chain {
  KeyContainer keys[3];
  X509Certificate certificates[3];  // the host's own first
};

X509Extension IssuerExtension() {
  constexpr uint8_t kDer[] = {0x30, 0x0F, 0x06, 0x03, 0x55, 0x1D, 0x13, 0x01, 0x01,
                              0xFF, 0x04, 0x05, 0x30, 0x03, 0x01, 0x01, 0xFF};
  X509Extension extension;
  (void)X509ExtensionParse(kDer, extension);
  return extension;
}

void MakeChain(Chain& chain) {
  constexpr const char* kNames[] = {"CN=host.example", "O=Firm, CN=Middle", "O=Firm, CN=Root"};
  const X509Extension issuer = IssuerExtension();
  // All keys exist before the first certificate is made, because each certificate is signed with
  // the key of the next one.
  for (KeyContainer& key : chain.keys) (void)pubkey::CreateKeyByAlgorithmName("RSA", 2048, key);
  for (int i = 0; i < 3; ++i) {
    // The issuer's index: 0 is signed by 1, 1 by 2, and 2, the root, by itself.
    const int by = i < 2 ? i + 1 : 2;
    CertificateFields fields = {.subject_key = &chain.keys[i],
                                .subject = kNames[i],
                                .serial = "01",
                                .end_day = 100,
                                .issuer = kNames[by],
                                .issuer_key = &chain.keys[by]};
    // Just the two certificates that sign others get the extension; the host's own goes without.
    if (i > 0) fields.extensions = {&issuer, 1};
    (void)CertificateCreate(fields, chain.certificates[i]);
  }
}

X509* Read(const String& der) {
  // d2i_X509 moves the pointer it is given past what it has read, so it gets a variable of its
  // own. It returns a new object that the caller frees.
  const uint8_t* at = der.Bytes();
  return d2i_X509(nullptr, &at, der.Length());
}

void Trust(const Chain& chain) {
  CertRefList list;
  list.entries.emplace_back(chain.certificates[0]);
  String root_pem, error_text;
  TrustPath path;
  (void)PemEncode(chain.certificates[2].der, PemLabel::kCertificate, root_pem);
  // The middle certificate is handed over as if the host had sent it along; only the root counts
  // as trusted.
  const std::vector<ByteView> sent = {chain.certificates[1].der};
  const ChainSources sources = {.sent = sent, .trusted_files = root_pem.View()};
  // The same sources and a file with the system's authorities, so the difference between the two
  // rows is what that file costs.
  ChainSources with_bundle = sources;
  with_bundle.further_files = "/etc/ssl/certs/ca-certificates.crt";
  const double ours =
      NanosecondsPer(200, [&] { (void)WinCertBuildChain(list, sources, 0, path, error_text); });
  // Looks at the path that the last timed call left behind, outside the measured time.
  if (path.status != 0) std::puts("the chain isn't trusted");
  const double bundled =
      NanosecondsPer(200, [&] { (void)WinCertBuildChain(list, with_bundle, 0, path, error_text); });

  X509_STORE* store = X509_STORE_new();
  X509* certificates[3];
  for (int i = 0; i < 3; ++i) certificates[i] = Read(chain.certificates[i].der);
  X509_STORE_add_cert(store, certificates[2]);
  STACK_OF(X509)* others = sk_X509_new_null();
  sk_X509_push(others, certificates[1]);
  // The store and the parsed certificates are shared by all calls, while each verification gets a
  // fresh context.
  const double theirs = NanosecondsPer(200, [&] {
    X509_STORE_CTX* context = X509_STORE_CTX_new();
    X509_STORE_CTX_init(context, store, certificates[0], others);
    if (X509_verify_cert(context) != 1) std::puts("libcrypto doesn't trust the chain");
    X509_STORE_CTX_free(context);
  });
  PrintBeside("chain of three, RSA-2048", ours, theirs);
  PrintBeside("the same with the system's bundle", bundled, theirs);
}

void Revocation(const Chain& chain) {
  constexpr int kEntries = 100'000;
  DerWriter tbs, crl;
  String now;
  (void)TimeTextInSeconds(0, now);
  tbs.Sequence([&] {
    tbs.AppendInt32(1);
    AlgorithmIdentifierWrite(AlgorithmIdentifier("1.2.840.113549.1.1.11"), AbsentParameters::kNull, tbs);
    tbs.AppendEncoded(chain.certificates[2].tbs.subject_der);
    X509TimeWrite(now.View(), tbs);
    tbs.Sequence([&] {
      for (int i = 0; i < kEntries; ++i)
        tbs.Sequence([&] {
          // Serial numbers go up in steps of 7919 to 99,999 * 7919 = 791,892,081, which still fits
          // into 32 bits with a sign.
          tbs.AppendInt32(i * 7919);
          X509TimeWrite(now.View(), tbs);
        });
    });
  });
  String signature;
  (void)pubkey::SignDataWithKey(tbs.Bytes(), "SHA256", chain.keys[2], signature);
  crl.Sequence([&] {
    crl.AppendEncoded(tbs.Bytes());
    // X.509 wants the algorithm twice, inside the signed part and beside the signature, and both
    // have to agree.
    AlgorithmIdentifierWrite(AlgorithmIdentifier("1.2.840.113549.1.1.11"), AbsentParameters::kNull, crl);
    crl.AppendBitString(signature);
  });
  // It is 791,972,369, above the highest entry, so a search from the front has to pass all 100,000
  // before it can say no.
  constexpr uint8_t kSerial[] = {0x2F, 0x34, 0x8A, 0x11};  // not among them
  const double ours = NanosecondsPer(5, [&] {
    CrlRecord record;
    String date;
    bool is_revoked = false;
    // The search only runs if the list could be parsed; an error of either is reported.
    if (CrlParse(crl.Bytes(), record) || FindRevocation(record, kSerial, &is_revoked, date))
      std::puts("no list");
  });
  // Parses the list anew in each call, just as the library's side does, so both rows hold reading
  // and searching.
  const double theirs = NanosecondsPer(5, [&] {
    const uint8_t* at = crl.Bytes().data();
    X509_CRL* other = d2i_X509_CRL(nullptr, &at, static_cast<long>(crl.Bytes().size()));
    ASN1_INTEGER* serial = ASN1_INTEGER_new();
    ASN1_INTEGER_set(serial, 0x2F348A11);
    X509_REVOKED* found = nullptr;
    X509_CRL_get0_by_serial(other, &found, serial);
    ASN1_INTEGER_free(serial);
    X509_CRL_free(other);
  });
  PrintBeside("a number in a list of 100,000", ours, theirs);
}

}  // namespace

int main() {
  Chain chain;
  MakeChain(chain);
  const String& der = chain.certificates[1].der;
  const double ours = NanosecondsPer(2000, [&] {
    X509Certificate certificate;
    (void)X509CertificateParse(der, certificate);
  });
  const double theirs = NanosecondsPer(2000, [&] { X509_free(Read(der)); });
  PrintBeside("a certificate, read", ours, theirs);
  Trust(chain);
  Revocation(chain);
}
