#include "netlib/http/http2/huffman.h"

#include <array>
#include <cstdint>

namespace tarn {

namespace {

constexpr int kSymbols = 257;
constexpr int kEndOfString = 256;
constexpr int kLongest = 30;

// The code is canonical: of each length the characters have consecutive numbers.
constexpr uint8_t kLengths[kSymbols] = {13, 23, 28, 28, 28, 28, 28, 28, 28, 24, 30, 28, 28, 30, 28, 28,  //
                                        28, 28, 28, 28, 28, 28, 30, 28, 28, 28, 28, 28, 28, 28, 28, 28,  //
                                        6,  10, 10, 12, 13, 6,  8,  11, 10, 10, 8,  11, 8,  6,  6,  6,   //
                                        5,  5,  5,  6,  6,  6,  6,  6,  6,  6,  7,  8,  15, 6,  12, 10,  //
                                        13, 6,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,  7,   //
                                        7,  7,  7,  7,  7,  7,  7,  7,  8,  7,  8,  13, 19, 13, 14, 6,   //
                                        15, 5,  6,  5,  6,  5,  6,  6,  6,  5,  7,  7,  6,  6,  6,  5,   //
                                        6,  7,  6,  5,  5,  6,  7,  7,  7,  7,  7,  15, 11, 14, 13, 28,  //
                                        20, 22, 20, 20, 22, 22, 22, 23, 22, 23, 23, 23, 23, 23, 24, 23,  //
                                        24, 24, 22, 23, 24, 23, 23, 23, 23, 21, 22, 23, 22, 23, 23, 24,  //
                                        22, 21, 20, 22, 22, 23, 23, 21, 23, 22, 22, 24, 21, 22, 23, 23,  //
                                        21, 21, 22, 21, 23, 22, 23, 23, 20, 22, 22, 22, 23, 22, 22, 23,  //
                                        26, 26, 20, 19, 22, 23, 22, 25, 26, 26, 26, 27, 27, 26, 24, 25,  //
                                        19, 21, 26, 27, 27, 26, 27, 24, 21, 21, 26, 26, 28, 27, 27, 27,  //
                                        20, 24, 20, 21, 22, 21, 21, 23, 22, 22, 25, 25, 24, 24, 26, 23,  //
                                        26, 27, 26, 26, 27, 27, 27, 27, 27, 28, 27, 27, 27, 27, 27, 26,  //
                                        30};

constexpr std::array<uint32_t, kSymbols> kCodes = [] {
  std::array<uint32_t, kSymbols> codes{};
  uint32_t next = 0;
  for (int length = 1; length <= kLongest; ++length, next <<= 1)
    for (int symbol = 0; symbol < kSymbols; ++symbol)
      if (kLengths[symbol] == length) codes[symbol] = next++;
  return codes;
}();

// Each bit leads from a node to the next one, or to a character behind kLeaf.
constexpr uint16_t kLeaf = 0x8000;
using HuffmanTree = std::array<std::array<uint16_t, 2>, kSymbols - 1>;

constexpr HuffmanTree kTree = [] {
  HuffmanTree tree{};
  uint16_t nodes = 1;
  for (int symbol = 0; symbol < kSymbols; ++symbol) {
    uint16_t node = 0;
    for (int bit = kLengths[symbol] - 1; bit > 0; --bit) {
      uint16_t& next = tree[node][kCodes[symbol] >> bit & 1];
      if (next == 0) next = nodes++;
      node = next;
    }
    tree[node][kCodes[symbol] & 1] = static_cast<uint16_t>(kLeaf | symbol);
  }
  return tree;
}();

uint16_t HuffmanTreeStep(uint16_t node, bool bit) {
  return kTree[node][bit];
}

}  // namespace

size_t HpackHuffmanSize(std::string_view text) {
  size_t bits = 0;
  for (char c : text) bits += kLengths[static_cast<uint8_t>(c)];
  return (bits + 7) / 8;
}

void HpackHuffmanEncode(std::string_view text, std::string* out) {
  uint64_t bits = 0;
  int count = 0;  // that are not written yet
  for (char c : text) {
    const auto symbol = static_cast<uint8_t>(c);
    bits = bits << kLengths[symbol] | kCodes[symbol];
    count += kLengths[symbol];
    for (; count >= 8; count -= 8) *out += static_cast<char>(bits >> (count - 8));
  }
  if (count > 0) *out += static_cast<char>(bits << (8 - count) | 0xFF >> count);
}

bool HpackHuffmanDecode(std::string_view bytes, std::string* out) {
  uint16_t node = 0;
  int begun = 0;  // bits of the next character
  bool are_ones = true;
  for (char byte : bytes) {
    for (int place = 7; place >= 0; --place) {
      const bool bit = byte >> place & 1;
      node = HuffmanTreeStep(node, bit);
      ++begun;
      are_ones = are_ones && bit;
      if ((node & kLeaf) == 0) continue;
      if (node == (kLeaf | kEndOfString)) return false;
      *out += static_cast<char>(node & 0xFF);
      node = 0;
      begun = 0;
      are_ones = true;
    }
  }
  return begun < 8 && are_ones;  // what fills the last byte
}

}  // namespace tarn
