/*
 * Splits a SET of attributes into two lists in step: after success each attribute has added one
 * type and one value, so an index fits both.
 */
#include "netlib/pki/keys/attributes.h"

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/bytes/byte_text.h"

namespace tarn::pki {

int SafeBagAttributesParse(ByteView set, PackedStringList& types, PackedStringList& values) {
  Asn1Element attributes(set);
  if (int error = attributes.ParseChildren()) return error;
  for (const Asn1Element& attribute : attributes.Children()) {
    String type;
    ByteView value_set, value;
    if (int error = DerGetElementOid(attribute.Contents(), 0, type)) return error;
    if (int error = DerGetElementValue(attribute.Contents(), 1, &value_set)) return error;
    // An attribute without values keeps an empty value, which is appended all the same; skipping
    // it would shift later values against their types.
    if (!value_set.empty())
      if (int error = DerGetElementValue(value_set, 0, &value)) return error;
    if (int error = types.Append(type.View())) return error;
    if (int error = values.Append(TextOf(value))) return error;
  }
  return 0;
}

}  // namespace tarn::pki
