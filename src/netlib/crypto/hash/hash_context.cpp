#include "netlib/crypto/hash/hash_context.h"

#include "netlib/base/text/text_helpers.h"
#include "netlib/crypto/algorithm_ids.h"
#include "netlib/crypto/errors.h"

namespace tarn::crypto {

HashContext& HashContext::operator=(const HashContext& other) {
  state_ = other.state_ != nullptr ? other.state_->Clone() : nullptr;  // first: there may be no memory for it
  index_ = other.index_;
  is_finished_ = other.is_finished_;
  digest_ = other.digest_;
  return *this;
}

void HashContext::Init(int index) {
  const DigestRow* row = FindDigest(index);
  state_ = row != nullptr ? row->make() : nullptr;  // first, as above
  index_ = index;
  is_finished_ = false;
}

int HashContext::InitByName(const char* name) {
  constexpr std::string_view kHolderOnly = "SHA3-";  // spellings that belong to the algorithm holder
  const int index = HashLocalIndex(HashAlgorithmIdFromName(name));
  if (index < 0 || EqualsIgnoreCase(std::string_view(name).substr(0, kHolderOnly.size()), kHolderOnly))
    return CryptoError::kUnknownAlgorithm;
  Init(index);
  return 0;
}

int HashContext::Update(ByteView data) {
  if (state_ == nullptr) return CryptoError::kUnknownAlgorithm;
  state_->Update(data);
  is_finished_ = false;
  return 0;
}

int HashContext::Final() {
  if (state_ == nullptr) return CryptoError::kUnknownAlgorithm;
  if (is_finished_) return 0;
  if (int error = digest_.SetLength(DigestSize())) return error;
  state_->Finish(digest_.Bytes());
  is_finished_ = true;
  return 0;
}

void HashContext::Reset() {
  if (state_ != nullptr) state_->Reset();
  is_finished_ = false;
}

void HashContext::SetKeccakPadding(bool is_on) {
  if (index_ >= LocalHash::kSha3_224 && index_ <= LocalHash::kSha3_512) state_->SetKeccakPadding(is_on);
}

}  // namespace tarn::crypto
