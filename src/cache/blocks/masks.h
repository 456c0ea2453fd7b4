// Which bytes of a block are here, and which of them the application changed. In memory a mask is a list of runs, since a
// bit for each byte would take an eighth of the cached data; the bits exist only in the stored form.
//
// The block's lock guards its masks.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace tarn {

struct ByteRun {
  int32_t start = 0;
  int32_t length = 0;

  bool operator==(const ByteRun&) const = default;
};

// One bit for each byte of a block, all clear at first. Ranges are cut at the size; from a negative start they are empty.
class BitMask {
 public:
  explicit BitMask(int32_t size = 0) : size_(size > 0 ? size : 0) {}

  int32_t size() const { return size_; }
  void Resize(int32_t size);  // new bits are clear
  void SetRange(int32_t first, int32_t count, bool value);
  void MakeRoom();  // the next SetRange needs no memory then

  // The first one at or after `from`, -1 when there is none.
  int32_t FindSet(int32_t from) const;
  int32_t FindClear(int32_t from) const;
  std::optional<ByteRun> NextSetRun(int32_t from) const;
  std::optional<ByteRun> NextClearRun(int32_t from) const;

  int32_t CountSet(int32_t first, int32_t count) const;
  bool IsEmpty() const { return runs_.empty(); }
  bool IsFull() const { return FindClear(0) < 0; }
  bool IsSubsetOf(const BitMask& other) const;

  // Byte k holds the bits 8k to 8k + 7, the lowest first. It ends with the last 8 bytes that are not all 0; what is
  // loaded may have any length.
  std::vector<uint8_t> Store() const;
  void Load(std::span<const uint8_t> stored);

  bool operator==(const BitMask&) const = default;

 private:
  struct Run {
    int32_t start;
    int32_t end;  // the first clear bit after it
    bool operator==(const Run&) const = default;
  };
  std::vector<Run>::const_iterator FirstEndingAfter(int32_t position) const;

  int32_t size_;
  std::vector<Run> runs_;  // sorted, with clear bits between any two
};

// A changed byte is always here, too.
struct BlockMasks {
  explicit BlockMasks(int32_t block_size) : available(block_size), changed(block_size) {}
  bool operator==(const BlockMasks&) const = default;

  BitMask available;
  BitMask changed;
};

}  // namespace tarn
