/*
 * Turns bytes into LZW codes and codes back into bytes. Encoding pulls blocks from the source,
 * finds the longest known string in a hash table, packs its code into a bit register and stages
 * whole bytes for the output. Decoding refills a buffer, takes codes from it in groups of up to
 * eight, rebuilds the dictionary one entry behind the encoder and unfolds each code into the
 * staging buffer. The two directions must add entries and widen codes at the same points of the
 * data, so a change to one needs its match in the other.
 */
#include "netlib/formats/archive/unix_compress.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "netlib/base/bytes/endian.h"
#include "netlib/formats/errors.h"

namespace tarn::formats {

namespace {

constexpr uint8_t kMagic[] = {0x1F, 0x9D};
// The third header byte: the low five bits hold the greatest code width, the others are flags. The
// encoder writes 128 + 16 = 144.
constexpr int kMaxBitsMask = 31, kExtensionBit = 32, kReservedBit = 64, kBlockMode = 128;

constexpr int kFirstWidth = 9, kLastWidth = 16;
// Where a file allows 9 bits alone, all programs read 10 once the dictionary is full. Those that write such files don't
// keep to it, and what they wrote shows as damaged.
constexpr int kLeastLastWidth = 10;
constexpr int kClear = 256;  // in block mode the dictionary starts again behind this code
constexpr int kCodes = 1 << kLastWidth;
constexpr int kBufferSize = 65536;

// Collects what comes in small pieces: the stream gets 64 KiB at a time.
class StagingBuffer {
 public:
  explicit StagingBuffer(StreamBase* stream) : stream_(stream) {}

  // Room for `count` bytes behind those that are there, at most 64 KiB.
  [[nodiscard]] int AppendToStaging(int count, uint8_t** room) {
    if (fill_ + count > kBufferSize)
      if (int error = Flush()) return error;
    *room = bytes_ + fill_;
    // The room is the caller's only until the next call, which may flush and hand out the same
    // bytes again, so it must be filled before that.
    fill_ += count;
    return 0;
  }
  [[nodiscard]] int Flush() {
    // Emptied before the write, so bytes that can't be written are not tried again. Without a
    // stream they are simply dropped.
    int count = std::exchange(fill_, 0);
    return stream_ && count > 0 ? stream_->Write(bytes_, count) : 0;
  }

 private:
  StreamBase* stream_;
  int fill_ = 0;
  uint8_t bytes_[kBufferSize];
};

// `prefix_` is the code of the longest string matched so far and not yet written; it carries over
// from block to block. For "aaa" the first byte is kept as 97. The second makes the unknown pair
// (97, 97), so 97 is written and the pair becomes 257. The third finds that pair, and Finish
// writes 257.
class Encoder {
 public:
  Encoder(StreamBase* output, ArchiveComponent& archive) : archive_(archive), staging_(output) {}

  int EncodeBlock(ByteView block) {
    size_t at = 0;
    // The very first byte is its own code and needs no search. The block must have bytes;
    // UnixCompressEncode calls Finish for an empty one.
    if (input_bytes_ == 0) prefix_ = block[at++];
    for (; at < block.size(); ++at) {
      // A code of 16 bits with a byte above it takes 24 bits, so no key can equal kNoKey.
      const uint32_t byte = block[at], key = prefix_ | byte << 16;
      // The top 18 bits of the product choose the slot, and collisions move on to the next. At
      // most 65536 - 257 = 65279 slots are ever filled, so the search is sure to meet a free one.
      uint32_t slot = key * kHashFactor >> (32 - kSlotBits);
      while (keys_[slot] != key && keys_[slot] != kNoKey) slot = (slot + 1) % kSlots;
      if (keys_[slot] == key) {
        prefix_ = codes_[slot];
        continue;
      }
      if (int error = PutCode(input_bytes_ + static_cast<int64_t>(at) + 1)) return error;
      // A full dictionary stays as it is: no clear code is written, and encoding goes on with the
      // entries there are.
      if (next_code_ < kCodes) Define(slot, key);
      prefix_ = byte;
    }
    input_bytes_ += static_cast<int64_t>(block.size());
    return 0;
  }

