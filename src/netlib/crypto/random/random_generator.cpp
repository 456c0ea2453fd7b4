#include "netlib/crypto/random/random_generator.h"

#include <cstdint>

#include "netlib/crypto/cng/entry_points.h"

namespace tarn::crypto {

namespace {

constexpr char kContainer[] = "_NFG_RNG_";

platform::CryptoHandle OpenContainer(CngRandomSet::Advapi32& advapi32) {
  platform::CryptoHandle context = 0;
  for (uint32_t flags : {0u, uint32_t{platform::CapiFlag::kNewKeySet}})
    if (advapi32.AcquireContext(&context, kContainer, nullptr, platform::kProviderRsaFull, flags))
      return context;
  return 0;
}

}  // namespace

RandomGenerator& RandomGenerator::Process() {
  static auto* generator = new RandomGenerator;  // threads may draw while the process ends
  return *generator;
}

int RandomGenerator::GetBytes(void* buffer, size_t count) {
  return PlatformBytes(platform_, buffer, count);
}

int RandomGenerator::GetNonZeroBytes(void* buffer, size_t count) {
  if (int error = GetBytes(buffer, count)) return error;
  auto* bytes = static_cast<uint8_t*>(buffer);
  for (size_t i = 0; i < count; ++i)
    while (bytes[i] == 0)
      if (int error = GetBytes(&bytes[i], 1)) return error;
  return 0;
}

int RandomGenerator::FillString(int count, ByteString& string) {
  if (int error = string.Assign(count, nullptr)) return error;
  const int error = Process().GetBytes(string.Data(), static_cast<size_t>(string.Length()));
  if (error != 0) string.Clear();
  return error;
}

void RandomGenerator::Release() {
  ReleasePlatformContext(platform_);
}

int RandomGenerator::PlatformBytes(PlatformContext& context, void* buffer, size_t count) {
  if (buffer == nullptr || count == 0) return 0;
  if (count > UINT32_MAX) return CryptoError::kNotOnPlatform;
  auto* bytes = static_cast<uint8_t*>(buffer);
  const auto length = static_cast<uint32_t>(count);
  CngRandomSet& random = Cng().random;
  if (random.bcrypt.GenRandom(0, bytes, length, platform::BCryptFlag::kUseSystemPreferredRng) == 0) return 0;

  std::lock_guard lock(context.mutex);
  if (context.handle == 0) context.handle = OpenContainer(random.advapi32);
  if (context.handle != 0 && random.advapi32.GenRandom(context.handle, length, bytes)) return 0;
  return CryptoError::kNotOnPlatform;
}

void RandomGenerator::ReleasePlatformContext(PlatformContext& context) {
  std::lock_guard lock(context.mutex);
  if (context.handle != 0) Cng().random.advapi32.ReleaseContext(context.handle, 0);
  context.handle = 0;
}

}  // namespace tarn::crypto
