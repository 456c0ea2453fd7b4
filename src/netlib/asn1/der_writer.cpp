/*
 * Builds DER in one growing buffer. A constructed element is opened with a header of two octets,
 * and once its contents are written EndConstructed works out the true length and moves them up if
 * the header needs more room. Failures end up in error_ through Fail, and the output methods look
 * there before they give anything out.
 */
#include "netlib/asn1/der_writer.h"

#include "netlib/asn1/errors.h"
#include "netlib/asn1/object_id.h"
#include "netlib/base/bytes/endian.h"

namespace tarn::pki {

namespace {

// Six octets hold the longest header: tag, count and four length octets. A length of 300 gives 82
// 01 2C after the tag. With least_length_octets = 2 a length of 200 gives 82 00 C8, but one below
// 0x80 still takes a single octet.
struct DerHeader {
  uint8_t octets[6];
  int size = 0;

  DerHeader(uint8_t tag, uint32_t length, int least_length_octets = 1) {
    octets[size++] = tag;
    if (length < 0x80) {
      octets[size++] = static_cast<uint8_t>(length);
      return;
    }
    int count = least_length_octets;
    while (count < 4 && length >> (8 * count) != 0) ++count;
    octets[size++] = static_cast<uint8_t>(0x80 | count);
    while (count-- > 0) octets[size++] = static_cast<uint8_t>(length >> (8 * count));
  }
};

}  // namespace

void DerWriter::Fail(int error) {
  if (error_ == 0) error_ = error;
}

void DerWriter::AppendHeader(uint8_t tag, size_t length) {
  if (length > INT32_MAX) return Fail(Asn1Error::kEncodingFailed);
  const DerHeader header(tag, static_cast<uint32_t>(length));
  Fail(data_.AppendBytes(header.octets, header.size));
}

// The start is an offset because the buffer may move as it grows. Closing an element shifts only
// what lies behind its start, so the starts of enclosing elements stay right.
int DerWriter::BeginConstructed(uint8_t tag) {
  const int start = data_.Length();
  AppendHeader(tag, 0);
  return start;
}

// One octet was kept free for the length.
void DerWriter::EndConstructed(int start) {
  // After a failure the two octets at start may not have been written.
  if (error_ != 0) return;
  const int contents = start + 2, length = data_.Length() - contents;
  const DerHeader header(data_.Bytes()[start], static_cast<uint32_t>(length));
  // Contents of 300 octets need a header of 4, so they move up by 2.
  const int more = header.size - 2;
  if (int error = data_.SetLength(data_.Length() + more)) return Fail(error);
  memmove(data_.Data() + contents + more, data_.Data() + contents, static_cast<size_t>(length));
  memcpy(data_.Data() + start, header.octets, static_cast<size_t>(header.size));
}

void DerWriter::AppendTlv(ByteView contents, uint8_t tag) {
  AppendHeader(tag, contents.size());
  AppendEncoded(contents);
}

void DerWriter::AppendInt32(int32_t value) {
  uint8_t octets[4];
  StoreBig(octets, value);
  ByteView shortest = octets;
  // An octet can go when the top bit of the next one tells the same sign: 128 stays 00 80, and
  // -129 becomes FF 7F.
  auto first_is_only_sign = [&] { return shortest[0] == (shortest[1] >= 0x80 ? 0xFF : 0); };
  while (shortest.size() > 1 && first_is_only_sign()) shortest = shortest.subspan(1);
  AppendTlv(shortest, DerTag::kInteger);
}

void DerWriter::AppendUnsignedInteger(ByteView magnitude) {
  if (magnitude.empty()) return Fail(Asn1Error::kEncodingFailed);
  while (magnitude.size() > 1 && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  const uint8_t sign = 0;
  // C8 is written as 00 C8, since a set top bit would make the number negative.
  const bool needs_sign = magnitude[0] >= 0x80;
  AppendHeader(DerTag::kInteger, magnitude.size() + needs_sign);
  if (needs_sign) AppendEncoded({&sign, 1});
  AppendEncoded(magnitude);
}

void DerWriter::AppendBitString(ByteView bytes, uint8_t tag) {
  // The contents start with the count of unused bits, which is 0 for whole octets.
  const uint8_t unused_bits = 0;
  AppendHeader(tag, bytes.size() + 1);
  AppendEncoded({&unused_bits, 1});
  AppendEncoded(bytes);
}

void DerWriter::AppendOid(std::string_view text) {
  String contents;
  Fail(ObjectIdFromText(text, contents));
  AppendTlv(contents, DerTag::kObjectId);
}

void DerWriter::AppendEncoded(ByteView elements) {
  if (error_ == 0) Fail(data_.AppendBytes(elements));
}

int DerWriter::AppendTo(ByteString& out) const {
  return error_ != 0 ? error_ : out.AppendBytes(data_);
}

int DerWriter::AssignTo(ByteString& out) const {
  return error_ != 0 ? error_ : out.Assign(ByteView(data_));
}

int DerWrapElement(ByteString& bytes, uint8_t tag) {
  const DerHeader header(tag, static_cast<uint32_t>(bytes.Length()), 2);
  const int length = bytes.Length();
  if (int error = bytes.SetLength(length + header.size)) return error;
  memmove(bytes.Data() + header.size, bytes.Data(), static_cast<size_t>(length));
  memcpy(bytes.Data(), header.octets, static_cast<size_t>(header.size));
  return 0;
}

}  // namespace tarn::pki
