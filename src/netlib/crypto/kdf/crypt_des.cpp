/*
 * Computes the traditional DES password hash and runs DES over whole blocks in place.
 * CryptDesCrypt encrypts a zero block under the password and writes salt and result as text, so a
 * stored hash can serve as the setting for checking a password. ECB and CBC encryption share
 * ForEachBlock, which sets up one key schedule, hands each block to a step and wipes the schedule;
 * CBC decryption goes to the triple DES routine.
 */
#include "netlib/crypto/kdf/crypt_des.h"

#include <string_view>

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/primitives/des.h"
#include "platform/system/memory.h"

namespace tarn::crypto {

namespace {

constexpr std::string_view kAlphabet = "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

// A character outside the alphabet counts as 0, like a dot, though the result still shows the
// original character.
uint32_t ValueOf(char c) {
  const size_t value = kAlphabet.find(c);
  return value != kAlphabet.npos ? static_cast<uint32_t>(value) : 0;
}

// Calls `step` with each block and a function that runs it through DES.
template <typename Step>
void ForEachBlock(uint8_t* data, size_t blocks, const uint8_t* key, DesDirection direction, Step step) {
  DesKeySchedule schedule;
  DesSetupKey(schedule, key, direction);
  for (; blocks > 0; --blocks, data += kDesBlock)
    step(data, [&](uint8_t* block) { DesCryptBlock(schedule, block, block); });
  platform::WipeMemory(&schedule, sizeof schedule);
}

void XorInto(uint8_t* block, uint64_t with) {
  StoreLittle(block, LoadLittle<uint64_t>(block) ^ with);
}

}  // namespace

std::string CryptDesCrypt(const char* password, const char* setting) {
  constexpr int kTimes = 25;
  constexpr int kHashDigits = 11;
  std::string result = "..";
  for (size_t i = 0; i < 2 && setting[i] != 0; ++i) result[i] = setting[i];

  uint8_t key[kDesKey] = {};
  // DES ignores the lowest bit of each key byte, so the shift moves seven bits of the character
  // into use: 'a', 0x61, becomes 0xC2. The character's top bit is lost.
  for (size_t i = 0; i < kDesKey && password[i] != 0; ++i) key[i] = static_cast<uint8_t>(password[i] << 1);
  DesKeySchedule schedule;
  DesSetupKey(schedule, key, DesDirection::kEncrypt);
  uint8_t block[kDesBlock] = {};
  // The first salt character gives the low six bits: "ab" is 39 << 6 | 38 = 2534.
  DesCryptSalted(schedule, ValueOf(result[1]) << 6 | ValueOf(result[0]), kTimes, block, block);
  platform::WipeMemory(&schedule, sizeof schedule);
  platform::WipeMemory(key, sizeof key);

  // Six bits for each digit, from the top; the last one has two that are always 0.
  const auto hash = LoadBig<uint64_t>(block);
  for (int i = 0; i < kHashDigits; ++i) {
    // The shift runs from 58 down to 4 and ends at -2, where the last four bits move left to fill
    // a digit.
    const int shift = 64 - 6 * (i + 1);
    result += kAlphabet[(shift >= 0 ? hash >> shift : hash << -shift) & 63];
  }
  return result;
}

void CryptDesEncryptEcb(uint8_t* data, size_t blocks, const uint8_t* key) {
  ForEachBlock(data, blocks, key, DesDirection::kEncrypt, [](uint8_t* block, auto crypt) { crypt(block); });
}

void CryptDesDecryptEcb(uint8_t* data, size_t blocks, const uint8_t* key) {
  ForEachBlock(data, blocks, key, DesDirection::kDecrypt, [](uint8_t* block, auto crypt) { crypt(block); });
}

void CryptDesCbcEncrypt(uint8_t* data, size_t blocks, const uint8_t* key, const uint8_t* iv) {
  // Captured by reference, so that each block's ciphertext reaches the next step.
  auto previous = LoadLittle<uint64_t>(iv);
  ForEachBlock(data, blocks, key, DesDirection::kEncrypt, [&](uint8_t* block, auto crypt) {
    XorInto(block, previous);
    crypt(block);
    previous = LoadLittle<uint64_t>(block);
  });
}

void CryptDesCbcDecrypt(uint8_t* data, size_t blocks, const uint8_t* key, const uint8_t* iv) {
  TripleDesCbcDecrypt(data, blocks, {key, kDesKey}, iv);  // one key three times is single DES
}

}  // namespace tarn::crypto