  int Finish() {
    // A code goes out only when a byte fails to extend its string, so the last one is still
    // waiting. An empty source has none and leaves just the header.
    if (input_bytes_ > 0)
      if (int error = PutCode(input_bytes_)) return error;
    // The last byte is filled up with zero bits: 18 bits take three rounds and leave `bit_count_`
    // at -6, so nothing can be encoded afterwards.
    while (bit_count_ > 0)
      if (int error = PutBytes(1, input_bytes_)) return error;
    int error = staging_.Flush();
    return error ? FailToWrite(error) : 0;
  }

 private:
  static constexpr int kSlotBits = 18;  // a quarter full at most, so that most searches end at once
  static constexpr uint32_t kSlots = 1 << kSlotBits;
  static constexpr uint32_t kHashFactor = 0x9E3779B1;
  static constexpr uint32_t kNoKey = 0xFFFFFFFF;

  // The width grows behind whole groups of eight codes alone, so that none is ever to be filled up.
  void Define(uint32_t slot, uint32_t key) {
    keys_[slot] = key;
    codes_[slot] = static_cast<uint16_t>(next_code_++);
    // The decoder is one entry behind, hence `>` here and `>=` in Expand. Behind the 256th code
    // `next_code_` is 513 here and 512 there, and both go on with 10 bits.
    if (next_code_ > 1 << width_ && width_ < kLastWidth) ++width_;
  }

  int PutCode(int64_t input_bytes) {
    bits_ |= static_cast<uint64_t>(prefix_) << bit_count_;
    bit_count_ += width_;
    // At most 32 bits wait here when a code of up to 16 joins them, so 48 of the 64 are enough.
    return bit_count_ > 32 ? PutBytes(4, input_bytes) : 0;
  }

  int PutBytes(int count, int64_t input_bytes) {
    uint8_t bytes[4], *room = nullptr;
    StoreLittle(bytes, static_cast<uint32_t>(bits_));
    bits_ >>= 8 * count;
    bit_count_ -= 8 * count;
    ByteView block(bytes, static_cast<size_t>(count));
    (void)archive_.ReportProgress(archive_.ArchiveFile(), input_bytes, 0, block);
    if (int error = staging_.AppendToStaging(count, &room)) return FailToWrite(error);
    std::memcpy(room, bytes, block.size());
    return archive_.CheckInterrupted();
  }

  int FailToWrite(int error) { return archive_.SetError(error, "Could not write compressed file chunk."); }

  ArchiveComponent& archive_;
  StagingBuffer staging_;
  std::vector<uint32_t> keys_ = std::vector<uint32_t>(kSlots, kNoKey);
  std::vector<uint16_t> codes_ = std::vector<uint16_t>(kSlots);
  uint32_t prefix_ = 0;
  int next_code_ = kClear + 1;
  int width_ = kFirstWidth;
  uint64_t bits_ = 0;
  int bit_count_ = 0;
  int64_t input_bytes_ = 0;
};

// What was read and not yet decoded. Reading up to 7 bytes behind it is harmless.
class BitBuffer {
 public:
  int Held() const { return end_ - start_; }
  const uint8_t* Front() const { return bytes_ + start_; }
  void Drop(int count) { start_ += std::min(count, Held()); }

  [[nodiscard]] int UnixCompressRefill(StreamBase& input, int* read) {
    // Moves the unread bytes to the front to make room, so a pointer from Front() doesn't outlast
    // a refill.
    Compact();
    // Read gives all or fails, so no more is asked for than length and position promise. At the
    // end that is 0 bytes without an error, which Decode takes for the end of the data.
    const int64_t length = input.GetLength(), position = input.GetPosition();
    if (length < 0 || position < 0) return FileError::kReadFailed;
    *read = static_cast<int>(std::clamp<int64_t>(length - position, 0, kBufferSize - end_));
    if (int error = input.Read(bytes_ + end_, *read)) return error;
    end_ += *read;
    return 0;
  }

