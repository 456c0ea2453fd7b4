// Keys from passwords and secrets against libcrypto and libgcrypt.
#include <doctest/doctest.h>
#include <gcrypt.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/kdf.h>

#include <memory>
#include <vector>

#include "fips_mode.h"
#include "hex_of.h"
#include "netlib/base/errors.h"
#include "netlib/crypto/algorithm.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/kdf/argon2.h"
#include "netlib/crypto/kdf/bcrypt_keys.h"
#include "netlib/crypto/kdf/key_expansion.h"
#include "netlib/crypto/kdf/password_keys.h"
#include "netlib/crypto/kdf/pkcs12_keys.h"
#include "netlib/crypto/kdf/zip_aes_keys.h"
#include "platform/modules/modules.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

// 29 bytes: the TLS 1.0 PRF treats an odd length in a way of its own.
const ByteView kSecret = BytesOf("a shared secret of odd length");
const ByteView kInfo = BytesOf("some information");
// 19 bytes, enough for FIPS mode, which refuses the 4-byte salt in the PBKDF2 vectors.
const ByteView kSalt = BytesOf("0123456789abcdefXYZ");

// A byte-string parameter for Reference. It only views the bytes, which must live until the call
// returns.
struct Parameter {
  const char* name;
  ByteView value;
};

// What one of libcrypto's key derivations gives, in hexadecimal.
std::string Reference(const char* kdf_name, const char* digest, std::initializer_list<Parameter> values,
                      std::initializer_list<std::pair<const char*, int>> numbers, size_t length) {
  std::unique_ptr<EVP_KDF, decltype(&EVP_KDF_free)> kdf(EVP_KDF_fetch(nullptr, kdf_name, nullptr),
                                                        &EVP_KDF_free);
  // Both owners free their objects even when the REQUIRE below throws.
  std::unique_ptr<EVP_KDF_CTX, decltype(&EVP_KDF_CTX_free)> context(EVP_KDF_CTX_new(kdf.get()),
                                                                    &EVP_KDF_CTX_free);
  std::vector<OSSL_PARAM> parameters = {
      OSSL_PARAM_construct_utf8_string(OSSL_KDF_PARAM_DIGEST, const_cast<char*>(digest), 0)};
  for (const Parameter& p : values)
    parameters.push_back(
        OSSL_PARAM_construct_octet_string(p.name, const_cast<uint8_t*>(p.value.data()), p.value.size()));
  // The reference matters: OSSL_PARAM keeps the address of the number, and a copy made for each
  // round would be gone before EVP_KDF_derive reads it.
  for (const auto& [name, number] : numbers)
    parameters.push_back(OSSL_PARAM_construct_int(name, const_cast<int*>(&number)));
  // The array is handed over without a count, so libcrypto reads on until it meets this entry.
  parameters.push_back(OSSL_PARAM_construct_end());
  std::vector<uint8_t> out(length);
  REQUIRE(EVP_KDF_derive(context.get(), out.data(), length, parameters.data()) == 1);
  return HexOf(out);
}

}  // namespace

TEST_CASE("PBKDF2 gives the vectors of RFC 6070, in FIPS mode by the platform") {
  struct {
    const char* password;
    const char* salt;
    int iterations;
    const char* key;
  } cases[] = {
      {"password", "salt", 1, "0c0420aeb2698345cf5eac70bf2d83c965ad8ee6"},
      {"password", "salt", 4096, "4b26e5f19ecd8cad1b1bff6b7839d8b12183b633"},
      {"passwordPASSWORDpassword", "saltSALTsaltSALTsaltSALTsaltSALTsalt", 4096,
       "3d2eec4fe41c849b80c8d83662c0e44a8b291a964cf2f07038"},
  };
  for (auto& c : cases) {
    CAPTURE(c.salt);
    // Two digits make a byte: the last key has 50 digits, so 25 bytes, which takes a second block
    // of SHA-1.
    const int length = static_cast<int>(std::string_view(c.key).size() / 2);
    String own, platform;
    REQUIRE(PasswordDeriveKeyByName("Hmac-SHA1", BytesOf(c.password), BytesOf(c.salt), c.iterations, length,
                                    own) == 0);
    CHECK(HexOf(own) == c.key);
    // Begins after the first key is made and ends with this round, so one key comes from each
    // mode.
    FipsMode fips;
    const int error =
        Pbkdf2ByHmacName("hmacsha1", BytesOf(c.password), BytesOf(c.salt), c.iterations, length, platform);
    CHECK(error == (std::string_view(c.salt).size() < 16 ? CryptoError::kRefusedInFips : 0));
    if (error == 0) CHECK(platform == own);
  }
}

