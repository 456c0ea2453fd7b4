// XTS-AES (IEEE 1619) over single blocks: libcrypto's own mode refuses a key with equal halves, which the
// standard's first test vector has.

#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

#include "platform/crypto/cipher_keys.h"

namespace tarn::platform {

namespace {

constexpr size_t kBlock = 16;
using Block = std::array<uint8_t, kBlock>;

// Steps the tweak on to the next block. The 16 bytes are one 128-bit number, lowest byte first,
// shifted left by a bit, with each byte's top bit carried into the next byte. A bit that falls off
// the end comes back as 0x87 in the first byte: a tweak of zeros with a last byte of 0x80 becomes
// 0x87 followed by zeros.
void MultiplyByAlpha(Block& tweak) {
  uint8_t carry = 0;
  for (uint8_t& byte : tweak) {
    const uint8_t next = byte >> 7;
    byte = static_cast<uint8_t>(byte << 1 | carry);
    carry = next;
  }
  if (carry) tweak[0] ^= 0x87;
}

void Xor(const uint8_t* a, const uint8_t* b, size_t length, uint8_t* out) {
  for (size_t i = 0; i < length; ++i) out[i] = a[i] ^ b[i];
}

class XtsKey : public CipherKey {
 public:
  // The first half of the key is for the data, the second for the tweaks. The tweak context
  // encrypts even when data is decrypted, since both directions need the same tweaks.
  bool Begin(const std::string& cipher, std::span<const uint8_t> key) {
    const size_t half = key.size() / 2;
    return encrypt_.Begin(cipher, "ECB", key.first(half), true) &&
           decrypt_.Begin(cipher, "ECB", key.first(half), false) &&
           tweak_.Begin(cipher, "ECB", key.subspan(half), true);
  }

  int SetProperty(std::u16string_view name, std::span<const uint8_t> value) override {
    uint32_t length = 0;
    if (name != u"MessageBlockLength") return CryptoStatus::kNotSupported;
    if (value.size() != sizeof length) return CryptoStatus::kInvalidLength;
    std::memcpy(&length, value.data(), sizeof length);
    // Ciphertext stealing borrows from a whole block, so a shorter unit could not be processed.
    if (length < kBlock) return CryptoStatus::kInvalidParameter;
    unit_length_ = length;
    return CryptoStatus::kSuccess;
  }

  // The IV is the number of the first unit, and each further unit counts up from it. The length is
  // checked before anything is written: with units of 512, 1000 bytes leave a last unit of 488,
  // while 520 leave 8 and are refused.
  int Crypt(const CipherCall& call) override {
    uint64_t unit = 0;
    if (call.iv.size() != sizeof unit) return CryptoStatus::kInvalidParameter;
    std::memcpy(&unit, call.iv.data(), sizeof unit);
    const size_t last = call.input.size() % unit_length_;
    if (last > 0 && last < kBlock) return CryptoStatus::kInvalidLength;
    for (size_t at = 0; at < call.input.size(); at += unit_length_) {
      const size_t length = std::min<size_t>(unit_length_, call.input.size() - at);
      if (!CryptUnit(call.encrypt, unit++, &call.input[at], length, call.output + at))
        return CryptoStatus::kFailed;
    }
    return CryptoStatus::kSuccess;
  }

 private:
  bool CryptUnit(bool encrypt, uint64_t unit, const uint8_t* input, size_t length, uint8_t* output) {
    Block tweak = {};
    std::memcpy(tweak.data(), &unit, sizeof unit);
    if (!tweak_.Run(tweak.data(), kBlock, tweak.data())) return false;

    const size_t rest = length % kBlock;
    // When a partial block follows, the last whole one is held back for stealing: 50 bytes give a
    // rest of 2 and a whole of 32, which leaves 18 bytes to StealCiphertext.
    const size_t whole = length - rest - (rest > 0 ? kBlock : 0);
    // The tweaks are laid out first so that the cipher gets the whole blocks in one call, between
    // the two XORs.
    tweaks_.resize(whole);
    for (size_t at = 0; at < whole; at += kBlock) {
      std::copy(tweak.begin(), tweak.end(), &tweaks_[at]);
      MultiplyByAlpha(tweak);
    }
    Xor(input, tweaks_.data(), whole, output);
    if (whole > 0 && !Context(encrypt).Run(output, whole, output)) return false;
    Xor(output, tweaks_.data(), whole, output);
    return rest == 0 || StealCiphertext(encrypt, tweak, input + whole, rest, output + whole);
  }

  // The last whole block and the rest behind it change places; decrypting takes their tweaks the other way round.
  bool StealCiphertext(bool encrypt, Block first, const uint8_t* input, size_t rest, uint8_t* output) {
    Block second = first;
    MultiplyByAlpha(second);
    if (!encrypt) std::swap(first, second);
    Block block;
    Block stolen;
    std::copy_n(input, kBlock, block.begin());
    if (!CryptBlock(encrypt, first, block)) return false;
    // The tail of the first result pads the short block, and its head becomes the short output.
    // The input's rest is read before that output is written, so both may be one buffer.
    stolen = block;
    std::copy_n(input + kBlock, rest, stolen.begin());
    std::copy_n(block.begin(), rest, output + kBlock);
    if (!CryptBlock(encrypt, second, stolen)) return false;
    std::copy_n(stolen.begin(), kBlock, output);
    return true;
  }

  bool CryptBlock(bool encrypt, const Block& tweak, Block& block) {
    Xor(block.data(), tweak.data(), kBlock, block.data());
    if (!Context(encrypt).Run(block.data(), kBlock, block.data())) return false;
    Xor(block.data(), tweak.data(), kBlock, block.data());
    return true;
  }

  CipherContext& Context(bool encrypt) { return encrypt ? encrypt_ : decrypt_; }

  CipherContext encrypt_;
  CipherContext decrypt_;
  CipherContext tweak_;
  uint32_t unit_length_ = 512;
  std::vector<uint8_t> tweaks_;
};

}  // namespace

std::shared_ptr<CipherKey> MakeXtsKey(const std::string& cipher, std::span<const uint8_t> key) {
  auto made = std::make_shared<XtsKey>();
  return made->Begin(cipher, key) ? made : nullptr;
}

}  // namespace tarn::platform
