/*
 * Runs the one-call AES helpers over small buffers. Padded ECB and CFB are checked by a round
 * trip, and the zip counter mode against a key stream built block by block with libcrypto. The
 * helpers work in place, so buffers need room for what encryption adds.
 */
#include "netlib/crypto/cipher/aes_buffers.h"

#include <doctest/doctest.h>
#include <openssl/evp.h>

#include <memory>
#include <string>
#include <vector>

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("padded AES blocks in one call come back in their old length") {
  const ByteView key = BytesOf("a key of 24 bytes, or so");
  for (size_t text_length : {0, 15, 16, 32}) {
    // Padding adds 1 to 16 bytes, hence the spare block: lengths 0 and 15 become 16, 16 becomes
    // 32, and 32 becomes 48.
    std::vector<uint8_t> data(text_length + 16, 'x');
    size_t length = text_length;
    REQUIRE(AesEncryptEcbPadded(data.data(), &length, key));
    CHECK(length == text_length / 16 * 16 + 16);
    REQUIRE(AesDecryptEcbPadded(data.data(), &length, key));
    CHECK(length == text_length);
    CHECK(std::string(data.begin(), data.begin() + static_cast<ptrdiff_t>(length)) ==
          std::string(length, 'x'));
  }
  std::vector<uint8_t> no_padding(16, 'x');
  size_t length = 16;
  // A block without valid padding is no error to this function: it returns true and sets the
  // length to 0. A key of 20 bytes, which AES doesn't have, does make it fail.
  CHECK(AesDecryptEcbPadded(no_padding.data(), &length, key));
  CHECK(length == 0);
  CHECK_FALSE(AesDecryptEcbPadded(no_padding.data(), &length, key.first(20)));

  std::vector<uint8_t> data(20, 'x');
  // Both calls get the same 16 starting bytes, so the round trip needs encryption to leave them
  // unchanged.
  REQUIRE(AesCfbEncryptBuffer(data, key, no_padding.data()));
  REQUIRE(AesCfbDecryptBuffer(data, key, no_padding.data()));
  CHECK(data == std::vector<uint8_t>(20, 'x'));
}

TEST_CASE("zip's counter goes on from its first byte") {
  const ByteView key = BytesOf("a key of 16 byte");
  std::vector<uint8_t> counters(3 * 16), expected(3 * 16), data(3 * 16);
  // The three blocks are the counter values FE, FF and 0100 in hexadecimal, lowest byte first, so
  // the carry lands in byte 33.
  counters[0] = 0xFE, counters[16] = 0xFF, counters[33] = 1;
  std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                          &EVP_CIPHER_CTX_free);
  int length;
  EVP_EncryptInit(context.get(), EVP_aes_128_ecb(), key.data(), nullptr);
  EVP_EncryptUpdate(context.get(), expected.data(), &length, counters.data(), 48);

  uint8_t counter[16] = {0xFE};
  // Encrypting zeros yields the bare key stream. The second call covers one block and 4 bytes, yet
  // the partial block uses up a counter value as well, so the counter ends at 0101.
  REQUIRE(AesZipCryptBuffer(std::span(data).first(16), key, counter));
  REQUIRE(AesZipCryptBuffer(std::span(data).subspan(16, 20), key, counter));
  std::fill(expected.begin() + 36, expected.end(), uint8_t{0});
  CHECK(data == expected);
  CHECK(counter[0] == 1);
  CHECK(counter[1] == 1);
}
