#include "netlib/base/text/hex.h"

#include <algorithm>
#include <cstring>

#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

constexpr int kBytesPerRow = 16;
constexpr int kMostBytes = 0x3FFFFFFF;  // their digits still fit a string
constexpr const char* kLower = "0123456789abcdef";
constexpr const char* kUpper = "0123456789ABCDEF";

}  // namespace

int BytesToHex(const void* bytes, int count, bool upper, ByteString& out) {
  if (bytes == nullptr || count < 1) return 0;
  if (count > kMostBytes) return Error::kOutOfMemory;
  String digits;  // the bytes may lie in `out`
  if (out.IsSecure()) digits.MakeSecure();
  if (int error = digits.Assign(2 * count, nullptr)) return error;
  const uint8_t* from = static_cast<const uint8_t*>(bytes);
  for (int i = 0; i < count; ++i) {
    digits.Data()[2 * i] = (upper ? kUpper : kLower)[from[i] >> 4];
    digits.Data()[2 * i + 1] = (upper ? kUpper : kLower)[from[i] & 15];
  }
  return out.AppendBytes(digits.Data(), digits.Length());
}

int BytesAppendHex(ByteString& string, const void* bytes, int count) {
  return BytesToHex(bytes, count, false, string);
}

int BytesToHexString(const void* bytes, int count, ByteString& out) {
  String digits;
  if (int error = BytesToHex(bytes, count, false, digits)) return error;
  return digits.CopyTo(out);
}

int BytesAppendFromHex(ByteString& string, const char* text) {
  if (text == nullptr) return 0;
  String bytes;
  if (string.IsSecure()) bytes.MakeSecure();
  int length = static_cast<int>(std::strlen(text));
  if (int error = bytes.Assign((length + 1) / 2, nullptr)) return error;
  for (int i = 0; i < bytes.Length(); ++i) {
    int high = HexDigitValue(text[2 * i]), low = high < 0 ? -1 : HexDigitValue(text[2 * i + 1]);
    bytes.Bytes()[i] = low < 0 ? 0xFF : static_cast<uint8_t>(high << 4 | low);
  }
  return string.AppendBytes(bytes.Data(), bytes.Length());
}

int HexDecodeTo(const ByteString& source, ByteString& out) {
  String bytes;
  if (int error = BytesAppendFromHex(bytes, source.Data())) return error;
  return bytes.CopyTo(out);
}

std::string HexText(ByteView bytes, std::string_view separator) {
  std::string text;
  for (uint8_t byte : bytes) {
    if (!text.empty()) text += separator;
    text += kLower[byte >> 4];
    text += kLower[byte & 15];
  }
  return text;
}

int FormatHexDump(ByteString& out, const void* bytes, int count, const char* prefix) {
  if (bytes == nullptr) return 0;
  const uint8_t* from = static_cast<const uint8_t*>(bytes);
  if (count < 0) count = static_cast<int>(std::strlen(static_cast<const char*>(bytes)));
  constexpr int kPrintable = 3 * kBytesPerRow + 3;  // the column where the characters begin
  for (int row = 0; row < count; row += kBytesPerRow) {
    char field[kPrintable + kBytesPerRow];
    std::memset(field, ' ', sizeof field);
    for (int k = 0; k < std::min(kBytesPerRow, count - row); ++k) {
      uint8_t byte = from[row + k];
      field[3 * k] = kUpper[byte >> 4];
      field[3 * k + 1] = kUpper[byte & 15];
      field[kPrintable + k] = byte >= 0x20 && byte <= 0x7E ? static_cast<char>(byte) : '.';
    }
    if (int error = out.Append(prefix ? prefix : "")) return error;
    if (int error = out.AppendFormatted("%08X  ", row)) return error;
    if (int error = out.AppendBytes(field, sizeof field)) return error;
    if (row + kBytesPerRow >= count) break;
    if (int error = out.Append("\r\n")) return error;
  }
  return 0;
}

int HexDump(const void* bytes, int count, ByteString& out) {
  constexpr int kPairsPerLine = 32;
  const uint8_t* from = static_cast<const uint8_t*>(bytes);
  for (int i = 0; i < count; ++i) {
    if (int error = BytesToHex(from + i, 1, true, out)) return error;
    if (int error = out.Append((i + 1) % kPairsPerLine == 0 ? "\r\n" : " ")) return error;
  }
  return 0;
}

int BytesAppendReversed(ByteString& out, const void* bytes, int length, int count, bool zero_pad) {
  String reversed;
  if (out.IsSecure()) reversed.MakeSecure();
  int taken = std::max(std::min(count, length), 0);
  if (int error = reversed.Assign(taken, bytes ? static_cast<const char*>(bytes) + length - taken : nullptr))
    return error;
  std::reverse(reversed.Data(), reversed.Data() + taken);
  if (zero_pad)
    if (int error = reversed.AppendRepeated(count - taken, 0)) return error;
  return out.AppendBytes(reversed.Data(), reversed.Length());
}

}  // namespace tarn
