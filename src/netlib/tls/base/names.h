// Names and numbers of groups, signature schemes and alerts, as settings and status texts have them. Names in settings
// ignore case; functions that return a number answer -1 for what they don't know.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tarn::tls {

// The items of a list setting, without blanks around them; empty ones are passed over.
std::vector<std::string_view> TlsListItems(std::string_view list, char separator);

// Named groups (RFC 8446, 4.2.7).
struct TlsGroup {
  enum : int {
    kSecp224r1 = 21,  // has a name only
    kSecp256r1 = 23,
    kSecp384r1 = 24,
    kSecp521r1 = 25,
    kX25519 = 29,
    kX448 = 30,
    kFfdhe2048 = 256,
    kFfdhe3072 = 257,
    kFfdhe4096 = 258,
    kFfdhe6144 = 259,
    kFfdhe8192 = 260,
  };
};
std::string TlsGroupName(int id);  // "ecdhe_x25519"; of an unknown one a text that says so
int TlsGroupFromName(std::string_view name);
bool TlsIsEcGroup(int id);
int TlsGroupCurveIndex(int id);  // EcCurveId
int TlsCurveIndexGroup(int curve_id);

// The numbers of a list setting's groups, in its order. False for a name that there isn't. With UseFIPSCompliantAPI only
// approved groups count.
[[nodiscard]] bool TlsGroupsFromList(std::string_view list, std::vector<uint16_t>* groups);

// Signature schemes (RFC 8446, 4.2.3).
struct TlsScheme {
  enum : int {
    kRsaPkcs1Sha256 = 0x0401,
    kRsaPkcs1Sha384 = 0x0501,
    kRsaPkcs1Sha512 = 0x0601,
    kEcdsaSecp256r1Sha256 = 0x0403,
    kEcdsaSecp384r1Sha384 = 0x0503,
    kEcdsaSecp521r1Sha512 = 0x0603,
    kRsaPssRsaeSha256 = 0x0804,
    kRsaPssRsaeSha384 = 0x0805,
    kRsaPssRsaeSha512 = 0x0806,
    kEd25519 = 0x0807,
    kEd448 = 0x0808,
    kRsaPssPssSha256 = 0x0809,
    kRsaPssPssSha384 = 0x080A,
    kRsaPssPssSha512 = 0x080B,
  };
};
const char* TlsSignatureSchemeName(int id);  // "rsa_pss_sha256"; empty for an unknown one
int TlsSignatureSchemeFromName(std::string_view name);
[[nodiscard]] bool TlsSchemesFromList(std::string_view list, std::vector<uint16_t>* schemes);

// The pairs of TLS 1.2, hash byte first, of a text such as "sha256-rsa,sha1-dsa". What isn't known is left out.
constexpr int kTlsAnyHashOrSignature = 255;  // "all"
std::vector<uint16_t> TlsEncodeSignatureAlgorithms(std::string_view text);
// Whether one item of such a text allows the pair. "all" allows any.
bool TlsSigAlgListContains(std::string_view list, std::string_view hash, std::string_view signature);

const char* TlsAlertName(int description, bool is_tls13);  // "BAD_RECORD_MAC"
const char* TlsVersionName(int version);                   // "TLS1.2"

}  // namespace tarn::tls
