/*
 * Picks one element out of a run of DER elements by stepping over the headers of those before it,
 * then gives its contents as a view, a number, dotted text or bits. The getters that take a place
 * come down to FindElement, which holds each length against the octets that remain before contents
 * are touched. Nothing is kept between calls, so each call walks from the front again.
 */
#include "netlib/asn1/der_reader.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/errors.h"
#include "netlib/asn1/object_id.h"

namespace tarn::pki {

namespace {

struct Header {
  size_t size;
  size_t contents;
};

// Below 0x80 the second octet is the length itself; above, its low 7 bits count the length octets
// that follow. 30 82 01 0A has more = 2, so the header takes 4 octets and the contents 0x010A =
// 266. After false the header's numbers mean nothing.
bool ReadHeader(ByteView list, Header* header) {
  if (list.size() < 2) return false;
  const size_t more = list[1] >= 0x80 ? list[1] & 0x7F : 0;
  // 0x80 alone is the indefinite length, which DER forbids. The size test must stand before the
  // loop that reads the length octets.
  if (list[1] == 0x80 || more > 4 || list.size() - 2 < more) return false;
  size_t length = more > 0 ? 0 : list[1];
  for (size_t i = 0; i < more; ++i) length = length << 8 | list[2 + i];
  *header = {2 + more, length};
  return length <= INT32_MAX && length <= list.size() - header->size;
}

// Identifiers of several octets begin so; none is expected anywhere.
bool HasLongTag(ByteView element) {
  return (element[0] & 0x1F) == 0x1F;
}

int FindElement(ByteView list, int place, Header* header, ByteView* element) {
  for (; place > 0; --place) {
    // Two elements and place 2 end in kMalformed below, but place 3 fails here with kBadElement.
    if (!ReadHeader(list, header)) return Asn1Error::kBadElement;
    list = list.subspan(header->size + header->contents);
  }
  if (!ReadHeader(list, header)) return Asn1Error::kMalformed;
  *element = list.first(header->size + header->contents);
  return 0;
}

// The contents whatever the tag is.
int GetContents(ByteView list, int place, ByteView* value, uint8_t* tag) {
  Header header;
  ByteView element;
  if (int error = FindElement(list, place, &header, &element)) return error;
  *value = element.subspan(header.size);
  if (tag != nullptr) *tag = element[0];
  return 0;
}

template <typename Integer>
int GetInteger(ByteView list, int place, size_t most_zeros, Integer* value, uint8_t* tag) {
  ByteView bytes;
  if (int error = GetContents(list, place, &bytes, tag)) return error;
  for (size_t zeros = 0; bytes.size() > sizeof *value; ++zeros, bytes = bytes.subspan(1))
    if (bytes[0] != 0 || zeros == most_zeros) return Asn1Error::kBadElement;
  // Starting from all ones extends the sign: FF 7F gives -129.
  uint64_t bits = !bytes.empty() && bytes[0] >= 0x80 ? ~uint64_t{0} : 0;
  for (uint8_t byte : bytes) bits = bits << 8 | byte;
  *value = static_cast<Integer>(bits);
  return 0;
}

}  // namespace

int DerGetElementValue(ByteView list, int place, ByteView* value, uint8_t* tag) {
  uint8_t found = 0;
  ByteView contents;
  if (int error = GetContents(list, place, &contents, &found)) return error;
  // Tested on locals, so a refused tag leaves both outputs as they were.
  if (HasLongTag({&found, 1})) return Asn1Error::kBadElement;
  *value = contents;
  if (tag != nullptr) *tag = found;
  return 0;
}

int DerGetElementValue(ByteView list, int place, ByteString& value, uint8_t* tag) {
  ByteView contents;
  if (int error = DerGetElementValue(list, place, &contents, tag)) return error;
  return value.Assign(contents);
}

int DerGetElement(ByteView list, int place, int32_t* value, uint8_t* tag) {
  return GetInteger(list, place, SIZE_MAX, value, tag);
}

int DerGetElementInt32(ByteView list, int place, int32_t* value, uint8_t* tag) {
  return GetInteger(list, place, 1, value, tag);
}

int DerGetElementInt64(ByteView list, int place, int64_t* value, uint8_t* tag) {
  return GetInteger(list, place, 1, value, tag);
}

int DerGetElementUnsigned(ByteView list, int place, ByteString& value) {
  uint8_t tag = 0;
  ByteView number;
  if (int error = DerGetElementValue(list, place, &number, &tag)) return error;
  if (tag != DerTag::kInteger) return Asn1Error::kBadElement;
  // 00 80 becomes 80, and the number 0, a single 00, becomes no bytes at all.
  if (!number.empty() && number[0] == 0) number = number.subspan(1);
  return value.Assign(number);
}

int DerGetElementOid(ByteView list, int place, ByteString& text, uint8_t* tag) {
  while (!list.empty() && list[0] == '.') list = list.subspan(1);
  ByteView contents;
  if (int error = GetContents(list, place, &contents, tag)) return error;
  return ObjectIdToText(contents, text);
}

int DerGetElementBitString(ByteView list, int place, ByteView* bytes, int* unused) {
  ByteView contents;
  if (int error = DerGetElementValue(list, place, &contents)) return error;
  // The first octet counts the unused bits: contents 04 F0 give unused = 4 and the byte F0.
  if (contents.empty() || contents[0] > 7) return Asn1Error::kBadElement;
  if (unused != nullptr) *unused = contents[0];
  *bytes = contents.subspan(1);
  return 0;
}

size_t DerTlvLength(ByteView list) {
  Header header;
  return ReadHeader(list, &header) ? header.size + header.contents : 0;
}

bool DerIsSingleElement(ByteView bytes) {
  DerElementPlace place;
  return DerParseTlv(bytes, &place) && place.end == bytes.size();
}

int DerStripHeader(ByteView* bytes, uint8_t* tag) {
  Header header;
  // ReadHeader comes first because HasLongTag reads an octet without asking for the size.
  if (!ReadHeader(*bytes, &header) || HasLongTag(*bytes)) return Asn1Error::kBadElement;
  if (tag != nullptr) *tag = (*bytes)[0];
  *bytes = bytes->subspan(header.size);
  return 0;
}

}  // namespace tarn::pki
