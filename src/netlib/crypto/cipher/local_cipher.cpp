/*
 * Holds what is known about each local cipher: its kind and the key and block sizes it takes, in
 * bits. FindLocalCipher searches the table by number, so the order of the rows is free.
 */
#include "netlib/crypto/cipher/local_cipher.h"

#include <algorithm>
#include <iterator>
#include <limits>

namespace tarn::crypto {

namespace {

// Adding a step to this value would overflow an int, so a loop over such a range can't rely on
// passing its end.
constexpr int kEndless = std::numeric_limits<int>::max();
constexpr BitRange kAnyBlock = {0, kEndless, 1};  // a stream takes what it gets
constexpr BitRange kNoBlock = {0, 0, 1};

// A range gives the least size, the greatest and the step: {128, 256, 64} stands for 128, 192 and
// 256. XXTEA takes blocks from 64 bits up in steps of 32. The single size before the ranges
// matches `block_bits` of the same cipher in algorithm_ids.cpp, so a change belongs in both
// tables.
constexpr LocalCipherRow kRows[] = {
    {LocalCipher::kAes, CipherKind::kBlocks, 128, {128, 256, 64}, {128, 128, 1}},
    {LocalCipher::kDes, CipherKind::kBlocks, 64, {64, 64, 1}, {64, 64, 1}},
    {LocalCipher::kTripleDes, CipherKind::kBlocks, 64, {128, 192, 64}, {64, 64, 1}},
    {LocalCipher::kCast5, CipherKind::kBlocks, 64, {40, 128, 8}, {64, 64, 1}},
    {LocalCipher::kBlowfish, CipherKind::kBlocks, 64, {32, 448, 8}, {64, 64, 1}},
    {LocalCipher::kTwofish, CipherKind::kBlocks, 128, {128, 256, 8}, {128, 128, 1}},
    {LocalCipher::kIdea, CipherKind::kBlocks, 64, {128, 128, 1}, {64, 64, 1}},
    {LocalCipher::kRc4, CipherKind::kStream, 64, {8, 2048, 8}, kAnyBlock},
    {LocalCipher::kRc2, CipherKind::kBlocks, 64, {8, 128, 8}, {64, 64, 1}},
    {LocalCipher::kTea, CipherKind::kBlocks, 64, {128, 128, 1}, {64, 64, 1}},
    {LocalCipher::kXtea, CipherKind::kBlocks, 64, {128, 128, 1}, {64, 64, 1}},
    {LocalCipher::kXxtea, CipherKind::kBlocks, 64, {128, 128, 1}, {64, kEndless, 32}},
    {LocalCipher::kAesGcm, CipherKind::kAead, 128, {128, 256, 64}, kNoBlock},
    {LocalCipher::kRijndael, CipherKind::kBlocks, 128, {128, 256, 64}, {128, 256, 64}},
    {LocalCipher::kChaCha20, CipherKind::kStream, 512, {256, 256, 1}, kAnyBlock},
    {LocalCipher::kChaCha20Poly1305, CipherKind::kAead, 128, {256, 256, 1}, kNoBlock},
    {LocalCipher::kSalsa20, CipherKind::kStream, 512, {128, 256, 128}, kAnyBlock},
    {LocalCipher::kAesOcb, CipherKind::kAead, 128, {128, 256, 64}, kNoBlock},
};

}  // namespace

// The row is part of a constant table, so the pointer stays valid and mustn't be freed.
const LocalCipherRow* FindLocalCipher(int algorithm) {
  const auto* row = std::ranges::find(kRows, algorithm, &LocalCipherRow::algorithm);
  return row != std::end(kRows) ? row : nullptr;
}

}  // namespace tarn::crypto
