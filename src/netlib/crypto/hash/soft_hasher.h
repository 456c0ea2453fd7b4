// The library's own digests as the algorithm holder hands them out; algorithms are numbered by LocalHash.
#pragma once

#include "netlib/crypto/hash/hash_context.h"
#include "netlib/crypto/interfaces.h"

namespace tarn::crypto {

class SoftHasher : public Hasher {
 public:
  ByteView GetDigest() const override { return context_.GetDigest(); }

  int Init(int algorithm) override;  // always 0; with an unknown number Update fails
  int Update(ByteView data, bool final) override;
  int Reset() override;
  std::unique_ptr<Hasher> Clone() const override;

  void SetKeccakPadding(bool is_on) { context_.SetKeccakPadding(is_on); }

 private:
  HashContext context_;
};

}  // namespace tarn::crypto
