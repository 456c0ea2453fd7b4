// Reading values out of DER elements that lie one after the other, such as the contents of a SEQUENCE. An element is
// named by its place among them, from 0 on; a single element is a list of one.
//
//   String algorithm;
//   if (int error = DerGetElementOid(sequence.Contents(), 0, algorithm)) return error;
//
// All return 0, PkiError::kMalformed when no whole element stands at the place (or right where the list ends), and
// PkiError::kBadElement when it can't be read as asked or an earlier one is damaged. Outputs change on success only.
// Tags are reported, not compared; `tag` may be null.
#pragma once

#include "netlib/asn1/tags.h"
#include "netlib/base/text/string.h"

namespace tarn::pki {

// The contents: a part of the list, or a copy, for which the list itself may serve.
[[nodiscard]] int DerGetElementValue(ByteView list, int place, ByteView* value, uint8_t* tag = nullptr);
[[nodiscard]] int DerGetElementValue(ByteView list, int place, ByteString& value, uint8_t* tag = nullptr);

// Numbers with their sign; no contents are 0. DerGetElement forgives zeros in front, the others one at most.
[[nodiscard]] int DerGetElement(ByteView list, int place, int32_t* value, uint8_t* tag = nullptr);
[[nodiscard]] int DerGetElementInt32(ByteView list, int place, int32_t* value, uint8_t* tag = nullptr);
[[nodiscard]] int DerGetElementInt64(ByteView list, int place, int64_t* value, uint8_t* tag = nullptr);
// The bytes of an INTEGER without the zero that keeps it positive.
[[nodiscard]] int DerGetElementUnsigned(ByteView list, int place, ByteString& value);

// Dotted text, "1.2.840.113549", with numbers of any size.
[[nodiscard]] int DerGetElementOid(ByteView list, int place, ByteString& text, uint8_t* tag = nullptr);
// The bits; the last `unused` ones of the last byte don't count.
[[nodiscard]] int DerGetElementBitString(ByteView list, int place, ByteView* bytes, int* unused = nullptr);

// The length of the first element with its header; 0 when it isn't there as a whole.
size_t DerTlvLength(ByteView list);
// Whether the bytes are one element and nothing else.
bool DerIsSingleElement(ByteView bytes);

// Takes the first element's header off the front and leaves its contents and all that follows. kBadElement
// when the header is cut or tells of more bytes than there are.
[[nodiscard]] int DerStripHeader(ByteView* bytes, uint8_t* tag = nullptr);

}  // namespace tarn::pki
