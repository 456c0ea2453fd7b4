// One digest or one HMAC of some bytes, with the algorithm by its name or number. The output is replaced; on failure it
// stays as it was. Codes are those of CryptoAlgorithm's selectors.
#pragma once

#include <initializer_list>

#include "netlib/crypto/algorithm.h"

namespace tarn::crypto {

[[nodiscard]] int HashBufferByName(ByteView data, const char* hash_name, ByteString& out);
[[nodiscard]] int HashBufferById(int id, ByteView data, ByteString& out);

// Names as "hmacsha256".
[[nodiscard]] int HmacBufferByName(const char* hmac_name, ByteView key, ByteView data, ByteString& out);
[[nodiscard]] int HmacBufferById(int id, ByteView key, ByteView data, ByteString& out);

// One message in several parts, with the hash that is already selected.
[[nodiscard]] int HashParts(CryptoAlgorithm& hash, std::initializer_list<ByteView> parts, ByteString& out);

}  // namespace tarn::crypto
