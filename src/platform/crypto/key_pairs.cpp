/*
 * Puts an agreed secret behind a handle whose type is known only here, so other files derive keys
 * from it and close it through these functions.
 */
#include "platform/crypto/key_pairs.h"

#include <algorithm>

#include "platform/crypto/secrets.h"

namespace tarn::platform {

namespace {

struct Secret : CryptoObject {
  KeyBytes value;  // the most significant byte first
};

}  // namespace

int GiveOut(ByteSpan bytes, uint8_t* output, uint32_t size, uint32_t* result) {
  *result = static_cast<uint32_t>(bytes.size());
  // The length is already set, so a null output serves as a size query, and a caller whose buffer
  // is too short learns what it needs.
  if (output == nullptr) return CryptoStatus::kSuccess;
  if (size < bytes.size()) return CryptoStatus::kInvalidLength;
  std::ranges::copy(bytes, output);
  return CryptoStatus::kSuccess;
}

int AgreeOnSecret(const KeyPair& own, const KeyPair& peer, CryptoHandle* secret) {
  auto agreed = std::make_shared<Secret>();
  // A status other than zero ends the call before a handle is made.
  if (int status = own.Agree(peer, agreed->value)) return status;
  *secret = AddCryptoObject(std::move(agreed));
  return CryptoStatus::kSuccess;
}

int DeriveKey(CryptoHandle secret, std::u16string_view function, const KdfBufferList* parameters,
              uint8_t* key, uint32_t size, uint32_t* result) {
  const auto agreed = CryptoObjectOf<Secret>(secret);
  if (agreed == nullptr) return CryptoStatus::kInvalidHandle;
  KeyBytes derived;
  if (int status = DeriveFromSecret(agreed->value, function, parameters, derived)) return status;
  return GiveOut(derived, key, size, result);
}

bool CloseSecret(CryptoHandle secret) {
  return CloseCryptoObject<Secret>(secret);
}

}  // namespace tarn::platform
