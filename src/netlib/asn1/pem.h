// PEM and its relatives: Base64 between a BEGIN and an END line that name what it holds (RFC 7468). Lines end with
// CR LF when they are written, and with either or both when they are read.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/text/string.h"

namespace tarn::pki {

struct PemLabel {
  static constexpr char kCertificate[] = "CERTIFICATE";
  static constexpr char kPrivateKey[] = "PRIVATE KEY";
  static constexpr char kEncryptedPrivateKey[] = "ENCRYPTED PRIVATE KEY";
  static constexpr char kPublicKey[] = "PUBLIC KEY";
  static constexpr char kRsaPrivateKey[] = "RSA PRIVATE KEY";
  static constexpr char kRsaPublicKey[] = "RSA PUBLIC KEY";
  static constexpr char kDsaPrivateKey[] = "DSA PRIVATE KEY";
  static constexpr char kDsaPublicKey[] = "DSA PUBLIC KEY";
};

// Replaces the output with a block. The output may be the string that holds the data.
[[nodiscard]] int PemEncode(ByteView data, std::string_view label, ByteString& out);

struct PemForm {
  int dashes = 5;  // with fewer than 5, blanks take their places
  int line_length = 64;
  const char* headers = nullptr;  // lines before the body, even none at all; a blank line follows them
};
// The same in another form; no data gives no text.
[[nodiscard]] int PemArmorEncode(ByteView data, std::string_view label, const PemForm& form, ByteString& out);

struct PemBlock {
  std::string label;
  std::string headers;  // joined by CR LF
  String body;          // decoded, but still encrypted when the headers say so
};
// All blocks of a text that may hold other lines between them. Error::kRefused when there is none; a damaged one ends
// the reading, and `fault` tells why and which. One that doesn't end is left out.
[[nodiscard]] int PemParse(std::string_view text, std::vector<PemBlock>& blocks,
                           std::string* fault = nullptr);

// The names and values of a block's headers; a backslash at a line's end continues it.
struct PemHeader {
  std::string name, value;
};
std::vector<PemHeader> PemHeadersParse(std::string_view headers);

}  // namespace tarn::pki
