/*
 * Converts DSA signatures between the raw form, r and s in halves of equal length, and DER, a
 * SEQUENCE of two INTEGERs. Writing goes from the integers outwards, as the SEQUENCE's header
 * needs their total length; reading takes the integers one after the other off the same view.
 * Parsed parts are views into the signature, so they last only as long as its bytes.
 */
#include "netlib/pubkey/dsa/signature_form.h"

#include <algorithm>

#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

constexpr uint8_t kSequence = 0x30, kInteger = 0x02, kOneLengthByte = 0x81;

ByteView WithoutLeadingZeros(ByteView number) {
  const auto first = std::find_if(number.begin(), number.end(), [](uint8_t b) { return b != 0; });
  return number.subspan(static_cast<size_t>(first - number.begin()));
}

// Lengths from 0x80 on take the marker 0x81 and one byte, so 200 becomes 81 C8; the length must
// not exceed 255.
int AppendHeader(uint8_t tag, size_t length, ByteString& out) {
  const uint8_t bytes[] = {tag, kOneLengthByte, static_cast<uint8_t>(length)};
  if (length >= 0x80) return out.AppendBytes(bytes, 3);
  const uint8_t short_form[] = {tag, static_cast<uint8_t>(length)};
  return out.AppendBytes(short_form, 2);
}

int AppendInteger(ByteView number, ByteString& out) {
  number = WithoutLeadingZeros(number);
  // DER integers have a sign: 80 is written as 02 02 00 80 so that it stays positive, and zero as
  // 02 01 00.
  const bool needs_sign_byte = number.empty() || number[0] >= 0x80;
  if (int error = AppendHeader(kInteger, number.size() + needs_sign_byte, out)) return error;
  if (needs_sign_byte)
    if (int error = out.AppendRepeated(1, 0)) return error;
  return out.AppendBytes(number.data(), static_cast<int>(number.size()));
}

// The SEQUENCE's length may have one byte or two; it isn't looked at.
bool ParseSignature(ByteView signature, DsaSignatureParts* parts) {
  // Six bytes are three pairs of tag and length, the least that two integers in a SEQUENCE take.
  if (signature.size() < 6 || signature[0] != kSequence) return false;
  if (signature[1] >= 0x80 && signature[1] != kOneLengthByte) return false;
  ByteView rest = signature.subspan(signature[1] == kOneLengthByte ? 3 : 2);
  return TakeDerInteger(rest, &parts->r) && TakeDerInteger(rest, &parts->s);
}

}  // namespace

bool TakeDerInteger(ByteView& rest, ByteView* number) {
  // The size is tested first, or size() - 2 would wrap around. On failure both rest and *number
  // stay as they were.
  if (rest.size() < 2 || rest[0] != kInteger || rest[1] > rest.size() - 2) return false;
  *number = rest.subspan(2, rest[1]);
  rest = rest.subspan(2 + size_t{rest[1]});
  return true;
}

int DsaRawSignatureToDer(ByteView raw, ByteString& out) {
  String integers;
  const size_t half = raw.size() / 2;
  if (int error = AppendInteger(raw.first(half), integers)) return error;
  if (int error = AppendInteger(raw.subspan(half, half), integers)) return error;
  // Cleared only after both halves were copied into integers. Of a raw signature with an odd
  // length the last byte is left out.
  out.Clear();
  if (int error = AppendHeader(kSequence, static_cast<size_t>(integers.Length()), out)) return error;
  return out.Append(integers.View());
}

int DerDecodeDsaSignature(ByteView signature, int order_length, ByteString& out) {
  DsaSignatureParts parts;
  // What is raw already, or can't be parsed, is passed on unchanged.
  if (IsRawSignature(signature, order_length) || !ParseSignature(signature, &parts))
    return out.Assign(static_cast<int>(signature.size()), signature.data());

  // A number that is too long makes both halves longer: it must stay too large.
  const size_t needed = std::max(WithoutLeadingZeros(parts.r).size(), WithoutLeadingZeros(parts.s).size());
  // For an order of 20 bytes, an r of 21 bytes with a leading zero still gives 40 bytes in all;
  // with 21 significant bytes it gives 42.
  const int length = std::max(order_length, static_cast<int>(needed));
  String r, s;
  if (int error = BigNumber::ToBytes(parts.r, length, r)) return error;
  if (int error = BigNumber::ToBytes(parts.s, length, s)) return error;
  return out.Concat(r, s);
}

bool IsDerDsaSignature(ByteView signature, DsaSignatureParts* parts) {
  // Stricter than ParseSignature: with the one-byte length form alone, signature[1] is the
  // SEQUENCE's length itself, which SplitSignature in the engine relies on.
  return ParseSignature(signature, parts) && signature[1] < 0x80 && signature[1] < signature.size();
}

}  // namespace tarn::pubkey
