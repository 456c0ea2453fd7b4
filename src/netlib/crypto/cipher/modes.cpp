/*
 * Runs a block cipher over a message, in place on the bytes it is given. BlockRun owns the cipher
 * and chain_, a register of one block that the chaining classes carry from one Crypt call to the
 * next, so that a message may come in pieces. Pieces before the last have to be multiples of
 * Unit(), and what HeldBack asks for has to be kept by the caller and passed in again.
 */
#include "netlib/crypto/cipher/modes.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "netlib/crypto/cipher/key_stream.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/interfaces.h"
#include "netlib/crypto/primitives/counter_blocks.h"
#include "netlib/crypto/primitives/xor_into.h"

namespace tarn::crypto {

namespace {

using Bytes = std::span<uint8_t>;

class BlockRun : public CipherRun {
 public:
  BlockRun(std::unique_ptr<BlockCipher> cipher, ByteView iv)
      : cipher_(std::move(cipher)), block_(cipher_->BlockSize()), chain_(block_) {
    // A short vector leaves zeros after it and a long one is cut to a block; ECB hands in an empty
    // one.
    std::copy_n(iv.begin(), std::min(iv.size(), block_), chain_.begin());
  }

  size_t Unit() const override { return block_; }

 protected:
  void CryptBlock(uint8_t* block) { cipher_->Crypt(block, 1); }

  const std::unique_ptr<BlockCipher> cipher_;
  const size_t block_;
  std::vector<uint8_t> chain_;  // what goes into the next block
};

class EcbRun : public BlockRun {
 public:
  using BlockRun::BlockRun;

  int Crypt(Bytes data, bool) override {
    cipher_->Crypt(data.data(), data.size() / block_);
    return 0;
  }
};

class CbcRun : public BlockRun {
 public:
  CbcRun(std::unique_ptr<BlockCipher> cipher, const ModeSetup& setup)
      : BlockRun(std::move(cipher), setup.iv), decrypts_(setup.decrypts) {
    if (decrypts_) encrypted_.resize(std::max(kBatch / block_, size_t{1}) * block_);
  }

  int Crypt(Bytes data, bool) override {
    decrypts_ ? Decrypt(data) : Encrypt(data);
    return 0;
  }

 protected:
  void Encrypt(Bytes data) {
    const uint8_t* previous = chain_.data();
    for (uint8_t* block = data.data(); block != data.data() + data.size(); block += block_) {
      XorInto(block, previous, block_);
      CryptBlock(block);
      previous = block;
    }
    // For empty data previous still points at chain_ itself, and memcpy doesn't allow a copy onto
    // itself.
    std::memmove(chain_.data(), previous, block_);
  }

  // Decrypting in place destroys the encrypted bytes that the next block's XOR needs, so each
  // batch is copied first. The size must be a multiple of block_, or part.size() - block_ could
  // wrap around.
  void Decrypt(Bytes data) {
    while (!data.empty()) {
      const Bytes part = data.first(std::min(data.size(), encrypted_.size()));
      std::ranges::copy(part, encrypted_.begin());
      cipher_->Crypt(part.data(), part.size() / block_);
      XorInto(part.data(), chain_.data(), block_);
      XorInto(part.data() + block_, encrypted_.data(), part.size() - block_);
      std::copy_n(&encrypted_[part.size() - block_], block_, chain_.begin());
      data = data.subspan(part.size());
    }
  }

  const bool decrypts_;

 private:
  static constexpr size_t kBatch = 1024;

  std::vector<uint8_t> encrypted_;
};

// A message's last two blocks change places, and the last one may be a part.
class StealingRun : public CbcRun {
 public:
  using CbcRun::CbcRun;

  // Which two blocks are the last is known only at the end, so up to two wait for the next call.
  size_t HeldBack(size_t count) const override { return std::min(count, 2 * block_); }

