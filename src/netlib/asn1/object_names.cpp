/*
 * Translates between dotted identifiers and names by searching constant tables from the top. The
 * lookups differ in their tables: OidToName asks kNames and kEllipticCurveNames,
 * OidToAlgorithmName asks kHashNames, kNames and kCipherNames, and AlgorithmNameToOid asks
 * kAlgorithms alone. So the two directions are no inverses: OidToAlgorithmName gives AES_128, a
 * spelling that AlgorithmNameToOid doesn't know. No text is copied; a result is either a constant,
 * which lives as long as the program, or the caller's own pointer.
 */
#include "netlib/asn1/object_names.h"

#include <span>
#include <string_view>

#include "netlib/base/text/text_helpers.h"

namespace tarn::pki {

namespace {

// The lookups by identifier match on oid and return name. kAlgorithms is matched on name and
// returns oid, so there one oid may stand in several rows.
struct Row {
  const char* oid;
  const char* name;
};

// Inner nodes of the identifier tree stand here beside algorithms, such as 1.2.840.113549.1 beside
// 1.2.840.113549.1.1.1. A node names itself only: an identifier below it without a row of its own
// doesn't get the node's name. No oid occurs twice, so the order of rows is free; a second row for
// the same oid would not be found.
constexpr Row kNames[] = {
    {"1.2.840.113549", "RSA"},
    {"1.2.840.113549.1", "PKCS"},
    {"1.2.840.113549.2", "RSA_HASH"},
    {"1.2.840.113549.3", "RSA_ENCRYPT"},
    {"1.2.840.113549.1.1", "PKCS_1"},
    {"1.2.840.113549.1.2", "PKCS_2"},
    {"1.2.840.113549.1.3", "PKCS_3"},
    {"1.2.840.113549.1.4", "PKCS_4"},
    {"1.2.840.113549.1.5", "PKCS_5"},
    {"1.2.840.113549.1.6", "PKCS_6"},
    {"1.2.840.113549.1.7", "PKCS_7"},
    {"1.2.840.113549.1.8", "PKCS_8"},
    {"1.2.840.113549.1.9", "PKCS_9"},
    {"1.2.840.113549.1.10", "PKCS_10"},
    {"1.2.840.113549.1.12", "PKCS_12"},
    {"1.2.840.113549.1.1.1", "RSA_RSA"},
    {"1.2.840.113549.1.1.2", "RSA_MD2"},
    {"1.2.840.113549.1.1.3", "RSA_MD4"},
    {"1.2.840.113549.1.1.4", "RSA_MD5"},
    {"1.2.840.113549.1.1.5", "RSA_SHA1RSA"},
    {"1.2.840.113549.1.1.6", "RSA_SETOAEP_RSA"},
    {"1.2.840.113549.1.1.10", "RSASSA_PSS"},
    {"1.2.840.113549.1.1.11", "RSA_SHA256RSA"},
    {"1.2.840.113549.1.1.12", "RSA_SHA384RSA"},
    {"1.2.840.113549.1.1.13", "RSA_SHA512RSA"},
    {"1.2.840.113549.1.1.14", "RSA_SHA224RSA"},
    {"1.2.840.113549.1.3.1", "RSA_DH"},
    {"1.2.840.113549.1.7.1", "RSA_data"},
    {"1.2.840.113549.1.7.2", "RSA_signedData"},
    {"1.2.840.113549.1.7.3", "RSA_envelopedData"},
    {"1.2.840.113549.1.7.4", "RSA_signEnvData"},
    {"1.2.840.113549.1.7.5", "RSA_digestedData"},
    {"1.2.840.113549.1.7.6", "RSA_encryptedData"},
    {"1.2.840.113549.1.9.1", "RSA_emailAddr"},
    {"1.2.840.113549.1.9.2", "RSA_unstructName"},
    {"1.2.840.113549.1.9.3", "RSA_contentType"},
    {"1.2.840.113549.1.9.4", "RSA_messageDigest"},
    {"1.2.840.113549.1.9.5", "RSA_signingTime"},
    {"1.2.840.113549.1.9.6", "RSA_counterSign"},
    {"1.2.840.113549.1.9.7", "RSA_challengePwd"},
    {"1.2.840.113549.1.9.8", "RSA_unstructAddr"},
    {"1.2.840.113549.1.9.9", "RSA_extCertAttrs"},
    {"1.2.840.113549.1.9.15", "RSA_SMIMECapabilities"},
    {"1.2.840.113549.1.9.15.1", "RSA_preferSignedData"},
    {"1.2.840.113549.3.2", "RSA_RC2CBC"},
    {"1.2.840.113549.3.4", "RSA_RC4"},
    {"1.2.840.113549.3.7", "RSA_DES_EDE3_CBC"},
    {"1.2.840.113549.3.9", "RSA_RC5_CBCPad"},
    {"1.2.840.10046", "ANSI_x942"},
    {"1.2.840.10046.2.1", "ANSI_x942_DH"},
    {"1.2.840.10040", "X957"},
    {"1.2.840.10040.4.1", "X957_DSA"},
    {"1.2.840.10040.4.3", "DATA_STRUCTURE"},
    {"2.16.840.1.101.3.4.3.2", "DSA-WITH-SHA256"},
    {"2.5", "DS"},
    {"2.5.8", "DSALG"},
    {"2.5.8.1", "DSALG_CRPT"},
    {"2.5.8.2", "DSALG_HASH"},
    {"2.5.8.3", "DSALG_SIGN"},
    {"2.5.8.1.1", "DSALG_RSA"},
    {"1.3.14", "OIW"},
    {"1.3.14.3.2", "OIWSEC"},
    {"1.3.14.3.2.2", "OIWSEC_md4RSA"},
    {"1.3.14.3.2.3", "OIWSEC_md5RSA"},
    {"1.3.14.3.2.4", "OIWSEC_md4RSA2"},
    {"1.3.14.3.2.6", "OIWSEC_desECB"},
    {"1.3.14.3.2.7", "OIWSEC_desCBC"},
    {"1.3.14.3.2.8", "OIWSEC_desOFB"},
    {"1.3.14.3.2.9", "OIWSEC_desCFB"},
    {"1.3.14.3.2.10", "OIWSEC_desMAC"},
    {"1.3.14.3.2.11", "OIWSEC_rsaSign"},
    {"1.3.14.3.2.12", "OIWSEC_dsa"},
    {"1.3.14.3.2.13", "OIWSEC_shaDSA"},
    {"1.3.14.3.2.14", "OIWSEC_mdc2RSA"},
    {"1.3.14.3.2.15", "OIWSEC_shaRSA"},
    {"1.3.14.3.2.16", "OIWSEC_dhCommMod"},
    {"1.3.14.3.2.17", "OIWSEC_desEDE"},
    {"1.3.14.3.2.18", "OIWSEC_sha"},
    {"1.3.14.3.2.19", "OIWSEC_mdc2"},
    {"1.3.14.3.2.20", "OIWSEC_dsaComm"},
    {"1.3.14.3.2.21", "OIWSEC_dsaCommSHA"},
    {"1.3.14.3.2.22", "OIWSEC_rsaXchg"},
    {"1.3.14.3.2.23", "OIWSEC_keyHashSeal"},
    {"1.3.14.3.2.24", "OIWSEC_md2RSASign"},
    {"1.3.14.3.2.25", "OIWSEC_md5RSASign"},
    {"1.3.14.3.2.26", "OIWSEC_sha1"},
    {"1.3.14.3.2.27", "OIWSEC_dsaSHA1"},
    {"1.3.14.3.2.28", "OIWSEC_dsaCommSHA1"},
    {"1.3.14.3.2.29", "OIWSEC_sha1RSASign"},
    {"1.3.14.7.2", "OIWDIR"},
    {"1.3.14.7.2.1", "OIWDIR_CRPT"},
    {"1.3.14.7.2.2", "OIWDIR_HASH"},
    {"1.3.14.7.2.3", "OIWDIR_SIGN"},
    {"1.3.14.7.2.2.1", "OIWDIR_md2"},
    {"1.3.14.7.2.3.1", "OIWDIR_md2RSA"},
    {"2.16.840.1.101.2.1", "INFOSEC"},
    {"2.16.840.1.101.2.1.1.1", "INFOSEC_sdnsSignature"},
    {"2.16.840.1.101.2.1.1.2", "INFOSEC_mosaicSignature"},
    {"2.16.840.1.101.2.1.1.3", "INFOSEC_sdnsConfidentiality"},
    {"2.16.840.1.101.2.1.1.4", "INFOSEC_mosaicConfidentiality"},
    {"2.16.840.1.101.2.1.1.5", "INFOSEC_sdnsIntegrity"},
    {"2.16.840.1.101.2.1.1.6", "INFOSEC_mosaicIntegrity"},
    {"2.16.840.1.101.2.1.1.7", "INFOSEC_sdnsTokenProtection"},
    {"2.16.840.1.101.2.1.1.8", "INFOSEC_mosaicTokenProtection"},
    {"2.16.840.1.101.2.1.1.9", "INFOSEC_sdnsKeyManagement"},
    {"2.16.840.1.101.2.1.1.10", "INFOSEC_mosaicKeyManagement"},
    {"2.16.840.1.101.2.1.1.11", "INFOSEC_sdnsKMandSig"},
    {"2.16.840.1.101.2.1.1.12", "INFOSEC_mosaicKMandSig"},
    {"2.16.840.1.101.2.1.1.13", "INFOSEC_SuiteASignature"},
    {"2.16.840.1.101.2.1.1.14", "INFOSEC_SuiteAConfidentiality"},
    {"2.16.840.1.101.2.1.1.15", "INFOSEC_SuiteAIntegrity"},
    {"2.16.840.1.101.2.1.1.16", "INFOSEC_SuiteATokenProtection"},
    {"2.16.840.1.101.2.1.1.17", "INFOSEC_SuiteAKeyManagement"},
    {"2.16.840.1.101.2.1.1.18", "INFOSEC_SuiteAKMandSig"},
    {"2.16.840.1.101.2.1.1.19", "INFOSEC_mosaicUpdatedSig"},
    {"2.16.840.1.101.2.1.1.20", "INFOSEC_mosaicKMandUpdSig"},
    {"2.16.840.1.101.2.1.1.21", "INFOSEC_mosaicUpdatedInteg"},
};

// Keys and ECDSA signatures, not single curves. Only OidToName searches these rows, so it turns
// 1.2.840.10045.4.3.2 into ECDSA_SHA256 while OidToAlgorithmName hands the identifier back.
constexpr Row kEllipticCurveNames[] = {
    {"1.2.840.10045.2.1", "IdEcPublicKey"},  {"1.2.840.10045.4.1", "ECDSA_SHA1"},
    {"1.2.840.10045.4.3.2", "ECDSA_SHA256"}, {"1.2.840.10045.4.3.3", "ECDSA_SHA384"},
    {"1.2.840.10045.4.3.4", "ECDSA_SHA512"},
};

// Called otherwise where algorithms are meant.
constexpr Row kHashNames[] = {
    {"1.2.840.113549.2.5", "md5"},        {"1.3.14.3.2.26", "sha1"},
    {"2.16.840.1.101.3.4.2.1", "sha256"}, {"2.16.840.1.101.3.4.2.2", "sha384"},
    {"2.16.840.1.101.3.4.2.3", "sha512"}, {"2.16.840.1.101.3.4.2.4", "sha224"},
    {"1.2.840.113549.2.2", "md2"},        {"2.16.840.1.101.3.4.3.2", "dsa-with-sha256"},
};

// Only OidToAlgorithmName searches these. The sizes without GCM are the CBC ones:
// 2.16.840.1.101.3.4.1.2 is AES_128 here and aescbc128 in kAlgorithms.
constexpr Row kCipherNames[] = {
    {"2.16.840.1.101.3.4.1", "ALG_AES"},        {"2.16.840.1.101.3.4.1.2", "AES_128"},
    {"2.16.840.1.101.3.4.1.22", "AES_192"},     {"2.16.840.1.101.3.4.1.42", "AES_256"},
    {"2.16.840.1.101.3.4.1.6", "AES_GCM_128"},  {"2.16.840.1.101.3.4.1.26", "AES_GCM_192"},
    {"2.16.840.1.101.3.4.1.46", "AES_GCM_256"},
};

// Triple DES has the name of DES here, since always.
constexpr Row kAlgorithms[] = {
    {"1.2.840.113549.2.5", "md5"},
    {"1.3.14.3.2.26", "sha1"},
    {"1.3.14.3.2.26", "sha-1"},
    {"2.16.840.1.101.3.4.2.1", "sha256"},
    {"2.16.840.1.101.3.4.2.1", "sha-256"},
    {"2.16.840.1.101.3.4.2.2", "sha384"},
    {"2.16.840.1.101.3.4.2.2", "sha-384"},
    {"2.16.840.1.101.3.4.2.3", "sha512"},
    {"2.16.840.1.101.3.4.2.3", "sha-512"},
    {"2.16.840.1.101.3.4.2.4", "sha224"},
    {"2.16.840.1.101.3.4.2.4", "sha-224"},
    {"1.2.840.113549.3.2", "rc2"},
    {"1.2.840.113549.3.2", "rc2cbc40"},
    {"1.2.840.113549.3.2", "rc2cbc64"},
    {"1.2.840.113549.3.2", "rc2cbc128"},
    {"1.2.840.113549.3.2", "rc2cbc"},
    {"1.2.840.113549.2.2", "md2"},
    {"1.2.840.113549.1.1.2", "md2rsa"},
    {"1.2.840.113549.1.1.3", "md4rsa"},
    {"1.2.840.113549.1.1.4", "md5rsa"},
    {"1.2.840.113549.1.1.5", "sha1rsa"},
    {"1.2.840.113549.3.4", "rc4"},
    {"1.3.14.3.2.7", "des"},
    {"1.3.14.3.2.7", "descbc"},
    {"1.3.14.3.2.7", "3descbc"},
    {"1.2.840.113549.3.7", "3des"},
    {"1.2.840.113549.3.7", "des_ede3_cbc"},
    {"2.16.840.1.101.3.4.1.2", "aes"},
    {"2.16.840.1.101.3.4.1.2", "aescbc128"},
    {"2.16.840.1.101.3.4.1.22", "aescbc192"},
    {"2.16.840.1.101.3.4.1.42", "aescbc256"},
    {"2.16.840.1.101.3.4.1.6", "aesgcm"},
    {"2.16.840.1.101.3.4.1.6", "aesgcm128"},
    {"2.16.840.1.101.3.4.1.26", "aesgcm192"},
    {"2.16.840.1.101.3.4.1.46", "aesgcm256"},
};

// The first match wins. The comparison is of characters, not pointers, and of the whole text, so
// 1.3.14.3.2.2 doesn't find the row of 1.3.14.3.2.26.
const char* FindName(std::string_view oid, std::span<const Row> rows) {
  for (const Row& row : rows)
    if (row.oid == oid) return row.name;
  // Null rather than the identifier, so that the caller goes on to its next table.
  return nullptr;
}

}  // namespace

// An unknown identifier comes back as the same pointer, so such a result lives no longer than the
// caller's text. SHA-256 is one of them: 2.16.840.1.101.3.4.2.1 has a row in kHashNames, which
// isn't searched here.
const char* OidToName(const char* oid) {
  // Must come before the search, because a std::string_view can't be made from a null pointer.
  if (oid == nullptr) return "";
  // The tables are arrays of different lengths; as spans they fit in one list.
  for (const auto& rows : {std::span<const Row>(kNames), std::span<const Row>(kEllipticCurveNames)})
    if (const char* name = FindName(oid, rows)) return name;
  return oid;
}

const char* OidToAlgorithmName(const char* oid) {
  if (oid == nullptr) return "";
  // The order matters, because two identifiers of kHashNames stand in kNames too. 1.3.14.3.2.26
  // gives sha1 here and OIWSEC_sha1 from OidToName; with kNames in front, sha1 would not be
  // reached.
  for (const auto& rows :
       {std::span<const Row>(kHashNames), std::span<const Row>(kNames), std::span<const Row>(kCipherNames)})
    if (const char* name = FindName(oid, rows)) return name;
  return oid;
}

// Several spellings lead to one identifier, and the key size can get lost: rc2cbc40 and rc2cbc128
// both give 1.2.840.113549.3.2. A bare aes or aesgcm means the one of 128 bits.
const char* AlgorithmNameToOid(const char* name) {
  if (name == nullptr) return "";
  // Each spelling has one row, so the order of rows is free. A spelling entered again with another
  // oid would have no effect.
  for (const Row& row : kAlgorithms)
    if (EqualsIgnoreCase(row.name, name)) return row.oid;
  // A dotted identifier matches no spelling and passes unchanged, so either form can be given. A
  // misspelt name passes the same way, so the result need not be an identifier.
  return name;
}

}  // namespace tarn::pki
