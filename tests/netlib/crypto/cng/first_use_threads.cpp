/*
 * Sends eight threads at once to the first use of a hash provider and of a CryptoAPI context, and
 * checks by call counts that each is opened once. BCryptGenRandom is forced to fail so that random
 * bytes have to come by way of CryptAcquireContextA.
 */
#include <doctest/doctest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "netlib/crypto/cng/cng_hasher.h"
#include "netlib/crypto/cng/entry_points.h"
#include "netlib/crypto/random/random_generator.h"

using namespace tarn;
using namespace tarn::crypto;
using namespace tarn::platform;

TEST_CASE("what is opened at the first use is opened once, however many threads come first") {
  CngUnloadAll();
  ForcedResult no_cng("Bcrypt.dll", "BCryptGenRandom", CryptoStatus::kFailed);
  uint8_t byte;
  REQUIRE(RandomGenerator().GetBytes(&byte, 1) == 0);  // makes the key container, which stays
  const int providers = CallCount("Bcrypt.dll", "BCryptOpenAlgorithmProvider");
  const int contexts = CallCount("Advapi32.dll", "CryptAcquireContextA");
  // Shared by all the threads, while each has a hasher of its own.
  RandomGenerator generator;
  std::atomic<int> succeeded = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    threads.emplace_back([&] {
      CngHasher hasher;
      uint8_t bytes[16];
      // A thread adds 1 only if all three of its steps returned 0.
      succeeded += hasher.Init(1) == 0 && hasher.Update(BytesOf("abc"), true) == 0 &&
                   generator.GetBytes(bytes, sizeof bytes) == 0;
    });
  for (std::thread& thread : threads) thread.join();
  CHECK(succeeded == 8);
  CHECK(CallCount("Bcrypt.dll", "BCryptOpenAlgorithmProvider") == providers + 1);
  CHECK(CallCount("Advapi32.dll", "CryptAcquireContextA") == contexts + 1);
}
