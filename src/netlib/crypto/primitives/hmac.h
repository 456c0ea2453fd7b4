// HMAC (RFC 2104) over any digest with the shape of BlockDigest, and PBKDF2 (RFC 8018, 5.2) over that.
//
//   Hmac<Sha256> mac(key, key_length);
//   mac.Update(message, length);
//   mac.Finish(out);                                       // and the object begins a new message
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "netlib/base/bytes/endian.h"

namespace tarn::crypto {

template <typename Digest>
class Hmac {
 public:
  static constexpr size_t kMacSize = Digest::kDigestSize;

  // `fresh` is the digest to begin with, for start words of the caller's own.
  Hmac(const void* key, size_t key_length, const Digest& fresh = Digest())
      : inner_start_(fresh), outer_start_(fresh) {
    uint8_t pad[Digest::kBlockSize] = {};
    if (key_length <= sizeof pad) {
      if (key_length > 0) std::memcpy(pad, key, key_length);
    } else {
      Digest digest = fresh;
      digest.Update(key, key_length);
      digest.Finish(pad);
    }
    for (uint8_t& byte : pad) byte ^= 0x36;
    inner_start_.Update(pad, sizeof pad);
    for (uint8_t& byte : pad) byte ^= 0x36 ^ 0x5C;
    outer_start_.Update(pad, sizeof pad);
    Reset();
  }

  void Update(const void* data, size_t count) { inner_.Update(data, count); }

  void Finish(uint8_t* mac) {
    uint8_t digest[kMacSize];
    inner_.Finish(digest);
    Digest outer = outer_start_;
    outer.Update(digest, sizeof digest);
    outer.Finish(mac);
    Reset();
  }

  void Reset() { inner_ = inner_start_; }

 private:
  Digest inner_start_, outer_start_, inner_;
};

// Fills `out`. Below one iteration there is no key: the caller refuses such a count.
template <typename Digest>
void Pbkdf2(const Hmac<Digest>& password, const void* salt, size_t salt_length, uint32_t iterations,
            uint8_t* out, size_t count) {
  for (uint32_t block = 1; count > 0; ++block) {
    uint8_t number[4], chained[Hmac<Digest>::kMacSize], sum[Hmac<Digest>::kMacSize];
    StoreBig(number, block);
    Hmac<Digest> mac = password;
    mac.Update(salt, salt_length);
    mac.Update(number, sizeof number);
    mac.Finish(chained);
    std::memcpy(sum, chained, sizeof sum);
    for (uint32_t i = 1; i < iterations; ++i) {
      mac.Update(chained, sizeof chained);
      mac.Finish(chained);
      for (size_t k = 0; k < sizeof sum; ++k) sum[k] ^= chained[k];
    }
    size_t taken = std::min(count, sizeof sum);
    std::memcpy(out, sum, taken);
    out += taken;
    count -= taken;
  }
}

}  // namespace tarn::crypto
