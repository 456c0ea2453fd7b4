#include "netlib/base/containers/byte_buffer.h"

#include <doctest/doctest.h>

#include <climits>

#include "netlib/base/errors.h"
#include "netlib/base/text/hex.h"

using namespace tarn;

namespace {

String Hex(const ByteBuffer& buffer) {
  String text;
  REQUIRE(BytesAppendHex(text, buffer.Bytes().Data(), buffer.Length()) == 0);
  return text;
}

}  // namespace

TEST_CASE("numbers are written and read back, the most significant byte first") {
  ByteBuffer buffer;
  REQUIRE(buffer.WriteUInt8(0xFE) == 0);
  REQUIRE(buffer.WriteUInt16BE(0x0102) == 0);
  REQUIRE(buffer.WriteUInt24BE(0xFF123456) == 0);
  REQUIRE(buffer.WriteUInt32BE(0x89ABCDEF) == 0);
  REQUIRE(buffer.WriteUInt64BE(0x1122334455667788) == 0);
  CHECK(Hex(buffer) == "fe010212345689abcdef1122334455667788");
  CHECK(buffer.Position() == buffer.Length());

  ByteBuffer copy(buffer.Bytes());
  int8_t signed_byte = 0;
  uint16_t two = 0;
  uint32_t three = 0, four = 0;
  CHECK(copy.ReadInt8(&signed_byte) == 0);
  CHECK(copy.ReadUInt16BE(&two) == 0);
  CHECK(copy.ReadUInt24BE(&three) == 0);
  CHECK(copy.ReadUInt32BE(&four) == 0);
  CHECK(signed_byte == -2);
  CHECK(two == 0x0102);
  CHECK(three == 0x123456);
  CHECK(four == 0x89ABCDEF);
  CHECK(copy.Position() == 10);
}

TEST_CASE("a number that is not wholly there is left unread") {
  const uint8_t bytes[] = {1, 2, 3};
  ByteBuffer buffer{bytes};
  CHECK(buffer.GetUInt16BE() == 0x0102);
  uint16_t two = 7;
  uint32_t more = 7;
  CHECK(buffer.ReadUInt16BE(&two) == Error::kReadPastEnd);
  CHECK(buffer.ReadUInt24BE(&more) == Error::kReadPastEnd);
  CHECK(buffer.ReadUInt32BE(&more) == Error::kReadPastEnd);
  CHECK(buffer.GetUInt32BE() == 0);
  CHECK(two == 7);
  CHECK(more == 7);
  CHECK(buffer.ReadUInt8() == 3);
  CHECK(buffer.ReadUInt8() == -1);
}

TEST_CASE("no length that a peer sends reaches beyond the bytes") {
  ByteBuffer buffer(BytesOf("0123456789"));
  struct {
    int offset, count;
    bool is_inside;
  } cases[] = {
      {0, 10, true},  {10, 0, true},       {3, 8, false},       {11, 0, false},
      {-1, 1, false}, {0, -1, false},      {5, INT_MAX, false}, {INT_MAX, INT_MAX, false},
      {-5, 5, false}, {INT_MIN, 5, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.offset);
    CAPTURE(c.count);
    CHECK(buffer.CheckRange(c.offset, c.count) == (c.is_inside ? 0 : Error::kReadPastEnd));
  }
  for (int position : {-1, 11, INT_MAX}) {
    buffer.SetPosition(position);
    String out;
    CHECK(buffer.ReadUInt8() == -1);
    CHECK(buffer.ReadBytes(4, out) == 1);
  }
}

TEST_CASE("bytes are read up to the end") {
  ByteBuffer buffer(BytesOf("abcde"));
  String out("old");
  CHECK(buffer.ReadBytes(2, out) == 0);
  CHECK(out == "ab");
  CHECK(buffer.ReadBytes(0, out) == 0);
  CHECK(buffer.ReadBytes(INT_MAX, out) == 0);
  CHECK(out == "cde");
  CHECK(buffer.ReadBytes(1, out) == 1);
  CHECK(out == "cde");
}

TEST_CASE("a length is filled in after the body, and writing behind the end grows the buffer") {
  ByteBuffer buffer;
  REQUIRE(buffer.WriteUInt24BE(0) == 0);
  REQUIRE(buffer.WriteBytes(BytesOf("body")) == 0);
  CHECK(buffer.WriteUInt24At(0, 4) == 0);
  CHECK(buffer.WriteUInt16At(9, 0x0506) == 0);
  CHECK(Hex(buffer) == "000004626f647900000506");
  CHECK(buffer.Position() == 7);
  CHECK(buffer.WriteAt(-1, BytesOf("x")) == Error::kReadPastEnd);
  CHECK(buffer.WriteAt(INT_MAX, BytesOf("xy")) == Error::kReadPastEnd);
  CHECK(buffer.WriteAt(-1, {}) == 0);
  CHECK(buffer.Length() == 11);
}
