// The cipher suites that the engine knows, and which of them it offers and accepts.
//
//   const TlsCipherSuite* suite = TlsFindSuite(0x1301);
//   if (suite->IsAead()) …
//
// UseFIPSCompliantAPI and Allow3DESInFIPS are read at each call.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::tls {

// How the two sides come to a shared secret, and what proves the server.
struct TlsKeyExchangeKind {
  enum : int {
    kTls13 = 0,  // the key share decides
    kRsa = 1,
    kRsaExport = 2,
    kDhDss = 3,
    kDhRsa = 4,
    kDheDss = 5,
    kDheDssExport = 6,
    kDheRsa = 7,
    kDheRsaExport = 8,
    kDhAnonymous = 9,
    kDhAnonymousExport = 10,
    kEcdheEcdsa = 11,
    kEcdheRsa = 12,
    kEcdhEcdsa = 13,
    kEcdhRsa = 14,
    kEcdhAnonymous = 15,
  };
};

// The hash of the pseudo-random function and of the transcript.
struct TlsPrfKind {
  enum : int { kMd5Sha1 = 0, kSha256 = 1, kSha384 = 2 };
};

struct TlsCipherSuite {
  uint16_t id;
  const char* name;
  const char* cipher;  // as CryptoAlgorithm::SelectCipherByName takes it
  int key_length;      // in bytes
  int key_exchange;    // TlsKeyExchangeKind
  int hmac_id;         // AlgorithmId of the MAC; of the same hash are the secrets of TLS 1.3
  int prf;             // TlsPrfKind with TLS 1.2 and later, see PrfForVersion
  int minimum_version;

  bool IsAead() const;
  bool IsStream() const;
  bool IsTls13() const { return key_exchange == TlsKeyExchangeKind::kTls13; }
  bool Serves(int version) const;  // those of TLS 1.0 are SSL 3.0's, too
  bool IsExport() const;
  bool IsAnonymous() const;
  bool IsEllipticCurve() const;  // up to TLS 1.2: its hello needs groups and point formats

  int HashLength() const;  // in bytes, also the MAC's
  int IvLength() const;    // in bytes, what the key derivation takes for it
  int PrfForVersion(int version) const;
  const char* KeyExchangeName() const;  // "ECDH Ephemeral RSA"; empty for TLS 1.3
};

// Ids, in the order in which they are offered. The first are meant by "*", the second can be named.
std::span<const uint16_t> TlsDefaultSuiteList();
std::span<const uint16_t> TlsSupportedSuiteList();

// Null for a suite that isn't supported. Names count in exactly these letters.
const TlsCipherSuite* TlsFindSuite(int id);
const TlsCipherSuite* TlsCipherSuiteByName(std::string_view name);
bool TlsIsDefaultSuiteName(std::string_view name);

// What a side with these settings offers, and accepts: SSLEnabledCipherSuites in capitals, the highest version that is
// enabled, and the mask of SSLEnabledProtocols. Export suites are never among them. A name given twice is offered twice.
std::vector<uint16_t> TlsBuildOfferedSuites(std::string_view enabled_suites, int highest_version,
                                            uint32_t enabled_protocols);

// For logs: "TLS_AES_128_GCM_SHA256 (0x1301)", also of suites that the engine doesn't know.
std::string TlsCipherSuiteName(uint32_t id);
std::string TlsSuiteListText(std::span<const uint16_t> ids);

}  // namespace tarn::tls
