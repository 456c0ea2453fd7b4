// One message on its way through a keyed cipher, in any number of pieces: each mode, stream cipher and authenticated
// cipher is a class of its own behind this.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tarn::crypto {

class CipherRun {
 public:
  virtual ~CipherRun() = default;

  // A piece before the last one has a multiple of this many bytes.
  virtual size_t Unit() const { return 1; }

  // Of `count` bytes before the last piece, how many at their end must come again in front of the next one.
  virtual size_t HeldBack(size_t /*count*/) const { return 0; }

  // In place.
  [[nodiscard]] virtual int Crypt(std::span<uint8_t> data, bool final) = 0;
};

class AeadRun : public CipherRun {
 public:
  static constexpr size_t kTag = 16;

  // After the last piece. Shorter tags are its beginning.
  virtual void GetTag(uint8_t* tag) = 0;
};

}  // namespace tarn::crypto
