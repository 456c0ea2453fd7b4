// What needs a process of its own: a broken order of locks, which debug builds stop at, and the process's end.
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <latch>

#include "cache/base/event_scope.h"
#include "cache/base/task_pool.h"

using namespace tarn;

namespace {

// This program again, with only the skipped test of that name.
int RunAlone(const char* test) {
  const pid_t child = fork();
  if (child == 0) {
    const std::string filter = std::string("--test-case=") + test;
    execl("/proc/self/exe", "test", filter.c_str(), "--no-skip", nullptr);
    _exit(1);
  }
  int status = 0;
  REQUIRE(waitpid(child, &status, 0) == child);
  return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

int SignalOf(void (*run)()) {
  const pid_t child = fork();
  if (child == 0) {
    std::signal(SIGABRT, SIG_DFL);
    close(STDERR_FILENO);
    run();
    _exit(0);
  }
  int status = 0;
  REQUIRE(waitpid(child, &status, 0) == child);
  return WIFSIGNALED(status) ? WTERMSIG(status) : 0;
}

CacheMutex dictionary{LockPlace::kDictionary}, file{LockPlace::kFile}, other_file{LockPlace::kFile};
CacheRwLock blocks(LockPlace::kBlocks);

}  // namespace

TEST_CASE("locks that could block each other stop a debug build") {
  struct {
    const char* what;
    int signal;
    void (*run)();
  } cases[] = {
      {"in order", 0,
       [] {
         CacheLock a(dictionary);
         CacheLock b(file);
         CacheReadLock c(blocks);
       }},
      {"given back between", 0,
       [] {
         { CacheLock a(file); }
         CacheLock b(dictionary);
       }},
      {"against the order", SIGABRT,
       [] {
         CacheLock a(file);
         CacheLock b(dictionary);
       }},
      {"two files", SIGABRT,
       [] {
         CacheLock a(file);
         CacheLock b(other_file);
       }},
      {"an upgrade", SIGABRT,
       [] {
         CacheReadLock a(blocks);
         CacheWriteLock b(blocks);
       }},
      {"an event", SIGABRT,
       [] {
         CacheLock a(file);
         CacheEventScope event(nullptr);
       }},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    CHECK(SignalOf(c.run) == c.signal);
  }
}

TEST_CASE("exit with tasks" * doctest::skip()) {
  static std::latch begun{2}, never{1};
  auto start = [](PoolTask::Work work, uint64_t delay = 0) {
    auto task =
        std::make_shared<PoolTask>(TaskKind::kAtOnce, std::make_shared<CancelToken>(), std::move(work));
    REQUIRE(TaskPool::Instance().StartTask(task, delay) == 0);
  };
  start([](CancelToken& token) {
    begun.count_down();
    if (token.Wait(3'600'000)) _exit(7);  // the end waits for it a moment
    return 0;
  });
  start([](CancelToken&) {
    CacheEventScope event(nullptr);
    begun.count_down();
    never.wait();
    return 0;
  });
  start([](CancelToken&) { return 0; }, 3'600'000);
  begun.wait();
  std::exit(0);
}

TEST_CASE("a forked child ends without a word to its parent's tasks") {
  static auto token = std::make_shared<CancelToken>();
  auto task = std::make_shared<PoolTask>(TaskKind::kAtOnce, token,
                                         [](CancelToken& t) { return t.Wait(3'600'000), 0; });
  REQUIRE(TaskPool::Instance().StartTask(task) == 0);
  auto end = [] {
    TaskPool::Instance().End();
    if (token->IsCancelled()) std::abort();
  };
  CHECK(SignalOf(end) == 0);
  token->Cancel();
  task->Wait();
}

TEST_CASE("a process ends although tasks run, wait, or hang in an event") {
  CHECK(RunAlone("exit with tasks") == 7);
}
