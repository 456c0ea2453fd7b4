// How the data of a file is compressed: with zlib, a run-length coder, or by the application.
//
// Run-length streams are the bytes themselves, but for runs: 0xFF, the count in groups of 7 bits, lowest first and
// the high bit set on all but the last, and the byte. A count of 0 ends the stream.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace tarn::vault {

struct CompressionMethod {
  enum : uint8_t { kNone = 0, kUsual = 1, kApplication = 2, kZlib = 3, kRunLength = 4 };
};

// Each returns 0 or its own error. `length` is the room in the output at first, then what was put there.
struct VaultCompressionHooks {
  void* context = nullptr;
  int (*compress)(void* context, const void* data, uint32_t size, void* out, uint32_t* length,
                  int level) = nullptr;
  int (*decompress)(void* context, const void* data, uint32_t size, void* out, uint32_t* length) = nullptr;
};

// What was written into a buffer, if it fitted.
struct Coded {
  bool fits = false;
  size_t length = 0;
};

// Fits only when shorter than the buffer.
Coded VaultRunLengthEncode(std::span<const uint8_t> data, std::span<uint8_t> out);
// A stream that does not end, or holds more than the buffer, does not fit.
Coded VaultRunLengthDecode(std::span<const uint8_t> data, std::span<uint8_t> out);

Coded VaultCompressBuffer(std::span<const uint8_t> data, std::span<uint8_t> out, int level);
Coded VaultDecompressBuffer(std::span<const uint8_t> data, std::span<uint8_t> out);

// By the method of a file. Data that would not fit is no error: it stays as it is.
[[nodiscard]] int VaultCompressBlock(const VaultCompressionHooks& hooks, uint8_t method, int level,
                                     std::span<const uint8_t> data, std::span<uint8_t> out, Coded* coded);
// `length` is what came out.
[[nodiscard]] int VaultDecompressBlock(const VaultCompressionHooks& hooks, uint8_t method,
                                       std::span<const uint8_t> data, std::span<uint8_t> out, size_t* length);

}  // namespace tarn::vault
