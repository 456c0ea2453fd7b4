// The stream ciphers RC4, ChaCha20 and Salsa20: a message may come in pieces of any length.
#pragma once

#include <memory>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/cipher/cipher_run.h"

namespace tarn::crypto {

std::unique_ptr<CipherRun> MakeRc4Run(ByteView key);

// Both leave `run` alone when they refuse the length of the key or the nonce.
[[nodiscard]] int MakeChaCha20Run(ByteView key, ByteView nonce, uint64_t counter,
                                  std::unique_ptr<CipherRun>& run);
// The extended form is XSalsa20.
[[nodiscard]] int MakeSalsa20Run(ByteView key, ByteView nonce, bool is_extended, int rounds,
                                 std::unique_ptr<CipherRun>& run);

}  // namespace tarn::crypto
