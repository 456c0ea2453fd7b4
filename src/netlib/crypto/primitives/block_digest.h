// What MD4, MD5, SHA-1 and SHA-2 have in common: words that change with every whole block, and a padding with the
// message's length at its end (Merkle and Damgård). An algorithm says how a block changes the words:
//
//   struct Sha1 {
//     using Word = uint32_t;
//     static constexpr size_t kWords = 5, kBlock = 64, kDigest = 20;
//     static constexpr std::endian kOrder = std::endian::big;
//     static constexpr std::array<Word, kWords> kStart = …;
//     static void Compress(Word* words, const uint8_t* blocks, size_t count);
//   };
//
//   BlockDigest<Sha1> digest;
//   digest.Update(message, length);
//   digest.Finish(out);                                    // and the object begins a new message
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

template <typename Algorithm>
class BlockDigest {
 public:
  using Word = typename Algorithm::Word;
  using Words = std::array<Word, Algorithm::kWords>;
  static constexpr size_t kBlockSize = Algorithm::kBlock;
  static constexpr size_t kDigestSize = Algorithm::kDigest;

  BlockDigest() : BlockDigest(Algorithm::kStart) {}
  // With start words of the caller's own, which a new message begins with too.
  explicit BlockDigest(const Words& start) : start_(start), words_(start) {}

  void Update(const void* data, size_t count) {
    if (count == 0) return;
    const uint8_t* at = static_cast<const uint8_t*>(data);
    size_t buffered = length_ % kBlockSize;
    length_ += count;
    if (buffered > 0) {
      size_t taken = std::min(count, kBlockSize - buffered);
      std::memcpy(block_ + buffered, at, taken);
      if (buffered + taken < kBlockSize) return;
      Algorithm::Compress(words_.data(), block_, 1);
      at += taken;
      count -= taken;
    }
    if (size_t blocks = count / kBlockSize) Algorithm::Compress(words_.data(), at, blocks);
    if (size_t rest = count % kBlockSize) std::memcpy(block_, at + count - rest, rest);
  }

  // Writes the digest and begins a new message.
  void Finish(uint8_t* digest) {
    size_t used = length_ % kBlockSize;
    block_[used++] = 0x80;
    if (used > kBlockSize - kLengthSize) {
      std::memset(block_ + used, 0, kBlockSize - used);
      Algorithm::Compress(words_.data(), block_, 1);
      used = 0;
    }
    std::memset(block_ + used, 0, kBlockSize - used);
    uint8_t* length = block_ + kBlockSize - sizeof length_;
    if (Algorithm::kOrder == std::endian::big)
      StoreBig(length, length_ << 3);
    else
      StoreLittle(length, length_ << 3);
    if (kLengthSize > sizeof length_)
      block_[kBlockSize - sizeof length_ - 1] = static_cast<uint8_t>(length_ >> 61);
    Algorithm::Compress(words_.data(), block_, 1);

    uint8_t whole[sizeof(Words)];
    for (size_t i = 0; i < words_.size(); ++i)
      if (Algorithm::kOrder == std::endian::big)
        StoreBig(whole + i * sizeof(Word), words_[i]);
      else
        StoreLittle(whole + i * sizeof(Word), words_[i]);
    std::memcpy(digest, whole, kDigestSize);
    Reset();
  }

  void Reset() {
    words_ = start_;
    length_ = 0;
  }

  static std::array<uint8_t, kDigestSize> Of(const void* data, size_t count) {
    std::array<uint8_t, kDigestSize> digest;
    BlockDigest whole;
    whole.Update(data, count);
    whole.Finish(digest.data());
    return digest;
  }

 private:
  static constexpr size_t kLengthSize = 2 * sizeof(Word);

  Words start_;
  Words words_;
  uint64_t length_ = 0;  // in bytes
  uint8_t block_[kBlockSize];
};

}  // namespace tarn::crypto
