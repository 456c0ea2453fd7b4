/*
 * Hands out random bytes, straight from the platform or from a HashDrbg seeded by it, as
 * RandomSource::current says at the time of the call. PlatformBytes asks the system's preferred
 * generator first and falls back on a CryptoAPI context, opened at first need and kept. That
 * handle and the DRBG each have a mutex of their own. Release gives up both, and a later call
 * makes them anew.
 */
#include "netlib/crypto/random/random_generator.h"

#include <algorithm>
#include <cstdint>

#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/random/hash_drbg.h"

namespace tarn::crypto {

namespace {

constexpr char kContainer[] = "_NFG_RNG_";

// Opens the container, or creates it if that fails; 0 if neither works.
platform::CryptoHandle OpenContainer(CngRandomSet::Advapi32& advapi32) {
  platform::CryptoHandle context = 0;
  for (uint32_t flags : {0u, uint32_t{platform::CapiFlag::kNewKeySet}})
    if (advapi32.AcquireContext(&context, kContainer, nullptr, platform::kProviderRsaFull, flags))
      return context;
  return 0;
}

}  // namespace

RandomGenerator::RandomGenerator() = default;

RandomGenerator::~RandomGenerator() {
  Release();
}

RandomGenerator& RandomGenerator::Process() {
  static auto* generator = new RandomGenerator;  // threads may draw while the process ends
  return *generator;
}

int RandomGenerator::GetBytes(void* buffer, size_t count) {
  if (RandomSource::current == RandomSource::kPlatform) return PlatformBytes(platform_, buffer, count);
  return DrbgBytes(static_cast<uint8_t*>(buffer), count);
}

int RandomGenerator::DrbgBytes(uint8_t* bytes, size_t count) {
  if (bytes == nullptr) return 0;
  std::lock_guard lock(drbg_mutex_);
  if (drbg_ == nullptr) {
    // Stored after it has been seeded, so a failure leaves drbg_ null and the next call tries
    // again.
    auto drbg = std::make_unique<HashDrbg>();
    if (int error = drbg->Instantiate({})) return error;
    drbg_ = std::move(drbg);
  }
  while (count > 0) {
    // Generate refuses more than 65536 bytes at once: 150000 are drawn as 65536, 65536 and 18928.
    const size_t piece = std::min(count, HashDrbg::kMaxRequest);
    if (int error = drbg_->Generate({bytes, piece})) return error;
    bytes += piece;
    count -= piece;
  }
  return 0;
}

int RandomGenerator::GetNonZeroBytes(void* buffer, size_t count) {
  if (int error = GetBytes(buffer, count)) return error;
  auto* bytes = static_cast<uint8_t*>(buffer);
  // A zero is drawn again, not mapped to another value, which keeps 1 to 255 equally likely.
  for (size_t i = 0; i < count; ++i)
    while (bytes[i] == 0)
      if (int error = GetBytes(&bytes[i], 1)) return error;
  return 0;
}

int RandomGenerator::FillString(int count, ByteString& string) {
  if (int error = string.Assign(count, nullptr)) return error;
  const int error = Process().GetBytes(string.Data(), static_cast<size_t>(string.Length()));
  // Emptied, so that bytes which were never filled can't pass for random ones.
  if (error != 0) string.Clear();
  return error;
}

void RandomGenerator::Release() {
  ReleasePlatformContext(platform_);
  std::lock_guard lock(drbg_mutex_);
  drbg_.reset();
}

int RandomGenerator::PlatformBytes(PlatformContext& context, void* buffer, size_t count) {
  if (buffer == nullptr || count == 0) return 0;
  // Both system calls take a 32-bit length; a larger count is refused, not cut.
  if (count > UINT32_MAX) return CryptoError::kNotOnPlatform;
  auto* bytes = static_cast<uint8_t*>(buffer);
  const auto length = static_cast<uint32_t>(count);
  CngRandomSet& random = Cng().random;
  // A status of 0 means success. This way uses no handle of ours and so needs no lock.
  if (random.bcrypt.GenRandom(0, bytes, length, platform::BCryptFlag::kUseSystemPreferredRng) == 0) return 0;

  // Held while the handle is used too, so that a release can't close it in between.
  std::lock_guard lock(context.mutex);
  if (context.handle == 0) context.handle = OpenContainer(random.advapi32);
  if (context.handle != 0 && random.advapi32.GenRandom(context.handle, length, bytes)) return 0;
  return CryptoError::kNotOnPlatform;
}

void RandomGenerator::ReleasePlatformContext(PlatformContext& context) {
  std::lock_guard lock(context.mutex);
  if (context.handle != 0) Cng().random.advapi32.ReleaseContext(context.handle, 0);
  // Makes a second release do nothing and lets PlatformBytes open a new context.
  context.handle = 0;
}

}  // namespace tarn::crypto
