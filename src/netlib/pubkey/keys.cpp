/*
 * Makes and completes keys, choosing between the library's own code and the platform's on each
 * call. The process-wide FIPS setting decides first and overrides a path that asks for the
 * library's code; without it the path counts where there is one. CreateKeyByAlgorithmName sits on
 * top: it turns a name into a key kind or curve, calls the matching creation function without an
 * error text, and marks the container's kind once the key exists.
 */
#include "netlib/pubkey/keys.h"

#include <string_view>
#include <utility>

#include "netlib/base/process_settings.h"
#include "netlib/base/text/text_helpers.h"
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

// `refusal` is a format with a single %d, which receives `bits`. Outside FIPS mode the size goes
// to the library's class unchecked. When the text cannot be written, that error is returned
// instead of kRefusedInFips.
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
  // A name shorter than the prefix is no problem, as substr then yields what there is and the
  // comparison fails. "ecdsa_p384" passes and leaves "p384" for the table.
  if (!EqualsIgnoreCase(name.substr(0, kPrefix.size()), kPrefix)) return EcCurveId::kNone;
  name.remove_prefix(kPrefix.size());
  for (const auto& [short_name, curve_id] : kShortNames)
    if (EqualsIgnoreCase(name, short_name)) return curve_id;
  // data() is still null-terminated, because only the front of the view was cut off. `name` must
  // therefore reach to the end of a C string.
  const int curve_id = EcCurveIdFromName(name.data());
  // Ids below kSecp160k1 are turned into kNone, so the prefix does not open them to ECDSA.
  return curve_id >= EcCurveId::kSecp160k1 ? curve_id : int{EcCurveId::kNone};
}

// `record` is the member of `key` that belongs to `kind`. The kind is set last, so a failure
// leaves it as it was.
int CreateEcKey(int curve_id, KeyContainer::Kind kind, EcKeyData& record, KeyContainer& key) {
  if (int error = EcGenerateKeyForCurve(curve_id, record)) return error;
  key.kind = kind;
  return 0;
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
  // A range test: it holds only as long as no other curve's id lies between those of P-256 and
  // P-521. It also applies outside FIPS mode when the path is kPlatform.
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
  // A failure to write the text takes precedence over the refusal itself.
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
  // `bits` plays no part from the Edwards names on; the curve fixes the size.
  const int curve_id = EcdsaCurve(name);
  if (curve_id == EcCurveId::kNone) return CryptoError::kUnknownAlgorithm;
  return CreateEcKey(curve_id, KeyContainer::kEllipticCurve, key.ec, key);
}

int RsaKeyComplete(RsaKeyData& key, int path) {
  // FIPS mode leads to the platform whatever `path` says.
  return IsFipsMode() || path == CryptoPath::kPlatform ? CngRsa().CompleteKey(key) : RsaKeyCompleteCrt(key);
}

int EccKeyComplete(EcKeyData& key) {
  return IsFipsMode() ? CngEcc().ComputePublicKey(key) : key.ComputePublicKey();
}

}  // namespace tarn::pubkey
