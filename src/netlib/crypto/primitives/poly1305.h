// Poly1305 (RFC 8439, 2.5): a tag for one message. A key must never serve a second one.
//
//   Poly1305 poly(key);                           // 32 bytes
//   poly.Update(message, length);
//   poly.Finish(tag);                             // 16 bytes; the key is wiped
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

class Poly1305 {
 public:
  static constexpr size_t kKeySize = 32;
  static constexpr size_t kTagSize = 16;

  explicit Poly1305(const uint8_t* key);
  ~Poly1305() { Wipe(); }

  void Update(const void* data, size_t length);
  void Finish(uint8_t* tag);

 private:
  static constexpr size_t kBlock = 16;

  void Blocks(const uint8_t* data, size_t length, uint64_t high_bit);
  void Wipe();

  std::array<uint64_t, 2> r_, s_;
  std::array<uint64_t, 3> sum_ = {};  // below 2^131 or so, reduced at the end only
  std::array<uint8_t, kBlock> block_ = {};
  size_t held_ = 0;
};

}  // namespace tarn::crypto
