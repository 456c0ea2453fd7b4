#include <doctest/doctest.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <set>
#include <thread>

#include "drvsuplib/errors.h"
#include "drvsuplib/misc/event_log_switch.h"
#include "netlib/base/bytes/endian.h"
#include "platform/errors.h"
#include "platform/system/device.h"
#include "platform/system/event_log.h"
#include "platform/system/registry.h"
#include "platform/threads/thread.h"
#include "platform/threads/thread_slots.h"
#include "urqlib/current_request.h"
#include "urqlib/pool.h"

using namespace tarn;
using platform::SystemError;

namespace {

constexpr int kTimeIsOver = 121;

// A driver that hands out numbered requests and notes the status of each.
class Driver : public platform::Device, public std::enable_shared_from_this<Driver> {
 public:
  void Send(int count) {
    std::lock_guard lock(mutex_);
    for (int i = 0; i < count; ++i) waiting_.push_back(next_++);
    changed_.notify_all();
  }
  void AwaitAnswers(int count) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return answered_ >= count; });
  }
  int Threads() {
    std::lock_guard lock(mutex_);
    return static_cast<int>(threads_.size());
  }
  bool AwaitRefusals(int count) {
    std::unique_lock lock(mutex_);
    return changed_.wait_for(lock, std::chrono::seconds(20), [&] { return refusals_ >= count; });
  }
  int LastStatus() {
    std::lock_guard lock(mutex_);
    return last_status_;
  }

  int Control(uint32_t code, std::span<uint8_t> input, std::span<uint8_t> output, uint32_t*) override {
    if (code == 0x222018) return 0;
    if (code != 0x222000) return SystemError::kInvalidFunction;
    std::lock_guard lock(mutex_);
    if (closed_) return SystemError::kOperationAborted;
    if (refusal_ != 0) return ++refusals_, changed_.notify_all(), refusal_;
    threads_.insert(LoadLittle<uint32_t>(input.data()));
    StoreLittle(output.data(), platform::AddDevice(std::make_shared<Worker>(shared_from_this())));
    return 0;
  }
  void OnClose() override {
    std::lock_guard lock(mutex_);
    closed_ = true;
    changed_.notify_all();
  }

  std::atomic<int> refusal_{0};

 private:
  struct Worker : platform::Device {
    explicit Worker(std::shared_ptr<Driver> of) : driver(std::move(of)) {}
    int Control(uint32_t code, std::span<uint8_t> block, std::span<uint8_t>, uint32_t*) override {
      return code == 0x222007 ? driver->Fetch(*this, block) : SystemError::kInvalidFunction;
    }
    std::shared_ptr<Driver> driver;
    bool has_request = false;
  };

  int Fetch(Worker& worker, std::span<uint8_t> block) {
    std::unique_lock lock(mutex_);
    if (worker.has_request) {
      worker.has_request = false;
      last_status_ = LoadLittle<int32_t>(block.data());
      ++answered_;
      changed_.notify_all();
    }
    bool is_caller_driven = block.size() == 176;
    if (is_caller_driven && block[160]) return 0;
    if (is_caller_driven && waiting_.empty() && !closed_) return kTimeIsOver;
    changed_.wait(lock, [&] { return closed_ || !waiting_.empty(); });
    if (closed_) return SystemError::kOperationAborted;
    StoreLittle(block.data() + 8, uint16_t{3});
    StoreLittle(block.data() + 16, uint64_t{static_cast<uint64_t>(waiting_.front())});
    waiting_.pop_front();
    worker.has_request = true;
    return 0;
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<int> waiting_;
  std::set<uint32_t> threads_;
  int next_ = 0, answered_ = 0, last_status_ = 0, refusals_ = 0;
  bool closed_ = false;
};

struct Service : UrqService {
  int ThreadInitializing() override { return ++initialized, initialize_result; }
  int HandleRequest(uint8_t* record) override { return handle ? handle(record) : 0; }
  void ThreadTerminating() override { ++terminated; }
  void LastThreadTerminating() override {
    ++last_terminated;
    CHECK(terminated == initialized - 1);
  }

  std::function<int(uint8_t*)> handle;
  int initialize_result = 0;
  std::atomic<int> initialized{0}, terminated{0}, last_terminated{0};
};

}  // namespace

