// The two forms of a DSA or ECDSA signature: r and s back to back, each as long as the group's order, and the
// DER SEQUENCE of two INTEGERs that certificates and TLS hold.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn::pubkey {

struct DsaSignatureParts {
  ByteView r, s;  // unsigned, the most significant byte first
};

// Whether r and s are as long as the order, in bytes. Such a signature may look like DER by chance, while one in DER is
// longer: its numbers never lack so many bytes.
inline bool IsRawSignature(ByteView signature, int order_length) {
  return signature.size() == 2 * static_cast<size_t>(order_length);
}

// Replaces the output with the DER form of the two halves. The output may be the input's string.
[[nodiscard]] int DsaRawSignatureToDer(ByteView raw, ByteString& out);

// Replaces the output with r and s, each as long as the order. What isn't DER is copied as it is.
[[nodiscard]] int DerDecodeDsaSignature(ByteView signature, int order_length, ByteString& out);

// Takes one INTEGER off the front; false when there is none.
bool TakeDerInteger(ByteView& rest, ByteView* number);

// True for two INTEGERs in a SEQUENCE, all with lengths of one byte; the parts lie inside the signature.
// Bytes may follow, and the SEQUENCE's own length is not compared with what is in it.
bool IsDerDsaSignature(ByteView signature, DsaSignatureParts* parts);

}  // namespace tarn::pubkey
