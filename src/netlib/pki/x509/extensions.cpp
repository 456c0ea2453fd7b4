#include "netlib/pki/x509/extensions.h"

#include <algorithm>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/base/text/packed_string_list.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/errors.h"

namespace tarn::pki {

namespace {

struct UsageName {
  uint32_t bit;
  const char* name;
};
constexpr UsageName kUsageNames[] = {
    {KeyUsage::kDigitalSignature, "Digital Signature"},
    {KeyUsage::kNonRepudiation, "Non-Repudiation"},
    {KeyUsage::kKeyEncipherment, "Key Encipherment"},
    {KeyUsage::kDataEncipherment, "Data Encipherment"},
    {KeyUsage::kKeyAgreement, "Key Agreement"},
    {KeyUsage::kCertificateSigning, "Certificate Signing"},
    {KeyUsage::kCrlSigning, "CRL Signing"},
    {KeyUsage::kEncipherOnly, "Encipher Only"},
};

}  // namespace

int X509ExtensionParse(ByteView der, X509Extension& extension) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  if (int error = DerGetElementOid(sequence.Child(0).Der(), 0, extension.oid)) return error;
  const Asn1Element second = sequence.Child(1);
  const bool has_flag = second.Tag() == DerTag::kBoolean;
  const ByteView flag = second.Contents();
  extension.critical = has_flag && !flag.empty() && flag[0] != 0;
  const int value = has_flag ? 2 : 1;
  if (sequence.ChildCount() != value + 1) return PkiError::kMalformed;
  return extension.value.Assign(sequence.Child(value).Der());
}

void X509ExtensionWrite(const X509Extension& extension, DerWriter& writer) {
  constexpr uint8_t kTrue = 0xFF;
  writer.Sequence([&] {
    writer.AppendOid(extension.oid.View());
    if (extension.critical) writer.AppendTlv({&kTrue, 1}, DerTag::kBoolean);
    writer.AppendEncoded(extension.value);
  });
}

int ExtensionListParse(ByteView der, ExtensionList& list) {
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  list.reserve(list.size() + static_cast<size_t>(sequence.ChildCount()));
  for (const Asn1Element& element : sequence.Children())
    if (int error = X509ExtensionParse(element.Der(), list.emplace_back())) return error;
  return 0;
}

ByteView ExtensionListFindValue(std::span<const X509Extension> list, std::string_view oid) {
  ByteView value;
  const auto found = std::ranges::find_if(list, [&](const X509Extension& e) { return e.oid == oid; });
  if (found == list.end() || DerGetElementValue(found->value, 0, &value) != 0) return {};
  return value;
}

void ExtensionListSet(ExtensionList& list, const X509Extension& extension) {
  const auto found =
      std::ranges::find_if(list, [&](const X509Extension& e) { return e.oid == extension.oid; });
  if (found != list.end())
    *found = extension;
  else
    list.push_back(extension);
}

int KeyUsageBitsParse(ByteView bit_string, uint32_t* usage) {
  *usage = 0;
  if (bit_string.empty()) return 0;
  ByteView bits;
  int unused = 0;
  if (int error = DerGetElementBitString(bit_string, 0, &bits, &unused)) return error;
  if (!bits.empty()) *usage = bits.size() == 1 ? bits[0] & 0xFFu << unused : bits[0];
  if (bits.size() > 1 && bits[1] >= 0x80) *usage |= KeyUsage::kDecipherOnly;
  return 0;
}

int KeyUsageText(uint32_t usage, ByteString& text) {
  std::string names;
  for (const UsageName& row : kUsageNames) {
    if ((usage & row.bit) == 0) continue;
    if (!names.empty()) names += ", ";
    names += row.name;
  }
  return text.Assign(std::string_view(names));
}

uint32_t KeyUsageFromText(std::string_view text) {
  const std::string copy(text);
  uint32_t usage = 0;
  for (const UsageName& row : kUsageNames)
    if (StrIStrA(copy.c_str(), row.name) != nullptr) usage |= row.bit;
  return usage;
}

void KeyUsageWrite(uint32_t usage, DerWriter& writer) {
  const uint8_t octet = static_cast<uint8_t>(usage);
  if (usage != 0) writer.Constructed(DerTag::kOctetString, [&] { writer.AppendBitString({&octet, 1}); });
}

void ExtendedKeyUsageValueWrite(std::string_view comma_separated_oids, DerWriter& writer) {
  if (comma_separated_oids.empty()) return;
  PackedStringList oids;
  writer.Fail(oids.Split(std::string(comma_separated_oids).c_str(), ",", false));
  writer.Constructed(DerTag::kOctetString, [&] {
    writer.Sequence([&] {
      for (const auto& oid : oids) writer.AppendOid(oid.View());
    });
  });
}

int OidListText(ByteView der, ByteString& text) {
  text.Clear();
  if (der.empty()) return 0;
  Asn1Element sequence(der);
  if (int error = sequence.ParseChildren()) return error;
  String oid;
  for (const Asn1Element& element : sequence.Children()) {
    if (int error = DerGetElementOid(element.Der(), 0, oid)) return error;
    if (!text.IsEmpty())
      if (int error = text.Append(", ")) return error;
    if (int error = text.Append(oid.View())) return error;
  }
  return 0;
}

}  // namespace tarn::pki
