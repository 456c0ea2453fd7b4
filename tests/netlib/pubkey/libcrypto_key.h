// Keys in libcrypto's hands: the other side of every signature and key agreement.
#pragma once

#include <doctest/doctest.h>
#include <openssl/evp.h>

#include <memory>
#include <random>

#include "netlib/base/text/hex.h"

namespace tarn {

inline String FromHex(const char* text) {
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, text) == 0);
  return bytes;
}

// A generator with the same seed gives the same bytes again, so a failing case can be repeated.
inline String RandomBytes(std::mt19937& random, int length) {
  String bytes;
  REQUIRE(bytes.SetLength(length) == 0);
  for (int i = 0; i < length; ++i) bytes.Bytes()[i] = static_cast<uint8_t>(random());
  return bytes;
}

// One deleter with an overload for each libcrypto type, so that the aliases below can share it.
struct FreeKey {
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
  void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
};
using LibcryptoKey = std::unique_ptr<EVP_PKEY, FreeKey>;
using LibcryptoKeyContext = std::unique_ptr<EVP_PKEY_CTX, FreeKey>;
using LibcryptoDigest = std::unique_ptr<EVP_MD_CTX, FreeKey>;

inline String LibcryptoAgree(const LibcryptoKey& own, const LibcryptoKey& peer) {
  LibcryptoKeyContext context(EVP_PKEY_CTX_new(own.get(), nullptr));
  REQUIRE(EVP_PKEY_derive_init(context.get()) == 1);
  // The peer can be set only after the context was initialised for derivation.
  REQUIRE(EVP_PKEY_derive_set_peer(context.get(), peer.get()) == 1);
  size_t length = 0;
  // Without a buffer the call just reports the length, which sizes the string for the second call.
  // That one writes straight into it.
  REQUIRE(EVP_PKEY_derive(context.get(), nullptr, &length) == 1);
  String secret;
  REQUIRE(secret.SetLength(static_cast<int>(length)) == 0);
  REQUIRE(EVP_PKEY_derive(context.get(), secret.Bytes(), &length) == 1);
  return secret;
}

}  // namespace tarn