TEST_CASE("a password key that can't be made is an error, and the output stays") {
  String out("before");
  const ByteView password = BytesOf("password");
  CHECK(Pbkdf2ByHmacName("hmacsha1", password, kSalt, 0, 20, out) == CryptoError::kUnavailable);
  CHECK(Pbkdf2ByHmacName("hmacsha1", password, kSalt, 1, 600, out) == Error::kOutOfMemory);
  CHECK(Pbkdf2ByHmacName("hmacsha3", password, kSalt, 1, 20, out) == CryptoError::kUnavailable);
  CHECK(PasswordDeriveKeyByName("hmac-sha3", password, kSalt, 1, 20, out) == CryptoError::kUnknownDerivation);
  // A bare hash name asks for the chain of hashes, which doesn't know SHA256; PBKDF2 needs the
  // "hmac" in front.
  CHECK(PasswordDeriveKeyByName("SHA256", password, kSalt, 1, 20, out) == CryptoError::kUnknownDerivation);
  // Argon2 needs at least 8 KiB for a lane, so 7 is too little. The FIPS check further down asks
  // for 8, to be refused for the mode and not for the memory.
  CHECK(Argon2::DeriveKey({.memory = 7}, password, 32, out) == CryptoError::kUnavailable);
  FipsMode fips;
  // An impossible request is still kUnavailable in FIPS mode and not kRefusedInFips.
  CHECK(Pbkdf2ByHmacName("hmacsha1", password, kSalt, 0, 20, out) == CryptoError::kUnavailable);
  CHECK(Pbkdf2ByHmacName("hmacmd5", password, kSalt, 1, 20, out) == CryptoError::kUnavailable);
  CHECK(PasswordDeriveKeyByName("MD5", password, kSalt, 1, 20, out) == CryptoError::kRefusedInFips);
  CHECK(PbeParams().DeriveKey(1, 20, out) == CryptoError::kRefusedInFips);
  CHECK(Argon2::DeriveKey({.memory = 8}, password, 32, out) == CryptoError::kRefusedInFips);
  // In FIPS mode the platform derives the key, so its own status has to come back unchanged.
  platform::ForcedResult failing("Bcrypt.dll", "BCryptDeriveKeyPBKDF2", -5);
  CHECK(Pbkdf2ByHmacName("hmacsha1", password, kSalt, 1, 20, out) == -5);
  CHECK(out == "before");
}

TEST_CASE("the chain of hashes is libcrypto's bytes-to-key") {
  struct {
    const char* name;
    const EVP_MD* digest;
    int iterations;
  } cases[] = {{"md5", EVP_md5(), 1}, {"SHA1", EVP_sha1(), 5}};
  for (auto& c : cases) {
    uint8_t expected[56], unused[16];
    // The cipher only sets the key length, 32 bytes, which takes two links of the chain: 16 + 16
    // with MD5, 20 + 12 with SHA-1. libcrypto reads just 8 bytes of the salt, hence first(8)
    // below.
    EVP_BytesToKey(EVP_aes_256_cbc(), c.digest, kSalt.data(), kSecret.data(),
                   static_cast<int>(kSecret.size()), c.iterations, expected, unused);
    String key;
    REQUIRE(PasswordDeriveKeyByName(c.name, kSecret, kSalt.first(8), c.iterations, 32, key) == 0);
    CHECK(HexOf(key) == HexOf({expected, 32}));
  }
}

