/*
 * Converts the description of a key on a security token between text and the attributes of a
 * CertificateWithKey. The text is a module path on its first line, then a PEM block around a DER
 * sequence of values without names. Reader and writer both walk kElements, so a value's position
 * alone says which attribute it is. The reader finishes by building the certificate or key from
 * the PEM text in one of those attributes.
 */
#include "netlib/pki/formats/security_key.h"

#include <algorithm>
#include <vector>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_writer.h"
#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/formats/encrypted_key.h"
#include "netlib/pki/keys/key_decoding.h"

namespace tarn::pki {

namespace {

constexpr std::string_view kLabel = "SECURITY KEY";
// The order is the format: child 0 of the sequence is the slot's ID and child 9 the public key.
// Moving or inserting a name would give values in existing files to the wrong attributes.
constexpr const char* kElements[] = {"PKCS11_SLOT_ID",
                                     "PKCS11_SLOT_DESC",
                                     "PKCS11_MANUFACTURER_ID",
                                     "PKCS11_HARDWARE_VERSION",
                                     "PKCS11_FIRMWARE_VERSION",
                                     "PKCS11_TOKEN_LABEL",
                                     "PKCS11_TOKEN_MANUFACTURER_ID",
                                     "PKCS11_TOKEN_MODEL",
                                     "PKCS11_SERIAL_NUMBER",
                                     SecurityKeyAttribute::kPublicKey,
                                     "PKCS11_KEY_ID",
                                     "PKCS11_CERT_NAME",
                                     SecurityKeyAttribute::kPrivateKeyHandle,
                                     "PKCS11_PUBLIC_KEY_HANDLE",
                                     "PKCS11_CERT_SUBJECT"};
constexpr int kFewestElements = 14;  // the subject may be missing

// Only the first block counts. A certificate fills both the certificate and the key; for another
// block only the key is parsed, and any label but the private key's is taken for a
// SubjectPublicKeyInfo.
int ReadKeyPem(std::string_view pem, CertificateWithKey& item) {
  std::vector<PemBlock> blocks;
  if (int error = PemParse(pem, blocks)) return error;
  const PemBlock& block = blocks[0];
  if (block.label == PemLabel::kCertificate) {
    if (int error = X509CertificateParse(block.body, item.certificate)) return error;
    item.key = item.certificate.PublicKey();
    return 0;
  }
  return block.label == PemLabel::kPrivateKey ? Pkcs8PrivateKeyParse(block.body, item.key)
                                              : SubjectPublicKeyInfoToKey(block.body, item.key);
}

}  // namespace

int SecurityKeyRead(std::string_view text, CertificateWithKey& item) {
  // The path is what stands before the first CR or LF. A text without a line break is refused
  // before any PEM is parsed.
  const size_t path_end = text.find_first_of("\r\n");
  std::vector<PemBlock> blocks;
  if (path_end == std::string_view::npos) return PkiError::kNoSuchAttribute;
  if (int error = PemParse(text, blocks)) return error;
  const auto block = std::ranges::find(blocks, kLabel, &PemBlock::label);
  if (block == blocks.end()) return PkiError::kNoSuchForm;
  Asn1Element list{ByteView(block->body)};
  if (int error = list.ParseChildren()) return error;
  if (list.ChildCount() < kFewestElements) return PkiError::kNoSuchAttribute;

  // Names and values are parallel lists, so both have to grow together and in the same order.
  const auto append = [&](const char* name, std::string_view value) {
    if (int error = item.attribute_names.AppendSz(name)) return error;
    return item.attribute_values.Append(value);
  };
  if (int error = append(SecurityKeyAttribute::kModulePath, text.substr(0, path_end))) return error;
  // With 14 children the subject gets no attribute; with 16 the last is ignored, since min(16, 15)
  // is 15.
  const int count = std::min(list.ChildCount(), static_cast<int>(std::size(kElements)));
  for (int i = 0; i < count; ++i)
    if (int error = append(kElements[i], TextOf(list.Child(i).Contents()))) return error;
  String pem;
  // Reads back what the loop has just stored, so it has to come after it.
  if (int error = item.GetAttribute(SecurityKeyAttribute::kPublicKey, pem)) return error;
  if (int error = ReadKeyPem(pem.View(), item)) return error;
  // Last, because a certificate's public key is assigned over the whole of item.key and would
  // replace attributes set earlier.
  item.key.attribute_names = item.attribute_names;
  item.key.attribute_values = item.attribute_values;
  return 0;
}

int SecurityKeyWrite(const CertificateWithKey& item, ByteString& out) {
  String value, block, text;
  DerWriter writer;
  writer.Sequence([&] {
    for (const char* name : kElements) {
      // The loop runs on after a failure, which is looked at once behind the sequence. All 15
      // names are asked for, the subject too, though the reader accepts 14.
      writer.Fail(item.GetAttribute(name, value));
      writer.AppendTlv(value);
    }
  });
  if (writer.Error() != 0) return writer.Error();
  if (int error = item.GetAttribute(SecurityKeyAttribute::kModulePath, text)) return error;
  if (int error = PemEncode(writer.Bytes(), kLabel, block)) return error;
  // The reader finds the end of the path by this line break.
  if (int error = text.Append("\r\n")) return error;
  if (int error = text.Append(block.View())) return error;
  return text.CopyTo(out);
}

}  // namespace tarn::pki
