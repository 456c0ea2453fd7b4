// A container that shrinks again and again while it is used.

#include <doctest/doctest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "vault/data/stream_handle.h"
#include "vault/file_box.h"
#include "vault/handle/auto_compaction.h"
#include "vault/handle/compaction.h"
#include "vault/handle/options.h"
#include "vault/paths/files.h"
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

TEST_CASE("who reads a file again and again gets it whole, while it is rewritten and its pages move") {
  constexpr uint32_t kReaders = 3;
  constexpr int kRounds = 20;
  constexpr uint32_t kPageSize = 16384;
  constexpr size_t kSize = 12 * kPageSize;
  FileBox box(kPageSize);
  VaultHandle& handle = *box.handle;
  box.disk->SetReadTime(std::chrono::microseconds(50));
  box.disk->SetFlushTime(std::chrono::microseconds(1000));
  REQUIRE(VaultSetPageCacheSize(handle, 8 * kPageSize) == 0);  // the data has to come from the disk
  std::atomic<bool> is_over = false;
  std::atomic<int> faults = 0, reads = 0;
  std::vector<std::thread> threads;
  for (uint32_t number = 0; number < kReaders; ++number)
    threads.emplace_back([&, number] {
      StreamOwner stream;
      faults += box.Open(std::u16string(1, static_cast<char16_t>(u'a' + number % 2)), &stream) != 0;
      Bytes bytes(kSize);
      size_t count = 0;
      while (!is_over) {
        const int error = VaultStreamReadAt(*stream, 0, bytes.data(), bytes.size(), &count);
        if (error == VaultError::kSeekBeyondEnd) continue;  // nobody has written it yet
        faults += error != 0 || count != kSize;
        faults += std::ranges::count(bytes, bytes[0]) != std::ssize(bytes);
        ++reads;
      }
    });
  // Space becomes free in front of them all the time.
  for (int round = 0; round < kRounds && faults == 0; ++round) {
    StreamOwner stream;
    size_t count = 0;
    const Bytes bytes(kSize, static_cast<uint8_t>(round));
    for (const char16_t* name : {u"gap", round % 2 == 0 ? u"a" : u"b"}) {
      faults += box.Open(name, &stream) != 0;
      Bytes found(kSize);
      for (int i = 0; i < 2; ++i) (void)VaultStreamReadAt(*stream, 0, found.data(), found.size(), &count);
      faults += VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) != 0;
      faults += VaultStreamFlush(*stream) != 0;
      faults += VaultStreamReadAt(*stream, 0, found.data(), found.size(), &count) != 0 || found != bytes;
      faults += VaultStreamClose(std::move(stream)) != 0;
    }
    faults += box.Delete(u"gap") != 0;
    const int enough = reads + (round > 1 ? 10 : 0);
    while (reads < enough && faults == 0) std::this_thread::yield();
    for (bool is_done = false; !is_done && faults == 0;) faults += VaultCompact(handle, &is_done) != 0;
  }
  is_over = true;
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
}

TEST_CASE("what is deleted while a container makes itself shorter is given back, too") {
  constexpr uint32_t kPageSize = 512;
  constexpr uint32_t kThreads = 2;
  constexpr uint32_t kFiles = 8;
  constexpr uint32_t kWithoutFiles = 150;  // pages: from fewer free ones it gives nothing back
  const Bytes bytes(200 * kPageSize);
  const auto name = [](uint32_t number) { return std::u16string(1, static_cast<char16_t>(u'a' + number)); };
  for (uint32_t round = 0; round < 10; ++round) {
    CAPTURE(round);
    FileBox box(kPageSize);
    REQUIRE(VaultSetCompactDelay(*box.handle, 1) == 0);
    for (uint32_t i = 0; i < kFiles; ++i) {
      StreamOwner stream;
      size_t count = 0;
      REQUIRE(box.Open(name(i), &stream) == 0);
      REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) == 0);
      REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    }
    box.disk->SetFlushTime(std::chrono::microseconds(300));
    std::atomic<int> faults = 0;
    std::vector<std::thread> threads;
    for (uint32_t number = 0; number < kThreads; ++number)
      threads.emplace_back([&, number] {
        Dice dice(round * kThreads + number);
        for (uint32_t i = number; i < kFiles; i += kThreads) {
          std::this_thread::sleep_for(std::chrono::microseconds(dice.Roll(6000)));
          faults += box.Delete(name(i)) != 0;
          if (round % 2 == 1) faults += VaultFinishCommits(*box.handle) != 0;  // stops who moves pages
        }
      });
    for (std::thread& thread : threads) thread.join();
    CHECK(faults == 0);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (box.disk->Size() > kWithoutFiles * kPageSize && std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    REQUIRE(box.disk->Size() <= kWithoutFiles * kPageSize);
  }
}

}  // namespace tarn::vault::test
