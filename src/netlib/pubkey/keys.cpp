#include "netlib/pubkey/keys.h"

#include <algorithm>
#include <string_view>

#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/errors.h"
#include "netlib/pubkey/cng/cng_dsa.h"
#include "netlib/pubkey/cng/cng_ecc.h"
#include "netlib/pubkey/cng/cng_rsa.h"
#include "netlib/pubkey/dsa/soft_dsa.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/object_ids.h"
#include "netlib/pubkey/rsa/soft_rsa.h"

namespace tarn::pubkey {

namespace {

using crypto::CryptoError;
using crypto::CryptoPath;

constexpr int kMinFipsBits = 2048;

bool IsFipsMode() {
  return ProcessSettings::use_fips_compliant_api;
}

template <typename Own, typename Platform, typename Key>
int CreateKey(int bits, const char* refusal, Key& key, ByteString* error_text) {
  if (!IsFipsMode()) return Own().SetKeySize(bits, key);
  if (bits >= kMinFipsBits) return Platform().SetKeySize(bits, key);
  if (error_text != nullptr)
    if (int error = error_text->Format(refusal, bits)) return error;
  return CryptoError::kRefusedInFips;
}

// The curve of a name such as "ECDSA_SECP256K1"; the NIST curves have short names here.
int EcdsaCurve(std::string_view name) {
  constexpr std::string_view kPrefix = "ECDSA_";
  constexpr std::pair<std::string_view, int> kShortNames[] = {
      {"P256", EcCurveId::kSecp256r1}, {"P384", EcCurveId::kSecp384r1}, {"P521", EcCurveId::kSecp521r1}};
  if (!EqualsIgnoreCase(name.substr(0, kPrefix.size()), kPrefix)) return EcCurveId::kNone;
  name.remove_prefix(kPrefix.size());
  for (const auto& [short_name, curve_id] : kShortNames)
    if (EqualsIgnoreCase(name, short_name)) return curve_id;
  const int curve_id = EcCurveIdFromName(name.data());
  return curve_id >= EcCurveId::kSecp160k1 ? curve_id : int{EcCurveId::kNone};
}

int CreateEcKey(int curve_id, KeyContainer::Kind kind, EcKeyData& record, KeyContainer& key) {
  if (int error = EcGenerateKeyForCurve(curve_id, record)) return error;
  key.kind = kind;
  return 0;
}

// The platform's texts are UTF-16 with a zero at the end.
int Utf16Of(const char* text, ByteString& out) {
  return out.AssignUtf16FromCodePage(text, 0);
}

int AppendReversed(const String& number, int size, ByteString& out) {
  const int used = std::min(number.Length(), size);
  String field;
  if (int error = field.SetLength(size)) return error;
  std::reverse_copy(number.Bytes() + number.Length() - used, number.Bytes() + number.Length(), field.Bytes());
  return out.Append(field.View());
}

}  // namespace

int RsaCreateKeyParameters(int bits, RsaKeyData& key, ByteString* error_text) {
  return CreateKey<SoftRsa, CngRsa>(bits,
                                    "Could not create RSA parameters: FIPS mode requires that the RSA "
                                    "modulus size must be 2048 bits or more, but "
                                    "the size is only %d bits.",
                                    key, error_text);
}

int DsaCreateKeyParameters(int bits, DsaKeyData& key, ByteString* error_text) {
  return CreateKey<SoftDsa, CngDsa>(bits,
                                    "Could not create DSA parameters: FIPS mode requires that the DSA key "
                                    "size must be 2048 or 3072 bits, but the "
                                    "size is %d bits.",
                                    key, error_text);
}

int EcGenerateKeyForCurve(int curve_id, EcKeyData& key, int path, ByteString* error_text) {
  if (!IsFipsMode() && path != CryptoPath::kPlatform) return key.GenerateKey(curve_id);
  if (curve_id >= EcCurveId::kSecp256r1 && curve_id <= EcCurveId::kSecp521r1)
    return CngEcc().GenerateKey(curve_id, key);
  if (error_text == nullptr) return PubkeyError::kEcUnsupported;
  const int error =
      HasEncodedKeys(curve_id)
          ? error_text->AssignSz(
                "Could not create EdDSA parameters: EdDSA is not supported in FIPS compliant mode.")
          : error_text->Format(
                "Could not create ECDSA parameters: The curve %s is not supported in FIPS compliant mode.",
                EcCurveName(curve_id));
  return error != 0 ? error : int{PubkeyError::kEcUnsupported};
}

int CreateKeyByAlgorithmName(const char* name, int bits, KeyContainer& key) {
  if (EqualsIgnoreCase(name, "RSA")) {
    if (int error = RsaCreateKeyParameters(bits, key.rsa)) return error;
    key.kind = KeyContainer::kRsa;
    return 0;
  }
  if (EqualsIgnoreCase(name, "DSA")) {
    if (int error = DsaCreateKeyParameters(bits, key.dsa)) return error;
    key.kind = KeyContainer::kDsa;
    return 0;
  }
  if (EqualsIgnoreCase(name, "ED25519"))
    return CreateEcKey(EcCurveId::kEd25519, KeyContainer::kEdwards, key.edwards, key);
  if (EqualsIgnoreCase(name, "ED448"))
    return CreateEcKey(EcCurveId::kEd448, KeyContainer::kEdwards, key.edwards, key);
  const int curve_id = EcdsaCurve(name);
  if (curve_id == EcCurveId::kNone) return CryptoError::kUnknownAlgorithm;
  return CreateEcKey(curve_id, KeyContainer::kEllipticCurve, key.ec, key);
}

int RsaKeyComplete(RsaKeyData& key, int path) {
  return IsFipsMode() || path == CryptoPath::kPlatform ? CngRsa().CompleteKey(key) : RsaKeyCompleteCrt(key);
}

int EccKeyComplete(EcKeyData& key) {
  return IsFipsMode() ? CngEcc().ComputePublicKey(key) : key.ComputePublicKey();
}

int CngExportKeyByName(const CngStoredKey& stored, const char16_t* blob_type, ByteString& blob) {
  NcryptHandle store, key;
  String name, password;
  const auto& ncrypt = crypto::Cng().ncrypt;
  if (int error = Utf16Of(stored.name, name)) return error;
  if (int error = ncrypt.OpenStorageProvider(store.Receive(), stored.store)) return error;
  if (int error = ncrypt.OpenKey(store.Get(), key.Receive(), name.Utf16())) return error;
  if (!IsNullOrEmpty(stored.migration_password)) {
    password.MakeSecure();
    if (int error = Utf16Of(stored.migration_password, password)) return error;
    if (int error =
            ncrypt.SetProperty(key.Get(), u"PCP_MIGRATIONPASSWORD", password.Bytes(),
                               static_cast<uint32_t>(password.Length()), platform::NCryptFlag::kPersist))
      return error;
  }
  return key.ExportKey(blob_type, blob);
}

int CapiRsaKeyBlob(const RsaKeyData& key, ByteString& out) {
  constexpr uint8_t kHeader[] = {7, 2, 0,   0,   0,   0xA4,
                                 0, 0, 'R', 'S', 'A', '2'};  // private key, RSA key exchange
  const int length = (key.n.Length() + 1) / 8 * 8;
  if (int error = out.AppendBytes(kHeader, sizeof kHeader)) return error;
  const uint32_t bits = static_cast<uint32_t>(length) * 8;
  if (int error = out.AppendBytes(&bits, sizeof bits)) return error;
  if (int error = AppendReversed(key.e, 4, out)) return error;
  const std::pair<const String*, int> numbers[] = {
      {&key.n, length},      {&key.p, length / 2},         {&key.q, length / 2}, {&key.dp, length / 2},
      {&key.dq, length / 2}, {&key.q_inverse, length / 2}, {&key.d, length}};
  for (const auto& [number, size] : numbers)
    if (int error = AppendReversed(*number, size, out)) return error;
  return 0;
}

}  // namespace tarn::pubkey
