// Random bytes for keys, nonces, salts and padding. They come from the platform, and when it has none there is
// no weaker substitute: the call fails, writes nothing, and its caller has to stop.
//
//   uint8_t key[32];
//   if (int error = RandomGenerator::Process().GetBytes(key, sizeof key)) return error;
//
// Any thread may draw from one generator.
#pragma once

#include <atomic>
#include <cstddef>
#include <memory>
#include <mutex>

#include "netlib/base/text/string.h"
#include "platform/crypto/handles.h"

namespace tarn::crypto {

class HashDrbg;

// Where all generators draw from.
struct RandomSource {
  enum : int { kHashDrbg = 0, kPlatform = 1 };
  static inline std::atomic<int> current = kPlatform;
};

class RandomGenerator {
 public:
  // A key container's context, the platform's second source; opened when the first one fails.
  struct PlatformContext {
    std::mutex mutex;  // guards handle
    platform::CryptoHandle handle = 0;
  };

  RandomGenerator();
  ~RandomGenerator();
  RandomGenerator(const RandomGenerator&) = delete;
  RandomGenerator& operator=(const RandomGenerator&) = delete;

  // The one that serves whoever has none of his own.
  static RandomGenerator& Process();

  // CryptoError::kNotOnPlatform when the system gives no random bytes.
  [[nodiscard]] int GetBytes(void* buffer, size_t count);
  [[nodiscard]] int GetNonZeroBytes(void* buffer, size_t count);
  // The string becomes `count` random bytes of Process(); on failure it is empty.
  [[nodiscard]] static int FillString(int count, ByteString& string);

  // Gives back what the generator holds; the next draw starts afresh.
  void Release();

  [[nodiscard]] static int PlatformBytes(PlatformContext& context, void* buffer, size_t count);
  static void ReleasePlatformContext(PlatformContext& context);

 private:
  int DrbgBytes(uint8_t* bytes, size_t count);

  PlatformContext platform_;
  std::mutex drbg_mutex_;  // guards drbg_
  std::unique_ptr<HashDrbg> drbg_;
};

}  // namespace tarn::crypto
