#include <doctest/doctest.h>

#include <atomic>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "netlib/base/component/component_base.h"

using namespace tarn;

namespace {

std::atomic<int> living{0};

struct Counted {
  Counted() { ++living; }
  ~Counted() { --living; }
};

}  // namespace

TEST_CASE("each of many threads sees its own error") {
  ComponentBase component;
  std::vector<std::thread> threads;
  std::atomic<int> wrong{0};
  for (int i = 1; i <= 100; ++i)
    threads.emplace_back([&, i] {
      std::string text = "error " + std::to_string(i);
      component.SetError(i, text.c_str());
      component.SetEventError(-i, text.c_str());
      std::this_thread::yield();
      if (component.LastErrorCode() != i || component.LastErrorText() != text) ++wrong;
      if (component.EventErrorCode() != -i) ++wrong;
    });
  for (auto& thread : threads) thread.join();
  CHECK(wrong == 0);
  CHECK(component.LastErrorCode() == 0);
}

TEST_CASE("a value goes with its thread or with its map") {
  ThreadLocalMap<std::unique_ptr<Counted>> map;
  std::thread([&] {
    map.Set(std::make_unique<Counted>());
    CHECK(living == 1);
  }).join();
  CHECK(living == 0);
  {
    ThreadLocalMap<std::unique_ptr<Counted>> shorter;
    shorter.Set(std::make_unique<Counted>());
    map.Set(std::make_unique<Counted>());
    CHECK(living == 2);
  }
  CHECK(living == 1);
}

TEST_CASE("threads end while objects come and go") {
  std::atomic<bool> stop{false};
  std::thread ending([&] {
    ComponentBase lasting;
    while (!stop) std::thread([&] { lasting.SetError(1, "a text"); }).join();
  });
  for (int i = 0; i < 2000; ++i) {
    ComponentBase passing;
    passing.SetError(i, "another text");
  }
  stop = true;
  ending.join();
}

TEST_CASE("after the registry is torn down values are kept without it") {
  ThreadLocalMap<int> before;
  before.Set(1);
  ThreadDataRegistry::TearDown();
  CHECK(ThreadDataRegistry::Instance() == nullptr);
  ThreadLocalMap<int> after;
  CHECK(after.Set(2) == 0);
  CHECK(before.Get() + after.Get() == 3);
  ThreadDataRegistry::StartUp();
  CHECK(ThreadDataRegistry::Instance() != nullptr);
}