 private:
  void Compact() {
    // The move still needs the old `start_`, which is why that is reset last.
    end_ = Held();
    std::memmove(bytes_, bytes_ + start_, static_cast<size_t>(end_));
    start_ = 0;
  }

  int start_ = 0;
  int end_ = 0;
  uint8_t bytes_[kBufferSize + 7] = {};
};

class Decoder {
 public:
  Decoder(StreamBase& input, StreamBase* output, ArchiveComponent& archive, const std::string& output_name)
      : input_(input), archive_(archive), output_name_(output_name), staging_(output) {
    for (int code = 0; code < kClear; ++code)
      entries_[code] = {
          .prefix = 0, .length = 1, .first = static_cast<uint8_t>(code), .last = static_cast<uint8_t>(code)};
  }

  int ReadHeader() {
    auto fail = [this](const char* text) { return archive_.SetError(ArchiveError::kInvalidHeader, text); };
    const int first = input_.ReadByte(), second = input_.ReadByte();
    if (first < 0 || second < 0) return fail("Unable to read magic number.");
    if (first != kMagic[0] || second != kMagic[1]) return fail("Invalid input magic number.");
    int flags = input_.ReadByte();
    if (flags < 0) return fail("Unable to read header.");
    int max_bits = flags & kMaxBitsMask;
    if (max_bits > kLastWidth) return fail("Data compressed with maxBits > 16.");
    if (flags & kExtensionBit) return fail("Header extension bit set.");
    if (flags & kReservedBit) return fail("Header bit 6 set.");
    if (max_bits < kFirstWidth) return fail("Invalid input magic number.");
    last_width_ = max_bits;
    is_block_mode_ = flags & kBlockMode;
    // Must follow `is_block_mode_`, which decides whether the first free code is 257 or 256.
    Clear();
    return 0;
  }

  // Codes of one width come in groups of eight, which fill as many bytes as a code has bits. What is left of a group
  // is dropped when the width changes; the last group of all may be short.
  int Decode() {
    for (;;) {
      // Kept for the whole group, since Expand may widen `width_` in the middle. Without block
      // mode the 257th code does so, and the other seven of its group are dropped.
      const int width = width_;
      if (buffer_.Held() < width)
        if (int error = Refill()) return error;
      // Only the end of the input gives fewer than eight: 3 bytes hold 24 / 9 = 2 codes, and the 6
      // bits left over are ignored.
      const int code_count = std::min(buffer_.Held() * 8 / width, 8);
      if (code_count == 0) break;
      const uint8_t* group = buffer_.Front();
      for (int bit = 0; bit < code_count * width && width == width_; bit += width) {
        // A code starts up to 7 bits into its byte and has at most 16, so the 32 bits loaded
        // always cover it.
        int code = static_cast<int>(LoadLittle<uint32_t>(group + bit / 8) >> bit % 8 & ((1u << width) - 1));
        if (code == kClear && is_block_mode_) {
          Clear();
          // At 9 bits a clear leaves the width as it was, so the loop condition alone would not
          // drop the rest of the group.
          break;
        }
        if (int error = Expand(code)) return error;
      }
      buffer_.Drop(width);
    }
    return staging_.Flush() ? FailToWrite() : 0;
  }

 private:
  struct Entry {  // stands for the bytes of its prefix and one more
    uint16_t prefix;
    uint16_t length;
    uint8_t first;
    uint8_t last;
  };
  static constexpr int kNone = -1;

  void Clear() {
    width_ = kFirstWidth;
    next_code_ = is_block_mode_ ? kClear + 1 : kClear;
    previous_ = kNone;
  }

