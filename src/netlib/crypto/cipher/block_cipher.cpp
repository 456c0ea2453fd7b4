/*
 * Builds a keyed block cipher for one direction, hiding the differences between the primitives
 * behind BlockCipher. MakeBlockCipher picks the primitive's block function and key setup. Most
 * ciphers end up in SingleBlocks through Make, while AES and XXTEA have classes of their own
 * because their functions take other arguments. All of them keep their key schedule in Keyed,
 * which wipes it at the end.
 */
#include "netlib/crypto/cipher/block_cipher.h"

#include <algorithm>
#include <cstdlib>

#include "netlib/crypto/cipher/local_cipher.h"
#include "netlib/crypto/primitives/aes.h"
#include "netlib/crypto/primitives/blowfish.h"
#include "netlib/crypto/primitives/cast5.h"
#include "netlib/crypto/primitives/des.h"
#include "netlib/crypto/primitives/idea.h"
#include "netlib/crypto/primitives/rc2.h"
#include "netlib/crypto/primitives/rijndael.h"
#include "netlib/crypto/primitives/tea.h"
#include "netlib/crypto/primitives/twofish.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

// Owns the key schedule, so that wiping it needs no code in the derived classes. `schedule` is
// public because Make fills it from outside after construction.
template <typename Schedule>
class Keyed : public BlockCipher {
 public:
  explicit Keyed(size_t block) : block_(block) {}
  ~Keyed() override { platform::WipeMemory(&schedule, sizeof schedule); }

  size_t BlockSize() const override { return block_; }

  Schedule schedule = {};

 private:
  const size_t block_;
};

class AesBlocks : public Keyed<AesKeySchedule> {
 public:
  AesBlocks(ByteView key, bool decrypts) : Keyed(kAesBlock), decrypts_(decrypts) {
    // A refused key length ends the process instead of returning an error, so callers have to
    // check the length first.
    if (!(decrypts ? AesSetupDecryptKey(schedule, key) : AesSetupEncryptKey(schedule, key))) std::abort();
  }

  void Crypt(uint8_t* data, size_t blocks) override {
    (decrypts_ ? AesDecryptBlocks : AesEncryptBlocks)(schedule, data, data, blocks);
  }

 private:
  const bool decrypts_;
};

// Its block function needs the block size at each call, which the CryptBlock signature of
// SingleBlocks has no place for.
class XxteaBlocks : public Keyed<TeaWords> {
 public:
  XxteaBlocks(ByteView key, size_t block, bool decrypts) : Keyed(block), decrypts_(decrypts) {
    schedule = TeaSetupKey(key);
  }

  void Crypt(uint8_t* data, size_t blocks) override {
    for (; blocks > 0; --blocks, data += BlockSize())
      (decrypts_ ? XxteaDecryptBlock : XxteaEncryptBlock)(schedule, data, BlockSize());
  }

 private:
  const bool decrypts_;
};

// All others take one block after the other.
template <typename Schedule>
class SingleBlocks : public Keyed<Schedule> {
 public:
  using CryptBlock = void (*)(const Schedule& schedule, const uint8_t* in, uint8_t* out);

  SingleBlocks(size_t block, CryptBlock crypt) : Keyed<Schedule>(block), crypt_(crypt) {}

  void Crypt(uint8_t* data, size_t blocks) override {
    // The base class depends on a template parameter, so its members are found only through
    // `this`.
    for (; blocks > 0; --blocks, data += this->BlockSize()) crypt_(this->schedule, data, data);
  }

 private:
  const CryptBlock crypt_;
};

// The schedule's type follows from the block function. The key is set up directly in the finished
// object, so no second copy of the schedule is left behind unwiped. `setup_key` runs before Make
// returns, which lets the callers' lambdas capture by reference.
template <typename Schedule, typename SetupKey>
std::unique_ptr<BlockCipher> Make(size_t block, void (*crypt)(const Schedule&, const uint8_t*, uint8_t*),
                                  SetupKey setup_key) {
  auto cipher = std::make_unique<SingleBlocks<Schedule>>(block, crypt);
  setup_key(cipher->schedule);
  return cipher;
}

