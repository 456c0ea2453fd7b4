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
  ByteView revoked;     // the entries, one after the other
  ByteView extensions;  // their SEQUENCE, empty without any
};
[[nodiscard]] int CrlParse(ByteView der, CrlRecord& crl);

// The date as `date` when the serial number (the contents of its INTEGER) is listed. kMalformed for damaged entries
// before it.
[[nodiscard]] int FindRevocation(const CrlRecord& crl, ByteView serial, bool* is_revoked, ByteString& date);

// Whether the list would name the certificate if it were revoked. Others say nothing about it: changes to an older list,
// a part for other addresses or kinds of certificates, and what isn't understood.
bool CoversCertificate(const CrlRecord& crl, const X509Certificate& certificate);

}  // namespace tarn::pki
