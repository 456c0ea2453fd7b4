// Eight threads change one folder at once, so that they commit together; the power is cut after every thing that this
// does to the disk. Each thread finds what its calls had reported as done, whatever became of the others' that shared
// their barriers.

#include <doctest/doctest.h>

#include <atomic>
#include <thread>

#include "vault/content_cuts.h"
#include "vault/file_box.h"
#include "vault/paths/files.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kThreads = 8;
constexpr uint32_t kNames = 6;  // of each thread

std::u16string OwnName(uint32_t thread, uint32_t number) {
  // Every third name is so long that it goes on outside its folder's pages.
  const std::u16string filling(number % 3 == 0 ? 40 + 200 * (number % 2) : 0, u'x');
  return u"all/" + std::u16string{char16_t(u'a' + thread), char16_t(u'0' + number)} + filling;
}

// Makes the file, or fills it anew.
int WriteFile(VaultHandle& handle, std::u16string_view path, const Bytes& bytes) {
  StreamOwner stream;
  size_t count = 0;
  int error = VaultOpenFileByPath(handle, path, {.made_at_flush = true}, &stream);
  if (error == VaultError::kNameExists) error = VaultOpenFileEx(handle, path, {.writes = true}, {}, &stream);
  if (error == 0) error = VaultStreamSetSize(*stream, bytes.size());
  if (error == 0) error = VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count);
  return error != 0 ? error : VaultStreamClose(std::move(stream));
}

// What the thread's names stand for. A file is full of one byte at any time. Nobody asks for other threads' names, which
// would have their files made before they are written.
int ReadOwn(VaultHandle& handle, uint32_t thread, std::vector<std::string>* own) {
  own->clear();
  for (uint32_t number = 0; number < kNames; ++number) {
    const std::u16string path = OwnName(thread, number);
    std::string& found = own->emplace_back();
    StreamOwner stream;
    const int error = VaultOpenFileEx(handle, path, {}, {}, &stream);
    if (error == VaultError::kFileNotFound) {
      bool exists = false;
      if (int failed = VaultFileExists(handle, path, false, 0, &exists)) return failed;
      found = exists ? "folder" : "";
      continue;
    }
    Bytes bytes;
    if (error != 0) return error;
    if (int failed = ReadAll(*stream, &bytes)) return failed;
    found = std::to_string(bytes.size()) + " times " + std::to_string(bytes[0]);
    for (uint8_t byte : bytes)
      if (byte != bytes[0]) return VaultError::kCorrupted;
  }
  return 0;
}

// One random operation. Some are given up in the middle of a round, and must take nobody with them.
int Operate(VaultHandle& handle, uint32_t thread, Dice& dice) {
  const std::u16string path = OwnName(thread, dice.Roll(kNames));
  const uint32_t kind = dice.Roll(8);
  int error = 0;
  if (kind < 3) {
    error = WriteFile(handle, path, Bytes(1 + dice.Roll(1500), static_cast<uint8_t>(dice.Roll(256))));
  } else if (kind == 3) {
    error = VaultCreateDirectory(handle, path, {});
  } else if (kind == 4) {
    error = VaultMoveFile(handle, path, OwnName(thread, dice.Roll(kNames)), true, false);
  } else if (kind == 5) {
    const int given_up = VaultChangeTree(handle, [&](VaultTx& tx) {
      uint32_t entry = 0;
      for (const char16_t* name : {u"all/1", u"all/2", u"all/z"})
        if (int failed = VaultCreateEntry(handle, tx, name, {.attributes = 1}, &entry)) return failed;
      return int{VaultError::kInterrupted};
    });
    error = given_up == VaultError::kInterrupted ? 0 : given_up;
  } else {
    error = VaultDeleteFile(handle, path);
  }
  const bool is_refused = error == VaultError::kNameExists || error == VaultError::kFileNotFound;
  return is_refused ? 0 : error;
}

struct Step {
  size_t events = 0;
  std::vector<std::string> own;
};

}  // namespace

TEST_CASE("no power cut loses what one of several threads was told") {
  for (const uint32_t page_size : {512u, 4096u}) {
    CAPTURE(page_size);
    const auto disk = std::make_shared<CrashDisk>();
    HandleOwner handle;
    REQUIRE(FormatOnDisk(disk, page_size, &handle) == 0);
    REQUIRE(VaultCreateDirectory(*handle, u"all", {}) == 0);
    disk->StartLog();
    disk->SetFlushTime(std::chrono::microseconds(300));
    std::vector<Step> steps[kThreads];
    std::atomic<int> faults = 0;
    std::vector<std::thread> threads;
    for (uint32_t thread = 0; thread < kThreads; ++thread)
      threads.emplace_back([&, thread] {
        Dice dice(thread + page_size);
        steps[thread].push_back({0, std::vector<std::string>(kNames)});
        for (int i = 0; i < 12; ++i) {
          faults += Operate(*handle, thread, dice) != 0;
          Step step{disk->EventCount(), {}};
          faults += ReadOwn(*handle, thread, &step.own) != 0;
          steps[thread].push_back(std::move(step));
        }
      });
    for (std::thread& thread : threads) thread.join();
    REQUIRE(faults == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);

    PowerCuts cuts(*disk);
    for (size_t events = 0; events <= disk->log().size(); events += 3) {
      cuts.MoveTo(events);
      CAPTURE(events);
      for (Leftover leftover : {Leftover::kNothing, PowerCuts::SomeSectors(events)}) {
        HandleOwner left;
        REQUIRE(OpenOnDisk(std::make_shared<CrashDisk>(cuts.Image(leftover)), &left) == 0);
        CHECK(FindPageFault(*left) == "");
        for (uint32_t thread = 0; thread < kThreads; ++thread) {
          std::vector<std::string> own;
          REQUIRE(ReadOwn(*left, thread, &own) == 0);
          const std::vector<Step>& done = steps[thread];
          size_t last = 0;
          while (last + 1 < done.size() && done[last + 1].events <= events) ++last;
          CHECK((own == done[last].own || own == done[std::min(last + 1, done.size() - 1)].own));
        }
      }
    }
  }
}

}  // namespace tarn::vault::test
