#include "platform/crypto/bcrypt.h"

#include "platform/crypto/entry_points.h"
#include "platform/random.h"

namespace tarn::platform {

int BCryptGenRandom(CryptoHandle algorithm, uint8_t* buffer, uint32_t length, uint32_t flags) {
  if (algorithm != 0 || flags != BCryptFlag::kUseSystemPreferredRng) return CryptoStatus::kInvalidParameter;
  return RandomBytes(buffer, length) ? CryptoStatus::kSuccess : CryptoStatus::kFailed;
}

std::span<const EntryPoint> BcryptEntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<BCryptGenRandom>("BCryptGenRandom"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
