/*
 * Makes an elliptic curve key by the library's own code or through a temporary CngEcc, and puts a
 * refused curve into words.
 */
#include "netlib/pubkey/cng/generate_ec_key.h"

#include "netlib/base/process_settings.h"
#include "netlib/pubkey/cng/cng_ecc.h"
#include "netlib/pubkey/errors.h"
#include "netlib/pubkey/records/object_ids.h"

namespace tarn::pubkey {

int EcGenerateKeyForCurve(int curve_id, EcKeyData& key, int path, ByteString* error_text) {
  // The process setting outranks path: the library's own code runs only if neither asks for the
  // platform.
  if (path != crypto::CryptoPath::kPlatform && !ProcessSettings::use_fips_compliant_api)
    return key.GenerateKey(curve_id);
  CngEcc ecc;
  const int error = ecc.GenerateKey(curve_id, key);
  // The text is for unsupported curves only. kEcUnsupported is still returned with it, unless
  // making the text fails, whose error then takes its place.
  if (error != PubkeyError::kEcUnsupported || error_text == nullptr) return error;
  const int text_error =
      HasEncodedKeys(curve_id)
          ? error_text->AssignSz(
                "Could not create EdDSA parameters: EdDSA is not supported in FIPS compliant mode.")
          : error_text->Format(
                "Could not create ECDSA parameters: The curve %s is not supported in FIPS compliant mode.",
                EcCurveName(curve_id));
  return text_error != 0 ? text_error : error;
}

}  // namespace tarn::pubkey
