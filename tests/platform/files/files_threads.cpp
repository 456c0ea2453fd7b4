/*
 * Lets four threads open one name without sharing, look it up and delete it, 5000 times each, and
 * counts in atomics what must not happen, for checks after the threads have ended.
 */
#include <doctest/doctest.h>

#include <atomic>
#include <thread>
#include <vector>

#include "platform/errors.h"
#include "platform/files/files.h"
#include "platform/files/names.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

TEST_CASE("a file that is not shared has one user at a time, also while others delete it") {
  constexpr const char16_t* kName = u"C:\\box";
  TempFolder folder;
  std::atomic<int> users{0}, opened{0}, intruders{0}, lost_names{0}, odd_errors{0};
  auto work = [&] {
    for (int i = 0; i < 5000; ++i) {
      File file;
      int error = CreateFile(
          kName,
          {.access = FileAccess::kWrite, .share = FileShare::kNone, .disposition = Disposition::kOpenAlways},
          &file);
      if (error == 0) {
        ++opened;
        if (++users > 1) ++intruders;
        unsigned attributes = 0;
        // The name must lead to a file as long as the handle is open, or another thread has
        // deleted it meanwhile.
        if (GetFileAttributes(kName, &attributes) != 0) ++lost_names;
        // Must come before CloseHandle, or the next opener could be counted as an intruder.
        --users;
      } else if (error != SystemError::kSharingViolation) {
        ++odd_errors;
      }
      CloseHandle(&file);
      error = DeleteFile(kName);
      if (error != 0 && error != SystemError::kSharingViolation && error != SystemError::kFileNotFound)
        ++odd_errors;
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) threads.emplace_back(work);
  for (std::thread& thread : threads) thread.join();
  // Without one success the zeros below would prove nothing.
  CHECK(opened > 0);
  CHECK(intruders == 0);
  CHECK(lost_names == 0);
  CHECK(odd_errors == 0);
}
