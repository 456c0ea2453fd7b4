#include "netlib/crypto/periphery/aes_buffers.h"

#include <doctest/doctest.h>

#include <string>
#include <vector>

using namespace tarn;
using namespace tarn::crypto;

TEST_CASE("padded AES blocks in one call come back in their old length") {
  const ByteView key = BytesOf("a key of 24 bytes, or so");
  for (size_t text_length : {0, 15, 16, 32}) {
    std::vector<uint8_t> data(text_length + 16, 'x');
    size_t length = text_length;
    REQUIRE(AesEncryptEcbPadded(data.data(), &length, key));
    CHECK(length == text_length / 16 * 16 + 16);
    REQUIRE(AesDecryptEcbPadded(data.data(), &length, key));
    CHECK(length == text_length);
    CHECK(std::string(data.begin(), data.begin() + static_cast<ptrdiff_t>(length)) ==
          std::string(length, 'x'));
  }
  std::vector<uint8_t> no_padding(16, 'x');
  size_t length = 16;
  CHECK(AesDecryptEcbPadded(no_padding.data(), &length, key));
  CHECK(length == 0);
  CHECK_FALSE(AesDecryptEcbPadded(no_padding.data(), &length, key.first(20)));

  std::vector<uint8_t> data(20, 'x');
  REQUIRE(AesCfbEncryptBuffer(data, key, no_padding.data()));
  REQUIRE(AesCfbDecryptBuffer(data, key, no_padding.data()));
  CHECK(data == std::vector<uint8_t>(20, 'x'));
}
