/*
 * Checks with tables how a volume's path with backslashes is split into a path with slashes and a
 * stream's name, and how a folder and a name are joined. The results start as "-", so the refused
 * cases also show that nothing was written to them.
 */
#include <doctest/doctest.h>

#include "ctlclass/fuse/fuse_paths.h"
#include "platform/errors.h"

using namespace tarn;
using platform::SystemError;

namespace {

// Cuts each unit to a char, which is enough for the ASCII paths here.
std::string Narrow(const std::u16string& text) {
  return std::string(text.begin(), text.end());
}

}  // namespace

TEST_CASE("a volume's path is taken apart") {
  struct {
    const char16_t* path;
    int error;
    const char* file;
    const char* stream;
  } cases[] = {
      {u"\\a\\b", 0, "/a/b", ""},
      {u"\\", 0, "/", ""},
      {u"\\a:s", 0, "/a", "s"},
      {u"\\a:", SystemError::kInvalidName, "-", "-"},
      {u"\\a:s:t", SystemError::kInvalidName, "-", "-"},
      {u":s", SystemError::kInvalidName, "-", "-"},
      {u"", SystemError::kInvalidName, "-", "-"},
  };
  for (auto& c : cases) {
    CAPTURE(Narrow(c.path));
    std::u16string file = u"-", stream = u"-";
    CHECK(SplitPathAndStream(c.path, &file, &stream) == c.error);
    CHECK(Narrow(file) == c.file);
    CHECK(Narrow(stream) == c.stream);
  }
}

TEST_CASE("a folder and a name become a path") {
  // A missing name leaves the folder with a slash at its end, "/d/", while an empty one is an
  // error.
  struct {
    const char16_t* parent;
    std::optional<std::u16string_view> name;
    int error;
    const char* path;
  } cases[] = {
      {u"\\", u"a", 0, "/a"},
      {u"\\d", u"*.txt", 0, "/d/*.txt"},
      {u"\\d", std::nullopt, 0, "/d/"},
      {u"", u"a\\b", 0, "a/b"},
      {u"\\d", u"", SystemError::kInvalidName, "-"},
      {u"C:\\", u"a", SystemError::kInvalidName, "-"},
  };
  for (auto& c : cases) {
    CAPTURE(Narrow(c.parent));
    std::u16string path = u"-";
    CHECK(ConvertPathPart(c.parent, c.name, &path) == c.error);
    CHECK(Narrow(path) == c.path);
  }
  // The root already ends in a slash and gets no second one.
  CHECK(Narrow(FusePathJoin(u"/", u"a")) == "/a");
  CHECK(Narrow(FusePathJoin(u"/d", u"a")) == "/d/a");
}
