// The result codes of DER: what is read, and what can't be written.
#pragma once

namespace tarn::pki {

struct Asn1Error {
  enum : int {
    kEncodingFailed = 445,
    kBadElement = 446,  // missing, or of another kind than it should be
    kMalformed = 447,   // not DER, or too few elements
  };
};

}  // namespace tarn::pki
