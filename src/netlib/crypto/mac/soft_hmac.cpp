#include "netlib/crypto/mac/soft_hmac.h"

namespace tarn::crypto {

int SoftHmac::Update(ByteView data, bool final) {
  if (int error = context_.Update(data)) return error;
  return final ? context_.Final() : 0;
}

int SoftHmac::Reset() {
  context_.Reset();
  return 0;
}

}  // namespace tarn::crypto
