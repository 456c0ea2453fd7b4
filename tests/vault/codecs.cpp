// The two forms of compression that the engine has itself, and the page cipher that only it has.

#include "vault/data/codecs.h"

#include <doctest/doctest.h>
#include <gcrypt.h>

#include "vault/crash_store.h"
#include "vault/crypt/cipher_key.h"

namespace tarn::vault::test {

using Bytes = std::vector<uint8_t>;

TEST_CASE("runs are stored as their length") {
  struct {
    Bytes plain;
    Bytes coded;
  } cases[] = {
      {{}, {0xFF, 0}},
      {{'a', 'b', 'c'}, {'a', 'b', 'c', 0xFF, 0}},
      {{'A', 'A', 'A'}, {'A', 'A', 'A', 0xFF, 0}},
      {{'A', 'A', 'A', 'A'}, {0xFF, 4, 'A', 0xFF, 0}},
      {{0xFF}, {0xFF, 1, 0xFF, 0xFF, 0}},
      {Bytes(200, 0), {0xFF, 0xC8, 1, 0, 0xFF, 0}},
  };
  for (const auto& row : cases) {
    CAPTURE(row.coded.size());
    Bytes out(row.coded.size() + 1);
    const Coded coded = VaultRunLengthEncode(row.plain, out);
    REQUIRE(coded.fits);
    out.resize(coded.length);
    CHECK((out == row.coded));
    CHECK_FALSE(VaultRunLengthEncode(row.plain, out).fits);  // has to be shorter than the buffer
    Bytes plain(row.plain.size());
    const Coded decoded = VaultRunLengthDecode(row.coded, plain);
    CHECK(decoded.fits);
    CHECK(decoded.length == row.plain.size());
    CHECK((plain == row.plain));
  }
  const Bytes malformed[] = {{},
                             {'a'},
                             {0xFF},
                             {0xFF, 4},
                             {0xFF, 0x80},
                             {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1, 'a', 0xFF, 0},
                             {0xFF, 0x80, 0x80, 1, 'a', 0xFF, 0}};
  for (const Bytes& bytes : malformed) {
    Bytes out(100);
    CHECK_FALSE(VaultRunLengthDecode(bytes, out).fits);
  }
}

TEST_CASE("what is compressed comes back, or is refused") {
  const VaultCompressionHooks hooks;
  Dice dice(1);
  for (int round = 0; round < 300; ++round) {
    Bytes plain(dice.Roll(5000));
    for (size_t i = 0; i < plain.size(); ++i)
      plain[i] = i > 0 && dice.Roll(8) != 0 ? plain[i - 1] : static_cast<uint8_t>(dice.Roll(256));
    for (uint8_t method : {CompressionMethod::kZlib, CompressionMethod::kRunLength}) {
      Bytes packed(plain.size());
      Coded coded;
      REQUIRE(VaultCompressBlock(hooks, method, 6, plain, packed, &coded) == 0);
      if (!coded.fits) continue;
      packed.resize(coded.length);
      Bytes found(plain.size());
      size_t length = 0;
      REQUIRE(VaultDecompressBlock(hooks, method, packed, found, &length) == 0);
      CHECK(length == plain.size());
      CHECK((found == plain));
      packed.resize(packed.size() - 1);
      CHECK(VaultDecompressBlock(hooks, method, packed, found, &length) == -23);
    }
  }
}

TEST_CASE("Camellia encrypts pages as in libgcrypt") {
  const VaultCryptHooks hooks;
  const uint8_t password[] = {'p', 'w'};
  VaultCipherKey key;
  REQUIRE(VaultCipherKey::Make(hooks, 6, password, 5, false, &key) == 0);
  Bytes bytes(64);
  REQUIRE(VaultDeriveKey(hooks, 6, password, 5, false, bytes) == 0);
  Bytes page(4064, 'x'), expected = page;
  const uint8_t unit[16] = {0x34, 0x12};
  gcry_cipher_hd_t cipher = nullptr;
  REQUIRE(gcry_cipher_open(&cipher, GCRY_CIPHER_CAMELLIA256, GCRY_CIPHER_MODE_XTS, 0) == 0);
  REQUIRE(gcry_cipher_setkey(cipher, bytes.data(), bytes.size()) == 0);
  REQUIRE(gcry_cipher_setiv(cipher, unit, sizeof unit) == 0);
  REQUIRE(gcry_cipher_encrypt(cipher, expected.data(), expected.size(), nullptr, 0) == 0);
  gcry_cipher_close(cipher);
  REQUIRE(key.Encrypt(hooks, page, 0x1234, 0) == 0);
  CHECK((page == expected));
  REQUIRE(key.Decrypt(hooks, page, 0x1234, 0) == 0);
  CHECK((page == Bytes(4064, 'x')));
}

}  // namespace tarn::vault::test
