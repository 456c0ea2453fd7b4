/*
 * Encrypts or decrypts a whole buffer in place with AES. The CFB and ECB functions go through Run,
 * which builds a block cipher and a mode for a single final piece. The zip variant makes its own
 * key stream from a counter that the caller keeps between calls.
 */
#include "netlib/crypto/cipher/aes_buffers.h"

#include <algorithm>

#include "netlib/crypto/cipher/local_cipher.h"
#include "netlib/crypto/cipher/modes.h"
#include "netlib/crypto/interfaces.h"
#include "netlib/crypto/primitives/aes.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

bool Run(int mode, bool decrypts, std::span<uint8_t> data, ByteView key, ByteView iv) {
  // Must come before MakeBlockCipher, which aborts the process when AES refuses a key.
  if (key.size() != 16 && key.size() != 24 && key.size() != 32) return false;
  // The inverse cipher is built only for a mode that decrypts with it. CFB runs the forward cipher
  // in both directions.
  auto cipher = MakeBlockCipher(LocalCipher::kAes, key, {}, decrypts && RunsInverse(mode));
  return MakeModeRun(std::move(cipher), {.mode = mode, .decrypts = decrypts, .iv = iv})->Crypt(data, true) ==
         0;
}

}  // namespace

bool AesCfbEncryptBuffer(std::span<uint8_t> data, ByteView key, const uint8_t* iv) {
  return Run(CipherMode::kCfb, false, data, key, {iv, kAesBlock});
}

bool AesCfbDecryptBuffer(std::span<uint8_t> data, ByteView key, const uint8_t* iv) {
  return Run(CipherMode::kCfb, true, data, key, {iv, kAesBlock});
}

bool AesEncryptEcbPadded(uint8_t* data, size_t* length, ByteView key) {
  // Ranges from 1 to 16: 20 bytes get 12 more, and 32 bytes get a full block of 16, so there is
  // always a last byte to read the padding from.
  const size_t padding = kAesBlock - *length % kAesBlock;
  std::fill_n(data + *length, padding, static_cast<uint8_t>(padding));
  if (!Run(CipherMode::kEcb, false, {data, *length + padding}, key, {})) return false;
  *length += padding;
  return true;
}

bool AesDecryptEcbPadded(uint8_t* data, size_t* length, ByteView key) {
  // Bytes behind the last whole block are left as they are: of 37 bytes, 32 are decrypted.
  const size_t whole = *length / kAesBlock * kAesBlock;
  if (!Run(CipherMode::kEcb, true, {data, whole}, key, {})) return false;
  // With 32 bytes and a last byte of 12, the length becomes 20. The result is true even when the
  // length ends as 0, so callers have to look at both.
  const size_t padding = whole > 0 ? data[whole - 1] : 0;
  *length = padding > 0 && padding <= kAesBlock ? whole - padding : 0;
  return true;
}

bool AesZipCryptBuffer(std::span<uint8_t> data, ByteView key, uint8_t* counter) {
  AesKeySchedule schedule;
  if (!AesSetupEncryptKey(schedule, key)) return false;
  uint8_t stream[kAesBlock];
  while (!data.empty()) {
    AesEncryptBlocks(schedule, counter, stream, 1);
    // Adds one with the carry going upwards from the first byte: FF 00 becomes 00 01. The loop
    // stops at the first byte that doesn't wrap to 0.
    for (size_t i = 0; i < kAesBlock && ++counter[i] == 0; ++i) {
    }
    const auto part = data.first(std::min(data.size(), kAesBlock));
    for (size_t i = 0; i < part.size(); ++i) part[i] ^= stream[i];
    data = data.subspan(part.size());
  }
  platform::WipeMemory(&schedule, sizeof schedule);
  platform::WipeMemory(stream, sizeof stream);
  return true;
}

}  // namespace tarn::crypto
