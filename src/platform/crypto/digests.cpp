/*
 * Computes digests and HMACs piece by piece, with libcrypto behind the handles. A provider fixes
 * the digest and whether it is keyed; BCryptCreateHash starts a Message from it, plain or keyed,
 * and the calls that follow work on that Message without knowing which it is. Data goes in through
 * BCryptHashData and the result comes out of BCryptFinishHash, which spends the hash unless it was
 * created as reusable. A reusable hash keeps an untouched copy of its starting state and clones it
 * after each finish.
 */
#include "platform/crypto/digests.h"

#include <openssl/core_names.h>
#include <openssl/params.h>

#include "platform/crypto/bcrypt.h"

namespace tarn::platform {

namespace {

using DigestContext = std::unique_ptr<EVP_MD_CTX, FreedBy<EVP_MD_CTX_free>>;
using MacContext = std::unique_ptr<EVP_MAC_CTX, FreedBy<EVP_MAC_CTX_free>>;

// One message on its way, with a key or without. False, or null, when libcrypto fails.
class Message {
 public:
  virtual ~Message() = default;
  virtual std::unique_ptr<Message> Clone() const = 0;
  virtual bool Update(const uint8_t* data, size_t length) = 0;
  virtual bool Finish(uint8_t* digest, size_t size) = 0;
};

class PlainMessage : public Message {
 public:
  explicit PlainMessage(DigestContext context) : context_(std::move(context)) {}

  // The digest and the start of the message are set here, so a PlainMessage that exists is ready
  // for data.
  static std::unique_ptr<Message> Begin(const EVP_MD* digest) {
    DigestContext context(EVP_MD_CTX_new());
    if (!EVP_DigestInit_ex2(context.get(), digest, nullptr)) return nullptr;
    return std::make_unique<PlainMessage>(std::move(context));
  }

  std::unique_ptr<Message> Clone() const override {
    DigestContext copy(EVP_MD_CTX_new());
    if (!EVP_MD_CTX_copy_ex(copy.get(), context_.get())) return nullptr;
    return std::make_unique<PlainMessage>(std::move(copy));
  }
  bool Update(const uint8_t* data, size_t length) override {
    return EVP_DigestUpdate(context_.get(), data, length);
  }
  // The size is not looked at: BCryptFinishHash has already compared it with the length of the
  // digest.
  bool Finish(uint8_t* digest, size_t) override {
    return EVP_DigestFinal_ex(context_.get(), digest, nullptr);
  }

 private:
  DigestContext context_;
};

class KeyedMessage : public Message {
 public:
  explicit KeyedMessage(MacContext context) : context_(std::move(context)) {}

  // The key goes into the context here and Clone copies it along, so a reused hash needs no key
  // from the caller again.
  static std::unique_ptr<Message> Begin(const EVP_MD* digest, const uint8_t* key, size_t length) {
    const std::unique_ptr<EVP_MAC, FreedBy<EVP_MAC_free>> hmac(
        EVP_MAC_fetch(LibcryptoContext(), "HMAC", nullptr));
    // The context takes its own reference to the algorithm, so hmac may be released when this
    // function returns.
    MacContext context(EVP_MAC_CTX_new(hmac.get()));
    auto* name = const_cast<char*>(EVP_MD_get0_name(digest));
    // A length of 0 lets libcrypto measure the name itself. The cast is there because the
    // parameter type has no const; the name is just read.
    const OSSL_PARAM params[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, name, 0),
                                 OSSL_PARAM_construct_end()};
    static constexpr uint8_t kNoKey = 0;  // a null key would mean the last one
    if (!EVP_MAC_init(context.get(), length > 0 ? key : &kNoKey, length, params)) return nullptr;
    return std::make_unique<KeyedMessage>(std::move(context));
  }

  std::unique_ptr<Message> Clone() const override {
    MacContext copy(EVP_MAC_CTX_dup(context_.get()));
    return copy != nullptr ? std::make_unique<KeyedMessage>(std::move(copy)) : nullptr;
  }
  bool Update(const uint8_t* data, size_t length) override {
    return EVP_MAC_update(context_.get(), data, length);
  }
  bool Finish(uint8_t* digest, size_t size) override {
    size_t written = 0;
    return EVP_MAC_final(context_.get(), digest, &written, size);
  }

