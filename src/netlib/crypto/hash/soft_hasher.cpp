#include "netlib/crypto/hash/soft_hasher.h"

namespace tarn::crypto {

int SoftHasher::Init(int algorithm) {
  context_.Init(algorithm);
  return 0;
}

int SoftHasher::Update(ByteView data, bool final) {
  if (!data.empty())
    if (int error = context_.Update(data)) return error;
  return final ? context_.Final() : 0;
}

int SoftHasher::Reset() {
  context_.Reset();
  return 0;
}

std::unique_ptr<Hasher> SoftHasher::Clone() const {
  return std::make_unique<SoftHasher>(*this);
}

}  // namespace tarn::crypto
