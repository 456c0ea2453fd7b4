// ChaCha20-Poly1305 (RFC 8439, 2.8). A nonce must never serve two messages under one key.
#pragma once

#include <memory>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/crypto/cipher/cipher_run.h"
#include "netlib/crypto/cipher/key_stream.h"
#include "netlib/crypto/primitives/chacha20.h"
#include "netlib/crypto/primitives/poly1305.h"

namespace tarn::crypto {

class ChaCha20Poly1305Run : public AeadRun {
 public:
  struct Setup {
    ByteView key, nonce, auth_data;
    uint64_t counter;  // of the block that makes the tag's key; the message begins with the next one
    bool no_padding;   // for peers that neither fill up blocks nor add the lengths
    bool decrypts;
  };

  // Leaves `run` alone when the key's or the nonce's length is refused.
  [[nodiscard]] static int Make(const Setup& setup, std::unique_ptr<AeadRun>& run);
  ~ChaCha20Poly1305Run() override;

  int Crypt(std::span<uint8_t> data, bool final) override;
  void GetTag(uint8_t* tag) override;

 private:
  ChaCha20Poly1305Run(const ChaCha20State& state, const uint8_t* tag_key, const Setup& setup);
  void FillBlock(uint64_t length);

  ChaCha20State state_;
  KeyStream stream_{kSalsaBlock};
  Poly1305 sum_;
  const uint64_t auth_length_;
  uint64_t length_ = 0;
  const bool no_padding_, decrypts_;
};

}  // namespace tarn::crypto
