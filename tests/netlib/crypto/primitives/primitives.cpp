// The plain primitives against libcrypto, nettle and zlib, on random messages fed in random pieces.
#include <doctest/doctest.h>
#include <nettle/nettle-meta.h>
#include <openssl/core_names.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <zlib.h>

#include <memory>
#include <random>
#include <vector>

#include "netlib/crypto/primitives/aes.h"
#include "netlib/crypto/primitives/blake2b.h"
#include "netlib/crypto/primitives/crc32.h"
#include "netlib/crypto/primitives/des.h"
#include "netlib/crypto/primitives/hmac.h"
#include "netlib/crypto/primitives/keccak.h"
#include "netlib/crypto/primitives/md2.h"
#include "netlib/crypto/primitives/md4.h"
#include "netlib/crypto/primitives/md5.h"
#include "netlib/crypto/primitives/poly1305.h"
#include "netlib/crypto/primitives/ripemd160.h"
#include "netlib/crypto/primitives/sha1.h"
#include "netlib/crypto/primitives/sha2.h"

using namespace tarn::crypto;

namespace {

using Bytes = std::vector<uint8_t>;

// The fixed seed makes a failure repeatable. All the cases draw from this one source, so a case
// run by itself sees other bytes than in a full run.
std::mt19937 source(5);

Bytes RandomBytes(size_t count) {
  Bytes bytes(count);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(source());
  return bytes;
}

// Feeds the message in pieces of 0 to 299 bytes, so block borders fall anywhere within them. The
// digest is taken by value, which leaves the caller's object fresh. An empty message goes to
// Finish without any Update.
template <typename Digest>
Bytes InPieces(Digest digest, const Bytes& message) {
  for (size_t at = 0; at < message.size();) {
    size_t piece = std::min<size_t>(source() % 300, message.size() - at);
    digest.Update(message.data() + at, piece);
    at += piece;
  }
  // 64 bytes hold the longest digest here. Shorter ones leave zeros behind, as they do in the
  // expected buffers, so whole vectors can be compared.
  Bytes out(64);
  digest.Finish(out.data());
  return out;
}

// Runs one digest by itself, inside HMAC and inside PBKDF2. Messages up to 299 bytes cross the
// block borders of all the digests it is given, and keys up to 199 bytes are at times longer than
// a block, where HMAC hashes the key first.
template <typename Digest>
void Compare(const EVP_MD* reference) {
  for (size_t length = 0; length < 300; ++length) {
    Bytes message = RandomBytes(length), expected(64), key = RandomBytes(source() % 200);
    EVP_Digest(message.data(), length, expected.data(), nullptr, reference, nullptr);
    REQUIRE(InPieces(Digest(), message) == expected);
    Bytes mac(64);
    HMAC(reference, key.data(), static_cast<int>(key.size()), message.data(), length, mac.data(), nullptr);
    REQUIRE(InPieces(Hmac<Digest>(key.data(), key.size()), message) == mac);
  }
  Bytes password = RandomBytes(9), salt = RandomBytes(16), ours(100), theirs(100);
  // 100 bytes need several PBKDF2 blocks, and for most digests a cut one at the end: with SHA-256
  // that is 3 * 32 + 4.
  Pbkdf2(Hmac<Digest>(password.data(), password.size()), salt.data(), salt.size(), 17, ours.data(),
         ours.size());
  PKCS5_PBKDF2_HMAC(reinterpret_cast<char*>(password.data()), 9, salt.data(), 16, 17, reference, 100,
                    theirs.data());
  CHECK(ours == theirs);
}

}  // namespace

TEST_CASE("digests, HMAC and PBKDF2 give libcrypto's results") {
  Compare<Md5>(EVP_md5());
  Compare<Sha1>(EVP_sha1());
  Compare<Ripemd160>(EVP_ripemd160());
  Compare<Sha224>(EVP_sha224());
  Compare<Sha256>(EVP_sha256());
  Compare<Sha384>(EVP_sha384());
  Compare<Sha512>(EVP_sha512());
  Compare<Sha512_224>(EVP_sha512_224());
  Compare<Sha512_256>(EVP_sha512_256());
  Compare<Sha3_224>(EVP_sha3_224());
  Compare<Sha3_256>(EVP_sha3_256());
  Compare<Sha3_384>(EVP_sha3_384());
  Compare<Sha3_512>(EVP_sha3_512());
}

template <typename Digest>
void CompareWithNettle(const nettle_hash& reference) {
  Bytes context(reference.context_size);
  // Once is enough, because nettle's digest call also sets the context up for the next message.
  reference.init(context.data());
  for (size_t length = 0; length < 150; ++length) {
    Bytes message = RandomBytes(length), expected(64);
    reference.update(context.data(), length, message.data());
    reference.digest(context.data(), reference.digest_size, expected.data());
    REQUIRE(InPieces(Digest(), message) == expected);
  }
}

TEST_CASE("MD2 and MD4 give nettle's results") {
  CompareWithNettle<Md2>(nettle_md2);
  CompareWithNettle<Md4>(nettle_md4);
}

