// Arithmetic modulo an odd number without divisions (Montgomery, 1985). Values are arrays of Count() words in
// Montgomery form: v stands for v / 2^(64 * Count()).
//
//   Montgomery field(modulus);
//   std::vector<Word> x = field.Enter(a);
//   field.Square(x.data(), x.data());
//   const LimbArray a_squared = field.Leave(x.data());
#pragma once

#include <vector>

#include "netlib/pubkey/bignum/limb_array.h"

namespace tarn::pubkey {

class Montgomery {
 public:
  explicit Montgomery(const LimbArray& odd_modulus);

  size_t Count() const { return modulus_.Count(); }
  std::vector<Word> Enter(const LimbArray& value) const;  // any value
  LimbArray Leave(const Word* value);

  // The output may be an input.
  void Multiply(Word* out, const Word* a, const Word* b);
  void Square(Word* out, const Word* a);

  // base ^ exponent for an exponent above 0.
  LimbArray Power(const LimbArray& base, const LimbArray& exponent);

 private:
  void Reduce(Word* out);

  LimbArray modulus_;
  Word inverse_;
  std::vector<Word> product_;  // scratch
};

}  // namespace tarn::pubkey
