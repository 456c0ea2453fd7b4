#include "tarnapi/notifications.h"

#include <doctest/doctest.h>

#include <new>
#include <semaphore>
#include <utility>

#include "platform/errors.h"
#include "platform/threads/thread.h"

using namespace tarn;

TEST_CASE("a notification that nobody can send later fails now") {
  platform::ThreadShortage shortage;
  CHECK_FALSE(TarnStorageNameIoctl(0, TarnChange::kAdded, u"\\a", false));
  CHECK(platform::GetLastError() == platform::SystemError::kNoSystemResources);
}

TEST_CASE("what is sent later waits for memory") {
  bool is_first = true;
  static std::binary_semaphore sent(0);
  REQUIRE(TarnQueueDeferredCall([&] {
    if (std::exchange(is_first, false)) throw std::bad_alloc();
    sent.release();
  }));
  sent.acquire();
}
