// The byte form in which the platform takes and gives key pairs: a header of 32-bit numbers, the least
// significant byte first, then the key's own numbers, the most significant byte first.
//
//   RSA   magic, bits, lengths of e, n, p, q;  e, n, for private keys p, q, for full ones dp, dq, 1 / q, d
//   ECC   magic, length of a coordinate;  x, y, for private keys d
//   DSA   magic, length of p, counter, seed and q of 20 bytes;  p, g, y, for private keys x
//   DSA 2 magic, length of p, hash, standard, lengths of seed and q, counter;  seed, q, p, g, y, for private keys x
//   DH    magic, length of p;  p, g, y, for private keys x
//
// Counters have the most significant byte first; one that is all ones stands for "unknown", as the seed
// beside it.
#pragma once

#include <cstdint>
#include <span>

#include "platform/crypto/key_bytes.h"

namespace tarn::platform {

constexpr uint32_t BlobMagic(const char (&text)[5]) {
  uint32_t magic = 0;
  for (int i = 0; i < 4; ++i) magic |= static_cast<uint32_t>(static_cast<uint8_t>(text[i])) << 8 * i;
  return magic;
}

struct KeyBlobMagic {
  enum : uint32_t {
    kRsaPublic = BlobMagic("RSA1"),
    kRsaPrivate = BlobMagic("RSA2"),
    kRsaFullPrivate = BlobMagic("RSA3"),
    kDsaPublic = BlobMagic("DSPB"),
    kDsaPrivate = BlobMagic("DSPV"),
    kDsaPublic2 = BlobMagic("DPB2"),
    kDsaPrivate2 = BlobMagic("DPV2"),
    kDhPublic = BlobMagic("DHPB"),
    kDhPrivate = BlobMagic("DHPV"),
    kDhParameters = BlobMagic("DHPM"),
  };
};

constexpr uint32_t kDsaHashSha256 = 1, kDsaStandardFips186_3 = 1;
constexpr uint32_t kDsaSeedLength = 20;
constexpr uint32_t kDsaUnknownCounter = 0xFFFFFFFF;

// Once something is missing, everything that follows is empty.
class KeyBlobReader {
 public:
  explicit KeyBlobReader(std::span<const uint8_t> blob) : rest_(blob) {}

  uint32_t TakeUInt32();
  uint32_t TakeCounter();
  std::span<const uint8_t> Take(size_t length);
  bool IsComplete() const { return complete_; }  // nothing was missing yet

 private:
  std::span<const uint8_t> rest_;
  bool complete_ = true;
};

class KeyBlobWriter {
 public:
  void Add(uint32_t number);
  void AddCounter(uint32_t counter);
  void Add(std::span<const uint8_t> bytes);
  uint8_t* AddSpace(size_t length);  // zeros, to be filled before the next addition
  KeyBytes& Blob() { return blob_; }

 private:
  KeyBytes blob_;
};

}  // namespace tarn::platform
