// Messages through the library's own ciphers and through libcrypto's.
#pragma once

#include <doctest/doctest.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "netlib/crypto/algorithm.h"
#include "random_bytes.h"

inline Bytes BytesFrom(const tarn::ByteString& string) {
  return Bytes(string.Bytes(), string.Bytes() + string.Length());
}

// In pieces of random length, which are multiples of `unit`. What a call leaves comes again in the next one.
inline Bytes RunInPieces(int id, const tarn::crypto::CipherSetup& setup, const Bytes& message, size_t unit) {
  using namespace tarn;
  crypto::CryptoAlgorithm algorithm;
  REQUIRE(algorithm.SelectCipher(id, setup) == 0);
  crypto::Cipher& cipher = *algorithm.GetCipher();
  String output;
  // What the cipher hasn't taken yet. Each turn offers between none and half of its whole units:
  // with 100 bytes and a unit of 16, 100 / 16 / 2 is 3, so 0, 16, 32 or 48 bytes. The turns end at
  // four units or fewer, or by a chance of one in ten.
  ByteView rest = message;
  const auto run = [&](ByteView piece, bool final) {
    int done = -1;
    REQUIRE((setup.decrypt ? cipher.Decrypt(piece, final, output, &done)
                           : cipher.Encrypt(piece, final, output, &done)) == 0);
    if (!final) rest = rest.subspan(static_cast<size_t>(done));
  };
  while (rest.size() > 4 * unit && UpTo(9) > 0) run(rest.first(UpTo(rest.size() / unit / 2) * unit), false);
  // Runs for an empty message too, since padding is made or removed in the final call.
  run(rest, true);
  return BytesFrom(output);
}

struct EvpFree {
  void operator()(EVP_CIPHER* cipher) const { EVP_CIPHER_free(cipher); }
  void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
};

// libcrypto's cipher for encryption, ready for data.
class EvpEncryption {
 public:
  EvpEncryption(const char* name, const Bytes& key, const Bytes& iv, OSSL_PARAM* parameters = nullptr)
      : cipher_(EVP_CIPHER_fetch(nullptr, name, nullptr)), context_(EVP_CIPHER_CTX_new()) {
    REQUIRE(cipher_ != nullptr);
    // The cipher goes in first without a key. The second call passes null for it, which keeps it,
    // and adds key and IV.
    EVP_EncryptInit_ex2(context_.get(), cipher_.get(), nullptr, nullptr, parameters);
    REQUIRE(EVP_EncryptInit_ex2(context_.get(), nullptr, key.data(), iv.empty() ? nullptr : iv.data(),
                                parameters) == 1);
  }

  EVP_CIPHER_CTX* Context() { return context_.get(); }

  // One message per object, as the final call ends the encryption. The output has room for one
  // block more than the message, which is the most that padding adds. Without padding a block mode
  // needs whole blocks, or the final call fails.
  Bytes Run(const Bytes& message, bool is_padded = false) {
    EVP_CIPHER_CTX_set_padding(Context(), is_padded);
    Bytes out(message.size() + EVP_MAX_BLOCK_LENGTH);
    int length = 0, rest = 0;
    REQUIRE(EVP_EncryptUpdate(Context(), out.data(), &length, message.data(),
                              static_cast<int>(message.size())) == 1);
    REQUIRE(EVP_EncryptFinal_ex(Context(), &out[static_cast<size_t>(length)], &rest) == 1);
    out.resize(static_cast<size_t>(length + rest));
    return out;
  }

 private:
  std::unique_ptr<EVP_CIPHER, EvpFree> cipher_;
  std::unique_ptr<EVP_CIPHER_CTX, EvpFree> context_;
};
