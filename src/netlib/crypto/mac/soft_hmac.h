// The library's own HMACs as the algorithm holder hands them out; their hashes are numbered by LocalHash.
#pragma once

#include "netlib/crypto/interfaces.h"
#include "netlib/crypto/mac/hmac_context.h"

namespace tarn::crypto {

class SoftHmac : public MacHasher {
 public:
  ByteView GetMac() const override { return context_.GetMac(); }

  int Init(int algorithm, ByteView key) override { return context_.Init(algorithm, key); }
  int Update(ByteView data, bool final) override;
  int Reset() override;

 private:
  HmacContext context_;
};

}  // namespace tarn::crypto
