// Hash_DRBG of NIST SP 800-90A: random bytes from a digest and a seed of the platform's. One thread at a time.
//
//   HashDrbg drbg;
//   if (int error = drbg.Instantiate({.hash = LocalHash::kSha256})) return error;
//   if (int error = drbg.Generate(bytes)) return error;
#pragma once

#include "netlib/crypto/hash/hash_context.h"
#include "netlib/crypto/random/random_generator.h"

namespace tarn::crypto {

class HashDrbg {
 public:
  static constexpr size_t kMaxRequest = 65536;

  struct Parameters {
    int hash = LocalHash::kSha256;
    ByteView nonce = {};
    ByteView personalisation = {};
    int strength = 256;                  // in bits
    bool prediction_resistance = false;  // a fresh seed for every request
  };

  ~HashDrbg() { RandomGenerator::ReleasePlatformContext(platform_); }

  // Without seed bytes from the platform kNotOnPlatform, and nothing can be generated.
  [[nodiscard]] int Instantiate(const Parameters& parameters);
  [[nodiscard]] int Reseed(ByteView additional = {});
  // Error::kBadRange, and nothing written, for more than kMaxRequest bytes.
  [[nodiscard]] int Generate(std::span<uint8_t> out, ByteView additional = {});

 private:
  int AppendEntropy(ByteString& material);
  int Seed(ByteView material);
  int Hash(std::initializer_list<ByteView> parts);
  int HashDf(std::initializer_list<ByteView> parts, ByteString& out);

  RandomGenerator::PlatformContext platform_;
  HashContext hash_;
  int seed_length_ = 0;  // in bytes
  int strength_ = 0;     // in bytes
  bool prediction_resistance_ = false;
  uint32_t reseed_counter_ = 0;  // 0: there is no seed
  String v_;
  String c_;
};

}  // namespace tarn::crypto
