// Log lines that arise under locks, and calls that others wait for.
#include <doctest/doctest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "cache/base/errors.h"
#include "cache/base/locks.h"

using namespace tarn;

namespace {

// Takes part in logging for as long as it lives. Scope is what ends it, so a test that wants to
// see lines has to keep one alive as a local.
struct Receiver : CacheLogReceiver {
  explicit Receiver(int level) {
    SetCacheLogLevel(level);
    Receive();
  }
  ~Receiver() {
    StopReceiving();
    SetCacheLogLevel(LogLevel::kNothing);
  }
  void OnCacheLog(int level, const char16_t* line) override {
    // Delivery has to wait until the thread has let go of its last cache lock, and each line that
    // arrives checks that.
    CHECK(HeldCacheLocks() == 0);
    lines.push_back(std::to_string(level) + " " + std::string(line, line + std::u16string_view(line).size()));
    // A line logged from inside a receiver must not come back to it. It would recurse without end,
    // and the exact comparison of lines below would fail.
    CacheLog(LogLevel::kErrors, "never seen");
  }
  std::vector<std::string> lines;
};

}  // namespace

TEST_CASE("lines are formatted where they arise, and delivered when the thread holds no lock") {
  Receiver receiver(LogLevel::kProgress);
  CacheMutex file{LockPlace::kFile};
  CacheRwLock blocks(LockPlace::kBlocks);
  std::u16string id = u"a%s";
  {
    CacheLock lock(file);
    CacheReadLock hold(blocks);
    CacheLog(LogLevel::kProgress, "'%s' has %d of %d bytes", id, int64_t{1} << 40, -1);
    // The line above must already hold the old text, as formatting at delivery would show this
    // one.
    id = u"gone";
    CacheLog(LogLevel::kDetails, "too much");
    CHECK(receiver.lines.empty());
  }
  CacheLog(LogLevel::kErrors, "File {0}: 0x%x, %04X", -3, 10);
  // The first line waited for both locks, yet comes before the later one. The %s inside the
  // argument stays text, and -3 is printed as 32 bits.
  CHECK(receiver.lines ==
        std::vector<std::string>{"3 'a%s' has 1099511627776 of -1 bytes", "1 File {0}: 0xfffffffd, 000A"});
}

TEST_CASE("who waits under a lock has its lines delivered first") {
  Receiver receiver(LogLevel::kErrors);
  CacheMutex file{LockPlace::kFile};
  std::condition_variable changed;
  CacheLock lock(file);
  CacheLog(LogLevel::kErrors, "waiting");
  // The predicate turns true only through delivery, so a wait that kept the line back would never
  // end. Afterwards the lock is held again.
  lock.Wait(changed, [&] { return !receiver.lines.empty(); });
  CHECK(HeldCacheLocks() == 1);
}

TEST_CASE("receivers may come and go while others log") {
  std::atomic<bool> is_over{false};
  std::thread logger([&] {
    while (!is_over) CacheLog(LogLevel::kErrors, "line");
  });
  for (int i = 0; i < 200; ++i) Receiver receiver(LogLevel::kErrors);
  is_over = true;
  logger.join();
}

TEST_CASE("closing waits for the calls inside, and lets no more in") {
  OperationCount count;
  CHECK_FALSE(OperationCount::Pass(count));
  for (int i = 0; i < 50; ++i) {
    int value = 0;  // what calls may use while the count is open
    count.Open();
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
      threads.emplace_back([&] {
        while (OperationCount::Pass pass{count}) (void)*const_cast<volatile int*>(&value);
      });
    count.Close();
    value = 1;
    for (std::thread& thread : threads) thread.join();
  }
}
