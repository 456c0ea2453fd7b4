// BLAKE2b (RFC 7693), with or without a key, and the digest of any length that Argon2 makes of it (RFC 9106, 3.3).
//
//   Blake2b blake(32);                            // bytes of the digest, 1 to 64
//   blake.Update(message, length);
//   blake.Finish(digest);                         // and the object begins a new message
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

class Blake2b {
 public:
  static constexpr size_t kBlockSize = 128;
  static constexpr size_t kMaxDigestSize = 64;

  explicit Blake2b(size_t digest_size, const void* key = nullptr, size_t key_length = 0);  // up to 64 bytes

  void Update(const void* data, size_t length);
  void Finish(uint8_t* digest);

 private:
  struct State {
    std::array<uint64_t, 8> words;
    std::array<uint64_t, 2> length = {};  // of what was compressed, in bytes
    std::array<uint8_t, kBlockSize> block = {};
    size_t held = 0;  // a full block waits until it is known whether it is the last one
  };

  static void Compress(State& state, const uint8_t* block, size_t length, bool is_last);

  size_t digest_size_;
  State start_;
  State state_;
};

// A digest that begins with its length and may be longer than 64 bytes.
class Blake2bLong {
 public:
  explicit Blake2bLong(uint32_t digest_size);
  void Update(const void* data, size_t length) { first_.Update(data, length); }
  void Finish(uint8_t* digest);

 private:
  uint32_t digest_size_;
  Blake2b first_;
};

}  // namespace tarn::crypto
