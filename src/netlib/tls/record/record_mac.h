// The MAC of records up to TLS 1.2 (RFC 5246, 6.2.3.1; RFC 6101, 5.2.3.1).
#pragma once

#include "netlib/crypto/algorithm.h"
#include "netlib/tls/base/secret.h"

namespace tarn::tls {

class RecordMac {
 public:
  // The hash is named by its HMAC.
  [[nodiscard]] int Init(int hmac_id, ByteView key, int version);
  size_t Length() const { return length_; }

  // Of a record's contents; the output is replaced. A peer must not learn from the time where its padding ended: with
  // the length that the contents could have had at most, it is the same for all.
  [[nodiscard]] int Compute(uint64_t sequence, int type, ByteView content, size_t longest, ByteString& out);

 private:
  size_t HashBlocks(size_t content) const;
  int ComputeSsl3(ByteView header, ByteView content, ByteString& out);

  crypto::CryptoAlgorithm algorithm_;  // the HMAC, of SSL 3.0 the hash
  // What a digest takes at once, and the length that it adds to a message.
  struct HashForm {
    size_t block, length_field;
  };
  HashForm form_ = {};
  size_t length_ = 0;
  int version_ = 0;
  TlsSecret key_;  // SSL 3.0's
};

}  // namespace tarn::tls