template <typename Shake>
void CompareShake(const EVP_MD* reference) {
  std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(), &EVP_MD_CTX_free);
  // The lengths lie around the blocks of the two functions, 136 bytes for SHAKE256 and 168 for
  // SHAKE128. The 500 bytes of output are longer than either, so squeezing has to go on past the
  // first block.
  for (size_t length : {0, 1, 135, 136, 150, 168, 400}) {
    Bytes message = RandomBytes(length), ours(500), expected(500);
    EVP_DigestInit(context.get(), reference);
    EVP_DigestUpdate(context.get(), message.data(), length);
    EVP_DigestFinalXOF(context.get(), expected.data(), expected.size());
    Shake shake;
    shake.Update(message.data(), length);
    shake.Squeeze(ours.data(), ours.size());
    CHECK(ours == expected);
  }
}

TEST_CASE("SHAKE gives as many bytes as are asked for") {
  CompareShake<Shake128>(EVP_shake128());
  CompareShake<Shake256>(EVP_shake256());
}

// One of libcrypto's MACs; `size` is that of the result where it can be chosen.
Bytes ReferenceMac(const char* name, const Bytes& key, const Bytes& message, size_t size) {
  std::unique_ptr<EVP_MAC, decltype(&EVP_MAC_free)> mac(EVP_MAC_fetch(nullptr, name, nullptr), &EVP_MAC_free);
  std::unique_ptr<EVP_MAC_CTX, decltype(&EVP_MAC_CTX_free)> context(EVP_MAC_CTX_new(mac.get()),
                                                                    &EVP_MAC_CTX_free);
  // The parameter keeps the address of `size`, which is this function's own copy and lives until
  // the MAC is done.
  OSSL_PARAM parameters[] = {OSSL_PARAM_construct_size_t(OSSL_MAC_PARAM_SIZE, &size),
                             OSSL_PARAM_construct_end()};
  // The result of Poly1305 is fixed at 16 bytes, so it gets no size parameter and `size` has no
  // effect.
  REQUIRE(EVP_MAC_init(context.get(), key.data(), key.size(),
                       std::string_view(name) == "POLY1305" ? nullptr : parameters) == 1);
  EVP_MAC_update(context.get(), message.data(), message.size());
  Bytes out(64);
  EVP_MAC_final(context.get(), out.data(), nullptr, out.size());
  return out;
}

TEST_CASE("BLAKE2b gives libcrypto's results, with a key and without") {
  // BLAKE2b marks its last block, so a full block of 128 bytes may not be worked on until it is
  // known whether more follows. 128 and 256 end just there.
  for (size_t length : {0, 1, 127, 128, 129, 256, 1000}) {
    Bytes message = RandomBytes(length), expected(64);
    EVP_Digest(message.data(), length, expected.data(), nullptr, EVP_blake2b512(), nullptr);
    CHECK(InPieces(Blake2b(64), message) == expected);
    for (size_t size : {1, 20, 64}) {
      // 1 to 64 bytes, the whole range of BLAKE2b keys.
      Bytes key = RandomBytes(1 + source() % 64);
      // The size goes into the hash itself, so a 20-byte result is not the beginning of the
      // 64-byte one, and each size needs its own reference.
      CHECK(InPieces(Blake2b(size, key.data(), key.size()), message) ==
            ReferenceMac("BLAKE2BMAC", key, message, size));
    }
  }
}

TEST_CASE("Poly1305 gives libcrypto's results") {
  for (size_t length = 0; length < 100; ++length) {
    Bytes key = RandomBytes(32), message = RandomBytes(length);
    REQUIRE(InPieces(Poly1305(key.data()), message) == ReferenceMac("POLY1305", key, message, 0));
  }
  // With r = 1 the sum ends around the prime 2^130 - 5.
  Bytes key(32), message(48);
  // The key's other bytes stay 0, so nothing is added at the end. Each of the three blocks counts
  // 2^128 extra, and the sum is 2^130 - 256 + lowest: 0xFA stays just under the prime, 0xFB hits
  // it and gives 0, and 0xFF gives 4. A final reduction that is left out or done once too often
  // shows here.
  key[0] = 1;
  std::fill_n(message.begin(), 16, uint8_t{0xFF});
  for (int lowest = 0xF0; lowest <= 0xFF; ++lowest) {
    message[0] = static_cast<uint8_t>(lowest);
    CHECK(InPieces(Poly1305(key.data()), message) == ReferenceMac("POLY1305", key, message, 0));
  }
}

