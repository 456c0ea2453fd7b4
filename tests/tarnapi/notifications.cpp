#include "tarnapi/notifications.h"

#include <doctest/doctest.h>

#include "platform/errors.h"
#include "platform/threads/thread.h"

using namespace tarn;

TEST_CASE("a notification that nobody can send later fails now") {
  platform::ThreadShortage shortage;
  CHECK_FALSE(TarnStorageNameIoctl(0, TarnChange::kAdded, u"\\a", false));
  CHECK(platform::GetLastError() == platform::SystemError::kNoSystemResources);
}
