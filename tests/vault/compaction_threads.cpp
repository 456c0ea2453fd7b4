// A container that shrinks again and again while it is used.

#include <doctest/doctest.h>

#include <atomic>
#include <thread>

#include "vault/data/stream_handle.h"
#include "vault/handle/compaction.h"
#include "vault/handle/files.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

TEST_CASE("nobody notices that the pages of his files move") {
  constexpr uint32_t kThreads = 4;
  HandleOwner handle = VaultCreateHandle({.name_case = 1});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  std::string faults[kThreads];
  std::atomic<uint32_t> running = kThreads;
  std::vector<std::thread> threads;
  for (uint32_t number = 0; number < kThreads; ++number)
    threads.emplace_back([&, number] {
      std::string& fault = faults[number];
      auto want = [&fault](int result) {
        if (result != 0 && fault.empty()) fault = "error " + std::to_string(result);
      };
      const std::u16string name(1, static_cast<char16_t>(u'a' + number));
      for (uint32_t i = 0; i < 60 && fault.empty(); ++i) {
        const std::string text(100 + i * 53, static_cast<char>('a' + i % 26));
        std::string found(text.size(), '?');
        size_t count = 0;
        StreamOwner stream;
        want(VaultOpenFileByPath(*handle, name, {.overwrite = true}, &stream));
        if (stream == nullptr) break;
        want(VaultStreamWrite(*stream, text.data(), text.size(), &count));
        if (i % 3 == 0) want(VaultStreamFlush(*stream));
        want(VaultStreamReadAt(*stream, 0, found.data(), found.size(), &count));
        want(VaultStreamClose(std::move(stream)));
        if (found != text && fault.empty()) fault = "other bytes";
      }
      --running;
    });
  int error = 0;
  while (running > 0 && error == 0) {
    bool is_done = false;
    error = VaultCompact(*handle, &is_done);
  }
  for (std::thread& thread : threads) thread.join();
  CHECK(error == 0);
  for (const std::string& fault : faults) CHECK(fault == "");
  CHECK(FindPageFault(*handle) == "");
}

}  // namespace tarn::vault::test
