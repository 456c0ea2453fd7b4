// Many threads use one storage as applications do, while its container makes itself shorter again and again.

#include <doctest/doctest.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "platform/files/temp_folder.h"
#include "vault/storage/vault_storage.h"

namespace tarn::vault::test {

// Puts one VaultStorage under several threads at once and then looks for errors, leftovers and
// damage. In the first two tests each thread works in a folder of its own, so every call has a
// known result although the container and its pages are shared; the threads only count faults, and
// the main thread judges them after joining. The last test lets streams be destroyed while Close
// is ending them.
TEST_CASE("threads search, copy, tag and delete in one storage") {
  constexpr int kThreads = 5;
  // More than ten, so that the last rounds also search for a number that isn't there.
  constexpr int kRounds = 12;
  platform::TempFolder folder;
  std::filesystem::create_directories(folder.Host("in/sub"));
  for (const char* name : {"in/one", "in/sub/two"})
    std::ofstream(folder.Host(name)) << std::string(9000, 'x');
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  storage.Set<&StorageSettings::page_size>(512u);
  storage.Set<&StorageSettings::update_access_time>(true);
  // Compaction runs by itself during the work, so entries and pages move while other threads use
  // them.
  REQUIRE(storage.SetAutoCompaction(25, 1) == 0);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);

  std::atomic<int> faults = 0;
  const auto work = [&](int number) {
    const auto want = [&](int error) { faults += error != 0; };
    const std::u16string own = std::u16string(u"\\") + static_cast<char16_t>(u'a' + number);
    const std::u16string out = folder.Wide("out") + static_cast<char16_t>(u'a' + number);
    for (int round = 0; round < kRounds; ++round) {
      want(storage.CreateDirectory(own, false));
      want(storage.ImportFolder(folder.Wide("in"), own, {}));
      want(storage.SetFileTagAsNumber(own + u"\\one", u"round", round));
      VaultFindState found;
      bool is_found = false;
      // Searches for the last digit only: round 3 finds its file by 3, but round 11 asks for 1
      // while the value is 11, and must find nothing.
      want(storage.FindFirstEx(own, u"round = " + std::u16string(1, static_cast<char16_t>(u'0' + round % 10)),
                               FindFlag::kSizes, &found, &is_found));
      faults += is_found != (round < 10) || (is_found && found.data.size != 9000);
      // Ends the search. One that still stood in the folder would make the deletion below fail
      // with a sharing violation.
      found = {};
      // Others come and go meanwhile.
      want(storage.FindFirst(u"\\*", kAnyAttributes, FindFlag::kTimes, &found, &is_found));
      while (is_found) want(storage.FindNext(&found, &is_found));
      found = {};
      // The target outlives the round, so later rounds have to replace the files of earlier ones.
      want(storage.ExportFolder(own, out, {.flags = CopyFlag::kTree | CopyFlag::kReplace}));
      want(storage.MoveFile(own + u"\\one", own + u"\\sub\\one", false));
      VaultSpace space;
      want(storage.QuerySpace(true, &space));
      // Files come before the folder that holds them, since a folder must be empty to be deleted.
      // The last name is the thread's own folder, which the next round makes anew.
      for (const char16_t* name : {u"\\sub\\one", u"\\sub\\two", u"\\sub", u""}) {
        int deleted = 0;
        // Only a sharing violation is tried again, as another thread's search of the root can
        // cause it at any time. Other errors end the loop and are counted.
        while ((deleted = storage.DeleteFile(own + name)) == VaultError::kSharingViolation)
          std::this_thread::yield();  // somebody's search is there
        want(deleted);
      }
    }
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
  VaultFindState found;
  bool is_found = true;
  CHECK(storage.FindFirst(u"\\*", kAnyAttributes, 0, &found, &is_found) == 0);
  CHECK(!is_found);
  CHECK(storage.Close() == 0);
}

TEST_CASE("threads make and delete files in large pages, of which free ones give back room") {
  constexpr int kThreads = 8, kRounds = 100;
  platform::TempFolder folder;
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  storage.Set<&StorageSettings::page_size>(65536u);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  std::atomic<int> faults = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i)
    threads.emplace_back([&, own = std::u16string(u"\\") + static_cast<char16_t>(u'a' + i)] {
      const uint8_t tag[8] = {};
      for (int round = 0; round < kRounds; ++round) {
        faults += storage.CreateDirectory(own, false) != 0;
        std::unique_ptr<VaultStream> file;
        faults += storage.OpenFile(own + u"\\file", {}, &file) != 0;
        // The file is closed before it is tagged and deleted.
        file.reset();
        faults += storage.SetFileTag(own + u"\\file", 1, tag) != 0;
        faults += storage.DeleteFile(own + u"\\file") != 0;
        faults += storage.DeleteFile(own) != 0;
      }
    });
  for (std::thread& thread : threads) thread.join();
  CHECK(faults == 0);
  REQUIRE(storage.Close() == 0);
  // Starts as true, so the check proves that the repair ran and found nothing to mend after 800
  // rounds in all.
  bool has_mended = true;
  CHECK(storage.CheckAndRepair(0, &has_mended) == 0);
  CHECK(!has_mended);
}

TEST_CASE("streams end while their storage is being closed") {
  platform::TempFolder folder;
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  for (int round = 0; round < 30; ++round) {
    // The first round makes the container; the later ones find it with the files already in it.
    REQUIRE(storage.Open(StorageMode::kOpenAlways, Journaling::kOff) == 0);
    std::vector<std::unique_ptr<VaultStream>> streams(20);
    for (size_t i = 0; i < streams.size(); ++i)
      REQUIRE(storage.OpenFile(u"\\" + std::u16string(i + 1, u'f'), {}, &streams[i]) == 0);
    // Either thread may reach a stream first: the destructor here, or Close, which ends the
    // streams that are still open.
    std::thread user([&streams] { streams.clear(); });
    CHECK(storage.Close() == 0);
    // The thread uses streams by reference, so it must finish before they go out of scope.
    user.join();
  }
}

}  // namespace tarn::vault::test
