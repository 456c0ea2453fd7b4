// Folders under many hands at once.

#include <doctest/doctest.h>

#include <thread>

#include "vault/folder_work.h"

namespace tarn::vault::test {

TEST_CASE("eight threads in one container each find their own work and nobody else's") {
  constexpr uint32_t kThreads = 8;
  HandleOwner handle = VaultCreateHandle({.name_case = 1});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  std::string faults[kThreads];
  std::vector<std::thread> threads;
  for (uint32_t number = 0; number < kThreads; ++number)
    threads.emplace_back([&, number] {
      const std::u16string own = u"thread" + std::u16string(1, static_cast<char16_t>(u'0' + number));
      std::string& fault = faults[number];
      auto want = [&fault](int result, int expected) {
        if (result != expected && fault.empty())
          fault = std::to_string(result) + " instead of " + std::to_string(expected);
      };
      for (uint32_t i = 0; i < 60 && fault.empty(); ++i) {
        const std::u16string name = own + u"-" + std::u16string(i % 50 + 1, u'n');
        want(VaultCreateDirectories(*handle, own + u"/a/b", {}), 0);
        want(VaultCreateDirectory(*handle, name, {}), 0);  // all in the root
        want(VaultMoveFile(*handle, name, own + u"/a/moved", false, false), 0);
        want(VaultDeleteDirectory(*handle, own + u"/a"), VaultError::kDirectoryNotEmpty);
        want(VaultMoveFile(*handle, own + u"/a/moved", own + u"/a/b", true, false), 0);
        Listing listing;
        want(ListContainer(*handle, &listing), 0);
        if (!listing.contains("/" + Narrow(own) + "/a/b") && fault.empty()) fault = "own folder is missing";
      }
    });
  for (std::thread& thread : threads) thread.join();
  for (const std::string& fault : faults) CHECK(fault == "");
  Listing listing;
  REQUIRE(ListContainer(*handle, &listing) == 0);
  CHECK(listing.size() == 3 * kThreads);
  CHECK(FindPageFault(*handle) == "");
}

}  // namespace tarn::vault::test