TEST_CASE("PKCS #12 keys, IVs and MAC keys are libcrypto's") {
  for (const char* password : {"pass word", "a password whose widened form is longer than one block"}) {
    // libcrypto wants the password already as big-endian UTF-16 with a closing zero, while
    // PbeParams widens it itself. The second password has 54 characters, so 110 bytes, more than
    // the 64 of a SHA-256 block.
    std::string wide;
    for (const char* c = password; *c != 0; ++c) wide += {'\0', *c};
    wide += {'\0', '\0'};
    PbeParams params;
    REQUIRE(params.hash_name.AssignSz("SHA256") == 0);
    REQUIRE(params.password.AssignSz(password) == 0);
    REQUIRE(params.salt.Assign(kSalt) == 0);
    using Derive = int (PbeParams::*)(int, int, ByteString&) const;
    // The order follows the purpose numbers of PKCS #12: 1 for a key, 2 for an IV, 3 for a MAC
    // key.
    const Derive purposes[] = {&PbeParams::DeriveKey, &PbeParams::DeriveIv, &PbeParams::DeriveMacKey};
    for (int id = 1; id <= 3; ++id) {
      String key;
      REQUIRE((params.*purposes[id - 1])(7, 100, key) == 0);
      CHECK(HexOf(key) == Reference("PKCS12KDF", "SHA256",
                                    {{OSSL_KDF_PARAM_PASSWORD, BytesOf(wide)}, {OSSL_KDF_PARAM_SALT, kSalt}},
                                    {{OSSL_KDF_PARAM_ITER, 7}, {OSSL_KDF_PARAM_PKCS12_ID, id}}, 100));
    }
  }
}

TEST_CASE("keys from secrets are libcrypto's") {
  String key;
  REQUIRE(HashConcatKdf(kSecret, "SHA256", 96, kInfo, key) == 0);
  CHECK(HexOf(key) ==
        Reference("SSKDF", "SHA256", {{OSSL_KDF_PARAM_KEY, kSecret}, {OSSL_KDF_PARAM_INFO, kInfo}}, {}, 96));
  REQUIRE(HashConcatKdf(kSecret, "SHA256", 20, kInfo, key) == 0);
  // Whole digests come out, never a part of one: 20 bytes asked for give 32. That is why the
  // comparison above asks for 96, three full digests.
  CHECK(key.Length() == 32);

  // This one does cut its last digest: 100 bytes are two of SHA-384's 48 and 4 more. X9.63 counts
  // its blocks from 1, hence the argument before the key.
  REQUIRE(HashCounterKdf(kSecret, kInfo, AlgorithmId::kSha384, 100, 1, key) == 0);
  CHECK(HexOf(key) == Reference("X963KDF", "SHA384",
                                {{OSSL_KDF_PARAM_KEY, kSecret}, {OSSL_KDF_PARAM_INFO, kInfo}}, {}, 100));

  // Expansion only: the secret is used as the pseudorandom key directly, so there is no salt to
  // pass.
  REQUIRE(HkdfExpand(AlgorithmId::kHmacSha512, kSecret, kInfo, 150, key) == 0);
  CHECK(HexOf(key) == Reference("HKDF", "SHA512",
                                {{OSSL_KDF_PARAM_KEY, kSecret}, {OSSL_KDF_PARAM_INFO, kInfo}},
                                {{OSSL_KDF_PARAM_MODE, EVP_KDF_HKDF_MODE_EXPAND_ONLY}}, 150));
  // The block counter is a single byte, so SHA-1 can give at most 255 * 20 = 5100 bytes.
  CHECK(HkdfExpand(AlgorithmId::kHmacSha1, kSecret, kInfo, 255 * 20 + 1, key) == CryptoError::kUnavailable);

  HmacContext hmac;
  REQUIRE(hmac.Init(LocalHash::kSha384, kSecret) == 0);
  // With one digest, libcrypto's TLS 1.2 PRF is P_hash itself, with label and seed already joined
  // in kInfo.
  REQUIRE(HmacPHash(hmac, kInfo, 100, key) == 0);
  CHECK(HexOf(key) == Reference("TLS1-PRF", "SHA384",
                                {{OSSL_KDF_PARAM_SECRET, kSecret}, {OSSL_KDF_PARAM_SEED, kInfo}}, {}, 100));
  // The secret is split between MD5 and SHA-1. Of 29 bytes each gets 15 and they share the middle
  // one; 28 bytes give two separate halves of 14.
  for (ByteView secret : {kSecret, kSecret.first(28)}) {
    REQUIRE(Tls10Prf(secret, kInfo, 48, key) == 0);
    CHECK(HexOf(key) == Reference("TLS1-PRF", "MD5-SHA1",
                                  {{OSSL_KDF_PARAM_SECRET, secret}, {OSSL_KDF_PARAM_SEED, kInfo}}, {}, 48));
  }
}

