// RC4, with keys of 1 to 256 bytes. A message may come in pieces.
//
//   Rc4State state;
//   Rc4SetupKey(state, key);
//   Rc4Crypt(state, data, length);                                 // in place
//
// A state tells the key stream to come: whoever holds one wipes it.
#pragma once

#include <array>

#include "netlib/base/bytes/byte_view.h"

namespace tarn::crypto {

struct Rc4State {
  std::array<uint8_t, 256> permutation;
  uint8_t i = 0, j = 0;
};

void Rc4SetupKey(Rc4State& state, ByteView key);
void Rc4Crypt(Rc4State& state, uint8_t* data, size_t length);

}  // namespace tarn::crypto