 private:
  MacContext context_;
};

struct Hash : CryptoObject {
  size_t digest_length = 0;
  std::unique_ptr<Message> fresh;    // what the next message begins with, when the hash is reusable
  std::unique_ptr<Message> running;  // null: spent
};

}  // namespace

std::shared_ptr<AlgorithmProvider> OpenDigestProvider(const char* name, uint32_t flags) {
  // Unknown flags refuse the provider instead of being ignored.
  if (flags & ~(BCryptFlag::kHmac | BCryptFlag::kReusable)) return nullptr;
  if ((flags & BCryptFlag::kReusable) && IsFeatureHidden(u"ReusableHash")) return nullptr;
  auto provider = std::make_shared<DigestProvider>();
  // The name goes to libcrypto as it is, and one it does not know leaves digest null, which ends
  // in a null provider.
  provider->digest.reset(EVP_MD_fetch(LibcryptoContext(), name, nullptr));
  provider->is_hmac = flags & BCryptFlag::kHmac;
  return provider->digest != nullptr ? provider : nullptr;
}

// The key matters for HMAC providers alone and is ignored by the others. An HMAC with a key_length
// of 0 is valid and gets an empty key.
int BCryptCreateHash(CryptoHandle algorithm, CryptoHandle* hash, const uint8_t* key, uint32_t key_length,
                     uint32_t flags) {
  const auto provider = CryptoObjectOf<DigestProvider>(algorithm);
  if (provider == nullptr) return CryptoStatus::kInvalidHandle;
  auto made = std::make_shared<Hash>();
  const EVP_MD* digest = provider->digest.get();
  made->digest_length = static_cast<size_t>(EVP_MD_get_size(digest));
  made->running =
      provider->is_hmac ? KeyedMessage::Begin(digest, key, key_length) : PlainMessage::Begin(digest);
  // Cloned before data arrives; for HMAC this state already includes the key.
  if (made->running != nullptr && (flags & BCryptFlag::kReusable)) made->fresh = made->running->Clone();
  if (made->running == nullptr) return CryptoStatus::kFailed;
  *hash = AddCryptoObject(std::move(made));
  return CryptoStatus::kSuccess;
}

int BCryptHashData(CryptoHandle hash, const uint8_t* data, uint32_t length) {
  const auto found = CryptoObjectOf<Hash>(hash);
  if (found == nullptr || found->running == nullptr) return CryptoStatus::kInvalidHandle;
  return found->running->Update(data, length) ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
}

int BCryptFinishHash(CryptoHandle hash, uint8_t* digest, uint32_t length) {
  const auto found = CryptoObjectOf<Hash>(hash);
  if (found == nullptr || found->running == nullptr) return CryptoStatus::kInvalidHandle;
  // The length must be exact, 32 for SHA-256. This comes before Finish, so a wrong length costs
  // nothing and the caller can try again with the same message.
  if (length != found->digest_length) return CryptoStatus::kInvalidLength;
  const bool finished = found->running->Finish(digest, length);
  // A finished context can't take more data, so it is replaced whether or not Finish succeeded.
  // Without a fresh state running becomes null, and later calls for data, results or copies give
  // kInvalidHandle.
  found->running = found->fresh != nullptr ? found->fresh->Clone() : nullptr;
  return finished ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
}

// The copy continues from the data hashed so far, and from then on the two are independent: after
// "ab" in the original, adding "c" to the copy gives the digest of "abc" there alone. A reusable
// hash gives a reusable copy.
int BCryptDuplicateHash(CryptoHandle hash, CryptoHandle* copy) {
  const auto found = CryptoObjectOf<Hash>(hash);
  if (found == nullptr || found->running == nullptr) return CryptoStatus::kInvalidHandle;
  auto made = std::make_shared<Hash>();
  made->digest_length = found->digest_length;
  made->running = found->running->Clone();
  if (found->fresh != nullptr) made->fresh = found->fresh->Clone();
  if (made->running == nullptr) return CryptoStatus::kFailed;
  *copy = AddCryptoObject(std::move(made));
  return CryptoStatus::kSuccess;
}

int BCryptDestroyHash(CryptoHandle hash) {
  return CloseCryptoObject<Hash>(hash) ? CryptoStatus::kSuccess : CryptoStatus::kInvalidHandle;
}

}  // namespace tarn::platform