  int Crypt(Bytes data, bool final) override {
    if (!final) return CbcRun::Crypt(data, false);
    if (data.size() <= block_) return CryptoError::kNothingToSteal;
    // From 1 to a whole block: 40 bytes in blocks of 16 give 8, so end has 24 bytes and 16 go
    // through plain CBC before it; 32 bytes give 16, and nothing goes before.
    const size_t last = (data.size() - 1) % block_ + 1;
    const Bytes end = data.last(block_ + last);
    if (int error = CbcRun::Crypt(data.first(data.size() - end.size()), false)) return error;

    std::vector<uint8_t> first(end.begin(), end.begin() + static_cast<ptrdiff_t>(block_)), second(block_);
    std::copy_n(&end[block_], last, second.begin());
    // Here first is the message's last block, which was filled up with zeros and then encrypted.
    // Its bare decryption therefore holds, from last on, the tail of the other encrypted block,
    // which completes second for an ordinary CBC step.
    if (decrypts_) {
      CryptBlock(first.data());
      XorInto(first.data(), second.data(), last);  // the end of the message
      std::copy(first.begin() + static_cast<ptrdiff_t>(last), first.end(),
                second.begin() + static_cast<ptrdiff_t>(last));  // what was stolen
      Decrypt(second);
    } else {
      Encrypt(first);
      Encrypt(second);
    }
    std::ranges::copy(second, end.begin());
    std::copy_n(first.begin(), last, &end[block_]);
    return 0;
  }
};

// CFB and OFB: the key stream is the encrypted register, into which go back the message's encrypted bytes, or the key
// stream itself.
class FeedbackRun : public BlockRun {
 public:
  FeedbackRun(std::unique_ptr<BlockCipher> cipher, const ModeSetup& setup)
      : BlockRun(std::move(cipher), setup.iv),
        is_ofb_(setup.mode == CipherMode::kOfb),
        decrypts_(setup.decrypts),
        unit_(setup.feeds_back_bytes ? 1 : block_),
        stream_(block_) {}

  size_t Unit() const override { return 1; }

  int Crypt(Bytes data, bool) override {
    while (!data.empty()) {
      if (used_ == 0) {
        stream_ = chain_;
        CryptBlock(stream_.data());
        // With whole blocks the shift is by the full length and moves nothing, as the loop below
        // replaces all the bytes; byte by byte it drops the first and frees the last.
        std::shift_left(chain_.begin(), chain_.end(), static_cast<ptrdiff_t>(unit_));
      }
      const Bytes part = data.first(std::min(data.size(), unit_ - used_));
      uint8_t* fed_back = &chain_[block_ - unit_ + used_];
      for (size_t i = 0; i < part.size(); ++i) {
        // The encrypted byte has to be saved before the XOR overwrites it, since decrypting in CFB
        // feeds it back.
        const uint8_t before = part[i];
        part[i] ^= stream_[used_ + i];
        fed_back[i] = is_ofb_ ? stream_[used_ + i] : decrypts_ ? before : part[i];
      }
      used_ = (used_ + part.size()) % unit_;
      data = data.subspan(part.size());
    }
    return 0;
  }

 private:
  const bool is_ofb_;
  const bool decrypts_;
  const size_t unit_;
  std::vector<uint8_t> stream_;
  size_t used_ = 0;  // bytes of the unit
};

class CtrRun : public BlockRun {
 public:
  CtrRun(std::unique_ptr<BlockCipher> cipher, ByteView iv)
      : BlockRun(std::move(cipher), iv), stream_(block_) {}

  size_t Unit() const override { return 1; }

  int Crypt(Bytes data, bool) override {
    // Only the counter blocks pass through the cipher, never the message, so both directions are
    // the same XOR and need the encrypting cipher.
    return stream_.Xor(data, [this](uint8_t* blocks, size_t count) {
      CounterBlocks(chain_, blocks, count);
      cipher_->Crypt(blocks, count);
      return 0;
    });
  }

 private:
  KeyStream stream_;
};

}  // namespace

bool RunsInverse(int mode) {
  return mode == CipherMode::kEcb || mode == CipherMode::kCbc || mode == CipherMode::kCbcStealing;
}

std::unique_ptr<CipherRun> MakeModeRun(std::unique_ptr<BlockCipher> cipher, const ModeSetup& setup) {
  switch (setup.mode) {
    case CipherMode::kEcb:
      return std::make_unique<EcbRun>(std::move(cipher), ByteView());
    case CipherMode::kCbc:
      return std::make_unique<CbcRun>(std::move(cipher), setup);
    case CipherMode::kCbcStealing:
      return std::make_unique<StealingRun>(std::move(cipher), setup);
    case CipherMode::kCfb:
    case CipherMode::kOfb:
      return std::make_unique<FeedbackRun>(std::move(cipher), setup);
    case CipherMode::kCtr:
      return std::make_unique<CtrRun>(std::move(cipher), setup.iv);
    default:
      return nullptr;
  }
}

}  // namespace tarn::crypto
