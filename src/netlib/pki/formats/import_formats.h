// The formats that the import knows, in the order in which they are tried. A new one is a reader and a row.
#pragma once

#include <span>

#include "netlib/asn1/pem.h"
#include "netlib/pki/formats/cert_ref.h"

namespace tarn::pki {

struct ImportInput {
  ByteView text;   // as it came
  ByteView bytes;  // decoded, when all of it was Base64
  std::string_view password;
};

// Appends what it finds. With a message the format was recognised, and no other one is tried.
using ImportReader = int (*)(const ImportInput& input, std::vector<CertRef>& found, ByteString& message);

struct ImportFormat {
  const char* log_name;  // "binary ASN.1 input data as PFX certificate"
  int file_type, bytes_type;
  ImportReader read;
};
std::span<const ImportFormat> ImportFormats();

struct PemImportInput {
  const PemBlock& block;
  ByteView bytes;  // the block's, decrypted if its headers said so
  ByteView text;   // of the whole input
  std::string_view password;
};

struct PemImportFormat {
  std::string_view label;
  const char* log_name;  // "PEM(PKCS7) as P7B certificate"
  int file_type, bytes_type;
  bool ends_import;  // when the reader fails
  int (*read)(const PemImportInput& input, std::vector<CertRef>& found);
};
// Null for a label that no format has.
const PemImportFormat* FindPemImportFormat(std::string_view label);

}  // namespace tarn::pki
