/*
 * Runs AES-GCM over a message in pieces: AES in counter mode makes the key stream, and GHASH sums
 * up the associated data and the ciphertext. The constructor fixes the start counter and adds the
 * associated data, Crypt then takes the pieces in order, and GetTag ends the sum, so it comes last
 * and only once.
 */
#include "netlib/crypto/cipher/gcm.h"

#include <cstdlib>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/errors.h"
#include "netlib/crypto/primitives/counter_blocks.h"

namespace tarn::crypto {

namespace {

constexpr size_t kPlainNonce = 12;  // others are hashed to a counter
constexpr size_t kCounter = 4;      // bytes at the end of a block

// Returns the schedule by value so that key_ is ready in the initialiser list, where MakeSum
// already encrypts with it. For the same reason key_ has to be declared before sum_.
AesKeySchedule ScheduleOf(ByteView key) {
  AesKeySchedule schedule;
  if (!AesSetupEncryptKey(schedule, key)) std::abort();
  return schedule;
}

}  // namespace

GcmRun::GcmRun(ByteView key, ByteView nonce, ByteView auth_data, bool decrypts)
    : key_(ScheduleOf(key)), sum_(MakeSum()), auth_length_(auth_data.size()), decrypts_(decrypts) {
  if (nonce.size() == kPlainNonce) {
    start_ = {};
    std::ranges::copy(nonce, start_.begin());
    start_.back() = 1;
  } else {
    sum_.Update(nonce);
    sum_.FillBlock();
    sum_.AddLengths(0, nonce.size());
    start_ = sum_.Value();
    // Without this, the nonce's hash would run on into the tag.
    sum_.Clear();
  }
  // start_ stays as it is, because GetTag encrypts it to mask the sum.
  counter_ = start_;
  sum_.Update(auth_data);
  sum_.FillBlock();
}

GcmRun::~GcmRun() {
  platform::WipeMemory(&key_, sizeof key_);
}

Ghash GcmRun::MakeSum() const {
  Ghash::Block subkey = {};
  AesEncryptBlocks(key_, subkey.data(), subkey.data(), 1);
  return Ghash(subkey.data());
}

int GcmRun::NextBlocks(uint8_t* stream, size_t blocks) {
  // From a start number of 1, the numbers 2 to 0xFFFFFFFF are left, which makes 0xFFFFFFFE blocks.
  // A refused request uses none up.
  if (blocks > blocks_left_)
    return decrypts_ ? CryptoError::kDecryptionStreamEnds : CryptoError::kKeyStreamEnds;
  blocks_left_ -= static_cast<uint32_t>(blocks);
  // Only the last four bytes count, from the one behind the start on.
  auto number = LoadBig<uint32_t>(&counter_[kAesBlock - kCounter]);
  for (size_t i = 0; i < blocks; ++i) {
    std::ranges::copy(counter_, stream + kAesBlock * i);
    // Each block gets the next number in place of the old one, so with a 12-byte nonce the first
    // block ends in 2. The number wraps within its four bytes and never carries into the others.
    StoreBig(stream + kAesBlock * (i + 1) - kCounter, ++number);
  }
  StoreBig(&counter_[kAesBlock - kCounter], number);
  AesEncryptBlocks(key_, stream, stream, blocks);
  return 0;
}

int GcmRun::Crypt(std::span<uint8_t> data, bool) {
  if (decrypts_) sum_.Update(data);
  if (int error =
          stream_.Xor(data, [this](uint8_t* stream, size_t blocks) { return NextBlocks(stream, blocks); }))
    return error;
  if (!decrypts_) sum_.Update(data);
  length_ += data.size();
  return 0;
}

void GcmRun::GetTag(uint8_t* tag) {
  sum_.FillBlock();
  sum_.AddLengths(auth_length_, length_);
  AesEncryptBlocks(key_, start_.data(), tag, 1);
  for (size_t i = 0; i < kTag; ++i) tag[i] ^= sum_.Value()[i];
}

}  // namespace tarn::crypto
