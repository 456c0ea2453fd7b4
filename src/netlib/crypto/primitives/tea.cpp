/*
 * Runs three block ciphers over big-endian 32-bit words with a key of four words. The two for
 * 8-byte blocks load both halves, add a mix of one half to the other in turn and store them at the
 * end; the third changes a block of two or more words in place. Decryption starts from the sum
 * that encryption ended with, takes the steps in reverse and subtracts. All arithmetic wraps at 32
 * bits, which makes each step reversible.
 */
#include "netlib/crypto/primitives/tea.h"

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

namespace {

constexpr uint32_t kDelta = 0x9E3779B9;  // of the golden ratio

struct Halves {
  uint32_t left, right;
};

Halves LoadHalves(const uint8_t* in) {
  return {LoadBig<uint32_t>(in), LoadBig<uint32_t>(in + 4)};
}

void StoreHalves(Halves halves, uint8_t* out) {
  StoreBig(out, halves.left);
  StoreBig(out + 4, halves.right);
}

// What encryption's running sum holds after so many cycles: for 32 it is 0xC6EF3720. The cast
// comes first so that the product wraps instead of overflowing an int.
uint32_t SumOf(int cycles) {
  return static_cast<uint32_t>(cycles) * kDelta;
}

uint32_t MixTea(uint32_t half, uint32_t sum, uint32_t key_a, uint32_t key_b) {
  return ((half << 4) + key_a) ^ (half + sum) ^ ((half >> 5) + key_b);
}

uint32_t MixXtea(const XteaKey& key, uint32_t half, uint32_t sum, int key_shift) {
  // The sum picks the key word: its lowest two bits with a shift of 0, bits 11 and 12 with a shift
  // of 11.
  const uint32_t keyed = sum + key.words[sum >> key_shift & 3];
  return key.is_as_published ? ((half << 4 ^ half >> 5) + half) ^ keyed
                             : keyed ^ (half + (half >> 5)) ^ half << 4;
}

// A large block's words in their place.
class Words {
 public:
  Words(uint8_t* block, size_t length) : bytes_(block), count(length / 4) {}
  // Indexes wrap round, so the neighbour before word 0 can be asked for as count - 1 and the one
  // behind the last word as count.
  uint32_t operator[](size_t i) const { return LoadBig<uint32_t>(bytes_ + 4 * (i % count)); }
  // Unlike the read, the write doesn't wrap: i must be below count.
  void Add(size_t i, uint32_t change) { StoreBig(bytes_ + 4 * i, (*this)[i] + change); }

 private:
  uint8_t* const bytes_;

 public:
  const size_t count;
};

uint32_t MixXxtea(const TeaWords& key, const Words& words, size_t i, uint32_t sum) {
  const uint32_t z = words[i + words.count - 1], y = words[i + 1];
  return ((z >> 5 ^ y << 2) + (y >> 3 ^ z << 4)) ^ ((sum ^ y) + (key[(i & 3) ^ (sum >> 2 & 3)] ^ z));
}

// Larger blocks take fewer cycles: 2 words give 6 + 26 = 32, 52 words 7, and more than that 6. The
// count must not be 0.
int XxteaCycles(const Words& words) {
  return static_cast<int>(6 + 52 / words.count);
}

}  // namespace

// The key must have 16 bytes; its length isn't checked here.
TeaWords TeaSetupKey(ByteView key) {
  return {LoadBig<uint32_t>(&key[0]), LoadBig<uint32_t>(&key[4]), LoadBig<uint32_t>(&key[8]),
          LoadBig<uint32_t>(&key[12])};
}

void TeaEncryptBlock(const TeaKey& key, const uint8_t* in, uint8_t* out) {
  auto [left, right] = LoadHalves(in);
  const TeaWords& words = key.words;
  uint32_t sum = 0;
  for (int i = 0; i < key.cycles; ++i) {
    sum += kDelta;
    left += MixTea(right, sum, words[0], words[1]);
    right += MixTea(left, sum, words[2], words[3]);
  }
  StoreHalves({left, right}, out);
}

void TeaDecryptBlock(const TeaKey& key, const uint8_t* in, uint8_t* out) {
  auto [left, right] = LoadHalves(in);
  const TeaWords& words = key.words;
  uint32_t sum = SumOf(key.cycles);
  for (int i = 0; i < key.cycles; ++i) {
    // The right half changed last, mixed from the new left one, so it is restored first.
    right -= MixTea(left, sum, words[2], words[3]);
    left -= MixTea(right, sum, words[0], words[1]);
    sum -= kDelta;
  }
  StoreHalves({left, right}, out);
}

void XteaEncryptBlock(const XteaKey& key, const uint8_t* in, uint8_t* out) {
  auto [left, right] = LoadHalves(in);
  uint32_t sum = 0;
  for (int i = 0; i < key.cycles; ++i) {
    left += MixXtea(key, right, sum, 0);
    // The sum moves between the halves: the left one uses the value before the step, the right one
    // the value after it. Decryption has its step in the same place.
    sum += kDelta;
    right += MixXtea(key, left, sum, 11);
  }
  StoreHalves({left, right}, out);
}

void XteaDecryptBlock(const XteaKey& key, const uint8_t* in, uint8_t* out) {
  auto [left, right] = LoadHalves(in);
  uint32_t sum = SumOf(key.cycles);
  for (int i = 0; i < key.cycles; ++i) {
    right -= MixXtea(key, left, sum, 11);
    sum -= kDelta;
    left -= MixXtea(key, right, sum, 0);
  }
  StoreHalves({left, right}, out);
}

void XxteaEncryptBlock(const TeaWords& key, uint8_t* block, size_t length) {
  Words words(block, length);
  uint32_t sum = 0;
  for (int cycle = XxteaCycles(words); cycle > 0; --cycle) {
    sum += kDelta;
    // Each word is replaced before the next is mixed, so z is already new, and for the last word y
    // is the new first one. Decryption therefore has to go from the last word to the first.
    for (size_t i = 0; i < words.count; ++i) words.Add(i, MixXxtea(key, words, i, sum));
  }
}

void XxteaDecryptBlock(const TeaWords& key, uint8_t* block, size_t length) {
  Words words(block, length);
  // The sum is an odd constant times the cycles left, so it reaches 0 just when none is left.
  // Adding 0 - mix subtracts.
  for (uint32_t sum = SumOf(XxteaCycles(words)); sum != 0; sum -= kDelta)
    for (size_t i = words.count; i-- > 0;) words.Add(i, 0 - MixXxtea(key, words, i, sum));
}

}  // namespace tarn::crypto
