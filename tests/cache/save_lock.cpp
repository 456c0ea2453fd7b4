// Who replaces a file where that takes two steps keeps others out.
#include "shared/save_lock.h"

#include <doctest/doctest.h>
#include <fcntl.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <optional>
#include <thread>

#include "platform/files/temp_folder.h"
#include "shared/beneath.h"

// Two locks on one name in one folder exclude each other, while a lock on another name is had at
// once. The first holder never gives up its lock, so the second Take blocks on a thread of its
// own, still waits after two seconds and succeeds once the first lock is over. Counting directory
// entries shows what the locks leave behind.
TEST_CASE("two who save a file take turns, and who no longer answers keeps nobody waiting") {
  const tarn::platform::TempFolder place;
  const Descriptor folder(open(place.Host().c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
  const auto count = [&] { return std::distance(std::filesystem::directory_iterator(place.Host()), {}); };
  std::optional<SaveLock> slow(std::in_place, folder.Get(), "letter");
  REQUIRE(slow->Take() == 0);
  {
    SaveLock other(folder.Get(), "envelope");
    CHECK(other.Take() == 0);
  }
  std::optional<SaveLock> next(std::in_place, folder.Get(), "letter");
  std::atomic<bool> is_taken = false;
  std::thread waiting([&] { is_taken = next->Take() == 0; });
  std::this_thread::sleep_for(std::chrono::seconds(2));
  CHECK_FALSE(slow->IsOver());
  CHECK_FALSE(is_taken);
  waiting.join();
  CHECK(is_taken);
  CHECK(slow->IsOver());
  slow.reset();  // it mustn't end the next one's
  CHECK_FALSE(next->IsOver());
  // The one entry is the new holder's, which the reset of the overdue lock has left alone.
  CHECK(count() == 1);
  next.reset();
  CHECK(count() == 0);
}
