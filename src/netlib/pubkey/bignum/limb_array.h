// An unsigned number of any size that is changed in place: the magnitude of a BigInteger, and what long
// division works on. It is always as short as its value allows; zero has no words.
#pragma once

#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/pubkey/bignum/words.h"

namespace tarn::pubkey {

class LimbArray {
 public:
  LimbArray() = default;
  explicit LimbArray(Word value);
  explicit LimbArray(std::vector<Word> words);  // the least significant one first
  static LimbArray FromBytes(ByteView bytes);   // the most significant one first

  const std::vector<Word>& Words() const { return words_; }
  size_t Count() const { return words_.size(); }
  bool IsZero() const { return words_.empty(); }
  bool IsOdd() const { return !IsZero() && (words_[0] & 1) != 0; }
  Word WordAt(size_t index) const { return index < Count() ? words_[index] : 0; }
  int BitLength() const;
  int LowestSetBit() const;                   // -1 for zero
  int Compare(const LimbArray& other) const;  // -1, 0 or 1
  bool operator==(const LimbArray&) const = default;

  void AddInPlace(const LimbArray& other);
  // The distance between the two; the result says which was greater, as Compare does.
  int SubInPlace(const LimbArray& other);
  void MulAddWord(Word factor, Word addend);  // this * factor + addend
  void ShiftLeft(int bits);
  void ShiftRight(int bits);
  void KeepLowBits(int bits);

  static LimbArray Multiply(const LimbArray& a, const LimbArray& b);
  static LimbArray Square(const LimbArray& a);

  // kDivisionByZero, which leaves both outputs alone. They may be the operands.
  [[nodiscard]] static int DivMod(const LimbArray& a, const LimbArray& b, LimbArray& quotient,
                                  LimbArray& remainder);
  // Divides in place by a word other than zero and returns the remainder.
  Word DivideOneWord(Word divisor);
  Word ModWord(Word divisor) const;

 private:
  void Normalize();

  std::vector<Word> words_;
};

}  // namespace tarn::pubkey
