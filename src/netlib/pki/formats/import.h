// Certificates and keys out of whatever a user names as their store: a file, or the bytes of one, in any format that
// is known here. Which formats those are stands in import_formats.cpp, one row for each.
//
// Only for what the user of the library gives: a format's key derivation may take seconds, and a name opens a file.
// What comes from a peer goes through X509CertificateParse.
#pragma once

#include "netlib/pki/formats/cert_ref_list.h"

namespace tarn::pki {

struct CertKeyInput {
  ByteView data;
  bool may_be_file = false;  // the data may be a file's name, UTF-8 or in the machine's code page
  std::string_view password = {};
};

struct CertKeyReport {
  std::string log;    // a line for each attempt
  String file_bytes;  // when a file was read
  bool was_file = false;
  int store_type = 0;  // StoreType, of what was recognised last
  String error_text;   // of some failures
};

// The list becomes what was found. kUnsupported for data of no format and for a wrong password, the other codes are
// those of the formats; a failure may leave entries.
[[nodiscard]] int CertKeyImport(const CertKeyInput& input, CertRefList& list, CertKeyReport& report);

}  // namespace tarn::pki
