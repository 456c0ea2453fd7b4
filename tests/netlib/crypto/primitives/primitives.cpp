// The plain primitives against libcrypto and zlib, on random messages fed in random pieces.
#include <doctest/doctest.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <zlib.h>

#include <random>
#include <vector>

#include "netlib/crypto/primitives/crc32.h"
#include "netlib/crypto/primitives/hmac.h"
#include "netlib/crypto/primitives/sha2.h"

using namespace tarn::crypto;

namespace {

using Bytes = std::vector<uint8_t>;

std::mt19937 source(5);

Bytes RandomBytes(size_t count) {
  Bytes bytes(count);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(source());
  return bytes;
}

template <typename Digest>
Bytes InPieces(Digest digest, const Bytes& message) {
  for (size_t at = 0; at < message.size();) {
    size_t piece = std::min<size_t>(source() % 300, message.size() - at);
    digest.Update(message.data() + at, piece);
    at += piece;
  }
  Bytes out(64);
  digest.Finish(out.data());
  return out;
}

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
  Pbkdf2(Hmac<Digest>(password.data(), password.size()), salt.data(), salt.size(), 17, ours.data(),
         ours.size());
  PKCS5_PBKDF2_HMAC(reinterpret_cast<char*>(password.data()), 9, salt.data(), 16, 17, reference, 100,
                    theirs.data());
  CHECK(ours == theirs);
}

}  // namespace

TEST_CASE("SHA-2, HMAC and PBKDF2 give libcrypto's results") {
  Compare<Sha224>(EVP_sha224());
  Compare<Sha256>(EVP_sha256());
  Compare<Sha384>(EVP_sha384());
  Compare<Sha512>(EVP_sha512());
  Compare<Sha512_224>(EVP_sha512_224());
  Compare<Sha512_256>(EVP_sha512_256());
}

TEST_CASE("CRC-32 gives zlib's results") {
  CHECK(~Crc32(~0u, "123456789", 9) == 0xCBF43926);
  for (size_t length = 0; length < 200; ++length) {
    Bytes message = RandomBytes(length);
    size_t half = length / 2;
    uint32_t first = Crc32(~0u, message.data(), half);
    REQUIRE(~Crc32(first, message.data() + half, length - half) == crc32(0, message.data(), length));
  }
}
