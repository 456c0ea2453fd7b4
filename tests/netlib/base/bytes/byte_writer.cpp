#include "netlib/base/containers/byte_writer.h"

#include <doctest/doctest.h>

#include <string>

#include "netlib/base/errors.h"

using namespace tarn;

TEST_CASE("numbers are written with the least significant byte first, in any width") {
  struct {
    int width;
    std::string bytes;
  } cases[] = {
      {0, ""}, {1, "\x34"}, {2, "\x34\x12"}, {4, {"\x34\x12\0\0", 4}}, {8, {"\x34\x12\0\0\0\0\0\0", 8}},
  };
  for (auto& c : cases) {
    CAPTURE(c.width);
    ByteWriter writer;
    CHECK(writer.WriteInt(0x1234, c.width) == 0);
    CHECK(writer == c.bytes);
  }
  ByteWriter writer;
  CHECK(writer.AppendUInt64LE(0x0102030405060708) == 0);
  CHECK(writer.WriteIntAt(1, 0xAABBCC, 2) == 0);
  CHECK(writer == "\x08\xCC\xBB\x05\x04\x03\x02\x01");
  CHECK(writer.WriteIntAt(6, 1, 2) == Error::kWriteBeyondEnd);
  CHECK(writer.ErrorText() == std::string());
  CHECK(writer.WriteInt(1, 101) == Error::kWriteBeyondEnd);
  CHECK(writer.ErrorText() == std::string("Error in WriteInt: Attempt to overflow buffer."));
}

TEST_CASE("a field points to its contents behind the message") {
  ByteWriter writer;
  REQUIRE(writer.SetLength(16) == 0);
  uint32_t flags = 1;
  CHECK(writer.AddSecurityBuffer({}, 4, &flags, 2) == 0);
  CHECK(writer.AddSecurityBuffer(BytesOf("realm"), 4, &flags, 4) == 0);
  CHECK(flags == 5);
  CHECK(writer == std::string("\0\0\0\0\5\0\5\0\x10\0\0\0\0\0\0\0realm", 21));
}
