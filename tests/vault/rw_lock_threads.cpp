#include <doctest/doctest.h>

#include <atomic>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "vault/base/reader_gate.h"
#include "vault/base/rw_lock.h"

namespace tarn::vault::test {

TEST_CASE("one writes while nobody reads, and gets its turn among readers who never rest") {
  constexpr int kWrites = 200;
  VaultRwLock lock;
  int value = 0;  // odd while it is being written
  std::atomic<bool> is_over = false;
  std::atomic<int> torn = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&] {
      while (!is_over) {
        std::shared_lock hold(lock);
        torn += value % 2;
      }
    });
  for (int i = 0; i < kWrites; ++i) {
    std::unique_lock hold(lock);
    ++value;
    std::unique_lock again(lock);
    std::shared_lock to_read(lock);
    ++value;
  }
  is_over = true;
  for (std::thread& reader : readers) reader.join();
  CHECK(torn == 0);
  CHECK(value == 2 * kWrites);
}

TEST_CASE("a gate is closed when nobody is inside any more") {
  constexpr int kClosings = 2000;
  ReaderGate gate;
  int value = 0;  // odd while it is being written
  std::atomic<bool> is_over = false;
  std::atomic<int> torn = 0, entered = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 4; ++i)
    readers.emplace_back([&] {
      while (!is_over) {
        const ReaderGate::Pass pass(gate);
        if (!pass) continue;
        torn += value % 2;
        ++entered;
      }
    });
  for (int i = 0; i < kClosings; ++i) {
    gate.Close();
    ++value;
    ++value;
    gate.Open();
  }
  while (entered == 0) std::this_thread::yield();
  is_over = true;
  for (std::thread& reader : readers) reader.join();
  CHECK(torn == 0);
}

}  // namespace tarn::vault::test
