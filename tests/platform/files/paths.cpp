/*
 * Checks how names in the style of Windows become paths of the host, and how they are made full
 * without "." and "..". HostPath looks up how existing entries are really spelled, so its test
 * makes some first; GetFullPathName is checked without any.
 */
#include "platform/files/paths.h"

#include <doctest/doctest.h>

#include <fstream>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"

using namespace tarn::platform;

namespace {

std::string Utf8(const std::u16string& text) {
  std::u8string bytes = std::filesystem::path(text).u8string();
  return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST_CASE("a name leads to its place on the host") {
  TempFolder folder;
  std::filesystem::create_directories(folder.Host("Data/Sub"));
  std::ofstream(folder.Host("Data/Sub/Report.txt")) << "x";
  std::ofstream(folder.Host("data.txt")) << "x";
  std::ofstream(folder.Host("DATA.TXT")) << "x";

  const std::string root = folder.Host();
  // Each part takes the spelling found on the host, until one is missing; the rest stays as
  // written. So "data" becomes "Data", but "none\Sub" is kept. ".." stops at the root of the
  // drive.
  struct {
    const char16_t* name;
    std::string path;
  } cases[] = {
      {u"/etc/passwd", "/etc/passwd"},
      {u"\\etc\\passwd", "/etc/passwd"},
      {u"\\\\?\\/etc/passwd", "/etc/passwd"},
      {u"a\\b/c", "a/b/c"},
      {u"C:\\Data\\Sub\\Report.txt", root + "Data/Sub/Report.txt"},
      {u"c:/data/SUB/report.TXT", root + "Data/Sub/Report.txt"},
      {u"\\??\\C:\\DATA\\new Name", root + "Data/new Name"},
      {u"C:\\data\\none\\Sub", root + "Data/none/Sub"},
      {u"C:\\data.txt", root + "data.txt"},  // as written comes first
      {u"C:\\Data\\..\\..\\..\\etc", root + "etc"},
  };
  for (auto& c : cases) {
    CAPTURE(c.path);
    std::string path;
    CHECK(HostPath(c.name, &path) == 0);
    CHECK(path == c.path);
  }
  std::string path = "untouched";
  CHECK(HostPath(u"Q:\\a", &path) == SystemError::kInvalidDrive);
  CHECK(HostPath(u"", &path) == SystemError::kPathNotFound);
  // 0xD800 is the first half of a pair whose second half is missing, so it has no form in UTF-8.
  const char16_t lone_surrogate[] = {u'/', 0xD800, 0};
  CHECK(HostPath(lone_surrogate, &path) == SystemError::kInvalidName);
  CHECK(path == "untouched");
}

TEST_CASE("a full path keeps the form of the name") {
  std::string current = std::filesystem::current_path().string();
  // Drive names get backslashes and others slashes, whichever were written. A closing separator
  // stays: "/a//b/../c/" becomes "/a/c/".
  struct {
    const char16_t* name;
    std::string full;
  } cases[] = {
      {u"C:/a/./b/../c", "C:\\a\\c"},
      {u"c:", "c:\\"},
      {u"C:\\..\\a\\", "C:\\a\\"},
      {u"\\\\?\\C:\\a\\..\\b", "\\\\?\\C:\\b"},
      {u"/a//b/../c/", "/a/c/"},
      {u"\\\\a\\b", "\\a\\b"},
      {u"/..", "/"},
      {u"x\\..\\y", current + "/y"},
  };
  for (auto& c : cases) {
    CAPTURE(c.full);
    std::u16string full;
    CHECK(GetFullPathName(c.name, &full) == 0);
    CHECK(Utf8(full) == c.full);
  }
}