TEST_CASE("AES gives libcrypto's blocks and takes them back") {
  const std::pair<size_t, const EVP_CIPHER*> cases[] = {
      {16, EVP_aes_128_ecb()}, {24, EVP_aes_192_ecb()}, {32, EVP_aes_256_ecb()}};
  for (auto& [key_length, reference] : cases) {
    constexpr int kBlocks = 20;
    Bytes key = RandomBytes(key_length), message = RandomBytes(kAesBlock * kBlocks), expected(message.size());
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                            &EVP_CIPHER_CTX_free);
    int length;
    EVP_EncryptInit(context.get(), reference, key.data(), nullptr);
    // Whole blocks come out of the update at once. Padding would only come from a final call,
    // which is not made.
    EVP_EncryptUpdate(context.get(), expected.data(), &length, message.data(),
                      static_cast<int>(message.size()));
    AesKeySchedule schedule;
    Bytes ours = message;
    REQUIRE(AesSetupEncryptKey(schedule, key));
    // Input and output are the same buffer, so this also checks that working in place is allowed.
    AesEncryptBlocks(schedule, ours.data(), ours.data(), kBlocks);
    CHECK(ours == expected);
    REQUIRE(AesSetupDecryptKey(schedule, key));
    AesDecryptBlocks(schedule, ours.data(), ours.data(), kBlocks);
    CHECK(ours == message);
  }
  AesKeySchedule schedule;
  // 20 bytes is no AES key length; only 16, 24 and 32 are.
  CHECK_FALSE(AesSetupEncryptKey(schedule, RandomBytes(20)));
}

TEST_CASE("DES and Triple DES give libcrypto's blocks and take them back") {
  constexpr size_t kBlocks = 200;
  for (bool is_single : {false, true}) {
    Bytes key = RandomBytes(24), message = RandomBytes(kDesBlock * kBlocks), expected(message.size()),
          ours(message.size());
    // With three equal keys, encrypting, decrypting and encrypting comes down to single DES, so
    // one reference serves both. DES ignores the lowest bit of each key byte. The loop reads what
    // it has just written, so the second key differs from the first in those bits and the third
    // equals the first again.
    if (is_single)
      for (size_t i = 0; i < 16; ++i) key[8 + i] = key[i] ^ 1;  // only the parity differs
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                            &EVP_CIPHER_CTX_free);
    int length;
    EVP_EncryptInit(context.get(), EVP_des_ede3_ecb(), key.data(), nullptr);
    EVP_EncryptUpdate(context.get(), expected.data(), &length, message.data(),
                      static_cast<int>(message.size()));
    DesKeySchedule single, single_back;
    TripleDesKeySchedule triple, triple_back;
    DesSetupKey(single, key.data(), DesDirection::kEncrypt);
    DesSetupKey(single_back, key.data(), DesDirection::kDecrypt);
    TripleDesSetupKey(triple, key.data(), DesDirection::kEncrypt);
    TripleDesSetupKey(triple_back, key.data(), DesDirection::kDecrypt);
    for (auto [crypt, compared] : {std::pair{true, &expected}, std::pair{false, &message}}) {
      // The second pass decrypts the first one's output in place, so the order of the two pairs
      // matters.
      const uint8_t* from = crypt ? message.data() : ours.data();
      for (size_t at = 0; at < message.size(); at += kDesBlock)
        if (is_single)
          DesCryptBlock(crypt ? single : single_back, from + at, &ours[at]);
        else
          TripleDesCryptBlock(crypt ? triple : triple_back, from + at, &ours[at]);
      CHECK(ours == *compared);
    }
  }
}

TEST_CASE("Triple DES in CBC takes keys of any length") {
  Bytes message = RandomBytes(5 * kDesBlock), iv = RandomBytes(kDesBlock), key = RandomBytes(24);
  for (size_t key_length : {8, 12, 16, 20, 24}) {
    Bytes full(key.begin(), key.begin() + static_cast<ptrdiff_t>(key_length)), encrypted(message.size());
    // Rounds up to whole DES keys and fills with zeros: 12 bytes become (12 + 7) / 8 * 8 = 16.
    full.resize((key_length + 7) / 8 * 8);
    while (full.size() < 24) full.insert(full.end(), full.begin(), full.begin() + 8);
    std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                            &EVP_CIPHER_CTX_free);
    int length;
    EVP_EncryptInit(context.get(), EVP_des_ede3_cbc(), full.data(), iv.data());
    EVP_EncryptUpdate(context.get(), encrypted.data(), &length, message.data(),
                      static_cast<int>(message.size()));
    // Gets the key at its given length and has to widen it itself. Decrypting CBC in place also
    // means keeping each encrypted block until the one after it has been XORed with it.
    TripleDesCbcDecrypt(encrypted.data(), 5, {key.data(), key_length}, iv.data());
    CHECK(encrypted == message);
  }
}

TEST_CASE("CRC-32 gives zlib's results") {
  // Crc32 works on the bare register: the caller starts it with all ones and inverts the result.
  CHECK(~Crc32(~0u, "123456789", 9) == 0xCBF43926);
  for (size_t length = 0; length < 400; ++length) {
    Bytes message = RandomBytes(length);
    size_t half = length / 2;
    // Not inverted here, because the second call goes on from this value. zlib does both
    // inversions itself and starts from 0.
    uint32_t first = Crc32(~0u, message.data(), half);
    REQUIRE(~Crc32(first, message.data() + half, length - half) == crc32(0, message.data(), length));
  }
}
