// Several drives save a document at once on a remote that can't exchange files, as NFS: here a volume.
#include <atomic>
#include <chrono>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "ctlclass/tarn/at_folder.h"
#include "shared/save_lock.h"
#include "shared/whole_files.h"

// Savers that work at once on a mounted volume, and a reader that runs against renames, try to
// catch a moment in which a text is lost or shown under the wrong name. The first two tests gather
// the contents of all files, whatever their names, since a text that can't take the document's
// place has to survive beside it. The last one looks at a single name again and again while files
// change places.
TEST_CASE("of those who save at once nobody replaces what he hasn't seen") {
  constexpr int kSavers = 3, kRounds = 30;
  AtFolder volume;
  // Where no volume can be mounted the test ends here without having checked anything.
  if (!volume.Mount()) return;
  const Beneath remote(volume.at.c_str());
  for (int round = 0; round < kRounds; ++round) {
    const std::string document = "/letter" + std::to_string(round);
    std::ofstream(volume.at + document) << "start";
    struct stat first;
    REQUIRE(remote.GetStatus(document, &first) == 0);
    std::atomic<int> ready{0};
    std::vector<std::jthread> savers;
    for (int i = 0; i < kSavers; ++i)
      savers.emplace_back([&, i] {
        WholeFiles files(remote, std::to_string(i));
        const std::string text = "text " + std::to_string(i);
        // All savers claim to know the same first version, so whoever replaces it second finds one
        // that he hasn't seen.
        KnownVersions known{VersionOf(first), VersionOf(first)};
        CHECK(files.Send(document, 0, text.data(), std::ssize(text)) == 0);
        CHECK(files.Complete(document, first, &known) == 0);
        // A barrier: nobody goes on to Replace until all three have got this far, which makes them
        // meet there.
        for (++ready; ready < kSavers;) std::this_thread::yield();
        CHECK(files.Replace(document, known) == 0);
      });
    // Destroying a jthread joins it, so the volume is listed only after all savers have finished.
    savers.clear();
    std::string all;
    for (const std::string& name : remote.List("/"))
      if (("/" + name).starts_with(document)) all += ReadAll(volume.at + "/" + name);
    for (int i = 0; i < kSavers; ++i) CHECK(all.find("text " + std::to_string(i)) != std::string::npos);
    for (const std::string& name : remote.List("/")) std::filesystem::remove(volume.at + "/" + name);
  }
}

TEST_CASE("who renames a document and saves it anew lets a colleague finish who has looked at it before") {
  AtFolder volume;
  if (!volume.Mount()) return;
  const Beneath remote(volume.at.c_str());
  for (const char* name : {"/letter", "/theirs"}) std::ofstream(volume.at + name) << name;
  // The colleague holds the lock on the name while the document is moved away, so the saver finds
  // no document but must not yet put his own there.
  std::optional<SaveLock> theirs(std::in_place, remote.Root(), "letter");
  REQUIRE(theirs->Take() == 0);
  REQUIRE(RenameKnown(remote.Root(), "letter", remote.Find("/letter~"), {}) == 0);
  std::jthread saver([&] {
    WholeFiles files(remote);
    KnownVersions none;
    CHECK(files.Send("/letter", 0, "ours", 4) == 0);
    CHECK(files.Replace("/letter", none) == 0);
  });
  // Gives the saver time to reach the lock. Then the colleague's text appears under the name for
  // which the saver knows no version, and only after that is the lock released.
  std::this_thread::sleep_for(std::chrono::milliseconds(500));
  std::filesystem::rename(volume.at + "/theirs", volume.at + "/letter");
  theirs.reset();
  saver.join();
  std::string all;
  for (const std::string& name : remote.List("/")) all += ReadAll(volume.at + "/" + name) + " ";
  // Three texts must be left: the renamed document, the colleague's and the saver's.
  for (const char* text : {"ours ", "/theirs ", "/letter "}) CHECK(all.find(text) != std::string::npos);
}

TEST_CASE("who reads a document while it replaces a secret one never finds that by its name") {
  constexpr int kRounds = 300;
  const tarn::platform::TempFolder folder;
  const Beneath files(folder.Host().c_str());
  std::atomic<bool> is_over = false;
  std::atomic<int> secrets = 0;
  std::jthread reader([&] {
    while (!is_over) secrets += ReadAll(folder.Host("letter")) == "secret";
  });
  for (int i = 0; i < kRounds; ++i) {
    // Without this the stream below would empty and refill the file that was "letter" in the round
    // before. A reader who had opened it by that name would then see the secret in it.
    std::filesystem::remove(folder.Host("secret"));  // the reader may have this one open
    std::ofstream(folder.Host("secret")) << "secret";
    std::ofstream(folder.Host("new")) << "for all";
    std::filesystem::rename(folder.Host("new"), folder.Host("letter"));
    struct stat replaced;
    REQUIRE(files.GetStatus("/secret", &replaced) == 0);
    const KnownVersions known{VersionOf(replaced), VersionOf(replaced)};
    REQUIRE(RenameKnown(files.Root(), "letter", files.Find("/secret"), known) == 0);
  }
  is_over = true;
  CHECK(secrets == 0);
  CHECK(ReadAll(folder.Host("secret")) == "for all");
  // Only "secret" is left: the document has moved there, and neither the replaced file nor
  // anything of the exchange remains.
  CHECK(files.List("/").size() == 1);
}
