/*
 * Settles which signature algorithm a handshake uses, then signs or verifies with it.
 * TlsChooseSignature picks one for the own key from what the peer lists, and TlsFindSignature
 * checks the number that came with a peer's signature. Both fill a TlsSignature, whose hash and
 * PSS flag steer TlsSign and TlsVerifySignature. The same test of scheme against key serves both
 * directions, and TLS 1.3 adds a stricter one. The functions for offers turn settings into the
 * numbers that go on the wire.
 */
#include "netlib/tls/keys/signatures.h"

#include <algorithm>

#include "netlib/crypto/hash_names.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pki/holder/signing.h"
#include "netlib/pubkey/records/object_ids.h"
#include "netlib/tls/base/cipher_suites.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

namespace {

using pki::CertRef;
using pubkey::EcCurveId;
using pubkey::KeyContainer;

// The second byte of a pair of TLS 1.2, the first being the hash's.
struct SignatureByte {
  enum : int { kRsa = 1, kDsa = 2, kEcdsa = 3 };
};
// Values of the hash byte, which grow with the digest from SHA-1 on: SHA-224 is 3 and SHA-512 is
// 6. Comparing with them therefore sets a minimum strength.
constexpr int kSha1 = 2, kSha256 = 4, kLastHash = 6;

// 0x0401 is a pair, hash 4 with RSA. 0x0804, an RSA-PSS scheme, isn't, because its first byte is
// above the last hash. The two ways of reading a number thus never overlap.
bool IsPair(int scheme) {
  const int hash = scheme >> 8, kind = scheme & 0xFF;
  return hash >= 1 && hash <= kLastHash && kind >= SignatureByte::kRsa && kind <= SignatureByte::kEcdsa;
}

struct PssRow {
  int scheme;       // for keys that may do anything
  int for_pss_key;  // for those that may do nothing else
  int digest_length;
};
constexpr PssRow kPssRows[] = {
    {TlsScheme::kRsaPssRsaeSha256, TlsScheme::kRsaPssPssSha256, 32},
    {TlsScheme::kRsaPssRsaeSha384, TlsScheme::kRsaPssPssSha384, 48},
    {TlsScheme::kRsaPssRsaeSha512, TlsScheme::kRsaPssPssSha512, 64},
};
// Either number of a row finds it, so callers that care which one it was must compare again.
const PssRow* FindPss(int scheme) {
  const auto row = std::ranges::find_if(
      kPssRows, [&](const PssRow& it) { return it.scheme == scheme || it.for_pss_key == scheme; });
  return row != std::end(kPssRows) ? row : nullptr;
}
bool IsPss(int scheme) {
  return FindPss(scheme) != nullptr;
}

// Such a key may also be tied to one hash.
bool AllowsHash(const CertRef& pss_key, int scheme) {
  // Without parameters the key takes any of the hashes. With them, pss_params is read unchecked,
  // so this is only for keys that TlsIsPssKey has accepted.
  const pubkey::AlgorithmIdentifier& algorithm = pss_key.GetCertificate()->tbs.public_key.algorithm;
  return algorithm.parameters.IsEmpty() ||
         std::string_view(pubkey::OidToHashName(algorithm.pss_params->hash_algorithm.algorithm.Data())) ==
             crypto::HashIdToName(static_cast<uint16_t>(scheme));
}

bool FitsRsaKey(int scheme, const CertRef& certificate) {
  const PssRow* pss = FindPss(scheme);
  const bool is_pss_key = TlsIsPssKey(certificate);
  // An ordinary RSA key takes the RSA pairs here and, further down, the PSS numbers meant for it;
  // a PSS key takes no pair at all. The size check below matters for small keys: SHA-512 needs 2 *
  // 64 + 2 = 130 bytes, so a 1024-bit key with its 128 can't use it, while SHA-384 needs 98 and
  // fits.
  if (pss == nullptr) return !is_pss_key && IsPair(scheme) && (scheme & 0xFF) == SignatureByte::kRsa;
  // A signature holds a digest, as much salt, and two bytes.
  if (certificate.GetKey()->rsa.ModulusBytes() < 2 * pss->digest_length + 2) return false;
  return is_pss_key ? scheme == pss->for_pss_key && AllowsHash(certificate, scheme) : scheme == pss->scheme;
}

bool FitsKey(int scheme, const CertRef& certificate) {
  const KeyContainer& key = *certificate.GetKey();
  switch (key.kind) {
    case KeyContainer::kRsa:
      return FitsRsaKey(scheme, certificate);
    case KeyContainer::kDsa:
      return IsPair(scheme) && (scheme & 0xFF) == SignatureByte::kDsa;
    case KeyContainer::kEllipticCurve:
      // The curve plays no part here, since TLS 1.2 lets a hash go with any curve. IsForTls13 adds
      // that tie.
      return IsPair(scheme) && (scheme & 0xFF) == SignatureByte::kEcdsa;
    case KeyContainer::kEdwards:
      return scheme == (key.edwards.curve_id == EcCurveId::kEd448 ? TlsScheme::kEd448 : TlsScheme::kEd25519);
    default:
      return false;
  }
}

// TLS 1.3 has no PKCS #1, no SHA-1, and ties a hash to each curve.
bool IsForTls13(int scheme, const KeyContainer& key) {
  // Meant to be used together with FitsKey: for RSA and Edwards keys it doesn't check that the
  // scheme suits this particular key.
  if (key.kind == KeyContainer::kRsa) return IsPss(scheme);
  if (key.kind == KeyContainer::kEdwards) return true;
  if (key.kind != KeyContainer::kEllipticCurve) return false;
  return (scheme == TlsScheme::kEcdsaSecp256r1Sha256 && key.ec.curve_id == EcCurveId::kSecp256r1) ||
         (scheme == TlsScheme::kEcdsaSecp384r1Sha384 && key.ec.curve_id == EcCurveId::kSecp384r1) ||
         (scheme == TlsScheme::kEcdsaSecp521r1Sha512 && key.ec.curve_id == EcCurveId::kSecp521r1);
}

// The hash's name comes from the first byte for a pair and from the whole number otherwise.
TlsSignature Describe(int scheme) {
  if (IsPair(scheme)) return {scheme, crypto::HashNameForSignatureHash(static_cast<uint16_t>(scheme)), false};
  return {scheme, crypto::HashIdToName(static_cast<uint16_t>(scheme)), IsPss(scheme)};
}

// Up to TLS 1.1, and in TLS 1.2 for a peer that says nothing: a hash for each kind of key.
TlsSignature ByKey(const KeyContainer& key) {
  // The scheme is 0 because these versions send no number with a signature.
  return {0, key.kind == KeyContainer::kRsa ? "MD5SHA1" : "SHA1", false};
}

// Either byte of an offered entry may be a wildcard. An entry with hash 4 and any signature allows
// both 0x0401 and 0x0403.
bool Allows(uint16_t offered, int scheme) {
  const int hash = offered >> 8, kind = offered & 0xFF;
  return (hash == kTlsAnyHashOrSignature || hash == scheme >> 8) &&
         (kind == kTlsAnyHashOrSignature || kind == (scheme & 0xFF));
}

int SignatureByteOf(const KeyContainer& key) {
  switch (key.kind) {
    case KeyContainer::kRsa:
      return SignatureByte::kRsa;
    case KeyContainer::kDsa:
      return SignatureByte::kDsa;
    // Edwards keys would land here too, but the caller has turned them away before.
    default:
      return SignatureByte::kEcdsa;
  }
}

}  // namespace

