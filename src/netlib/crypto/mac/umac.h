// UMAC (RFC 4418) on AES-128: a fast MAC that takes a fresh nonce for each message.
//
//   UmacState umac;
//   if (int error = umac.SetTagAndKey(key, 64)) return error;
//   umac.Update(message);
//   if (int error = umac.ComputeTag(nonce)) return error;          // and the next message may follow
//   Use(umac.GetTag());
#pragma once

#include <array>
#include <cstddef>

#include "netlib/crypto/primitives/aes.h"

namespace tarn::crypto {

class UmacState {
 public:
  UmacState() = default;
  UmacState(const UmacState&) = delete;
  UmacState& operator=(const UmacState&) = delete;
  ~UmacState();

  // Error::kRefused unless the tag has 32, 64, 96 or 128 bits and the key 16 bytes, of which more are ignored.
  [[nodiscard]] int SetTagAndKey(ByteView key, int tag_bits);
  void Update(ByteView data);
  // Error::kRefused unless the nonce has 8 bytes.
  [[nodiscard]] int ComputeTag(ByteView nonce);
  ByteView GetTag() const { return {tag_.data(), tag_size_}; }

 private:
  using Wide = unsigned __int128;

  static constexpr size_t kStreams = 4;  // each makes 4 bytes of the tag
  static constexpr size_t kChunk = 1024;
  static constexpr size_t kStreamShift = 4;  // words between the first layer's keys of two streams

  // The second layer: a polynomial over the chunks' sums.
  struct Polynomial {
    uint64_t key64 = 0;
    Wide key128 = 0;
    uint64_t sum64 = 1;
    Wide sum128 = 1;  // takes over from the 16,385th chunk on
    uint64_t waiting = 0;
    size_t count = 0;

    void Add(uint64_t word);
    Wide Finish();
  };

  struct Stream {
    Polynomial polynomial;
    std::array<uint64_t, 8> inner_keys = {};
    uint32_t translation = 0;
  };

  void HashChunk(const uint8_t* chunk, size_t length);
  uint64_t SumOfChunk(size_t stream, const uint8_t* chunk, size_t length) const;
  void ResetMessage();

  AesKeySchedule pad_key_ = {};
  std::array<uint32_t, kChunk / 4 + (kStreams - 1)* kStreamShift> chunk_keys_ = {};
  std::array<Stream, kStreams> streams_ = {};
  std::array<uint8_t, kChunk> chunk_ = {};
  size_t held_ = 0;  // a full chunk waits until it is known whether it is the only one
  bool is_long_ = false;
  size_t tag_size_ = 0;
  std::array<uint8_t, 4 * kStreams> tag_ = {};
};

}  // namespace tarn::crypto