TEST_CASE("a pool grows while all its threads are busy, and ends clean") {
  auto driver = std::make_shared<Driver>();
  Service service;
  std::mutex mutex;
  std::condition_variable changed;
  int inside = 0;
  service.handle = [&](uint8_t*) {  // the first eight wait for each other
    std::unique_lock lock(mutex);
    ++inside;
    changed.notify_all();
    changed.wait(lock, [&] { return inside >= 8; });
    return 0;
  };
  auto pool = UrqCreateWorkerPool({.minimum = 2, .maximum = 8});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->Send(2000);
  driver->AwaitAnswers(2000);
  CHECK(driver->Threads() == 8);
  UrqStopWorkerPool(std::move(pool));
  CHECK(service.initialized == 8);
  CHECK(service.last_terminated == 1);
}

TEST_CASE("a pool goes on when more handlers than it has threads for wait for each other") {
  auto driver = std::make_shared<Driver>();
  Service service;
  const uint32_t count = 4 * std::thread::hardware_concurrency() + 2;
  std::atomic<uint32_t> inside{0};
  service.handle = [&](uint8_t*) {
    ++inside;
    inside.notify_all();
    for (uint32_t now; (now = inside) < count;) inside.wait(now);
    return 0;
  };
  auto pool = UrqCreateWorkerPool({});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->Send(static_cast<int>(count));
  driver->AwaitAnswers(static_cast<int>(count));
  UrqStopWorkerPool(std::move(pool));
}

TEST_CASE("a pool whose threads all wait for another one gets it as soon as the driver takes one more") {
  platform::TestRegistry registry;
  platform::EventLogRecorder recorder;
  EvtLogSetSourceName(u"TARN");
  REQUIRE(EvtLogSetEnabled(true) == 0);
  auto driver = std::make_shared<Driver>();
  Service service;
  std::mutex mutex;
  std::condition_variable changed;
  int inside = 0;
  service.handle = [&](uint8_t*) {
    std::unique_lock lock(mutex);
    ++inside;
    changed.notify_all();
    CHECK(changed.wait_for(lock, std::chrono::seconds(60), [&] { return inside == 2; }));
    return 0;
  };
  auto pool = UrqCreateWorkerPool({.minimum = 1, .maximum = 2});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->refusal_ = SystemError::kNoSystemResources;
  driver->Send(2);
  CHECK(driver->AwaitRefusals(3));
  driver->refusal_ = 0;
  driver->AwaitAnswers(2);
  UrqStopWorkerPool(std::move(pool));
  CHECK(recorder.Entries().size() == 1);  // however often it tried
  CHECK(EvtLogSetEnabled(false) == 0);
}

TEST_CASE("a pool with a free thread leaves the next open file to the application") {
  auto driver = std::make_shared<Driver>();
  Service service;
  service.handle = [&](uint8_t*) { return driver->AwaitRefusals(1) ? 0 : 1; };
  auto pool = UrqCreateWorkerPool({.minimum = 1, .maximum = 2});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->refusal_ = SystemError::kTooManyOpenFiles;
  driver->Send(1);
  driver->AwaitAnswers(1);
  CHECK(driver->LastStatus() == 0);
  driver->refusal_ = 0;
  std::this_thread::sleep_for(std::chrono::milliseconds(300));  // it tries ten times a second
  CHECK(driver->Threads() == 1);
  UrqStopWorkerPool(std::move(pool));
}

TEST_CASE("a handler that throws loses its thread, not the pool") {
  auto driver = std::make_shared<Driver>();
  Service service;
  std::atomic<int> calls{0};
  service.handle = [&](uint8_t*) -> int {
    if (++calls == 1) throw 1;
    CHECK(UrqThreadBufferAlloc(100) != nullptr);
    return 5;
  };
  auto pool = UrqCreateWorkerPool({.minimum = 2, .maximum = 2});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->Send(50);
  driver->AwaitAnswers(49);
  CHECK(driver->LastStatus() == 5);
  UrqStopWorkerPool(std::move(pool));
  CHECK(service.last_terminated == 1);
}

TEST_CASE("a request for which there is no memory fails alone") {
  auto driver = std::make_shared<Driver>();
  Service service;
  std::atomic<int> calls{0};
  service.handle = [&](uint8_t*) -> int {
    if (++calls == 2) throw std::bad_alloc();
    return 0;
  };
  auto pool = UrqCreateWorkerPool({.minimum = 1, .maximum = 1});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  driver->Send(2);
  driver->AwaitAnswers(2);
  CHECK(driver->LastStatus() == SystemError::kNotEnoughMemory);
}

