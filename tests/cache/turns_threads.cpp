// A drive on a remote sends large files by turns.
#include <doctest/doctest.h>

#include <semaphore>
#include <string>

#include "remote_drive/turns.h"

TEST_CASE("over a slow line two large files go at once; the next one begins when one of them has ended") {
  constexpr int64_t kPhoto = 3 << 20, kFilm = 1 << 30, kLetter = 10'000;
  std::string sent;
  std::counting_semaphore<> is_sent(0);
  Turns turns([&](const std::string& path) {
    sent += path;
    is_sent.release();
    return 0;
  });
  for (const char* film : {"/film", "/sequel"}) CHECK(turns.Begin(film, 0, kFilm));
  for (const char* photo : {"/a", "/b"}) CHECK(turns.Begin(photo, 0, kPhoto));  // for minutes, else
  for (const char* photo : {"/c", "/d"}) CHECK_FALSE(turns.Begin(photo, 0, kPhoto));
  CHECK_FALSE(turns.Begin("/book", 0, 2 * kPhoto));
  CHECK(turns.Begin("/letter", 0, kLetter));
  CHECK(turns.Begin("/a", kPhoto / 2, kPhoto));  // goes on
  CHECK(turns.IsWaiting("/c"));
  turns.End("/a", false);
  is_sent.acquire();
  CHECK(sent == "/book");  // the last one
  CHECK(turns.Begin("/book", 0, 2 * kPhoto));
  CHECK_FALSE(turns.Begin("/a", 0, kPhoto));
  turns.End("/book", true);  // within seconds: one more
  for (int i = 0; i < 2; ++i) is_sent.acquire();
  CHECK(sent == "/book/a/d");
  CHECK(turns.IsWaiting("/c"));
}
