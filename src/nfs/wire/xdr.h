// XDR (RFC 4506): what is read of a call that arrived in pieces, and what a reply is built of.
//
//   XdrReader in(record.Chunks());
//   uint32_t count = in.UInt32();
//   std::string name = in.Text();
//   if (in.HasFailed()) …                            // the data ended before; all that came after it is 0
//
//   XdrWriter out;
//   size_t status = out.size();
//   out.PutUInt32(0);
//   out.PutOpaque(name);
//   out.SetUInt32(status, 2);
//
// One thread at a time. Memory that runs out is std::bad_alloc.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/bytes/byte_view.h"
#include "netlib/base/bytes/owned_ptr_list.h"

namespace tarn::nfs {

// Bytes of any length with the 0 to 3 that pad them to a multiple of 4, for those that go back as they came.
struct XdrOpaque {
  uint32_t length = 0;
  std::string padded;

  std::string_view Text() const { return std::string_view(padded).substr(0, length); }
};

constexpr size_t PaddedLength(size_t length) {
  return (length + 3) & ~size_t{3};
}

class XdrReader {
 public:
  explicit XdrReader(std::span<const OwnedPtrList::Chunk> chunks);
  explicit XdrReader(std::string_view bytes);
  XdrReader(const XdrReader&) = delete;
  XdrReader& operator=(const XdrReader&) = delete;

  uint32_t UInt32();
  uint64_t UInt64();
  bool Bool() { return UInt32() != 0; }
  std::string Text();
  XdrOpaque Opaque();
  std::vector<ByteView> OpaqueInPlace();  // the pieces in which it arrived; they live as long as the source
  std::vector<uint32_t> Array();
  void Fixed(std::span<uint8_t> bytes);

  size_t Left() const { return left_; }
  bool HasFailed() const { return has_failed_; }

 private:
  bool Has(size_t count);
  void Take(void* to, size_t count);  // null passes over
  ByteView Rest() const { return {chunks_[chunk_].bytes + position_, chunks_[chunk_].size - position_}; }
  void Advance(size_t count);

  OwnedPtrList::Chunk single_{};
  std::span<const OwnedPtrList::Chunk> chunks_;
  size_t chunk_ = 0;
  size_t position_ = 0;  // in the chunk
  size_t left_ = 0;
  bool has_failed_ = false;
};

// Keeps its memory from one message to the next.
class XdrWriter {
 public:
  void PutUInt32(uint32_t value);
  void PutUInt64(uint64_t value);
  void PutOpaque(std::string_view bytes);
  void PutOpaque(const XdrOpaque& opaque);  // with its own padding
  void PutFixed(ByteView bytes);            // without a length
  void PutBitmap(std::span<const uint32_t> words) { PutArray(words); }
  void PutArray(std::span<const uint32_t> words);

  void SetUInt32(size_t position, uint32_t value);

  // Room for so many bytes, which somebody else fills. Commit says how many there are, and pads them. What the room
  // holds before was sent to the same reader, or is zero.
  uint8_t* Reserve(size_t count);
  void Commit(size_t count);

  size_t size() const { return size_; }
  void Truncate(size_t size) { size_ = size; }
  ByteView Bytes(size_t from = 0) const { return {bytes_.data() + from, size_ - from}; }

 private:
  std::vector<uint8_t> bytes_;  // as many as there ever were
  size_t size_ = 0;
};

}  // namespace tarn::nfs
