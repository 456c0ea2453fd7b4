#include "netlib/crypto/mac/hmac_context.h"

#include "netlib/base/bytes/endian.h"
#include "netlib/crypto/errors.h"

namespace tarn::crypto {

int HmacContext::Init(int hash_index, ByteView key) {
  const DigestRow* row = FindDigest(hash_index);
  state_ = row != nullptr ? row->make_hmac(key) : nullptr;
  mac_size_ = HashLocalDigestSize(hash_index);
  return row != nullptr ? 0 : CryptoError::kUnknownAlgorithm;
}

int HmacContext::Update(ByteView data) {
  if (state_ == nullptr) return CryptoError::kUnknownAlgorithm;
  state_->Update(data);
  return 0;
}

int HmacContext::Final() {
  if (state_ == nullptr) return CryptoError::kUnknownAlgorithm;
  if (int error = mac_.SetLength(mac_size_)) return error;
  state_->Finish(mac_.Bytes());
  return 0;
}

void HmacContext::Reset() {
  if (state_ != nullptr) state_->Reset();
}

int HmacContext::FinalWithBitLength(ByteView data, bool append_length, ByteString& out) {
  if (int error = Update(data)) return error;
  if (append_length) {
    uint8_t bits[sizeof(uint64_t)];
    StoreBig(bits, uint64_t{data.size()} * 8);
    if (int error = Update(bits)) return error;
  }
  if (int error = Final()) return error;
  return out.AppendBytes(mac_);
}

}  // namespace tarn::crypto
