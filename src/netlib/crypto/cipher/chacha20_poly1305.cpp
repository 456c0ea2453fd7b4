/*
 * Encrypts or decrypts a message with ChaCha20 while Poly1305 sums up the associated data and the
 * ciphertext. Make derives the tag's key from the first block, the constructor adds the associated
 * data, Crypt takes the pieces in order, and GetTag closes the sum once at the end.
 */
#include "netlib/crypto/cipher/chacha20_poly1305.h"

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

int ChaCha20Poly1305Run::Make(const Setup& setup, std::unique_ptr<AeadRun>& run) {
  ChaCha20State state;
  if (int error = ChaCha20Setup(state, setup.key, setup.nonce, setup.counter)) return error;
  uint8_t first_block[kSalsaBlock];
  // This block serves the tag alone. The state is handed on after it, so the message starts with
  // the following block.
  if (int error = ChaCha20Blocks(state, first_block, 1)) return error;
  run.reset(new ChaCha20Poly1305Run(state, first_block, setup));
  platform::WipeMemory(first_block, sizeof first_block);
  platform::WipeMemory(&state, sizeof state);
  return 0;
}

ChaCha20Poly1305Run::ChaCha20Poly1305Run(const ChaCha20State& state, const uint8_t* tag_key,
                                         const Setup& setup)
    : state_(state),
      sum_(tag_key),
      auth_length_(setup.auth_data.size()),
      no_padding_(setup.no_padding),
      decrypts_(setup.decrypts) {
  sum_.Update(setup.auth_data.data(), setup.auth_data.size());
  FillBlock(auth_length_);
}

ChaCha20Poly1305Run::~ChaCha20Poly1305Run() {
  platform::WipeMemory(&state_, sizeof state_);
}

void ChaCha20Poly1305Run::FillBlock(uint64_t length) {
  constexpr uint8_t kZeros[Poly1305::kTagSize] = {};
  // The length is unsigned, so its negative wraps and the remainder is what is missing up to 16:
  // 20 gives 12, and 32 gives 0.
  if (!no_padding_) sum_.Update(kZeros, -length % sizeof kZeros);
}

int ChaCha20Poly1305Run::Crypt(std::span<uint8_t> data, bool) {
  // The tag covers the ciphertext, so the sum has to come before the exclusive-or when decrypting
  // and after it when encrypting.
  if (decrypts_) sum_.Update(data.data(), data.size());
  if (int error = stream_.Xor(
          data, [this](uint8_t* stream, size_t blocks) { return ChaCha20Blocks(state_, stream, blocks); }))
    return error;
  if (!decrypts_) sum_.Update(data.data(), data.size());
  length_ += data.size();
  return 0;
}

void ChaCha20Poly1305Run::GetTag(uint8_t* tag) {
  FillBlock(length_);
  uint8_t lengths[16];
  StoreLittle(lengths, auth_length_);
  StoreLittle(lengths + 8, length_);
  if (!no_padding_) sum_.Update(lengths, sizeof lengths);
  sum_.Finish(tag);
}

}  // namespace tarn::crypto
