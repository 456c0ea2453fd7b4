// SHA-3 and SHAKE (FIPS 202), and the digests of the Keccak submission, which end a message differently.
//
//   Sha3_256 sha3;
//   sha3.Update(message, length);
//   sha3.Finish(digest);                          // and the object begins a new message
//
//   Shake256 shake;                               // gives as many bytes as are asked for
//   shake.Update(message, length);
//   shake.Squeeze(output, 114);
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

class KeccakSponge {
 public:
  // The bits that end a message, with the first bit of the padding behind them.
  static constexpr uint8_t kSha3Suffix = 0x06;
  static constexpr uint8_t kShakeSuffix = 0x1F;
  static constexpr uint8_t kKeccakSuffix = 0x01;

  KeccakSponge(size_t rate, uint8_t suffix) : rate_(rate), suffix_(suffix) {}

  void SetSuffix(uint8_t suffix) { suffix_ = suffix; }  // for this message and all that follow

  void Update(const void* data, size_t length);
  // Ends the message, writes `length` bytes and begins a new message.
  void Squeeze(uint8_t* output, size_t length);
  void Reset();

 private:
  static constexpr size_t kLanes = 25;

  void AddByte(size_t position, uint8_t byte) { lanes_[position / 8] ^= uint64_t{byte} << position % 8 * 8; }
  void Permute();

  std::array<uint64_t, kLanes> lanes_ = {};
  size_t rate_;  // bytes between two permutations
  size_t position_ = 0;
  uint8_t suffix_;
};

template <size_t Rate, size_t DigestSize, uint8_t Suffix>
class KeccakDigest : public KeccakSponge {
 public:
  static constexpr size_t kBlockSize = Rate;
  static constexpr size_t kDigestSize = DigestSize;

  KeccakDigest() : KeccakSponge(Rate, Suffix) {}

  void Finish(uint8_t* digest) { Squeeze(digest, kDigestSize); }
};

using Sha3_224 = KeccakDigest<144, 28, KeccakSponge::kSha3Suffix>;
using Sha3_256 = KeccakDigest<136, 32, KeccakSponge::kSha3Suffix>;
using Sha3_384 = KeccakDigest<104, 48, KeccakSponge::kSha3Suffix>;
using Sha3_512 = KeccakDigest<72, 64, KeccakSponge::kSha3Suffix>;
using Shake128 = KeccakDigest<168, 32, KeccakSponge::kShakeSuffix>;
using Shake256 = KeccakDigest<136, 64, KeccakSponge::kShakeSuffix>;

}  // namespace tarn::crypto
