// libcrypto, for the files in this folder: its algorithms come from a context of our own, so that they don't
// depend on what the application, or the machine's configuration file, does with the library.
#pragma once

#include <openssl/evp.h>
#include <openssl/types.h>

#include <memory>

namespace tarn::platform {

OSSL_LIB_CTX* LibcryptoContext();

// Frees with libcrypto's own function: std::unique_ptr<EVP_MD, FreedBy<EVP_MD_free>>.
template <auto kFree>
struct FreedBy {
  template <typename Object>
  void operator()(Object* object) const {
    kFree(object);
  }
};

using Digest = std::unique_ptr<EVP_MD, FreedBy<EVP_MD_free>>;

}  // namespace tarn::platform
