/*
 * Packs and unpacks blocks with zlib, a run-length code or the application's callbacks.
 * VaultCompressBlock and VaultDecompressBlock choose by method and pass the work on. A block that
 * doesn't fit when packed is an ordinary result, told by Coded with a return of 0, while one that
 * can't be unpacked is an error. In the run-length code an escape, a count and a byte stand for a
 * run, other bytes for themselves, and a count of 0 ends the data.
 */
#include "vault/data/codecs.h"

#include <zlib.h>

#include <algorithm>

#include "vault/errors.h"

namespace tarn::vault {

namespace {

constexpr uint8_t kEscape = 0xFF;
// A coded run takes at least 3 bytes, so three equal bytes would gain nothing and four save one.
constexpr size_t kShortestRun = 4;

// Bytes one behind the other, as long as there is room.
class Writer {
 public:
  explicit Writer(std::span<uint8_t> out) : out_(out) {}
  bool Put(uint8_t byte, size_t count = 1) {
    // Adding count to length_ could overflow. The difference can't wrap, since length_ never
    // exceeds the size.
    if (count > out_.size() - length_) return false;
    std::fill_n(out_.begin() + static_cast<ptrdiff_t>(length_), count, byte);
    length_ += count;
    return true;
  }
  bool PutCount(size_t count) {
    // Seven bits at a time, the lowest first, with 0x80 set while more follow: 300 becomes AC 02.
    for (; count > 0x7F; count >>= 7)
      if (!Put(static_cast<uint8_t>(count | 0x80))) return false;
    return Put(static_cast<uint8_t>(count));
  }
  size_t length() const { return length_; }

 private:
  std::span<uint8_t> out_;
  size_t length_ = 0;
};

}  // namespace

Coded VaultRunLengthEncode(std::span<const uint8_t> data, std::span<uint8_t> out) {
  Writer writer(out);
  for (size_t i = 0; i < data.size();) {
    const uint8_t byte = data[i];
    size_t end = i + 1;
    while (end < data.size() && data[end] == byte) ++end;
    const size_t run = end - i;
    // A plain 0xFF would be read as an escape, so even a single one is coded, as FF 01 FF.
    const bool is_coded = run >= kShortestRun || byte == kEscape;
    const bool fits =
        is_coded ? writer.Put(kEscape) && writer.PutCount(run) && writer.Put(byte) : writer.Put(byte, run);
    if (!fits) return {};
    i = end;
  }
  // Five bytes of 0x41 become FF 05 41 FF 00. A result that fills the output to its last byte is
  // refused too, so these need room for 6.
  if (!writer.Put(kEscape) || !writer.Put(0) || writer.length() >= out.size()) return {};
  return {true, writer.length()};
}

Coded VaultRunLengthDecode(std::span<const uint8_t> data, std::span<uint8_t> out) {
  Writer writer(out);
  for (size_t i = 0; i < data.size();) {
    const uint8_t byte = data[i++];
    if (byte != kEscape) {
      if (!writer.Put(byte)) return {};
      continue;
    }
    uint64_t count = 0;
    for (int shift = 0;; shift += 7) {
      // Allows five groups, at shifts 0 to 28. Their 35 bits fit into count, and a sixth group or
      // data that ends within the count is an error.
      if (i == data.size() || shift > 28) return {};
      const uint8_t group = data[i++];
      count |= uint64_t{group & 0x7Fu} << shift;
      if (group <= 0x7F) break;
    }
    // The end mark has no byte after its count; whatever follows it is ignored.
    if (count == 0) return {true, writer.length()};
    // Put compares the count with the room left before it writes, so a damaged count fails here.
    if (i == data.size() || !writer.Put(data[i++], count)) return {};
  }
  // Without an end mark the data was cut off, even if its last run is whole.
  return {};
}

Coded VaultCompressBuffer(std::span<const uint8_t> data, std::span<uint8_t> out, int level) {
  // zlib takes the room from length and puts the used size there.
  uLongf length = out.size();
  const bool fits = compress2(out.data(), &length, data.data(), data.size(), level) == Z_OK;
  return {fits, length};
}

Coded VaultDecompressBuffer(std::span<const uint8_t> data, std::span<uint8_t> out) {
  uLongf length = out.size();
  const bool fits = uncompress(out.data(), &length, data.data(), data.size()) == Z_OK;
  return {fits, length};
}

int VaultCompressBlock(const VaultCompressionHooks& hooks, uint8_t method, int level,
                       std::span<const uint8_t> data, std::span<uint8_t> out, Coded* coded) {
  *coded = {};
  if (method == CompressionMethod::kZlib) *coded = VaultCompressBuffer(data, out, level);
  if (method == CompressionMethod::kRunLength) *coded = VaultRunLengthEncode(data, out);
  if (method != CompressionMethod::kApplication) return 0;
  if (hooks.compress == nullptr) return VaultError::kNoCompressionHandlers;
  uint32_t length = static_cast<uint32_t>(out.size());
  const int error = hooks.compress(hooks.context, data.data(), static_cast<uint32_t>(data.size()), out.data(),
                                   &length, level);
  // Too little room is no failure: coded stays as it was reset above, as with the built-in
  // methods.
  if (error == VaultError::kBufferTooSmall) return 0;
  if (error == 0) *coded = {length <= out.size(), length};
  return error;
}

int VaultDecompressBlock(const VaultCompressionHooks& hooks, uint8_t method, std::span<const uint8_t> data,
                         std::span<uint8_t> out, size_t* length) {
  if (method == CompressionMethod::kApplication) {
    if (hooks.decompress == nullptr) return VaultError::kNoCompressionHandlers;
    uint32_t filled = static_cast<uint32_t>(out.size());
    const int error =
        hooks.decompress(hooks.context, data.data(), static_cast<uint32_t>(data.size()), out.data(), &filled);
    // A callback that claims more bytes than there was room for can't be believed, even if it
    // reports success.
    if (error == 0 && filled > out.size()) return VaultError::kDecompressionFailed;
    *length = filled;
    return error;
  }
  Coded coded;
  if (method == CompressionMethod::kZlib) coded = VaultDecompressBuffer(data, out);
  if (method == CompressionMethod::kRunLength) coded = VaultRunLengthDecode(data, out);
  *length = coded.length;
  return coded.fits ? 0 : int{VaultError::kDecompressionFailed};
}

}  // namespace tarn::vault
