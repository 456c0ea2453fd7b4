#include "platform/crypto/libcrypto.h"

#include <openssl/crypto.h>

namespace tarn::platform {

OSSL_LIB_CTX* LibcryptoContext() {
  static OSSL_LIB_CTX* context = [] {
    // The library closes its last handles after the process's exit functions have run.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return OSSL_LIB_CTX_new();
  }();
  return context;
}

}  // namespace tarn::platform
