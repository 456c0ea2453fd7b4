#include "netlib/crypto/hash_names.h"

#include <algorithm>
#include <iterator>

#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/errors.h"

namespace tarn::crypto {

namespace {

std::string_view NameOrSha1(const char* name) {
  return IsNullOrEmpty(name) ? "SHA1" : name;
}

struct DigestInfoRow {
  const char* name;
  std::string_view object_id;
  uint8_t digest_size;
};

constexpr DigestInfoRow kDigestInfos[] = {
    {"SHA1", "\x2B\x0E\x03\x02\x1A", 20},
    {"MD5", "\x2A\x86\x48\x86\xF7\x0D\x02\x05", 16},
    {"MD2", "\x2A\x86\x48\x86\xF7\x0D\x02\x02", 16},
    {"SHA256", "\x60\x86\x48\x01\x65\x03\x04\x02\x01", 32},
    {"SHA384", "\x60\x86\x48\x01\x65\x03\x04\x02\x02", 48},
    {"SHA512", "\x60\x86\x48\x01\x65\x03\x04\x02\x03", 64},
    {"SHA224", "\x60\x86\x48\x01\x65\x03\x04\x02\x04", 28},
    {"RIPEMD160", "\x2B\x24\x03\x02\x01", 20},
    {"RIPEMD-160", "\x2B\x24\x03\x02\x01", 20},
};

// Two nested sequences: the algorithm's identifier with its empty parameters, and the head of the digest.
int AppendDigestInfo(const DigestInfoRow& row, ByteString& out) {
  const auto id_size = static_cast<uint8_t>(row.object_id.size());
  const auto inner = static_cast<uint8_t>(2 + id_size + 2);
  const uint8_t head[] = {0x30,   static_cast<uint8_t>(2 + inner + 2 + row.digest_size), 0x30, inner, 0x06,
                          id_size};
  const uint8_t tail[] = {0x05, 0x00, 0x04, row.digest_size};
  if (int error = out.AppendBytes(head, sizeof head)) return error;
  if (int error = out.Append(row.object_id)) return error;
  return out.AppendBytes(tail, sizeof tail);
}

struct SchemeRow {
  uint16_t scheme;
  const char* hash;
};

constexpr SchemeRow kSchemes[] = {
    {0x0201, "SHA1"},   {0x0203, "SHA1"},   {0x0401, "SHA256"}, {0x0403, "SHA256"},
    {0x0804, "SHA256"}, {0x0809, "SHA256"}, {0x0501, "SHA384"}, {0x0503, "SHA384"},
    {0x0805, "SHA384"}, {0x080A, "SHA384"}, {0x0601, "SHA512"}, {0x0603, "SHA512"},
    {0x0806, "SHA512"}, {0x080B, "SHA512"}, {0x0807, ""},       {0x0808, ""},
};

constexpr const char* kTls12Hashes[] = {"", "MD5", "SHA1", "SHA224", "SHA256", "SHA384", "SHA512"};

struct CngRow {
  const char* name;
  const char16_t* cng_name;
};

constexpr CngRow kCngHashes[] = {
    {"SHA1", u"SHA1"}, {"SHA256", u"SHA256"}, {"SHA384", u"SHA384"}, {"SHA512", u"SHA512"},
    {"MD2", u"MD2"},   {"MD4", u"MD4"},       {"MD5", u"MD5"},
};

struct CapiRow {
  const char* name;
  uint32_t id;
};

constexpr CapiRow kCapiAlgorithms[] = {
    {"CALG_3DES", 0x6603},
    {"CALG_3DES_112", 0x6609},
    {"CALG_AES", 0x6611},
    {"CALG_AES_128", 0x660E},
    {"CALG_AES_192", 0x660F},
    {"CALG_AES_256", 0x6610},
    {"CALG_AGREEDKEY_ANY", 0xAA03},
    {"CALG_CYLINK_MEK", 0x660C},
    {"CALG_DES", 0x6601},
    {"CALG_DESX", 0x6604},
    {"CALG_DH_EPHEM", 0xAA02},
    {"CALG_DH_SF", 0xAA01},
    {"CALG_DSS_SIGN", 0x2200},
    {"CALG_ECDH", 0xAA05},
    {"CALG_ECDH_EPHEM", 0xAE06},
    {"CALG_ECDSA", 0x2203},
    {"CALG_ECMQV", 0xA001},
    {"CALG_HASH_REPLACE_OWF", 0x800B},
    {"CALG_HUGHES_MD5", 0xA003},
    {"CALG_HMAC", 0x8009},
    {"CALG_KEA_KEYX", 0xAA04},
    {"CALG_MAC", 0x8005},
    {"CALG_MD2", 0x8001},
    {"CALG_MD4", 0x8002},
    {"CALG_MD5", 0x8003},
    {"CALG_NO_SIGN", 0x2000},
    {"CALG_OID_INFO_CNG_ONLY", 0xFFFFFFFF},
    {"CALG_OID_INFO_PARAMETERS", 0xFFFFFFFE},
    {"CALG_PCT1_MASTER", 0x4C04},
    {"CALG_RC2", 0x6602},
    {"CALG_RC4", 0x6801},
    {"CALG_RC5", 0x660D},
    {"CALG_RSA_KEYX", 0xA400},
    {"CALG_RSA_SIGN", 0x2400},
    {"CALG_SCHANNEL_ENC_KEY", 0x4C07},
    {"CALG_SCHANNEL_MAC_KEY", 0x4C03},
    {"CALG_SCHANNEL_MASTER_HASH", 0x4C02},
    {"CALG_SEAL", 0x6802},
    {"CALG_SHA", 0x8004},
    {"CALG_SHA1", 0x8004},
    {"CALG_SHA_256", 0x800C},
    {"CALG_SHA_384", 0x800D},
    {"CALG_SHA_512", 0x800E},
    {"CALG_SKIPJACK", 0x660A},
    {"CALG_SSL2_MASTER", 0x4C05},
    {"CALG_SSL3_MASTER", 0x4C01},
    {"CALG_SSL3_SHAMD5", 0x8008},
    {"CALG_TEK", 0x660B},
    {"CALG_TLS1_MASTER", 0x4C06},
    {"CALG_TLS1PRF", 0x800A},
};

// Null when no row has the name.
template <typename Row, size_t kCount>
const Row* FindName(const Row (&rows)[kCount], std::string_view name) {
  const Row* row = std::ranges::find_if(rows, [&](const Row& r) { return EqualsIgnoreCase(r.name, name); });
  return row != std::end(rows) ? row : nullptr;
}

}  // namespace

int HashDigestInfoPrefix(const char* name, ByteString& out) {
  const std::string_view wanted = NameOrSha1(name);
  if (const DigestInfoRow* row = FindName(kDigestInfos, wanted)) return AppendDigestInfo(*row, out);
  if (EqualsIgnoreCase(wanted, "MD5SHA1")) return out.AppendRepeated(1, 16 + 20);
  if (!EqualsIgnoreCase(wanted, "RAW")) return CryptoError::kUnknownHashName;
  out.Clear();
  return 0;
}

bool IsFipsHashName(const char* name) {
  constexpr std::string_view kAllowed[] = {"SHA1", "SHA256", "SHA384", "SHA512", "RAW"};
  const std::string_view wanted = NameOrSha1(name);
  return std::ranges::any_of(kAllowed,
                             [&](std::string_view allowed) { return EqualsIgnoreCase(allowed, wanted); });
}

const char* HashIdToName(uint16_t signature_scheme) {
  const SchemeRow* row = std::ranges::find(kSchemes, signature_scheme, &SchemeRow::scheme);
  return row != std::end(kSchemes) ? row->hash : nullptr;
}

const char* HashNameForSignatureHash(uint16_t pair) {
  const size_t hash = pair >> 8;
  return hash < std::size(kTls12Hashes) ? kTls12Hashes[hash] : "";
}

const char16_t* CngHashName(const char* name) {
  const CngRow* row = FindName(kCngHashes, NameOrSha1(name));
  return row != nullptr ? row->cng_name : nullptr;
}

bool CapiAlgIdFromName(const char* name, uint32_t* id) {
  const CapiRow* row = FindName(kCapiAlgorithms, name != nullptr ? name : "");
  if (row != nullptr) *id = row->id;
  return row != nullptr;
}

}  // namespace tarn::crypto
