#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "hex_of.h"
#include "netlib/crypto/algorithm.h"

using namespace tarn;
using namespace tarn::crypto;

namespace {

std::mt19937 random_numbers(20);

size_t UpTo(size_t most) {
  return random_numbers() % (most + 1);
}

std::vector<uint8_t> RandomBytes(size_t count) {
  std::vector<uint8_t> bytes(count);
  std::ranges::generate(bytes, [] { return static_cast<uint8_t>(random_numbers()); });
  return bytes;
}

// Feeds the message in pieces of any size, after a reset that drops the beginning of another.
template <typename Object>
void Feed(CryptoAlgorithm& algorithm, Object& object, ByteView message) {
  REQUIRE(object.Update(message.first(UpTo(message.size())), false) == 0);
  REQUIRE(algorithm.Reset() == 0);
  while (!message.empty() && UpTo(8) > 0) {
    const ByteView piece = message.first(UpTo(std::min<size_t>(message.size(), 300)));
    REQUIRE(object.Update(piece, false) == 0);
    message = message.subspan(piece.size());
  }
  REQUIRE(object.Update(message, true) == 0);
}

}  // namespace

TEST_CASE("own digests and HMACs are those of the platform, for any message in any pieces") {
  struct {
    int hash;
    int hmac;
  } cases[] = {{AlgorithmId::kSha1, AlgorithmId::kHmacSha1},
               {AlgorithmId::kSha256, AlgorithmId::kHmacSha256},
               {AlgorithmId::kSha384, AlgorithmId::kHmacSha384},
               {AlgorithmId::kSha512, AlgorithmId::kHmacSha512}};
  for (auto& c : cases) {
    CAPTURE(c.hash);
    CryptoAlgorithm own, platform;
    REQUIRE(own.SelectHash(c.hash, CryptoPath::kOwn) == 0);
    REQUIRE(platform.SelectHash(c.hash, CryptoPath::kPlatform) == 0);
    for (int round = 0; round < 30; ++round) {
      const auto message = RandomBytes(UpTo(3000));
      for (CryptoAlgorithm* path : {&own, &platform}) Feed(*path, *path->GetHasher(), message);
      CHECK(HexOf(own.GetHasher()->GetDigest()) == HexOf(platform.GetHasher()->GetDigest()));

      const auto key = RandomBytes(UpTo(200));
      CryptoAlgorithm own_mac, platform_mac;
      REQUIRE(own_mac.SelectHmac(c.hmac, key, CryptoPath::kOwn) == 0);
      REQUIRE(platform_mac.SelectHmac(c.hmac, key, CryptoPath::kPlatform) == 0);
      for (CryptoAlgorithm* path : {&own_mac, &platform_mac}) Feed(*path, *path->GetMacHasher(), message);
      CHECK(HexOf(own_mac.GetMacHasher()->GetMac()) == HexOf(platform_mac.GetMacHasher()->GetMac()));
    }
  }
}
