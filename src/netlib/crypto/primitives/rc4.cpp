/*
 * Makes a key stream from a permutation of 256 bytes and applies it by exclusive-or, so Rc4Crypt
 * both encrypts and decrypts, and each call resumes where the last one stopped.
 */
#include "netlib/crypto/primitives/rc4.h"

#include <numeric>
#include <utility>

namespace tarn::crypto {

void Rc4SetupKey(Rc4State& state, ByteView key) {
  auto& permutation = state.permutation;
  std::iota(permutation.begin(), permutation.end(), uint8_t{0});
  uint8_t j = 0;
  for (size_t i = 0; i < permutation.size(); ++i) {
    // The key repeats until all 256 places are served, so it must not be empty; j wraps modulo
    // 256.
    j = static_cast<uint8_t>(j + permutation[i] + key[i % key.size()]);
    std::swap(permutation[i], permutation[j]);
  }
  state.i = state.j = 0;
}

void Rc4Crypt(Rc4State& state, uint8_t* data, size_t length) {
  auto& permutation = state.permutation;
  uint8_t i = state.i, j = state.j;
  for (size_t at = 0; at < length; ++at) {
    const uint8_t a = permutation[++i];
    j = static_cast<uint8_t>(j + a);
    const uint8_t b = permutation[j];
    permutation[i] = b;
    permutation[j] = a;
    data[at] ^= permutation[static_cast<uint8_t>(a + b)];
  }
  state.i = i;
  state.j = j;
}

}  // namespace tarn::crypto
