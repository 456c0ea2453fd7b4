/*
 * Reads and writes blobs from front to back; a read past the end empties the reader for good, so a
 * caller can take several fields and check IsComplete once.
 */
#include "platform/crypto/key_blob.h"

#include <algorithm>

namespace tarn::platform {

uint32_t KeyBlobReader::TakeUInt32() {
  uint32_t number = 0;
  const std::span<const uint8_t> bytes = Take(4);
  // Starts from the last byte: 20 00 00 00 in hex gives 32. Missing bytes give 0.
  for (size_t i = bytes.size(); i-- > 0;) number = number << 8 | bytes[i];
  return number;
}

uint32_t KeyBlobReader::TakeCounter() {
  return __builtin_bswap32(TakeUInt32());
}

std::span<const uint8_t> KeyBlobReader::Take(size_t length) {
  if (length > rest_.size()) {
    complete_ = false;
    rest_ = {};
    return {};
  }
  const std::span<const uint8_t> taken = rest_.first(length);
  rest_ = rest_.subspan(length);
  return taken;
}

void KeyBlobWriter::Add(uint32_t number) {
  for (int i = 0; i < 4; ++i) blob_.push_back(static_cast<uint8_t>(number >> 8 * i));
}

void KeyBlobWriter::AddCounter(uint32_t counter) {
  Add(__builtin_bswap32(counter));
}

void KeyBlobWriter::Add(std::span<const uint8_t> bytes) {
  // The bytes must not lie in this blob, since growing it may move them.
  std::ranges::copy(bytes, AddSpace(bytes.size()));
}

uint8_t* KeyBlobWriter::AddSpace(size_t length) {
  blob_.resize(blob_.size() + length);
  return blob_.data() + blob_.size() - length;
}

}  // namespace tarn::platform
