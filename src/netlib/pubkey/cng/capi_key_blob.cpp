/*
 * Writes RSA and DSA private keys as CryptoAPI blobs: a fixed header, the lengths in bits, then
 * the numbers one after the other. AppendReversed turns each big-endian number into a
 * little-endian field of a given size. Nothing separates the fields, so their order and sizes must
 * agree with the lengths written before them. On an error, what was appended so far stays in the
 * output.
 */
#include "netlib/pubkey/cng/capi_key_blob.h"

#include <algorithm>
#include <utility>

#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pubkey {

namespace {

int AppendReversed(const String& number, int size, ByteString& out) {
  // A longer number keeps its last `size` bytes, which drops a leading zero: 00 C1 5E in a field
  // of 2 becomes 5E C1.
  const int used = std::min(number.Length(), size);
  String field;
  if (int error = field.SetLength(size)) return error;
  std::reverse_copy(number.Bytes() + number.Length() - used, number.Bytes() + number.Length(), field.Bytes());
  return out.Append(field.View());
}

}  // namespace

int CapiRsaKeyBlob(const RsaKeyData& key, ByteString& out) {
  constexpr uint8_t kHeader[] = {7, 2, 0,   0,   0,   0xA4,
                                 0, 0, 'R', 'S', 'A', '2'};  // private key, RSA key exchange
  // Rounds to a multiple of 8 and so absorbs one byte too many or too few: 255, 256 and 257 bytes,
  // the last with a leading zero, all give 256.
  const int length = (key.n.Length() + 1) / 8 * 8;
  if (int error = out.AppendBytes(kHeader, sizeof kHeader)) return error;
  const uint32_t bits = static_cast<uint32_t>(length) * 8;
  if (int error = out.AppendBytes(&bits, sizeof bits)) return error;
  if (int error = AppendReversed(key.e, 4, out)) return error;
  // The order is part of the format. The primes and the values that go with them take half the
  // modulus length, the private exponent the whole.
  const std::pair<const String*, int> numbers[] = {
      {&key.n, length},      {&key.p, length / 2},         {&key.q, length / 2}, {&key.dp, length / 2},
      {&key.dq, length / 2}, {&key.q_inverse, length / 2}, {&key.d, length}};
  for (const auto& [number, size] : numbers)
    if (int error = AppendReversed(*number, size, out)) return error;
  return 0;
}

int CapiDsaKeyBlob(const DsaKeyData& source, ByteString& out) {
  constexpr uint8_t kHeader[] = {7, 3, 0, 0, 0, 0x22, 0, 0, 'D', 'S', 'S', '4'};  // private key, version 3
  constexpr uint32_t kNoCounter = 0xFFFFFFFF;
  constexpr int kSeed = 20;
  DsaKeyData key = source;
  // The lengths go into the blob as they are, so leading zeros would make the numbers look longer.
  // The stripping is done on a copy; the caller's key stays as it is.
  for (String* number : {&key.p, &key.q, &key.g, &key.y, &key.x}) StripLeadingZeros(*number);
  const int p = key.p.Length(), q = key.q.Length(), x = key.x.Length();
  if (int error = out.AppendBytes(kHeader, sizeof kHeader)) return error;
  // The 0 is the length of the cofactor J, which is left out of the numbers below as well.
  for (int length : {p, q, 0, x}) {
    const uint32_t bits = static_cast<uint32_t>(length) * 8;
    if (int error = out.AppendBytes(&bits, sizeof bits)) return error;
  }
  // This counter marks the generation seed as unknown, so the seed that follows is just zeros.
  if (int error = out.AppendBytes(&kNoCounter, sizeof kNoCounter)) return error;
  if (int error = out.AppendRepeated(kSeed, 0)) return error;
  const std::pair<const String*, int> numbers[] = {
      {&key.p, p}, {&key.q, q}, {&key.g, p}, {&key.y, p}, {&key.x, x}};
  for (const auto& [number, size] : numbers)
    if (int error = AppendReversed(*number, size, out)) return error;
  return 0;
}

}  // namespace tarn::pubkey
