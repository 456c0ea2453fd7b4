// A certificate or its key in any format, named by text: "Auto", "PFX" or "PKCS12", "P7B", "X509", "PKCS8", "PKCS1",
// "PEM", "XML", "JWK", "PPK" (always with the private key), "OpenSSH…", "SSH2PublicKey" and "SSH2PrivateKey".
#pragma once

#include <string_view>

#include "netlib/base/text/packed_string_list.h"
#include "netlib/pki/formats/cert_ref.h"
#include "netlib/pki/formats/pkcs12.h"

namespace tarn::pki {

struct CertKeyExportOptions {
  std::string_view format;        // in any case; some take a line width, "SSH2PublicKey|64"
  bool with_private_key = false;  // where the format can carry one
  std::string_view password = {};
  const PackedStringList* attribute_names = nullptr;  // "Comment", and what begins with "JWK_"
  const PackedStringList* attribute_values = nullptr;
  Pkcs12Ciphers ciphers = {};  // of PFX
};

// Replaces the output, which is empty after a failure. kCannotExport when the item lacks what the format needs,
// kUnknownFormat, kNoSuchAttribute for lists of unequal length; an error text tells which.
[[nodiscard]] int CertKeyExport(const CertRef& item, const CertKeyExportOptions& options, ByteString& out,
                                ByteString* error_text = nullptr);

}  // namespace tarn::pki
