#include "platform/crypto/advapi32.h"

#include <mutex>
#include <set>
#include <string>

#include "platform/crypto/entry_points.h"
#include "platform/errors.h"
#include "platform/system/random.h"

namespace tarn::platform {

namespace {

struct CapiContext : CryptoObject {};

std::mutex containers_mutex;  // guards the names of the containers
std::set<std::string>& Containers() {
  static auto* containers = new std::set<std::string>;
  return *containers;
}

int Refuse(int error) {
  SetLastError(error);
  return 0;
}

}  // namespace

int CryptAcquireContextA(CryptoHandle* context, const char* container, const char*, uint32_t,
                         uint32_t flags) {
  const std::string name = container != nullptr ? container : "";
  {
    std::lock_guard lock(containers_mutex);
    if (flags & CapiFlag::kNewKeySet) {
      if (!Containers().insert(name).second) return Refuse(CapiError::kContainerExists);
    } else if (!Containers().contains(name)) {
      return Refuse(CapiError::kNoContainer);
    }
  }
  *context = AddCryptoObject(std::make_shared<CapiContext>());
  return 1;
}

int CryptReleaseContext(CryptoHandle context, uint32_t) {
  return CloseCryptoObject<CapiContext>(context) ? 1 : Refuse(CapiError::kInvalidProvider);
}

int CryptGenRandom(CryptoHandle context, uint32_t length, uint8_t* buffer) {
  if (CryptoObjectOf<CapiContext>(context) == nullptr) return Refuse(CapiError::kInvalidProvider);
  return RandomBytes(buffer, length) ? 1 : Refuse(CapiError::kFailed);
}

std::span<const EntryPoint> Advapi32EntryPoints() {
  static constexpr EntryPoint kEntryPoints[] = {
      EntryPointOf<CryptAcquireContextA>("CryptAcquireContextA"),
      EntryPointOf<CryptReleaseContext>("CryptReleaseContext"),
      EntryPointOf<CryptGenRandom>("CryptGenRandom"),
  };
  return kEntryPoints;
}

}  // namespace tarn::platform
