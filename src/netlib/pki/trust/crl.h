// A certificate revocation list (RFC 5280, 5). It looks into the bytes that it was parsed from: they have to stay.
#pragma once

#include "netlib/pki/x509/certificate.h"

namespace tarn::pki {

struct CrlRecord {
  int32_t version = 0;
  AlgorithmIdentifier signature_algorithm;
  ByteView issuer;  // the Name
  String issuer_text;
  String this_update, next_update;  // fourteen digits, UTC; the second may be empty
  ByteView tbs, signature;
  ByteView revoked;  // the entries, one after the other
};
[[nodiscard]] int CrlParse(ByteView der, CrlRecord& crl);

// The date as `date` when the serial number (the contents of its INTEGER) is listed. kMalformed for damaged entries
// before it.
[[nodiscard]] int FindRevocation(const CrlRecord& crl, ByteView serial, bool* is_revoked, ByteString& date);

}  // namespace tarn::pki
