/*
 * Checks password hashing against known results, and the DES block routines by encrypting in place
 * and decrypting again with the same key and IV.
 */
#include "netlib/crypto/kdf/crypt_des.h"

#include <doctest/doctest.h>

#include <string>

using namespace tarn::crypto;

TEST_CASE("passwords hash as crypt(3) does it") {
  // Eight characters of the password and two of the setting count, so the first two rows share a
  // hash, and a whole hash can serve as the setting.
  struct {
    const char* password;
    const char* setting;
    const char* hash;
  } cases[] = {
      {"rasmuslerdorf", "rl.3StKT.4T8M", "rl.3StKT.4T8M"},
      {"rasmusle", "rl", "rl.3StKT.4T8M"},
      {"", "ab", "abmF1QH4PEr.E"},
      {"a longer password", "/9", "/9gXu7pAf.eIk"},
      {"p\xC3\xA4ss", "zZ", "zZE/Z3cJ7B3NM"},
      {"secret", "", "..EBVOMug1tuI"},
  };
  for (auto& c : cases) {
    CAPTURE(c.password);
    CHECK(CryptDesCrypt(c.password, c.setting) == c.hash);
  }
}

TEST_CASE("rows of blocks are chained as asked and come back") {
  const uint8_t key[] = {1, 2, 3, 4, 5, 6, 7, 8}, iv[] = {8, 7, 6, 5, 4, 3, 2, 1}, zeros[8] = {};
  const std::string message = "three blocks of eight by";
  std::string ecb = message, cbc = message, first = message;
  const auto bytes = [](std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); };
  CryptDesEncryptEcb(bytes(ecb), 3, key);
  // With an IV of zeros the first XOR changes nothing, so the first CBC block has to equal the
  // first ECB block.
  CryptDesCbcEncrypt(bytes(first), 1, key, zeros);
  CHECK(first.substr(0, 8) == ecb.substr(0, 8));
  CryptDesCbcEncrypt(bytes(cbc), 3, key, iv);
  CHECK(cbc != ecb);
  CryptDesDecryptEcb(bytes(ecb), 3, key);
  CryptDesCbcDecrypt(bytes(cbc), 3, key, iv);
  CHECK(ecb == message);
  CHECK(cbc == message);
}