TEST_CASE("a mask is X9.63's key with a counter from 0, appended") {
  // The "x" shows that Mgf1Mask appends, while HashCounterKdf replaces what its output held.
  String mask("x"), expected("x"), key;
  REQUIRE(Mgf1Mask(kSecret, "SHA1", 50, mask) == 0);
  REQUIRE(HashCounterKdf(kSecret, {}, AlgorithmId::kSha1, 50, 0, key) == 0);
  REQUIRE(expected.AppendBytes(key) == 0);
  CHECK(mask == expected);
  // No bytes asked for is a success that adds nothing; no input is an error that adds nothing
  // either.
  CHECK(Mgf1Mask(kSecret, "SHA1", 0, mask) == 0);
  CHECK(Mgf1Mask({}, "SHA1", 10, mask) == CryptoError::kNoMaskInput);
  CHECK(mask == expected);
}

TEST_CASE("Argon2 gives libgcrypt's keys") {
  // libgcrypt wants its version check before any other call, and the end of its setup declared
  // before it is used.
  gcry_check_version(nullptr);
  gcry_control(GCRYCTL_DISABLE_SECMEM, 0);
  gcry_control(GCRYCTL_INITIALIZATION_FINISHED, 0);
  // The last two rows are the edges: 1100 KiB is no multiple of 4 * 3 lanes and gets rounded down
  // to 1092, 100 bytes are more than one BLAKE2b output, and 4 bytes are the shortest key Argon2
  // allows.
  struct {
    const char* name;
    uint32_t passes, memory, lanes;
    int length;
  } cases[] = {
      {"Argon2d", 3, 32, 4, 32},     {"argon2i", 3, 32, 4, 32}, {"ARGON2ID", 3, 32, 4, 32},
      {"Argon2id", 1, 1100, 3, 100}, {"Argon2i", 2, 600, 1, 4},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    // The same number goes to libgcrypt below, so the types must be numbered as there.
    const int type = Argon2TypeFromName(c.name);
    String key;
    REQUIRE(Argon2::DeriveKey({type, c.passes, c.memory, c.lanes, kSalt, kSecret, kInfo}, BytesOf("password"),
                              c.length, key) == 0);
    // libgcrypt takes these by position: output length, passes, memory, lanes.
    const unsigned long parameters[] = {static_cast<unsigned long>(c.length), c.passes, c.memory, c.lanes};
    gcry_kdf_hd_t kdf;
    REQUIRE(gcry_kdf_open(&kdf, GCRY_KDF_ARGON2, type, parameters, 4, "password", 8, kSalt.data(),
                          kSalt.size(), kSecret.data(), kSecret.size(), kInfo.data(), kInfo.size()) == 0);
    std::vector<uint8_t> expected(static_cast<size_t>(c.length));
    REQUIRE(gcry_kdf_compute(kdf, nullptr) == 0);
    REQUIRE(gcry_kdf_final(kdf, expected.size(), expected.data()) == 0);
    gcry_kdf_close(kdf);
    CHECK(HexOf(key) == HexOf(expected));
  }
  CHECK(Argon2TypeFromName("Argon2") == -1);
}

