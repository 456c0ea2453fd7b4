// GHASH, the sum of AES-GCM (SP 800-38D, 6.4).
//
//   Ghash sum(subkey);                            // 16 bytes
//   sum.Update(data);                             // in any pieces
//   sum.FillBlock();                              // with zeros, unless a block has just ended
//   Use(sum.Value());
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

class Ghash {
 public:
  static constexpr size_t kBlock = 16;
  using Block = std::array<uint8_t, kBlock>;

  explicit Ghash(const uint8_t* subkey);
  ~Ghash();

  void Update(ByteView data);
  void FillBlock();
  void AddLengths(uint64_t first_bytes, uint64_t second_bytes);
  const Block& Value() const { return sum_; }  // at the end of a block
  void Clear();

 private:
  // A polynomial: its first bits, which are the most significant ones here, belong to the lowest powers.
  struct Wide {
    uint64_t high, low;
  };

  void Multiply();
  void MultiplyByTable();
  void AddBlocks(const uint8_t* data, size_t blocks);

  // Of the subkey: the products with all polynomials of eight bits, or where the processor multiplies polynomials its
  // first powers.
  std::array<Wide, 256> multiples_;
  Block sum_ = {};
  size_t held_ = 0;  // bytes that are in the sum, but not multiplied yet
};

}  // namespace tarn::crypto