bool TlsIsPssKey(const CertRef& certificate) {
  const pki::X509Certificate* shown = certificate.GetCertificate();
  return shown != nullptr && shown->tbs.public_key.algorithm.pss_params != nullptr;
}

bool TlsOfferedSchemes(const std::string& setting, std::vector<uint16_t>* schemes) {
  if (!TlsSchemesFromList(setting, schemes)) return false;
  // The second numbers go to the end, so they don't disturb the order of the setting.
  for (const PssRow& row : kPssRows)
    if (std::ranges::find(*schemes, row.scheme) != schemes->end())
      schemes->push_back(static_cast<uint16_t>(row.for_pss_key));
  return true;
}

std::vector<uint16_t> TlsOfferedPairs(std::string_view setting) {
  std::vector<uint16_t> pairs = TlsEncodeSignatureAlgorithms(setting);
  // The row's hash is looked up together with "rsa": a setting that has RSA with SHA-256 yields
  // the pair and, behind the pairs, both PSS numbers for SHA-256.
  for (const PssRow& row : kPssRows)
    if (TlsSigAlgListContains(setting, crypto::HashIdToName(static_cast<uint16_t>(row.scheme)), "rsa"))
      for (int scheme : {row.scheme, row.for_pss_key}) pairs.push_back(static_cast<uint16_t>(scheme));
  return pairs;
}

std::vector<uint16_t> TlsOwnSignatureSchemes(const CertRef& own, const std::string& setting) {
  std::vector<uint16_t> schemes;
  // A setting with an unknown name gives an empty list, and TlsChooseSignature then finds nothing
  // for TLS 1.3.
  if (!TlsOfferedSchemes(setting, &schemes)) return {};
  std::erase_if(schemes,
                [&](uint16_t scheme) { return !FitsKey(scheme, own) || !IsForTls13(scheme, *own.GetKey()); });
  return schemes;
}

