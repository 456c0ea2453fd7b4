/*
 * Checks opening, reading, writing and seeking through LocalFile, and loading a file in one call
 * with ReadWholeFile. Write and Contents are the two halves of a round trip: one puts known bytes
 * under a name, the other reads them back apart from the LocalFile being tested. A TempFolder is
 * constructed at the start of each case, before a path is used. Failures are checked by their code
 * and by the state they leave behind, either a closed file or an untouched output string.
 */
#include "netlib/base/files/local_file.h"

#include <doctest/doctest.h>

#include <functional>

#include "netlib/base/errors.h"
#include "platform/files/names.h"
#include "platform/files/temp_folder.h"
#include "platform/text/text.h"

using namespace tarn;
using platform::SeekFrom;
using platform::TempFolder;

namespace {

constexpr int kUtf8 = platform::CodePage::kUtf8;

void Write(const char* name, std::string_view contents) {
  LocalFile file;
  REQUIRE(file.Create(name, 0) == 0);
  REQUIRE(file.Write(contents.data(), static_cast<int>(contents.size())) == 0);
}

String Contents(const char* name) {
  String contents;
  CHECK(ReadWholeFile(name, contents) == 0);
  return contents;
}

}  // namespace

TEST_CASE("each way to open a file has its codes and its effect") {
  TempFolder folder;
  LocalFile file;
  struct {
    const char* what;
    std::function<int()> open;
    int without, with_file;
    const char* after;  // the file's contents once "X" was written, where that is allowed
  } cases[] = {
      {"read", [&] { return file.OpenRead(u"C:\\a", 0); }, FileError::kOpenFailed, 0, nullptr},
      {"read from 2", [&] { return file.OpenReadNarrow("C:\\a", 2, kUtf8); }, FileError::kSeekFailed, 0,
       nullptr},
      {"read from -2", [&] { return file.OpenRead(u"C:\\a", -2); }, FileError::kSeekFailed,
       FileError::kSeekFailed, nullptr},
      {"write", [&] { return file.Open(u"C:\\a", 0, false); }, FileError::kCreateFailed, 0, "Xbcd"},
      {"write from 2", [&] { return file.OpenEx("C:\\a", 2, 0, true); }, FileError::kSeekFailed, 0, "abXd"},
      {"create", [&] { return file.Open(u"C:\\a", 0, true); }, 0, 0, "X"},
      {"create new", [&] { return file.CreateNew("C:\\a"); }, 0, FileError::kCreateFailed, nullptr},
      {"add", [&] { return file.OpenForWrite("C:\\a"); }, 0, 0, "abcdX"},
      {"no text", [&] { return file.OpenEx("C:\\\xFF", 0, kUtf8, true); }, Error::kConversionFailed,
       Error::kConversionFailed, nullptr},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    (void)platform::DeleteFile(u"C:\\a");
    // The same open runs twice, first with no file at the path and then over one holding "abcd".
    // The creating rows succeed in this first run, so the file is closed before Write makes it
    // anew.
    CHECK(c.open() == c.without);
    file.Close();
    Write("C:\\a", "abcd");
    CHECK(c.open() == c.with_file);
    // Where X lands shows how the open placed the file: offset 2 gives "abXd", adding gives
    // "abcdX", and creating empties the file first, leaving "X".
    if (c.after) CHECK(file.Write("X", 1) == 0);
    file.Close();
    if (c.after) CHECK(Contents("C:\\a") == c.after);
  }
}

TEST_CASE("a failed read or write closes the file") {
  TempFolder folder;
  Write("C:\\a", "abcdef");
  LocalFile file;
  char buffer[10];
  int read = 0;
  REQUIRE(file.OpenRead(u"C:\\a", 0) == 0);
  CHECK(file.Length() == 6);
  CHECK(file.Read(buffer, 2) == 0);
  CHECK(file.SeekCurrent(1) == 3);
  // Two bytes read and one skipped leave the position at 3, so a request for 10 bytes gets the
  // last 3 and still succeeds.
  CHECK(file.ReadSome(buffer, 10, &read) == 0);
  CHECK(std::string(buffer, read) == "def");
  CHECK(file.Seek(-4, SeekFrom::kEnd) == 2);
  // From position 2 only 4 bytes are left. Unlike ReadSome, Read treats the shortage as an error
  // and closes the file, so the next calls find none open.
  CHECK(file.Read(buffer, 10) == FileError::kTooShort);
  CHECK(file.Read(buffer, 1) == FileError::kNotOpen);
  CHECK(file.Seek(0, SeekFrom::kBegin) == -1);

  // On Linux this device can be opened, but writes to it fail for lack of space.
  REQUIRE(file.Open(u"/dev/full", 0, false) == 0);
  CHECK(file.Write("x", 1) == FileError::kWriteFailed);
  CHECK_FALSE(file.IsOpen());
}

TEST_CASE("a whole file comes by a name in UTF-8") {
  TempFolder folder;
  std::string large(300'000, 'x');
  Write("C:\\\xC3\xBC", large);
  CHECK(Contents("C:\\\xC3\xBC") == large);
  String contents("old");
  CHECK(ReadWholeFile("C:\\none", contents) == FileError::kOpenFailed);
  // A lone FC byte is not valid UTF-8, so the name fails before a file is looked for. Both
  // failures leave the old contents in place.
  CHECK(ReadWholeFile("C:\\\xFC", contents) == Error::kConversionFailed);
  CHECK(contents == "old");
}
