/*
 * Copies one elliptic-curve key into another, with or without its private part.
 */
#include "netlib/pubkey/records/ec_key_data.h"

namespace tarn::pubkey {

void EcKeyData::Assign(const EcKeyData& source, bool with_private_key) {
  curve_id = source.curve_id;
  encoded_public_key = source.encoded_public_key;
  x = source.x;
  y = source.y;
  // The target keeps whatever private part it had.
  if (!with_private_key) return;
  d = source.d;
  encoded_private_key = source.encoded_private_key;
}

}  // namespace tarn::pubkey
