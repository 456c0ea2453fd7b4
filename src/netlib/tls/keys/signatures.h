// Which signatures this side makes, and which it takes. The hash and signature bytes of TLS 1.2 and the schemes of TLS 1.3
// are one set of 16-bit numbers; older versions have none, and their signature follows from the key.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "netlib/pki/holder/certificate_owner.h"

namespace tarn::tls {

struct TlsSignature {
  int scheme = 0;
  const char* hash = "";  // empty for EdDSA, which signs the content itself
  bool is_pss = false;
};

// What a side offers, from TLS13SignatureAlgorithms; false for a name that there isn't. RSA-PSS has a second number for
// certificates whose key is for nothing else, but no name of its own: who takes the one takes the other.
[[nodiscard]] bool TlsOfferedSchemes(const std::string& setting, std::vector<uint16_t>* schemes);
// The same for TLS 1.2, from TLS12SignatureAlgorithms. Where RSA may sign a hash, it also may by PSS.
std::vector<uint16_t> TlsOfferedPairs(std::string_view setting);

// Whether the certificate says that its RSA key signs by PSS, and does nothing else (RFC 4055, 1.2).
bool TlsIsPssKey(const pki::CertRef& certificate);

// What the own certificate can sign TLS 1.3 with, in the order of TLS13SignatureAlgorithms.
std::vector<uint16_t> TlsOwnSignatureSchemes(const pki::CertRef& own, const std::string& setting);

// The first of the peer's list that the own key can make. Without such a list the hash is that of the pseudo-random
// function (`prf`, TlsPrfKind). False when nothing fits.
struct TlsSigner {
  const pki::CertRef& own;
  int version;
  int prf;
  const std::string& tls13_setting;
};
[[nodiscard]] bool TlsChooseSignature(const TlsSigner& signer, const std::vector<uint16_t>& peer_schemes,
                                      TlsSignature* signature);

// Of the peer's signature, with the number that came with it. False unless it was offered and fits the peer's key.
// Without an offer anything known does.
[[nodiscard]] bool TlsFindSignature(int version, int scheme, const pki::CertRef& peer,
                                    const std::vector<uint16_t>& offered, TlsSignature* signature);

// For the report: "RSA_SHA256_PSS", in TLS 1.3 the scheme's own name.
std::string TlsSignatureText(int version, const pki::CertRef& certificate, const TlsSignature& signature);

[[nodiscard]] int TlsSign(pki::CertificateOwnerBase& owner, const TlsSignature& signature, ByteView content,
                          ByteString& out);
// 0 for a signature that fits, 1 for one that doesn't, else why it couldn't be checked.
[[nodiscard]] int TlsVerifySignature(const pki::CertificateOwnerBase& peer, const TlsSignature& signature,
                                     ByteView content, ByteView bytes);

}  // namespace tarn::tls
