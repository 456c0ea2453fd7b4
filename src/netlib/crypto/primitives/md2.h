// MD2 (RFC 1319).
//
//   Md2 md2;
//   md2.Update(message, length);
//   md2.Finish(digest);                           // and the object begins a new message
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

class Md2 {
 public:
  static constexpr size_t kBlockSize = 16;
  static constexpr size_t kDigestSize = 16;

  void Update(const void* data, size_t length);
  void Finish(uint8_t* digest);
  void Reset() { *this = Md2(); }

 private:
  using Block = std::array<uint8_t, kBlockSize>;

  void Compress(const Block& block);

  Block block_ = {};
  size_t held_ = 0;
  Block checksum_ = {};
  Block state_ = {};
};

}  // namespace tarn::crypto
