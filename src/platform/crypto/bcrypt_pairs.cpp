// The functions of bcrypt.h that work on key pairs.

#include "platform/crypto/bcrypt.h"
#include "platform/crypto/key_pairs.h"

namespace tarn::platform {

namespace {

// The algorithm pointer is the only link from a provider handle to the code that makes pairs. It
// points at one of two constants with static lifetime, so nothing here owns or frees it.
struct KeyPairProvider : AlgorithmProvider {
  const KeyPairAlgorithm* algorithm = nullptr;
};

// Both ways of making a pair end here. A null pair means that the algorithm refused the request,
// for example DSA asked for 1000 bits, which is not a multiple of 64; *key is then left untouched.
int AddPair(std::shared_ptr<KeyPair> pair, CryptoHandle* key) {
  if (pair == nullptr) return CryptoStatus::kInvalidParameter;
  *key = AddCryptoObject(std::move(pair));
  return CryptoStatus::kSuccess;
}

}  // namespace

std::shared_ptr<AlgorithmProvider> OpenKeyPairProvider(const char* name, uint32_t flags) {
  if (flags != 0) return nullptr;
  auto provider = std::make_shared<KeyPairProvider>();
  // The name is compared by content, not by address, and whatever is not "DSA" gets
  // Diffie-Hellman.
  provider->algorithm = std::string_view(name) == "DSA" ? &kDsaAlgorithm : &kDhAlgorithm;
  return provider;
}

// A pair made here has no numbers yet. DSA gets them in BCryptFinalizeKeyPair; DH must first be
// given its DHParameters, as its create function ignores bits.
int BCryptGenerateKeyPair(CryptoHandle algorithm, CryptoHandle* key, uint32_t bits) {
  const auto provider = CryptoObjectOf<KeyPairProvider>(algorithm);
  if (provider == nullptr) return CryptoStatus::kInvalidHandle;
  return AddPair(provider->algorithm->create(provider->algorithm->name, bits), key);
}

int BCryptImportKeyPair(CryptoHandle algorithm, const char16_t* type, CryptoHandle* key, const uint8_t* blob,
                        uint32_t length) {
  const auto provider = CryptoObjectOf<KeyPairProvider>(algorithm);
  if (provider == nullptr) return CryptoStatus::kInvalidHandle;
  return AddPair(provider->algorithm->import(type, {blob, length}), key);
}

int BCryptFinalizeKeyPair(CryptoHandle key) {
  const auto pair = CryptoObjectOf<KeyPair>(key);
  return pair != nullptr ? pair->Finalize() : CryptoStatus::kInvalidHandle;
}

int BCryptExportKey(CryptoHandle key, const char16_t* type, uint8_t* output, uint32_t size,
                    uint32_t* result) {
  const auto pair = CryptoObjectOf<KeyPair>(key);
  if (pair == nullptr) return CryptoStatus::kInvalidHandle;
  KeyBytes blob;
  // The test relies on success being zero; other values go straight back to the caller. The whole
  // blob is built before GiveOut sees the size of the caller's buffer.
  if (int status = pair->Export(type, blob)) return status;
  return GiveOut(blob, output, size, result);
}

int BCryptSignHash(CryptoHandle key, const uint8_t* digest, uint32_t length, uint8_t* signature,
                   uint32_t size, uint32_t* result) {
  const auto pair = CryptoObjectOf<KeyPair>(key);
  if (pair == nullptr) return CryptoStatus::kInvalidHandle;
  KeyBytes made(pair->OutputLength());
  // Without a signature buffer nothing is signed, and made serves for its length alone: 40 bytes
  // for DSA with a q of 160 bits.
  if (signature != nullptr)
    if (int status = pair->Sign({}, {digest, length}, made)) return status;
  return GiveOut(made, signature, size, result);
}

int BCryptVerifySignature(CryptoHandle key, const uint8_t* digest, uint32_t length, const uint8_t* signature,
                          uint32_t signature_length) {
  const auto pair = CryptoObjectOf<KeyPair>(key);
  if (pair == nullptr) return CryptoStatus::kInvalidHandle;
  return pair->Verify({}, {digest, length}, {signature, signature_length});
}

// The secret belongs to neither pair's handle: it is a handle of its own, which
// BCryptDestroySecret closes through CloseSecret.
int BCryptSecretAgreement(CryptoHandle own_key, CryptoHandle peer_key, CryptoHandle* secret) {
  const auto own = CryptoObjectOf<KeyPair>(own_key), peer = CryptoObjectOf<KeyPair>(peer_key);
  return own != nullptr && peer != nullptr ? AgreeOnSecret(*own, *peer, secret)
                                           : int{CryptoStatus::kInvalidHandle};
}

int BCryptDeriveKey(CryptoHandle secret, const char16_t* function, const KdfBufferList* parameters,
                    uint8_t* key, uint32_t size, uint32_t* result) {
  return DeriveKey(secret, function, parameters, key, size, result);
}

int BCryptDestroySecret(CryptoHandle secret) {
  return CloseSecret(secret) ? CryptoStatus::kSuccess : CryptoStatus::kInvalidHandle;
}

}  // namespace tarn::platform
