/*
 * Encrypts and decrypts in GCM mode, for a message given whole or over several calls. The caller's
 * BCryptAuthInfo carries the progress: a data_length of zero starts a message, and a call without
 * kChainCalls ends it with the tag. In between, message_ holds the cipher's state, so a key works
 * on one message at a time.
 */
#include <algorithm>

#include "platform/crypto/cipher_keys.h"

namespace tarn::platform {

namespace {

constexpr uint32_t kMinTag = 12;
constexpr uint32_t kMaxTag = 16;

class GcmKey : public CipherKey {
 public:
  GcmKey(const std::string& cipher, std::span<const uint8_t> key)
      : cipher_(cipher), key_(key.begin(), key.end()) {}

  bool Begin(bool encrypt) {
    message_ = std::make_unique<CipherContext>();
    return message_->Begin(cipher_, "GCM", key_, encrypt);
  }

  int Crypt(const CipherCall& call) override {
    BCryptAuthInfo* info = call.info;
    if (info == nullptr || info->size != sizeof *info || info->version != BCryptAuthInfo::kVersion ||
        info->tag_length < kMinTag || info->tag_length > kMaxTag)
      return CryptoStatus::kInvalidParameter;
    // For a message of 16 and then 4 bytes, the first call begins it and leaves data_length at 16;
    // the second continues, leaves 20 and, without kChainCalls, goes on to the tag.
    if (info->data_length == 0 && !BeginMessage(call.encrypt, *info)) return CryptoStatus::kFailed;
    if (!call.input.empty() && !message_->Run(call.input.data(), call.input.size(), call.output))
      return CryptoStatus::kFailed;
    info->data_length += call.input.size();
    if (info->flags & BCryptAuthInfo::kChainCalls) return CryptoStatus::kSuccess;
    return call.encrypt ? WriteTag(*info) : CheckTag(call, *info);
  }

 private:
  bool BeginMessage(bool encrypt, const BCryptAuthInfo& info) {
    int written = 0;
    // The order matters: the nonce's length before the nonce, and the authenticated data, marked
    // by a null output, before the message itself.
    return Begin(encrypt) &&
           EVP_CIPHER_CTX_ctrl(message_->Get(), EVP_CTRL_AEAD_SET_IVLEN, static_cast<int>(info.nonce_length),
                               nullptr) > 0 &&
           message_->SetIv(info.nonce) &&
           (info.auth_data_length == 0 || EVP_CipherUpdate(message_->Get(), nullptr, &written, info.auth_data,
                                                           static_cast<int>(info.auth_data_length)));
  }

  bool Finish() {
    int written = 0;
    uint8_t rest[EVP_MAX_BLOCK_LENGTH];
    return EVP_CipherFinal_ex(message_->Get(), rest, &written);
  }

  int WriteTag(const BCryptAuthInfo& info) {
    // The tag can be read only after the final step.
    const bool written = Finish() && EVP_CIPHER_CTX_ctrl(message_->Get(), EVP_CTRL_AEAD_GET_TAG,
                                                         static_cast<int>(info.tag_length), info.tag) > 0;
    return written ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
  }

  int CheckTag(const CipherCall& call, const BCryptAuthInfo& info) {
    // When decrypting, Finish is where libcrypto compares the tags, so the expected one must be
    // set before it.
    if (EVP_CIPHER_CTX_ctrl(message_->Get(), EVP_CTRL_AEAD_SET_TAG, static_cast<int>(info.tag_length),
                            info.tag) > 0 &&
        Finish())
      return CryptoStatus::kSuccess;
    std::fill_n(call.output, call.input.size(), uint8_t{0});  // nobody vouches for it
    return CryptoStatus::kTagMismatch;
  }

  std::string cipher_;
  KeyBytes key_;
  std::unique_ptr<CipherContext> message_;  // between the calls of one message
};

}  // namespace

std::shared_ptr<CipherKey> MakeGcmKey(const std::string& cipher, std::span<const uint8_t> key, uint32_t) {
  // The trial Begin makes a key that can't be set up null here, instead of failing at its first
  // message.
  auto made = std::make_shared<GcmKey>(cipher, key);
  return made->Begin(true) ? made : nullptr;
}

}  // namespace tarn::platform