TEST_CASE("a pool that the driver refuses calls nothing") {
  auto driver = std::make_shared<Driver>();
  driver->refusal_ = SystemError::kOperationAborted;
  Service service;
  auto pool = UrqCreateWorkerPool({.minimum = 3});
  CHECK_FALSE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  UrqStopWorkerPool(std::move(pool));
  CHECK(service.initialized + service.last_terminated == 0);
  UrqStopWorkerPool(UrqCreateWorkerPool({}));  // one that never started
}

TEST_CASE("a pool that gets no thread says so") {
  platform::ThreadShortage shortage;
  Service service;
  auto pool = UrqCreateWorkerPool({.minimum = 3});
  CHECK_FALSE(UrqStartWorker(*pool, platform::AddDevice(std::make_shared<Driver>()), service));
  CHECK(platform::GetLastError() == SystemError::kNoSystemResources);
}

TEST_CASE("a caller-driven pool serves on its owner's thread alone") {
  auto driver = std::make_shared<Driver>();
  Service service;
  auto pool = UrqCreateWorkerPool(
      {.mode = UrqMode::kCallerDriven, .owner_thread_id = platform::GetCurrentThreadId()});
  REQUIRE(UrqStartWorker(*pool, platform::AddDevice(driver), service));
  int served = 0;
  service.handle = [&](uint8_t*) {
    ++served;
    CHECK_FALSE(UrqLibDispatchRequests(*pool, 0, 0));  // from inside a request
    CHECK(platform::GetLastError() == DriverError::kNotOwnerThread);
    return 7;
  };
  driver->Send(3);
  CHECK(UrqLibDispatchRequests(*pool, 60000, 1));
  CHECK(served == 1);
  CHECK(driver->LastStatus() == 7);
  CHECK(UrqLibDispatchRequests(*pool, 60000, 0));
  CHECK(served == 3);
  std::thread([&] { CHECK_FALSE(UrqLibDispatchRequests(*pool, 0, 0)); }).join();

  // Another thread ends the pool while the owner goes on serving.
  UrqWorkerPool& owned = *pool;
  std::thread stopping([&] { UrqStopWorkerPool(std::move(pool)); });
  while (UrqLibDispatchRequests(owned, 20, 0)) {
  }
  stopping.join();
  CHECK(service.last_terminated == 1);
}

TEST_CASE("one thread may own several pools") {
  constexpr int kRequests = 10;  // each with a buffer, of which one request may have six
  std::shared_ptr<Driver> drivers[] = {std::make_shared<Driver>(), std::make_shared<Driver>()};
  Service services[2];
  UrqWorkerPoolPtr pools[2];
  for (int i = 0; i < 2; ++i) {
    pools[i] = UrqCreateWorkerPool(
        {.mode = UrqMode::kCallerDriven, .owner_thread_id = platform::GetCurrentThreadId()});
    REQUIRE(UrqStartWorker(*pools[i], platform::AddDevice(drivers[i]), services[i]));
    services[i].handle = [&pools, i](uint8_t*) {
      CHECK(UrqIsCurrentThreadWorker(*pools[i]));
      return UrqThreadBufferAlloc(100) ? 0 : SystemError::kMoreData;
    };
    CHECK(UrqLibDispatchRequests(*pools[i], 0, 0));
  }
  for (int i = 0; i < 2; ++i) {
    drivers[i]->Send(kRequests);
    CHECK(UrqLibDispatchRequests(*pools[i], 60000, 0));
    CHECK(drivers[i]->LastStatus() == 0);
  }
}

TEST_CASE("a caller-driven pool outlives its owner's thread only until it is stopped") {
  Service service;
  UrqWorkerPoolPtr pool;
  uint32_t owner = 0;
  std::thread([&] {
    owner = platform::GetCurrentThreadId();
    pool = UrqCreateWorkerPool({.mode = UrqMode::kCallerDriven, .owner_thread_id = owner});
    CHECK(UrqStartWorker(*pool, platform::AddDevice(std::make_shared<Driver>()), service));
    CHECK(UrqLibDispatchRequests(*pool, 0, 0));
  }).join();
  while (platform::IsThreadRunning(owner)) std::this_thread::yield();  // the system lists it a moment longer
  CHECK(UrqCreateWorkerPool({.mode = UrqMode::kCallerDriven, .owner_thread_id = owner}) == nullptr);
  CHECK(platform::GetLastError() == SystemError::kInvalidParameter);
  UrqStopWorkerPool(std::move(pool));
  CHECK(service.last_terminated == 1);
}
