#include <doctest/doctest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/threads/messages.h"
#include "platform/threads/thread_slots.h"

using namespace tarn::platform;

TEST_CASE("a thread gets what others post to it, each sender's messages in order") {
  constexpr unsigned kSenders = 4, kEach = 500;
  struct Counter : Window {
    unsigned next[kSenders] = {};
    unsigned received = 0;
    intptr_t OnMessage(const Message& message) override {
      CHECK(message.value == next[message.number]++);
      return ++received;
    }
  } window;

  Message message;
  REQUIRE_FALSE(PeekMessage(&message));
  uint32_t receiver = GetCurrentThreadId();
  std::vector<std::thread> senders;
  for (unsigned sender = 0; sender < kSenders; ++sender)
    senders.emplace_back([&, sender] {
      for (unsigned i = 0; i < kEach; ++i)
        while (!PostThreadMessage(receiver, {.window = &window, .number = sender, .value = i})) {
        }
    });
  while (window.received < kSenders * kEach)
    if (PeekMessage(&message)) DispatchMessage(message);
  for (std::thread& sender : senders) sender.join();

  PostQuitMessage(-7);
  REQUIRE(PeekMessage(&message));
  CHECK(message.number == MessageNumber::kQuit);
  CHECK(static_cast<int>(message.value) == -7);
  CHECK_FALSE(PeekMessage(&message));
}

TEST_CASE("nothing can be posted to a thread that has ended") {
  uint32_t ended = 0;
  std::thread([&] {
    Message message;
    CHECK_FALSE(PeekMessage(&message));
    ended = GetCurrentThreadId();
    CHECK(PostThreadMessage(ended, {}));
  }).join();
  CHECK_FALSE(PostThreadMessage(ended, {}));
}

TEST_CASE("whoever sends waits for the answer, unless there won't be one") {
  struct Doubler : Window {
    intptr_t OnMessage(const Message& message) override { return message.parameter * 2; }
  } window;
  Message message;
  (void)PeekMessage(&message);
  const uint32_t receiver = GetCurrentThreadId();
  CHECK(SendThreadMessage(receiver, {.window = &window, .parameter = 4}) == 8);
  std::atomic<int> answered = 0;
  std::thread sender([&] {
    CHECK(SendThreadMessage(receiver, {.window = &window, .parameter = 21}) == 42);
    ++answered;
    CHECK_FALSE(SendThreadMessage(receiver, {.window = &window}));
    ++answered;
  });
  while (!PeekMessage(&message)) continue;
  DispatchMessage(message);
  while (answered < 2) RemoveMessagesTo(window);
  sender.join();
}