// The key has two or three DES keys; a longer one would overrun `keys`.
std::unique_ptr<BlockCipher> MakeTripleDes(ByteView key, DesDirection direction) {
  uint8_t keys[3 * kDesKey];
  std::ranges::copy(key, keys);
  // With two keys, the first one serves again as the third: K1, K2 becomes K1, K2, K1.
  if (key.size() < sizeof keys) std::copy_n(key.begin(), kDesKey, keys + 2 * kDesKey);
  auto cipher = Make(kDesBlock, TripleDesCryptBlock,
                     [&](TripleDesKeySchedule& schedule) { TripleDesSetupKey(schedule, keys, direction); });
  // Only possible now that Make has run the key setup, which reads `keys`.
  platform::WipeMemory(keys, sizeof keys);
  return cipher;
}

}  // namespace

std::unique_ptr<BlockCipher> MakeBlockCipher(int algorithm, ByteView key, const BlockCipherForm& form,
                                             bool decrypts) {
  // Just for DES and Triple DES, whose direction lies in the key schedule while the block function
  // stays the same.
  const DesDirection direction = decrypts ? DesDirection::kDecrypt : DesDirection::kEncrypt;
  switch (algorithm) {
    case LocalCipher::kAes:
      return std::make_unique<AesBlocks>(key, decrypts);
    case LocalCipher::kDes:
      // The key's length isn't passed on, so it must already be right.
      return Make(kDesBlock, DesCryptBlock,
                  [&](DesKeySchedule& schedule) { DesSetupKey(schedule, key.data(), direction); });
    case LocalCipher::kTripleDes:
      return MakeTripleDes(key, direction);
    case LocalCipher::kCast5:
      return Make(kCast5Block, decrypts ? Cast5DecryptBlock : Cast5EncryptBlock,
                  [&](Cast5KeySchedule& schedule) { Cast5SetupKey(schedule, key); });
    case LocalCipher::kBlowfish:
      return Make(kBlowfishBlock, decrypts ? BlowfishDecryptBlock : BlowfishEncryptBlock,
                  [&](BlowfishState& state) { BlowfishSetupKey(state, key); });
    case LocalCipher::kTwofish:
      return Make(kTwofishBlock, decrypts ? TwofishDecryptBlock : TwofishEncryptBlock,
                  [&](TwofishKeySchedule& schedule) { TwofishSetupKey(schedule, key); });
    case LocalCipher::kIdea:
      // IDEA too has one block function for both directions; decryption runs it with the inverted
      // key.
      return Make(kIdeaBlock, IdeaCryptBlock, [&](IdeaKeySchedule& schedule) {
        (decrypts ? IdeaInvertKey : IdeaExpandKey)(schedule, key);
      });
    case LocalCipher::kRc2:
      return Make(kRc2Block, decrypts ? Rc2DecryptBlock : Rc2EncryptBlock,
                  [&](Rc2KeySchedule& schedule) { Rc2ExpandKey(schedule, key); });
    case LocalCipher::kTea:
      // The number of cycles travels with the key, so it must be the same for encryption and
      // decryption. The same holds for both XTEA settings below.
      return Make(kTeaBlock, decrypts ? TeaDecryptBlock : TeaEncryptBlock, [&](TeaKey& made) {
        made = {TeaSetupKey(key), form.tea_cycles};
      });
    case LocalCipher::kXtea:
      return Make(kTeaBlock, decrypts ? XteaDecryptBlock : XteaEncryptBlock, [&](XteaKey& made) {
        made = {TeaSetupKey(key), form.tea_cycles, form.is_xtea_as_published};
      });
    case LocalCipher::kXxtea:
      return std::make_unique<XxteaBlocks>(key, form.block, decrypts);
    case LocalCipher::kRijndael:
      // Rijndael with a block of 16 bytes is AES, so it takes the AES code. Larger blocks go to
      // the general version, which needs the block size for its key setup as well.
      if (form.block == kAesBlock) return std::make_unique<AesBlocks>(key, decrypts);
      return Make(form.block, decrypts ? RijndaelDecryptBlock : RijndaelEncryptBlock,
                  [&](RijndaelKeySchedule& schedule) {
                    (decrypts ? RijndaelSetupDecryptKey : RijndaelSetupEncryptKey)(schedule, key, form.block);
                  });
    // Stream ciphers and authenticated ciphers end here, so a caller that can have one of them
    // must test for null.
    default:
      return nullptr;
  }
}

}  // namespace tarn::crypto
