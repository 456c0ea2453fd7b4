// The ciphers and hashes of containers, beside the standards' examples and libcrypto.

#include <doctest/doctest.h>
#include <openssl/evp.h>

#include <string>
#include <vector>

#include "netlib/crypto/hex_of.h"
#include "vault/base/camellia.h"
#include "vault/base/keyed_hash.h"
#include "vault/crash_store.h"

namespace tarn::vault::test {

namespace {

std::vector<uint8_t> RandomBytes(Dice& dice, size_t count) {
  std::vector<uint8_t> bytes(count);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(dice.Roll(256));
  return bytes;
}

std::vector<uint8_t> CryptWithLibrary(const EVP_CIPHER* cipher, const std::vector<uint8_t>& key,
                                      const std::vector<uint8_t>& block) {
  std::vector<uint8_t> out(2 * kCamelliaBlock);
  int length = 0;
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  EVP_EncryptInit_ex(context, cipher, nullptr, key.data(), nullptr);
  EVP_EncryptUpdate(context, out.data(), &length, block.data(), kCamelliaBlock);
  EVP_CIPHER_CTX_free(context);
  out.resize(static_cast<size_t>(length));
  return out;
}

}  // namespace

TEST_CASE("Camellia is the one of RFC 3713, both ways") {
  struct {
    uint32_t bits;
    const EVP_CIPHER* library;
    std::string example;  // of appendix A
  } cases[] = {
      {128, EVP_camellia_128_ecb(), "67673138549669730857065648eabe43"},
      {192, EVP_camellia_192_ecb(), "b4993401b3e996f84ee5cee7d79b09b9"},
      {256, EVP_camellia_256_ecb(), "9acc237dff16d76c20ef7c919e3a7509"},
  };
  const uint8_t example[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef, 0xfe, 0xdc, 0xba,
                             0x98, 0x76, 0x54, 0x32, 0x10, 0x00, 0x11, 0x22, 0x33, 0x44, 0x55,
                             0x66, 0x77, 0x88, 0x99, 0xaa, 0xbb, 0xcc, 0xdd, 0xee, 0xff};
  Dice dice(1);
  for (const auto& row : cases) {
    CAPTURE(row.bits);
    CamelliaSubkeys subkeys;
    REQUIRE(CamelliaSetupEncryptKey(example, row.bits, &subkeys) == 0);
    std::vector<uint8_t> out(kCamelliaBlock);
    CamelliaCryptBlock(subkeys, example, out.data());
    CHECK(HexOf(out) == row.example);
    for (int round = 0; round < 100; ++round) {
      const std::vector<uint8_t> key = RandomBytes(dice, row.bits / 8);
      const std::vector<uint8_t> block = RandomBytes(dice, kCamelliaBlock);
      REQUIRE(CamelliaSetupEncryptKey(key.data(), row.bits, &subkeys) == 0);
      CamelliaCryptBlock(subkeys, block.data(), out.data());
      REQUIRE(out == CryptWithLibrary(row.library, key, block));
      REQUIRE(CamelliaSetupDecryptKey(key.data(), row.bits, &subkeys) == 0);
      CamelliaCryptBlock(subkeys, out.data(), out.data());
      REQUIRE(out == block);
    }
  }
  CamelliaSubkeys subkeys;
  CHECK(CamelliaSetupEncryptKey(example, 64, &subkeys) == -1);
}

// The legacy results were computed from FIPS 180-4, with zeros in place of its initial values.
TEST_CASE("passwords are hashed as new and as old containers have it") {
  auto derive = [](const std::string& password, uint32_t iterations, size_t length, bool legacy) {
    std::vector<uint8_t> key(length / 32 * 32);
    VaultPbkdf2(password.data(), password.size(), "salt", 4, iterations, key.data(), length, legacy);
    return HexOf(key);
  };
  CHECK(derive("passwd", 1, 64, false) ==
        "55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
        "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783");
  CHECK(derive("passwd", 3, 70, true) ==
        "6b1bebb3f049e348242a7c13ee6f0925380ddf13d63a6019085be1aaef6a0d4c"
        "539537c1c251593a291f94f775639375ca32d425d3957e5bbfe2315b9da813e9");
  CHECK(derive(std::string(70, 'p'), 3, 32, true) ==
        "512217177c081f0a3879ddb6f4f2c114736f62b975cfc9ad12c3e170450590f4");
  CHECK(HexOf(VaultHashBuffer("abc", 3, true)) ==
        "47503433482e4df44ace424ff2c6bf2097c825ada75403e1bdb11d8eaec6ce4e");
  CHECK(VaultHmacSha256("key", 3, "ab", 2, "c", 1) == VaultHmacSha256("key", 3, "abc", 3, nullptr, 0));
}

}  // namespace tarn::vault::test