TEST_CASE("zip keys are cut from one PBKDF2, and a kept salt gives the same ones") {
  ZipAesKeys keys;
  String all;
  REQUIRE(keys.DeriveWithNewSalt("password", 8) == 0);
  // 34 bytes are two keys of 16 and a verifier of 2, which is read with its low byte first.
  REQUIRE(PasswordDeriveKeyByName("hmacsha1", BytesOf("password"), keys.Salt(), 1000, 34, all) == 0);
  CHECK(keys.Key() == all.View().substr(0, 16));
  CHECK(keys.AuthenticationKey() == all.View().substr(16, 16));
  CHECK(keys.PasswordVerifier() == (all.Bytes()[32] | all.Bytes()[33] << 8));
  // A copy, since the next derivation writes over the key.
  const String key(keys.Key().View());
  keys.KeepSalt(true);
  // Leaving out the verifier can't change the keys, because a shorter PBKDF2 output is the
  // beginning of a longer one.
  REQUIRE(keys.DeriveWithNewSalt("password", 8, ZipAesKeys::kWithoutVerifier) == 0);
  CHECK(keys.Key() == key);
  CHECK(keys.PasswordVerifier() == 0);
  keys.KeepSalt(false);
  REQUIRE(keys.DeriveWithNewSalt("password", 8) == 0);
  CHECK_FALSE(keys.Key() == key);
}

TEST_CASE("a key file of ssh-keygen opens with its password") {
  // From a file with "aes256-ctr" and three rounds: what a right key makes of the beginning is one random number twice,
  // and the name of the key's type behind it.
  const uint8_t salt[] = {0x01, 0x3A, 0xE4, 0xC5, 0xBF, 0x17, 0xED, 0x37,
                          0x41, 0x66, 0xE1, 0xAC, 0xDB, 0x5F, 0xEC, 0x51};
  const uint8_t encrypted[] = {0x60, 0x40, 0x02, 0x44, 0x98, 0x3C, 0xB8, 0xC2, 0xC7, 0x9F, 0x20,
                               0x9E, 0x48, 0x8A, 0xFC, 0x0A, 0x92, 0x0D, 0x85, 0xD1, 0x79, 0xF9,
                               0xCF, 0xB3, 0xB4, 0xEE, 0xA5, 0xE4, 0x03, 0x25, 0x52, 0x6F};
  String key("kept"), iv, plain;
  // A key file without encryption names its derivation "none": that succeeds and leaves the
  // outputs alone.
  CHECK(BcryptPbkdf("correct horse", "none", salt, 3, key, iv) == 0);
  CHECK(key == "kept");
  {
    FipsMode fips;
    CHECK(BcryptPbkdf("correct horse", "bcrypt", salt, 3, key, iv) == CryptoError::kRefusedInFips);
  }
  // One derivation fills both the key and the IV that the cipher takes below.
  REQUIRE(BcryptPbkdf("correct horse", "Bcrypt", salt, 3, key, iv) == 0);
  CryptoAlgorithm cipher;
  REQUIRE(cipher.SelectCipherByName("aes",
                                    {.key = key, .iv = iv, .decrypt = true, .mode = CipherMode::kCtr}) == 0);
  REQUIRE(cipher.GetCipher()->Decrypt(encrypted, true, plain, nullptr) == 0);
  CHECK(plain.View().substr(0, 4) == plain.View().substr(4, 4));
  // The name starts at 12: two numbers of 4 bytes, then 4 bytes with its length.
  CHECK(plain.View().substr(12, 11) == "ssh-ed25519");
}
