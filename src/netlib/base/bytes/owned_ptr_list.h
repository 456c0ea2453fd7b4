// A message in chunks of bytes, built from many small values and from large blocks that need no copy. One
// thread at a time.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace tarn {

class OwnedPtrList {
 public:
  struct Chunk {
    const uint8_t* bytes;
    int size;
    bool is_borrowed;
  };

  // Null bytes or a length below 1 append nothing. 0 or Error::kOutOfMemory.
  [[nodiscard]] int Append(const void* bytes, int length);
  // The bytes are not copied: they stay the caller's, and where they are as long as the list holds them.
  [[nodiscard]] int AppendBorrowed(const void* bytes, int length);

  // In order; copied bytes that follow each other may have become one chunk.
  std::span<const Chunk> Chunks() const { return chunks_; }
  int64_t Total() const;

  void Clear();

 private:
  std::vector<Chunk> chunks_;
  std::vector<std::unique_ptr<uint8_t[]>> blocks_;  // hold what was copied
  uint8_t* free_ = nullptr;                         // the rest of the last block
  int free_size_ = 0;
};

}  // namespace tarn
