// Keys of ours as libcrypto's, which then signs, checks, encrypts and agrees on the other side.
#pragma once

#include <doctest/doctest.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>

#include <initializer_list>
#include <memory>
#include <random>
#include <vector>

#include "netlib/base/text/hex.h"
#include "netlib/crypto/random/random_generator.h"
#include "netlib/pubkey/records/dsa_key_data.h"
#include "netlib/pubkey/records/rsa_key_data.h"

// The overloads let the one alias below own each of these libcrypto types, and the right free
// function follows from the pointer.
struct FreeLibcrypto {
  void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
  void operator()(EVP_PKEY_CTX* context) const { EVP_PKEY_CTX_free(context); }
  void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
  void operator()(BIGNUM* number) const { BN_free(number); }
  void operator()(OSSL_PARAM* params) const { OSSL_PARAM_free(params); }
  void operator()(OSSL_PARAM_BLD* builder) const { OSSL_PARAM_BLD_free(builder); }
};
template <typename T>
using Libcrypto = std::unique_ptr<T, FreeLibcrypto>;

// Refers to the caller's string without copying it, so it must not outlive the key it was made
// from. Within one call of MakeLibcryptoKey that holds.
struct KeyNumber {
  const char* name;
  const tarn::String& bytes;
};

// Absent numbers are left out.
inline Libcrypto<EVP_PKEY> MakeLibcryptoKey(const char* type, std::initializer_list<KeyNumber> numbers) {
  Libcrypto<OSSL_PARAM_BLD> builder(OSSL_PARAM_BLD_new());
  // The builder keeps pointers to these numbers and reads them when the parameters are built, so
  // they have to live until then.
  std::vector<Libcrypto<BIGNUM>> values;
  for (const KeyNumber& number : numbers) {
    // An empty string would turn into the number 0 and give a false key part.
    if (number.bytes.IsEmpty()) continue;
    values.emplace_back(BN_bin2bn(number.bytes.Bytes(), number.bytes.Length(), nullptr));
    REQUIRE(OSSL_PARAM_BLD_push_BN(builder.get(), number.name, values.back().get()));
  }
  Libcrypto<OSSL_PARAM> params(OSSL_PARAM_BLD_to_param(builder.get()));
  Libcrypto<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr));
  REQUIRE(EVP_PKEY_fromdata_init(context.get()) == 1);
  EVP_PKEY* key = nullptr;
  // The keypair selection takes public and private parts alike. The new key belongs to the caller,
  // so it goes into an owning pointer at once.
  REQUIRE(EVP_PKEY_fromdata(context.get(), &key, EVP_PKEY_KEYPAIR, params.get()) == 1);
  return Libcrypto<EVP_PKEY>(key);
}

inline Libcrypto<EVP_PKEY> ToLibcrypto(const tarn::pubkey::RsaKeyData& key) {
  // libcrypto's coefficient is the inverse of the second factor modulo the first, so p has to be
  // factor 1 and q factor 2. Swapping them would make dp, dq and q_inverse wrong.
  return MakeLibcryptoKey("RSA", {{OSSL_PKEY_PARAM_RSA_N, key.n},
                                  {OSSL_PKEY_PARAM_RSA_E, key.e},
                                  {OSSL_PKEY_PARAM_RSA_D, key.d},
                                  {OSSL_PKEY_PARAM_RSA_FACTOR1, key.p},
                                  {OSSL_PKEY_PARAM_RSA_FACTOR2, key.q},
                                  {OSSL_PKEY_PARAM_RSA_EXPONENT1, key.dp},
                                  {OSSL_PKEY_PARAM_RSA_EXPONENT2, key.dq},
                                  {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, key.q_inverse}});
}

inline Libcrypto<EVP_PKEY> ToLibcrypto(const tarn::pubkey::DsaKeyData& key) {
  return MakeLibcryptoKey("DSA", {{OSSL_PKEY_PARAM_FFC_P, key.p},
                                  {OSSL_PKEY_PARAM_FFC_Q, key.q},
                                  {OSSL_PKEY_PARAM_FFC_G, key.g},
                                  {OSSL_PKEY_PARAM_PUB_KEY, key.y},
                                  {OSSL_PKEY_PARAM_PRIV_KEY, key.x}});
}

// Pass the libcrypto function that starts the wanted operation, such as EVP_PKEY_derive_init.
// Padding, hash or peer are set on the returned context afterwards, since starting comes first.
inline Libcrypto<EVP_PKEY_CTX> BeginWith(const Libcrypto<EVP_PKEY>& key, int (*init)(EVP_PKEY_CTX*)) {
  Libcrypto<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new_from_pkey(nullptr, key.get(), nullptr));
  REQUIRE(init(context.get()) == 1);
  return context;
}

inline bool LibcryptoVerifies(EVP_PKEY_CTX* context, tarn::ByteView digest, tarn::ByteView signature) {
  // libcrypto answers 1 for a good signature, 0 for a wrong one and a negative number for some
  // errors, so anything but 1 counts as not verified.
  return EVP_PKEY_verify(context, signature.data(), signature.size(), digest.data(), digest.size()) == 1;
}

inline tarn::String LibcryptoSignature(EVP_PKEY_CTX* context, tarn::ByteView digest) {
  size_t length = 0;
  // The first call gives the greatest length, which a DER signature may not reach. The second call
  // sets the real one, and only that many bytes go into the result.
  REQUIRE(EVP_PKEY_sign(context, nullptr, &length, digest.data(), digest.size()) == 1);
  std::vector<uint8_t> bytes(length);
  REQUIRE(EVP_PKEY_sign(context, bytes.data(), &length, digest.data(), digest.size()) == 1);
  tarn::String signature;
  REQUIRE(signature.Assign(static_cast<int>(length), bytes.data()) == 0);
  return signature;
}

inline tarn::String LibcryptoAgree(const Libcrypto<EVP_PKEY>& own, const Libcrypto<EVP_PKEY>& peer) {
  const Libcrypto<EVP_PKEY_CTX> context = BeginWith(own, EVP_PKEY_derive_init);
  REQUIRE(EVP_PKEY_derive_set_peer(context.get(), peer.get()) == 1);
  size_t length = 0;
  // Asked without a buffer first, to learn how long the secret is.
  REQUIRE(EVP_PKEY_derive(context.get(), nullptr, &length) == 1);
  tarn::String secret;
  REQUIRE(secret.SetLength(static_cast<int>(length)) == 0);
  REQUIRE(EVP_PKEY_derive(context.get(), secret.Bytes(), &length) == 1);
  return secret;
}

// Fresh bytes on each call from our own generator. The overload with a std::mt19937 below is for
// tests that must be able to repeat their input from a seed.
inline tarn::String RandomBytes(int length) {
  tarn::String bytes;
  REQUIRE(tarn::crypto::RandomGenerator::FillString(length, bytes) == 0);
  return bytes;
}

inline tarn::String RandomBytes(std::mt19937& random, int length) {
  tarn::String bytes;
  REQUIRE(bytes.SetLength(length) == 0);
  // Each draw of the generator gives one byte, its lowest 8 bits.
  for (int i = 0; i < length; ++i) bytes.Bytes()[i] = static_cast<uint8_t>(random());
  return bytes;
}

inline tarn::String FromHex(const char* text) {
  tarn::String bytes;
  REQUIRE(BytesAppendFromHex(bytes, text) == 0);
  return bytes;
}
