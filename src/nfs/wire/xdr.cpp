#include "nfs/wire/xdr.h"

#include <algorithm>
#include <cstring>

#include "netlib/base/bytes/endian.h"

namespace tarn::nfs {

// Reading

XdrReader::XdrReader(std::span<const OwnedPtrList::Chunk> chunks) : chunks_(chunks) {
  for (const OwnedPtrList::Chunk& chunk : chunks_) left_ += chunk.size;
}

XdrReader::XdrReader(std::string_view bytes)
    : single_{reinterpret_cast<const uint8_t*>(bytes.data()), static_cast<int>(bytes.size()), true},
      chunks_(&single_, 1),
      left_(bytes.size()) {}

bool XdrReader::Has(size_t count) {
  if (!has_failed_ && count <= left_) return true;
  has_failed_ = true;
  left_ = 0;
  return false;
}

void XdrReader::Advance(size_t count) {
  position_ += count;
  left_ -= count;
  while (chunk_ < chunks_.size() && position_ == static_cast<size_t>(chunks_[chunk_].size)) {
    ++chunk_;
    position_ = 0;
  }
}

void XdrReader::Take(void* to, size_t count) {
  auto* out = static_cast<uint8_t*>(to);
  while (count > 0) {
    ByteView rest = Rest();
    size_t taken = std::min(count, rest.size());
    if (out != nullptr) {
      std::memcpy(out, rest.data(), taken);
      out += taken;
    }
    Advance(taken);
    count -= taken;
  }
}

void XdrReader::Fixed(std::span<uint8_t> bytes) {
  if (Has(bytes.size())) Take(bytes.data(), bytes.size());
}

uint32_t XdrReader::UInt32() {
  uint8_t bytes[4] = {};
  Fixed(bytes);
  return LoadBig<uint32_t>(bytes);
}

uint64_t XdrReader::UInt64() {
  uint8_t bytes[8] = {};
  Fixed(bytes);
  return LoadBig<uint64_t>(bytes);
}

XdrOpaque XdrReader::Opaque() {
  XdrOpaque opaque;
  uint32_t length = UInt32();
  if (!Has(PaddedLength(length))) return opaque;
  opaque.length = length;
  opaque.padded.resize(PaddedLength(length));
  Take(opaque.padded.data(), opaque.padded.size());
  return opaque;
}

std::string XdrReader::Text() {
  XdrOpaque opaque = Opaque();
  opaque.padded.resize(opaque.length);
  return std::move(opaque.padded);
}

std::vector<ByteView> XdrReader::OpaqueInPlace() {
  std::vector<ByteView> pieces;
  size_t length = UInt32();
  if (!Has(PaddedLength(length))) return pieces;
  const size_t padding = PaddedLength(length) - length;
  while (length > 0) {
    ByteView rest = Rest();
    pieces.push_back(rest.first(std::min(length, rest.size())));
    length -= pieces.back().size();
    Advance(pieces.back().size());
  }
  Take(nullptr, padding);
  return pieces;
}

std::vector<uint32_t> XdrReader::Array() {
  std::vector<uint32_t> values;
  size_t count = UInt32();
  if (!Has(count * sizeof(uint32_t))) return values;
  values.resize(count);
  for (uint32_t& value : values) value = UInt32();
  return values;
}

// Writing

uint8_t* XdrWriter::Reserve(size_t count) {
  if (bytes_.size() < size_ + count) bytes_.resize(size_ + count);
  return bytes_.data() + size_;
}

void XdrWriter::Commit(size_t count) {
  Reserve(PaddedLength(count));
  std::fill(bytes_.begin() + size_ + count, bytes_.begin() + size_ + PaddedLength(count), 0);
  size_ += PaddedLength(count);
}

void XdrWriter::PutFixed(ByteView bytes) {
  if (!bytes.empty()) std::memcpy(Reserve(bytes.size()), bytes.data(), bytes.size());
  size_ += bytes.size();
}

void XdrWriter::PutUInt32(uint32_t value) {
  StoreBig(Reserve(sizeof value), value);
  size_ += sizeof value;
}

void XdrWriter::PutUInt64(uint64_t value) {
  StoreBig(Reserve(sizeof value), value);
  size_ += sizeof value;
}

void XdrWriter::PutOpaque(std::string_view bytes) {
  PutUInt32(static_cast<uint32_t>(bytes.size()));
  uint8_t* room = Reserve(PaddedLength(bytes.size()));
  if (!bytes.empty()) std::memcpy(room, bytes.data(), bytes.size());
  Commit(bytes.size());
}

void XdrWriter::PutOpaque(const XdrOpaque& opaque) {
  PutUInt32(opaque.length);
  PutFixed(BytesOf(opaque.padded));
}

void XdrWriter::PutArray(std::span<const uint32_t> words) {
  PutUInt32(static_cast<uint32_t>(words.size()));
  for (uint32_t word : words) PutUInt32(word);
}

void XdrWriter::SetUInt32(size_t position, uint32_t value) {
  StoreBig(bytes_.data() + position, value);
}

}  // namespace tarn::nfs
