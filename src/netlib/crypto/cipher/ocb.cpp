/*
 * Encrypts or decrypts a message with AES-OCB and sums up its tag on the way. The constructor
 * derives the masks from the key, the first offset from the nonce and the sum of the authenticated
 * data; Crypt then moves the offset on block by block and adds the plain blocks to the checksum.
 * GetTag joins offset, checksum and sum, so it has to come after the last Crypt.
 */
#include "netlib/crypto/cipher/ocb.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "netlib/base/bytes/endian.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

using Block = std::array<uint8_t, kAesBlock>;

void operator^=(Block& to, const Block& from) {
  for (size_t i = 0; i < to.size(); ++i) to[i] ^= from[i];
}

// The bit that falls out at the top comes back as 0x87 at the bottom: a block of 0x80 and zeros
// becomes zeros and 0x87.
Block Doubled(const Block& block) {
  const auto high = LoadBig<uint64_t>(&block[0]), low = LoadBig<uint64_t>(&block[8]);
  Block doubled;
  StoreBig(&doubled[0], high << 1 | low >> 63);
  StoreBig(&doubled[8], low << 1 ^ (high >> 63) * 0x87);
  return doubled;
}

// The end of a message as a block: a 1 bit and zeros follow it.
Block Padded(ByteView end) {
  Block block = {};
  std::ranges::copy(end, block.begin());
  // The end must be shorter than a block, or this writes past the array.
  block[end.size()] = 0x80;
  return block;
}

Block LoadBlock(const uint8_t* bytes) {
  Block block;
  std::copy_n(bytes, block.size(), block.begin());
  return block;
}

}  // namespace

OcbRun::OcbRun(ByteView key, ByteView nonce, ByteView auth_data, size_t tag_length, bool decrypts)
    : decrypts_(decrypts) {
  if (!AesSetupEncryptKey(key_, key) || !AesSetupDecryptKey(inverse_key_, key)) std::abort();
  // The order matters: each mask comes from the one before, and HashAuthData needs an entry in
  // doubled_ to go on from.
  star_ = Encrypted({});
  dollar_ = Doubled(star_);
  doubled_.push_back(Doubled(dollar_));
  StartOffset(nonce, tag_length);
  HashAuthData(auth_data);
}

OcbRun::~OcbRun() {
  platform::WipeMemory(&key_, sizeof key_);
  platform::WipeMemory(&inverse_key_, sizeof inverse_key_);
}

Block OcbRun::Encrypted(Block block) const {
  AesEncryptBlocks(key_, block.data(), block.data(), 1);
  return block;
}

void OcbRun::NextOffset(Block& offset, uint64_t number) {
  // Blocks 1, 2, 3 and 4 use entries 0, 1, 0 and 2. The number can't be 0, which would ask for
  // entry 64.
  const auto power = static_cast<size_t>(std::countr_zero(number));
  while (doubled_.size() <= power) doubled_.push_back(Doubled(doubled_.back()));
  offset ^= doubled_[power];
}

void OcbRun::StartOffset(ByteView nonce, size_t tag_length) {
  Block block = {};
  std::ranges::copy(nonce, block.end() - static_cast<ptrdiff_t>(nonce.size()));
  block[block.size() - 1 - nonce.size()] |= 1;
  // A tag of 12 bytes gives 96, moved up to 0xC0; one of 16 gives 0. With 15 bytes of nonce the 1
  // bit above shares this byte.
  block[0] |= static_cast<uint8_t>(tag_length * 8 % 128 << 1);
  // These six bits only choose where to start reading, so nonces that differ in nothing else
  // encrypt the same block.
  const int bottom = block.back() & 63;
  block.back() &= 0xC0;
  block = Encrypted(block);

  // 128 bits from there on, of the block and what follows it.
  const auto high = LoadBig<uint64_t>(&block[0]), low = LoadBig<uint64_t>(&block[8]);
  const uint64_t more = high ^ (high << 8 | low >> 56);
  const auto from = [bottom](uint64_t a, uint64_t b) {
    // A shift by 64 bits is undefined, hence the case for 0.
    return bottom == 0 ? a : a << bottom | b >> (64 - bottom);
  };
  StoreBig(&offset_[0], from(high, low));
  StoreBig(&offset_[8], from(low, more));
}

void OcbRun::HashAuthData(ByteView auth_data) {
  Block offset = {};
  for (uint64_t number = 1; !auth_data.empty(); ++number) {
    const ByteView part = auth_data.first(std::min(auth_data.size(), kAesBlock));
    auth_data = auth_data.subspan(part.size());
    const bool is_whole = part.size() == kAesBlock;
    Block block = is_whole ? LoadBlock(part.data()) : Padded(part);
    if (is_whole)
      NextOffset(offset, number);
    else
      offset ^= star_;
    block ^= offset;
    auth_sum_ ^= Encrypted(block);
  }
}

int OcbRun::Crypt(std::span<uint8_t> data, bool) {
  for (; data.size() >= kAesBlock; data = data.subspan(kAesBlock)) {
    // blocks_ runs on across calls, so a part of a block may come only at the very end.
    NextOffset(offset_, ++blocks_);
    Block block = LoadBlock(data.data());
    if (!decrypts_) checksum_ ^= block;
    block ^= offset_;
    (decrypts_ ? AesDecryptBlocks : AesEncryptBlocks)(decrypts_ ? inverse_key_ : key_, block.data(),
                                                      block.data(), 1);
    block ^= offset_;
    if (decrypts_) checksum_ ^= block;
    std::ranges::copy(block, data.begin());
  }
  if (!data.empty()) CryptEnd(data);
  return 0;
}

void OcbRun::CryptEnd(std::span<uint8_t> data) {
  offset_ ^= star_;
  const Block stream = Encrypted(offset_);
  // The checksum is of plain bytes, so it is taken before encrypting and after decrypting.
  if (!decrypts_) checksum_ ^= Padded(data);
  for (size_t i = 0; i < data.size(); ++i) data[i] ^= stream[i];
  if (decrypts_) checksum_ ^= Padded(data);
}

void OcbRun::GetTag(uint8_t* tag) {
  Block block = checksum_;
  block ^= offset_;
  block ^= dollar_;
  block = Encrypted(block);
  block ^= auth_sum_;
  std::ranges::copy(block, tag);
}

}  // namespace tarn::crypto
