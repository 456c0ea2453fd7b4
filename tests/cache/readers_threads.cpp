// Others save a document on the remote of a drive while somebody here reads it.
#include <doctest/doctest.h>

#include <atomic>
#include <filesystem>
#include <fstream>
#include <thread>

#include "platform/files/temp_folder.h"
#include "remote_drive/comparison.h"

namespace {

// Too short ones only let a fault pass.
void Pause() {
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
}

}  // namespace

// The reader thread holds the letter open from the main thread's Open until its own Close, so the
// size it takes after its pause has to be the older one's 5 bytes, although the comparison has
// started meanwhile.
TEST_CASE("what others save waits for who has just opened the document, and who opens it next for that") {
  const std::string letter = "/letter", older = "older", newer = "newer, and longer";
  const tarn::platform::TempFolder folder, place;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(place.Host("names/letter")) << older;
  std::ofstream(folder.Host("letter")) << newer;
  Remote remote(folder.Host().c_str(), place.Host(), false, 0);
  remote.Find();
  LocalFiles files(
      place.Host(), [](int64_t, int32_t, int32_t, int64_t*, int32_t*) { return 0; }, 0);
  REQUIRE(files.Start(true) == "");
  const auto size = [&] {
    struct stat here;
    return files.Look(letter, &here) == 0 ? here.st_size : -1;
  };

  ExchangedFiles exchanged(files);
  Holders holders("", remote, files);
  News news;
  NameGate gate, writing;
  Readers readers(std::chrono::hours(1));
  std::jthread next;
  std::atomic<bool> is_open = false;
  // Called while the exchange of the letter is under way. Whoever opens it from here on must still
  // be waiting after the pause.
  const auto changed = [&](const std::string& path, ino_t, ino_t) {
    if (path != letter) return;
    next = std::jthread([&] {
      readers.Open(letter);
      is_open = true;
    });
    Pause();
    CHECK_FALSE(is_open);
  };
  Comparison comparison(remote, files, exchanged, holders, news, gate, writing, readers, nullptr, changed);
  const SteadyPaths::Opening opening(files.steady(), letter), other(files.steady(), "/other");
  readers.Open(letter);
  // Needs no atomic: it is looked at only after the reader has been joined.
  int64_t size_when_read = 0;
  std::jthread reader([&] {
    Pause();
    size_when_read = size();
    readers.Close(letter);
  });
  comparison.Start();
  reader.join();
  CHECK(size_when_read == std::ssize(older));
  CHECK(size() == std::ssize(newer));
  CHECK(opening.IsExchanged());  // its system has heard the older one's size
  CHECK_FALSE(other.IsExchanged());
  // Must come before the end of the scope, as is_open is declared after this thread and so is
  // destroyed before it.
  next.join();
  CHECK(files.cache().Close() == "");

  // With no patience at all, the exchange has to go ahead although nobody closes the letter. If it
  // waited for that, the test would never end.
  Readers impatient(std::chrono::seconds(0));
  impatient.Open(letter);
  const Readers::Exchange exchange(impatient, letter);  // he may have it open all day
}
