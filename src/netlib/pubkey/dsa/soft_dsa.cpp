/*
 * Passes DSA work to the engine, with a size check before key generation and a copy kept of the
 * key that was imported.
 */
#include "netlib/pubkey/dsa/soft_dsa.h"

#include "netlib/pubkey/key_size.h"

namespace tarn::pubkey {

int SoftDsa::ImportKey(const DsaKeyData& key) {
  imported_ = key;
  return engine_.ImportKey(key);
}

int SoftDsa::SetKeySize(int bits, DsaKeyData& key) {
  if (int error = KeySizeCheck(kDsaKeySizes, bits)) return error;
  engine_.SetKeySize(bits);
  return engine_.GenerateKey(key);
}

int SoftDsa::Reset() {
  engine_.Reset();
  return 0;
}

}  // namespace tarn::pubkey
