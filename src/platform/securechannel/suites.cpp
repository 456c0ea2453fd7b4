/*
 * Translates libssl's versions and suites into the platform's numbers, and narrows a context to
 * what the options permit. Two constant tables carry the translation; what has no row becomes 0.
 * LimitSuites runs each suite of the context through IsAllowed, which compares the numbers from
 * AlgorithmsOf with the caller's list, while OptionsWithout works on versions alone. Both only
 * take away: no suite or version is added that the context did not have.
 */
#include "platform/securechannel/suites.h"

#include <openssl/objects.h>

#include <algorithm>
#include <ranges>
#include <string>

namespace tarn::platform {

namespace {

struct Version {
  int number;
  uint32_t bits;
  uint64_t off;

  // The lower bit of the pair is the server's: for TLS 1.2, 0x0C00 & 0x0600 gives 0x0400, and
  // 0x0C00 & 0x1800 gives the client's 0x0800.
  uint32_t Bit(bool is_server) const { return bits & (is_server ? bits >> 1 : bits << 1); }
};
// Oldest first: OptionsWithout walks the rows backwards and relies on it.
constexpr Version kVersions[] = {
    {TLS1_VERSION, ChannelProtocol::kTls10, SSL_OP_NO_TLSv1},
    {TLS1_1_VERSION, ChannelProtocol::kTls11, SSL_OP_NO_TLSv1_1},
    {TLS1_2_VERSION, ChannelProtocol::kTls12, SSL_OP_NO_TLSv1_2},
    {TLS1_3_VERSION, ChannelProtocol::kTls13, SSL_OP_NO_TLSv1_3},
};
constexpr uint64_t kNoOldVersions = SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1 | SSL_OP_NO_TLSv1_2;

struct Algorithm {
  int nid;
  uint32_t number;
};
constexpr Algorithm kAlgorithms[] = {
    {NID_aes_128_cbc, 0x660E},  {NID_aes_128_gcm, 0x660E}, {NID_aes_128_ccm, 0x660E},
    {NID_aes_256_cbc, 0x6610},  {NID_aes_256_gcm, 0x6610}, {NID_aes_256_ccm, 0x6610},
    {NID_des_ede3_cbc, 0x6603}, {NID_rc4, 0x6801},         {NID_md5, 0x8003},
    {NID_sha1, 0x8004},         {NID_sha256, 0x800C},      {NID_sha384, 0x800D},
    {NID_kx_rsa, 0xA400},       {NID_kx_dhe, 0xAA02},      {NID_kx_ecdhe, 0xAE06},
    {NID_auth_rsa, 0x2400},     {NID_auth_ecdsa, 0x2203},  {NID_auth_dss, 0x2200},
};

uint32_t NumberOfNid(int nid) {
  const auto* row = std::ranges::find(kAlgorithms, nid, &Algorithm::nid);
  return row != std::end(kAlgorithms) ? row->number : 0;
}

// CALG_AES stands for its three lengths.
bool Means(uint32_t allowed, uint32_t number) {
  constexpr uint32_t kAnyAes = 0x6611, kFirstAes = 0x660E;
  return allowed == number || (allowed == kAnyAes && number >= kFirstAes && number < kAnyAes);
}

// The upper three bits of a number are its class.
bool IsAllowed(uint32_t number, uint32_t its_class, std::span<const uint32_t> allowed) {
  constexpr uint32_t kClass = 0xE000;
  // A list of just 0x6610 limits the ciphers: 0x660E fails, and so does 0, a cipher without a
  // number. Hashes stay free, since the list has none of their class.
  const bool is_limited = std::ranges::any_of(allowed, [&](uint32_t a) { return (a & kClass) == its_class; });
  return !is_limited || std::ranges::any_of(allowed, [&](uint32_t a) { return Means(a, number); });
}

bool IsTls13(const SSL_CIPHER* suite) {
  return SSL_CIPHER_get_kx_nid(suite) == NID_kx_any;
}

bool IsAllowed(const SSL_CIPHER* suite, const SecureChannelOptions& options) {
  if (SSL_CIPHER_get_auth_nid(suite) == NID_auth_null) return false;
  if (options.version != 4) return true;
  if (SSL_CIPHER_get_bits(suite, nullptr) < static_cast<int>(options.minimum_strength)) return false;
  const SuiteAlgorithms its = AlgorithmsOf(suite);
  // A TLS 1.3 suite names neither exchange nor signature; both would be 0 and fail as soon as the
  // list limits their class.
  return IsAllowed(its.cipher, 0x6000, options.algorithms) &&
         IsAllowed(its.hash, 0x8000, options.algorithms) &&
         (IsTls13(suite) || (IsAllowed(its.exchange, 0xA000, options.algorithms) &&
                             IsAllowed(its.signature, 0x2000, options.algorithms)));
}

}  // namespace

uint32_t ProtocolBit(int version, bool is_server) {
  const auto* row = std::ranges::find(kVersions, version, &Version::number);
  return row != std::end(kVersions) ? row->Bit(is_server) : 0;
}

uint64_t OptionsWithout(uint32_t protocols, bool is_server) {
  uint64_t options = 0;
  bool has_version = false, has_gap = false;
  for (const Version& version : std::views::reverse(kVersions)) {
    const bool is_on = (protocols & version.Bit(is_server)) != 0;
    // A client with TLS 1.3 and 1.1 keeps only 1.3, as the missing 1.2 makes a gap; a server keeps
    // both. Versions missing above the newest one make no gap, because has_version is still false
    // there.
    if (!is_on || (has_gap && !is_server)) options |= version.off;
    has_gap |= has_version && !is_on;
    has_version |= is_on;
  }
  return options;
}

SuiteAlgorithms AlgorithmsOf(const SSL_CIPHER* suite) {
  const int digest = SSL_CIPHER_get_digest_nid(suite);  // none where the cipher protects by itself
  // Stands in when digest is undefined: an AES-128-GCM suite with SHA-256 gives cipher 0x660E and
  // hash 0x800C.
  const EVP_MD* handshake_digest = SSL_CIPHER_get_handshake_digest(suite);
  return {.cipher = NumberOfNid(SSL_CIPHER_get_cipher_nid(suite)),
          .hash = NumberOfNid(digest != NID_undef || handshake_digest == nullptr
                                  ? digest
                                  : EVP_MD_get_type(handshake_digest)),
          .exchange = NumberOfNid(SSL_CIPHER_get_kx_nid(suite)),
          .signature = NumberOfNid(SSL_CIPHER_get_auth_nid(suite))};
}

bool LimitSuites(SSL_CTX* context, const SecureChannelOptions& options) {
  std::string older, tls13;
  // The list belongs to the context and SSL_CTX_set_cipher_list replaces it, so all names are
  // collected before that call.
  const STACK_OF(SSL_CIPHER)* suites = SSL_CTX_get_ciphers(context);
  for (int i = 0; i < sk_SSL_CIPHER_num(suites); ++i) {
    const SSL_CIPHER* suite = sk_SSL_CIPHER_value(suites, i);
    if (!IsAllowed(suite, options)) continue;
    std::string& list = IsTls13(suite) ? tls13 : older;
    list += (list.empty() ? "" : ":") + std::string(SSL_CIPHER_get_name(suite));
  }
  if (older.empty())
    SSL_CTX_set_options(context, kNoOldVersions);  // an empty list would leave the old one
  else if (SSL_CTX_set_cipher_list(context, older.c_str()) != 1)
    return false;
  // An empty string is a valid TLS 1.3 list and leaves none of those suites; only two empty lists
  // mean that nothing is left.
  return SSL_CTX_set_ciphersuites(context, tls13.c_str()) == 1 && !(older.empty() && tls13.empty());
}

}  // namespace tarn::platform
