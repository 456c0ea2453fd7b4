#include "platform/driver/kernel/folder_readers.h"

#include <doctest/doctest.h>

using namespace tarn::platform::driver;

TEST_CASE("a program that looks at what it lists gets the next folders with their files, until it stops") {
  constexpr uint32_t kWalker = 1, kLister = 2;
  FolderReaders readers;
  CHECK_FALSE(readers.Begin(kWalker, 10, 4));
  CHECK_FALSE(readers.Begin(kLister, 10, 4));
  for (int i = 0; i < 2; ++i) readers.LookUp(kWalker, 10);
  for (int i = 0; i < 4; ++i) readers.LookUp(kLister, 9);  // not what it has listed
  CHECK(readers.Begin(kWalker, 11, 4));
  CHECK_FALSE(readers.Begin(kLister, 11, 4));
  int folders = 1;  // in which nobody asks for more
  while (readers.Begin(kWalker, 12, 4) && folders < 100) ++folders;
  CHECK(folders < 100);
  readers.LookUp(kWalker, 12);
  CHECK_FALSE(readers.Begin(kWalker, 13, 4));  // one of four is too few
}
