#include "netlib/tls/base/names.h"

#include <algorithm>
#include <iterator>

#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pubkey/records/ec_key_data.h"
#include "netlib/tls/base/protocol.h"

namespace tarn::tls {

namespace {

using pubkey::EcCurveId;

struct GroupRow {
  int id;
  const char* name;
  int curve_id;
  bool is_approved;  // for UseFIPSCompliantAPI
};
constexpr GroupRow kGroups[] = {
    {TlsGroup::kSecp256r1, "ecdhe_secp256r1", EcCurveId::kSecp256r1, true},
    {TlsGroup::kSecp384r1, "ecdhe_secp384r1", EcCurveId::kSecp384r1, true},
    {TlsGroup::kSecp521r1, "ecdhe_secp521r1", EcCurveId::kSecp521r1, true},
    {TlsGroup::kX25519, "ecdhe_x25519", EcCurveId::kX25519, false},
    {TlsGroup::kX448, "ecdhe_x448", EcCurveId::kX448, false},
    {TlsGroup::kFfdhe2048, "ffdhe_2048", EcCurveId::kNone, true},
    {TlsGroup::kFfdhe3072, "ffdhe_3072", EcCurveId::kNone, true},
    {TlsGroup::kFfdhe4096, "ffdhe_4096", EcCurveId::kNone, true},
    {TlsGroup::kFfdhe6144, "ffdhe_6144", EcCurveId::kNone, false},
    {TlsGroup::kFfdhe8192, "ffdhe_8192", EcCurveId::kNone, false},
};

struct NamedNumber {
  int number;
  const char* name;
};
constexpr NamedNumber kSchemes[] = {
    {TlsScheme::kRsaPkcs1Sha256, "rsa_pkcs1_sha256"},
    {TlsScheme::kRsaPkcs1Sha384, "rsa_pkcs1_sha384"},
    {TlsScheme::kRsaPkcs1Sha512, "rsa_pkcs1_sha512"},
    {TlsScheme::kEcdsaSecp256r1Sha256, "ecdsa_secp256r1_sha256"},
    {TlsScheme::kEcdsaSecp384r1Sha384, "ecdsa_secp384r1_sha384"},
    {TlsScheme::kEcdsaSecp521r1Sha512, "ecdsa_secp521r1_sha512"},
    {TlsScheme::kRsaPssRsaeSha256, "rsa_pss_sha256"},
    {TlsScheme::kRsaPssRsaeSha384, "rsa_pss_sha384"},
    {TlsScheme::kRsaPssRsaeSha512, "rsa_pss_sha512"},
    {TlsScheme::kEd25519, "ed25519"},
    {TlsScheme::kEd448, "ed448"},
};

constexpr NamedNumber kHashBytes[] = {
    {0, "none"},   {1, "md5"},    {2, "sha1"},   {3, "sha224"},
    {4, "sha256"}, {5, "sha384"}, {6, "sha512"}, {kTlsAnyHashOrSignature, "all"},
};
constexpr NamedNumber kSignatureBytes[] = {
    {0, "anonymous"}, {1, "rsa"}, {2, "dsa"}, {3, "ecdsa"}, {kTlsAnyHashOrSignature, "all"},
};

constexpr NamedNumber kAlerts[] = {
    {0, "CLOSE_NOTIFY"},
    {10, "UNEXPECTED_MESSAGE"},
    {20, "BAD_RECORD_MAC"},
    {21, "DECRYPTION_FAILED"},
    {22, "RECORD_OVERFLOW"},
    {30, "DECOMPRESSION_FAILURE"},
    {40, "HANDSHAKE_FAILURE"},
    {41, "NO_CERTIFICATE_RESERVED"},
    {42, "BAD_CERTIFICATE"},
    {43, "UNSUPPORTED_CERTIFICATE"},
    {44, "CERTIFICATE_REVOKED"},
    {45, "CERTIFICATE_EXPIRED"},
    {46, "CERTIFICATE_UNKNOWN"},
    {47, "ILLEGAL_PARAMETER"},
    {48, "UNKNOWN_CA"},
    {49, "ACCESS_DENIED"},
    {50, "DECODE_ERROR"},
    {51, "DECRYPT_ERROR"},
    {60, "EXPORT_RESTRICTION_RESERVED"},
    {70, "PROTOCOL_VERSION"},
    {71, "INSUFFICIENT_SECURITY"},
    {80, "INTERNAL_ERROR"},
    {90, "USER_CANCELED"},
    {100, "NO_RENEGOTIATION"},
};

constexpr NamedNumber kVersions[] = {
    {TlsVersion::kSsl30, "SSL3.0"}, {TlsVersion::kTls10, "TLS1.0"}, {TlsVersion::kTls11, "TLS1.1"},
    {TlsVersion::kTls12, "TLS1.2"}, {TlsVersion::kTls13, "TLS1.3"},
};

template <size_t kCount>
int NumberOf(const NamedNumber (&rows)[kCount], std::string_view name) {
  const auto row =
      std::ranges::find_if(rows, [&](const NamedNumber& it) { return EqualsIgnoreCase(it.name, name); });
  return row == std::end(rows) ? -1 : row->number;
}

template <size_t kCount>
const char* NameOf(const NamedNumber (&rows)[kCount], int number, const char* otherwise) {
  const auto row = std::ranges::find(rows, number, &NamedNumber::number);
  return row == std::end(rows) ? otherwise : row->name;
}

std::string_view Trimmed(std::string_view text) {
  const auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
  while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
  return text;
}

}  // namespace

std::vector<std::string_view> TlsListItems(std::string_view list, char separator) {
  std::vector<std::string_view> items;
  while (!list.empty()) {
    const size_t end = std::min(list.find(separator), list.size());
    const std::string_view item = Trimmed(list.substr(0, end));
    if (!item.empty()) items.push_back(item);
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return items;
}

std::string TlsGroupName(int id) {
  if (id == TlsGroup::kSecp224r1) return "ecdhe_secp224r1";
  const auto row = std::ranges::find(kGroups, id, &GroupRow::id);
  return row == std::end(kGroups) ? "Unknown group name for id: " + std::to_string(id) : row->name;
}

int TlsGroupFromName(std::string_view name) {
  const auto row =
      std::ranges::find_if(kGroups, [&](const GroupRow& it) { return EqualsIgnoreCase(it.name, name); });
  return row == std::end(kGroups) ? -1 : row->id;
}

int TlsGroupCurveIndex(int id) {
  const auto row = std::ranges::find(kGroups, id, &GroupRow::id);
  return row == std::end(kGroups) ? EcCurveId::kNone : row->curve_id;
}

bool TlsIsEcGroup(int id) {
  return TlsGroupCurveIndex(id) != EcCurveId::kNone;
}

int TlsCurveIndexGroup(int curve_id) {
  // The curves for signatures are those for key agreement, written differently.
  if (curve_id == EcCurveId::kEd25519) return TlsGroup::kX25519;
  if (curve_id == EcCurveId::kEd448) return TlsGroup::kX448;
  if (curve_id == EcCurveId::kNone) return -1;
  const auto row = std::ranges::find(kGroups, curve_id, &GroupRow::curve_id);
  return row == std::end(kGroups) ? -1 : row->id;
}

bool TlsGroupsFromList(std::string_view list, std::vector<uint16_t>* groups) {
  const bool needs_approved = ProcessSettings::use_fips_compliant_api;
  std::vector<uint16_t> found;
  for (std::string_view name : TlsListItems(list, ',')) {
    const int id = TlsGroupFromName(name);
    if (id < 0) return false;
    if (!needs_approved || std::ranges::find(kGroups, id, &GroupRow::id)->is_approved)
      found.push_back(static_cast<uint16_t>(id));
  }
  *groups = std::move(found);
  return true;
}

const char* TlsSignatureSchemeName(int id) {
  return NameOf(kSchemes, id, "");
}

int TlsSignatureSchemeFromName(std::string_view name) {
  return NumberOf(kSchemes, name);
}

bool TlsSchemesFromList(std::string_view list, std::vector<uint16_t>* schemes) {
  std::vector<uint16_t> found;
  for (std::string_view name : TlsListItems(list, ',')) {
    const int id = TlsSignatureSchemeFromName(name);
    if (id < 0) return false;
    found.push_back(static_cast<uint16_t>(id));
  }
  *schemes = std::move(found);
  return true;
}

std::vector<uint16_t> TlsEncodeSignatureAlgorithms(std::string_view text) {
  std::vector<uint16_t> pairs;
  for (std::string_view item : TlsListItems(text, ',')) {
    const auto parts = TlsListItems(item, '-');
    if (parts.size() != 2) continue;
    const int hash = NumberOf(kHashBytes, parts[0]), signature = NumberOf(kSignatureBytes, parts[1]);
    if (hash >= 0 && signature >= 0) pairs.push_back(static_cast<uint16_t>(hash << 8 | signature));
  }
  return pairs;
}

bool TlsSigAlgListContains(std::string_view list, std::string_view hash, std::string_view signature) {
  const auto fits = [](int allowed, int asked) {
    return allowed == kTlsAnyHashOrSignature || (asked >= 0 && allowed == asked);
  };
  const int hash_byte = NumberOf(kHashBytes, hash), signature_byte = NumberOf(kSignatureBytes, signature);
  return std::ranges::any_of(TlsEncodeSignatureAlgorithms(list), [&](uint16_t pair) {
    return fits(pair >> 8, hash_byte) && fits(pair & 0xFF, signature_byte);
  });
}

const char* TlsAlertName(int description, bool is_tls13) {
  constexpr int kEndOfEarlyData = 1;
  if (description == kEndOfEarlyData && is_tls13) return "ENDOFEARLYDATA";
  return NameOf(kAlerts, description, "UNKOWN_ALERT");
}

const char* TlsVersionName(int version) {
  return NameOf(kVersions, version, "Unknown SSL/TLS version");
}

}  // namespace tarn::tls
