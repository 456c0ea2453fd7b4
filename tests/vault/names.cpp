// Paths, masks, texts, dates and attributes, as containers have them.

#include <doctest/doctest.h>

#include <chrono>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/base/text.h"
#include "vault/errors.h"

namespace tarn::vault::test {

TEST_CASE("a path becomes one way of writing it") {
  constexpr int kPathError = VaultError::kPathNotFound;
  struct {
    std::u16string path;
    int result;
    std::u16string normal;
  } cases[] = {
      {u"a/./b", 0, u"\\a\\b"},
      {u"a/b/..", 0, u"\\a"},
      {u"//a\\\\b/", 0, u"\\a\\b"},
      {u"..", kPathError, u""},
      {u"a/../..", kPathError, u""},
      {u"dir/file:str", 0, u"\\dir\\file:str"},
      {u"file::x", VaultError::kInvalidName, u""},
      {u"dir/:x", VaultError::kInvalidName, u""},
      {u"file:", kPathError, u""},
      {u"file:/x", kPathError, u""},
  };
  for (const auto& row : cases) {
    CAPTURE(VaultWideToUtf8(row.path));
    std::u16string normal;
    CHECK(VaultNormalizePath(u'\\', &normal, row.path, kPathError) == row.result);
    if (row.result == 0) CHECK(normal == row.normal);
  }
  std::u16string joined;
  REQUIRE(VaultJoinPath(u'/', {.base = u"x\\y", .path = u"../f", .stream = u"s"}, kPathError, &joined) == 0);
  CHECK(joined == u"/x/f:s");
  REQUIRE(VaultJoinPath(u'/', {.base = u"x", .path = u"\\f", .stream = {}}, kPathError, &joined) == 0);
  CHECK(joined == u"/f");
}

TEST_CASE("a mask picks names as a search shows them") {
  struct {
    std::u16string mask;
    std::u16string name;
    bool matches;
  } cases[] = {
      {u"*.*", u"name", true},         {u"abc.", u"abc", true},  {u"*.txt", u"txt", false},
      {u"*ab", u"xxab", true},         {u"*aab", u"aaab", true}, {u"A?C", u"abc", true},
      {u"*00.dat", u"1000.dat", true}, {u"a?c", u"ac", false},
  };
  for (const auto& row : cases) {
    CAPTURE(VaultWideToUtf8(row.mask));
    CHECK(VaultMatchMask(row.name, row.mask, false) == row.matches);
  }
}

TEST_CASE("texts go to UTF-8 and back, whatever is in them") {
  const std::u16string text = u"a\u00FC\u20AC\U0001F600" + std::u16string(1, char16_t{0xD800});
  const std::string bytes = VaultWideToUtf8(text);
  CHECK(bytes == "a\xC3\xBC\xE2\x82\xAC\xF0\x9F\x98\x80\xED\xA0\x80");
  CHECK(VaultUtf8ToWide(bytes) == text);
  CHECK(VaultUtf8ToWide("\xFC\x80") == std::u16string(1, u'\0'));  // cut short: what is there counts

  size_t size = 0;
  REQUIRE(VaultWideToUtf8(text, nullptr, &size) == 0);
  CHECK(size == bytes.size() + 1);
  char buffer[] = "------";
  size = 5;  // the third character needs one more
  REQUIRE(VaultWideToUtf8(text, buffer, &size) == 0);
  CHECK(std::string(buffer) == "a\xC3\xBC---");
  size = 0;
  CHECK(VaultWideToUtf8(text, buffer, &size) == VaultError::kInvalidParameter);
}

TEST_CASE("every day of the calendar has its time") {
  uint64_t time = 0;
  uint64_t expected = 0;
  constexpr uint64_t kDay = 864000000000;
  for (std::chrono::sys_days day = std::chrono::year{1601} / 1 / 1; day <= std::chrono::year{9999} / 12 / 31;
       day += std::chrono::days{1}, expected += kDay) {
    const std::chrono::year_month_day date{day};
    const uint32_t year = static_cast<uint32_t>(int{date.year()});
    const bool encoded = VaultEncodeDate(year, unsigned{date.month()}, unsigned{date.day()}, &time);
    const VaultDateTime fields = VaultDecodeDateTime(expected);
    if (!encoded || time != expected || fields.year != year || fields.day != unsigned{date.day()}) {
      CAPTURE(expected);
      FAIL("a day is wrong");
    }
  }
  CHECK_FALSE(VaultEncodeDate(1900, 2, 29, &time));
  CHECK(time == kNoTime);
  CHECK_FALSE(VaultEncodeDate(10000, 1, 1, &time));
  CHECK_FALSE(VaultEncodeDate(1600, 12, 31, &time));
  const VaultDateTime moment{2024, 2, 29, 23, 59, 58, 999, 7};
  REQUIRE(VaultEncodeDateTime(moment, &time));
  CHECK(VaultDecodeDateTime(time) == moment);
}

TEST_CASE("attributes of entries and files outside") {
  CHECK(VaultMapAttributes(EntryAttribute::kReadOnly | EntryAttribute::kHidden) == 0x3);
  CHECK(VaultMapAttributes(EntryAttribute::kFile) == 0x80);
  CHECK(VaultAttributesFromWindows(0x10 | 0x800) == EntryAttribute::kDirectory);
  CHECK(VaultAttributesFromWindows(0x20) == (EntryAttribute::kArchive | EntryAttribute::kFile));
}

TEST_CASE("folders along a path are made from the top") {
  struct {
    std::u16string path;
    std::vector<std::u16string> made;
  } cases[] = {
      {u"C:\\a\\b/c", {u"C:\\a", u"C:\\a\\b", u"C:\\a\\b/c"}},
      {u"\\\\server\\share\\a", {u"\\\\server\\share", u"\\\\server\\share\\a"}},
      {u"a\\", {u"a"}},
  };
  for (const auto& row : cases) {
    std::vector<std::u16string> made;
    CHECK(VaultCreateDirectoryPath(row.path, [&made](const std::u16string& name) {
            made.push_back(name);
            return 0;
          }) == 0);
    CHECK(made == row.made);
  }
  CHECK(VaultCreateDirectoryPath(u"") == VaultError::kInvalidParameter);

  platform::TempFolder folder;
  REQUIRE(VaultCreateDirectoryPath(u"C:\\a\\b") == 0);
  REQUIRE(VaultCreateDirectoryPath(u"C:\\a\\c") == 0);
  OsFindOwner search;
  REQUIRE(VaultOsFindFirst(u"C:\\a\\*", &search) == 0);
  std::u16string names;
  for (VaultOsEntry entry; VaultOsFindNext(*search, &entry) == 0 && !entry.name.empty();) {
    names += entry.name + u" ";
    CHECK(entry.attributes == EntryAttribute::kDirectory);
    CHECK(entry.mode == (0777 | 0x4000));
  }
  CHECK(names == u"b c ");
  REQUIRE(VaultOsFindFirst(u"C:\\a\\x*", &search) == 0);
  CHECK(search == nullptr);
  CHECK(VaultOsFindFirst(u"C:\\x\\*", &search) == platform::SystemError::kPathNotFound);
}

}  // namespace tarn::vault::test
