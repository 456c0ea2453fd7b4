// Many threads work with files of one container: each has its own, and all look at each other's.

#include <doctest/doctest.h>

#include <atomic>
#include <thread>

#include "vault/file_box.h"
#include "vault/paths/files.h"

namespace tarn::vault::test {

// Lets threads work on one container at once and counts what goes wrong in an atomic number, which
// the main thread checks after joining them. One test has a file per thread that others read, one
// has a single file with a place per thread, and one replaces files while their old streams are
// open or closing. What a thread wrote must come back unmixed, and the first test must end with as
// many used pages as it began with.
TEST_CASE("threads write, share, save and delete files at once") {
  constexpr uint32_t kThreads = 8;
  constexpr int kRounds = 40;
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  box.disk->SetFlushTime(std::chrono::microseconds(50));
  for (const char16_t* folder : {u"0", u"1"}) REQUIRE(VaultCreateDirectory(handle, folder, {}) == 0);
  // Used pages with both folders made but no file. The count must come back to this once the
  // threads have deleted their last files.
  const uint32_t empty = box.Counts().total - box.Counts().free;
  std::atomic<int> faults = 0;
  // Each file is full of one byte at any time that it can be seen.
  auto work = [&](uint32_t number) {
    Dice dice(number + 1);
    // Thread 3 gets 1/d, so threads with even numbers meet in folder 0 and those with odd ones in
    // folder 1.
    const auto path = [](uint32_t thread) {
      return std::u16string{char16_t(u'0' + thread % 2), u'/', char16_t(u'a' + thread)};
    };
    for (int round = 0; round < kRounds; ++round) {
      StreamOwner stream;
      size_t count = 0;
      // At least one byte, as the tag below takes the first. The value is the round, so bytes of
      // two rounds mixed in one file would differ.
      const Bytes bytes(1 + dice.Roll(4000), static_cast<uint8_t>(round));
      const SavedTag tags[] = {{.tag = 0x8000, .bytes = std::span(bytes).first(1)}};
      const SavedStream streams[] = {{.name = u"mask", .bytes = bytes}};
      // Refuses readers until the stream is closed, which keeps a half-written file from being
      // seen. The name is free in each round because the one before ended by deleting it.
      faults += VaultOpenFileByPath(
                    handle, path(number),
                    {.rights = {.writes = true, .shares_reading = false}, .made_at_flush = dice.Coin()},
                    &stream) != 0;
      faults += VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) != 0;
      if (dice.Coin()) faults += VaultStreamSave(*stream, tags, streams) != 0;
      faults += VaultStreamClose(std::move(stream)) != 0;

      const int opened = VaultOpenFileEx(handle, path(dice.Roll(kThreads)), {}, {}, &stream);
      if (opened == 0) {
        Bytes found;
        faults += ReadAll(*stream, &found) != 0;
        for (uint8_t byte : found) faults += byte != found[0];
        faults += VaultStreamClose(std::move(stream)) != 0;
      } else {
        // The owner may not have made the file yet, may have deleted it or may still be writing
        // it; another error counts as a fault.
        faults += opened != VaultError::kFileNotFound && opened != VaultError::kSharingViolation;
      }
      int deleted = 0;
      while ((deleted = VaultDeleteFile(handle, path(number))) == VaultError::kSharingViolation)
        std::this_thread::yield();  // somebody reads it
      faults += deleted != 0;
    }
  };
  std::vector<std::thread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
  const BitmapCounts counts = box.Counts();
  CHECK(counts.total - counts.free == empty);
}

TEST_CASE("threads open, write and close one file, and nobody's bytes are lost") {
  constexpr uint32_t kThreads = 4, kRounds = 5000;
  FileBox box(4096);
  StreamOwner first;
  REQUIRE(box.Open(u"file", &first) == 0);
  REQUIRE(VaultStreamClose(std::move(first)) == 0);
  std::atomic<int> faults = 0;
  const auto work = [&](uint32_t place) {
    for (uint32_t round = 1; round <= kRounds; ++round) {
      StreamOwner stream;
      size_t count = 0;
      uint32_t found = 0;
      faults += VaultOpenFileEx(*box.handle, u"file", {.writes = true}, {}, &stream) != 0;
      // The places are 0, 4, 8 and 12, close enough to share a page, so a thread that wrote back
      // an old copy of it would undo its neighbours' numbers. Rounds start at 1, so a read that
      // yields nothing leaves found at 0 and is counted.
      faults += VaultStreamWriteAt(*stream, place, &round, sizeof round, &count) != 0;
      faults += VaultStreamClose(std::move(stream)) != 0;
      faults += VaultOpenFileEx(*box.handle, u"file", {}, {}, &stream) != 0;
      faults += VaultStreamReadAt(*stream, place, &found, sizeof found, &count) != 0;
      faults += found != round;
    }
  };
  std::vector<std::thread> threads;
  for (uint32_t i = 0; i < kThreads; ++i) threads.emplace_back(work, i * sizeof(uint32_t));
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
}

TEST_CASE("threads replace files that are open or being closed, and each keeps its own") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  std::atomic<int> faults = 0;
  const auto work = [&](char16_t own) {
    const std::u16string name(1, own), next{own, u'n'};
    const auto put = [&](const std::u16string& path, uint8_t byte, StreamOwner* stream) {
      const Bytes bytes(2000, byte);
      size_t count = 0;
      // If the open fails, || skips the write, which would have no stream to use.
      faults += VaultOpenFileByPath(handle, path, {}, stream) != 0 ||
                VaultStreamWrite(**stream, bytes.data(), bytes.size(), &count) != 0;
    };
    StreamOwner old, stream;
    put(name, 0, &old);
    for (uint8_t round = 1; round < 100 && faults == 0; ++round) {
      put(next, round, &stream);
      // Takes the replaced one out of the container, unless it was closed before.
      const auto close = [&] { faults += VaultStreamClose(std::move(old)) != 0; };
      std::thread closer;
      // In even rounds the old stream is closed while the move replaces its file, in odd ones only
      // after the move. Either way that is finished before old takes over the new stream at the
      // end of the round.
      if (round % 2 == 0) closer = std::thread(close);
      faults += VaultMoveFile(handle, next, name, true, true) != 0;
      if (closer.joinable())
        closer.join();
      else
        close();
      Bytes found;
      faults += ReadAll(*stream, &found) != 0 || found != Bytes(2000, round);
      old = std::move(stream);
    }
  };
  std::vector<std::thread> threads;
  for (char16_t own = u'a'; own < u'g'; ++own) threads.emplace_back(work, own);
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
  CHECK((VaultGetStateFlags(handle) & kFlagDamaged) == 0);
}

}  // namespace tarn::vault::test
