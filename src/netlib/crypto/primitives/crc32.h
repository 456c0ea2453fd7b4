// CRC-32 with the polynomial of gzip, zip and Ethernet. Start and end values are the caller's:
//
//   uint32_t gzip = ~Crc32(~0u, bytes, count);                     // and to go on: ~Crc32(~gzip, more, …)
#pragma once

#include <cstddef>
#include <cstdint>

namespace tarn::crypto {

uint32_t Crc32(uint32_t state, const void* bytes, size_t count);

}  // namespace tarn::crypto
