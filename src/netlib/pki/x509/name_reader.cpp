#include "netlib/pki/x509/name_reader.h"

#include <algorithm>
#include <string>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/errors.h"
#include "netlib/pki/x509/name_attributes.h"

namespace tarn::pki {

namespace {

// Characters up to U+00FF become single bytes, as in the names of old; with any other one the text is UTF-8.
int ReadBmpString(ByteView contents, std::string& value) {
  if (contents.size() % 2 != 0) return Error::kConversionFailed;
  bool is_narrow = true;
  std::string little, narrow;
  for (size_t i = 0; i < contents.size(); i += 2) {
    is_narrow = is_narrow && contents[i] == 0;
    narrow += static_cast<char>(contents[i + 1]);
    little += {static_cast<char>(contents[i + 1]), static_cast<char>(contents[i])};
  }
  value = std::move(narrow);
  if (is_narrow) return 0;
  int length = 0;
  value.resize(little.size() * 2);
  if (!Utf16ToUtf8(value.data(), &length, little.data(), static_cast<int>(little.size())))
    return Error::kConversionFailed;
  value.resize(static_cast<size_t>(length));
  return 0;
}

int AppendAttribute(ByteView attribute, std::string& text) {
  String type;
  ByteView list = attribute, contents;
  uint8_t tag = 0;
  if (int error = DerStripHeader(&list)) return error;
  if (int error = DerGetElementOid(list, 0, type)) return error;
  if (int error = DerGetElementValue(list, 1, &contents, &tag)) return error;

  std::string value(TextOf(contents));
  if (tag == DerTag::kBmpString)
    if (int error = ReadBmpString(contents, value)) return error;
  const bool needs_quotes = DnValueNeedsQuoting(value);
  text += DnAttributeTable(type.View());
  text += '=';
  if (needs_quotes) text += '"';
  for (char c : value) {
    if (c == '"') text += '\\';
    text += c;
  }
  if (needs_quotes) text += '"';
  return 0;
}

}  // namespace

int X509NameToText(ByteView name, ByteString& text) {
  std::string result;
  Asn1Element sequence(name);
  if (int error = sequence.ParseChildren()) return error;
  for (Asn1Element set : sequence.Children()) {
    if (int error = set.ParseChildren()) return error;
    std::string_view separator = result.empty() ? "" : ", ";
    for (const Asn1Element& attribute : set.Children()) {
      result += separator;
      if (int error = AppendAttribute(attribute.Der(), result)) return error;
      separator = " ";
    }
  }
  return text.Assign(std::string_view(result));
}

bool DnValueNeedsQuoting(std::string_view value) {
  if (value.empty()) return false;
  return value.front() == ' ' || value.back() == ' ' || value.find_first_of(",+=#<>\"") != value.npos;
}

}  // namespace tarn::pki