  int Refill() {
    int read = 0;
    if (buffer_.UnixCompressRefill(input_, &read) != 0)
      return archive_.FailWithFileName(ArchiveError::kReadFailed, "Can't read from archive file",
                                       archive_.ArchiveFile());
    archive_bytes_ += read;
    return 0;
  }

  int Expand(int code) {
    // The first code, also behind a clear, must be a single byte. A later one must be in the
    // dictionary or be the very entry that is about to be made.
    const bool is_known = code < (previous_ == kNone ? kClear : next_code_);
    const bool makes_entry = previous_ != kNone && next_code_ < 1 << last_width_;
    if (!is_known && (!makes_entry || code > next_code_))
      return archive_.SetError(ArchiveError::kDecodingFailed, "Error decoding compressed data.");
    if (makes_entry) {
      // A code may be used right away, before it is known how it ends: then it ends as it begins.
      const Entry& previous = entries_[previous_];
      // Made before the code is expanded, which may need it: behind 97 the unknown 257 becomes 97
      // plus 97, and the two codes give "aaa".
      entries_[next_code_++] = {.prefix = static_cast<uint16_t>(previous_),
                                .length = static_cast<uint16_t>(previous.length + 1),
                                .first = previous.first,
                                .last = is_known ? entries_[code].first : previous.first};
      if (next_code_ >= 1 << width_ && width_ < std::max(last_width_, kLeastLastWidth)) ++width_;
    }
    previous_ = code;

    // Fits the staging buffer: at most 65280 entries, each a byte longer than its prefix, reach
    // 65281 bytes. Prefixes lead from the end to the front, so the room is filled backwards.
    const int length = entries_[code].length;
    uint8_t* room = nullptr;
    if (staging_.AppendToStaging(length, &room) != 0) return FailToWrite();
    for (int at = length - 1, step = code; at >= 0; --at, step = entries_[step].prefix)
      room[at] = entries_[step].last;
    (void)archive_.ReportProgress(archive_.ArchiveFile(), archive_bytes_, 0,
                                  {room, static_cast<size_t>(length)});
    return archive_.CheckInterrupted();
  }

  int FailToWrite() {
    return archive_.FailWithFileName(ArchiveError::kWriteFailed, "Could not write to decompressed file",
                                     output_name_);
  }

  StreamBase& input_;
  ArchiveComponent& archive_;
  const std::string& output_name_;
  int last_width_ = 0;
  bool is_block_mode_ = false;
  int width_ = kFirstWidth;
  int next_code_ = 0;
  int previous_ = kNone;
  // The header's 3 bytes are read past the buffer and counted here.
  int64_t archive_bytes_ = 3;
  BitBuffer buffer_;
  StagingBuffer staging_;
  Entry entries_[kCodes];
};

}  // namespace

int UnixCompressEncode(StreamBase& source, StreamBase* output, ArchiveComponent& archive) {
  const uint8_t header[] = {kMagic[0], kMagic[1], kBlockMode | kLastWidth};
  if (output && output->Write(header, sizeof header) != 0)
    return archive.FailWithFileName(ArchiveError::kWriteFailed, "Unable to write to output file", "");
  auto encoder = std::make_unique<Encoder>(output, archive);
  // At a difference of 0 or less the source counts as unmeasured and is read until it gives
  // nothing.
  SourceBlocks blocks(source, source.GetLength() - source.GetPosition(), kBufferSize);
  for (ByteView block;;) {
    if (int error = blocks.Next(&block))
      return archive.SetError(error, "Could not read file for compression.");
    if (block.empty()) return encoder->Finish();
    if (int error = encoder->EncodeBlock(block)) return error;
  }
}

int UnixCompressDecode(StreamBase& input, StreamBase* output, ArchiveComponent& archive,
                       const std::string& output_name) {
  // With its tables and buffers the decoder takes about 512 KiB, too much for many a stack.
  auto decoder = std::make_unique<Decoder>(input, output, archive, output_name);
  if (int error = decoder->ReadHeader()) return error;
  return decoder->Decode();
}

}  // namespace tarn::formats