bool TlsChooseSignature(const TlsSigner& signer, const std::vector<uint16_t>& peer_schemes,
                        TlsSignature* signature) {
  const KeyContainer& key = *signer.own.GetKey();
  if (signer.version == TlsVersion::kTls13) {
    const std::vector<uint16_t> own = TlsOwnSignatureSchemes(signer.own, signer.tls13_setting);
    // The peer's order decides. The own list only says what is possible.
    const auto found = std::ranges::find_first_of(peer_schemes, own);
    if (found == peer_schemes.end()) return false;
    *signature = Describe(*found);
    return true;
  }
  if (key.kind == KeyContainer::kEdwards) return false;
  const bool is_named = signer.version == TlsVersion::kTls12 && !peer_schemes.empty();
  // The defaults used without a list are not PSS, so a key that does nothing else has no signature
  // to make.
  if (!is_named && TlsIsPssKey(signer.own)) return false;
  if (signer.version < TlsVersion::kTls12) {
    *signature = ByKey(key);
    return true;
  }
  if (!is_named) {
    // An RSA key with a SHA-384 suite gets 5 << 8 | 1 = 0x0501. DSA stays with SHA-1 and gets
    // 0x0202.
    const int hash = key.kind == KeyContainer::kDsa ? kSha1 : kSha256 + (signer.prf == TlsPrfKind::kSha384);
    *signature = Describe(hash << 8 | SignatureByteOf(key));
    return true;
  }
  const auto find = [&](auto wanted) {
    return std::ranges::find_if(
        peer_schemes, [&](uint16_t scheme) { return wanted(scheme) && FitsKey(scheme, signer.own); });
  };
  // Three passes, each in the peer's order: pairs from SHA-256 up, then PSS, then what is left
  // from SHA-1 up. From 0x0804, 0x0201, 0x0401 an ordinary RSA key takes 0x0401, though it is
  // listed last. A PSS key fits no pair and is served by the second pass. MD5 isn't taken in any
  // of them.
  auto found = find([](int scheme) { return IsPair(scheme) && scheme >> 8 >= kSha256; });
  if (found == peer_schemes.end()) found = find(IsPss);
  if (found == peer_schemes.end())
    found = find([](int scheme) { return IsPair(scheme) && scheme >> 8 >= kSha1; });
  if (found == peer_schemes.end()) return false;
  *signature = Describe(*found);
  return true;
}

bool TlsFindSignature(int version, int scheme, const CertRef& peer, const std::vector<uint16_t>& offered,
                      TlsSignature* signature) {
  const KeyContainer& key = *peer.GetKey();
  // Neither the number nor the offer is read for these versions. The signature is filled in even
  // when the answer is false, so the result has to be looked at first.
  if (version < TlsVersion::kTls12) {
    *signature = ByKey(key);
    return key.kind != KeyContainer::kEdwards && !TlsIsPssKey(peer);
  }
  if (!FitsKey(scheme, peer)) return false;
  if (version == TlsVersion::kTls13 && !IsForTls13(scheme, key)) return false;
  const auto allows = [scheme](uint16_t item) { return Allows(item, scheme); };
  // Fitting the key isn't enough when there was an offer: some entry must cover the number,
  // directly or by a wildcard.
  if (!offered.empty() && std::ranges::none_of(offered, allows)) return false;
  *signature = Describe(scheme);
  return true;
}

std::string TlsSignatureText(int version, const pki::CertRef& certificate, const TlsSignature& signature) {
  const PssRow* pss = FindPss(signature.scheme);
  // Both PSS numbers of a hash are reported under the first one's name.
  if (version == TlsVersion::kTls13)
    return TlsSignatureSchemeName(pss != nullptr ? pss->scheme : signature.scheme);
  return std::string(pki::SignatureAlgorithmName(certificate, signature.hash, signature.is_pss).View());
}

int TlsSign(pki::CertificateOwnerBase& owner, const TlsSignature& signature, ByteView content,
            ByteString& out) {
  // Without a hash name the content goes to the key whole. Otherwise it is hashed here, and the
  // name goes along with the digest.
  if (*signature.hash == '\0') return pki::SignWithCertificateKey(owner, content, "", false, out);
  String digest;
  if (int error = crypto::HashBufferByName(content, signature.hash, digest)) return error;
  return pki::SignWithCertificateKey(owner, digest, signature.hash, signature.is_pss, out);
}

int TlsVerifySignature(const pki::CertificateOwnerBase& peer, const TlsSignature& signature, ByteView content,
                       ByteView bytes) {
  // The peer's list must have a current certificate. The steps mirror TlsSign, so the same
  // TlsSignature and content lead to the same input for the key.
  const pki::CertRef& certificate = *peer.list.Current();
  if (*signature.hash == '\0') return pki::VerifyWithCertificateKey(certificate, content, bytes, "", false);
  String digest;
  if (int error = crypto::HashBufferByName(content, signature.hash, digest)) return error;
  return pki::VerifyWithCertificateKey(certificate, digest, bytes, signature.hash, signature.is_pss);
}

}  // namespace tarn::tls
