#include "netlib/pubkey/rsa/soft_rsa.h"

#include "netlib/pubkey/key_size.h"

namespace tarn::pubkey {

int SoftRsa::ImportKey(const RsaKeyData& key) {
  imported_ = key;
  return engine_.ImportKey(key);
}

int SoftRsa::SetKeySize(int bits, RsaKeyData& key) {
  if (int error = KeySizeCheck(kRsaKeySizes, bits)) return error;
  engine_.SetKeySize(bits);
  return engine_.GenerateKey(key);
}

int SoftRsa::Reset() {
  engine_.Reset();
  return 0;
}

}  // namespace tarn::pubkey
