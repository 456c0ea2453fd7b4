// Queries: what they compute, which are refused, and what they find in a container.

#include <doctest/doctest.h>

#include "vault/base/dates.h"
#include "vault/errors.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"
#include "vault/paths/paths.h"
#include "vault/paths/tags.h"
#include "vault/search/query.h"

namespace tarn::vault::test {

namespace {

std::string Narrow(const std::u16string& text) {
  return {text.begin(), text.end()};
}

std::u16string Wide(std::string_view text) {
  return {text.begin(), text.end()};
}

// The value with its type: 'text', 5, True, 2021-1-31 10:00, NULL; or the error.
std::string Show(const VaultValue& value) {
  if (const auto* time = std::get_if<QueryTime>(&value)) {
    const VaultDateTime at = VaultDecodeDateTime(time->units);
    std::string shown;
    for (uint32_t part : {at.year, at.month, at.day, at.hour, at.minute, at.second, at.millisecond})
      shown += std::to_string(part) + " ";
    return shown;
  }
  std::u16string text;
  REQUIRE(VaultValueToString(value, &text) == 0);
  return std::holds_alternative<std::u16string>(value) ? "'" + Narrow(text) + "'" : Narrow(text);
}

std::string Compute(std::string_view text) {
  VaultQuery query;
  const int error = VaultQueryParse(Wide(text), &query);
  if (error != 0) return "error " + std::to_string(error);
  return query.nodes.back().is_constant ? Show(query.nodes.back().value) : "open";
}

const std::string kRefused = "error -24";

// A container with a few entries, and the names that a query selects in it.
class SearchBox {
 public:
  SearchBox() : owner_(VaultCreateHandle({.separator = u'/'})) {
    REQUIRE(VaultUseMemoryIo(*owner_, 512) == 0);
    REQUIRE(VaultFormat(*owner_, {.page_size = 512}) == 0);
    REQUIRE(VaultCreateDirectories(*owner_, u"/docs/old", {}) == 0);
    REQUIRE(VaultCreateLink(*owner_, u"/docs/link", u"../there", {}) == 0);
    Write(u"/docs/a_1.txt", 10);
    Write(u"/docs/ab.TXT", 2000);
    Write(u"/docs/old/banana", 99);
  }

  void Write(std::u16string_view path, size_t size) {
    StreamOwner stream;
    REQUIRE(VaultOpenFileByPath(*owner_, path, {}, &stream) == 0);
    const std::vector<uint8_t> bytes(size, 'x');
    size_t written = 0;
    REQUIRE(VaultStreamWriteAt(*stream, 0, bytes.data(), size, &written) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  }

  std::string Find(std::string_view query, uint32_t flags = FindFlag::kRecursive) {
    VaultFindState found;
    std::string names;
    int error = VaultFindFirstEx(*owner_, u"/docs", Wide(query), flags, &found);
    for (; error == 0; error = VaultFindNext(*owner_, &found)) names += Narrow(found.data.name) + " ";
    return error == VaultError::kNoMoreFiles ? names : "error " + std::to_string(error);
  }

  VaultHandle& handle() { return *owner_; }

 private:
  HandleOwner owner_;
};

}  // namespace

TEST_CASE("a query computes what its operators say, by their precedence") {
  const struct {
    const char* query;
    std::string result;
  } cases[] = {
      {"1 + 2 * 3 - 4 - 5", "-2"},
      {"(1 + 2) * 3", "9"},
      {"-7 / 2", "-3"},
      {"1 = 2 or 3 = 3 and 4 > 5", "False"},
      {"True and not False", "True"},
      {"~5 & 7", "2"},
      {"007 + ' 12 '", "19"},
      {"99999999999999999999", "9223372036854775807"},
      {"(-9223372036854775807 - 1) / -1", "-9223372036854775808"},
      {"'a' + 5", "'a5'"},
      {"5 + 'a'", "'5a'"},
      {"True + ' it is'", "'True it is'"},
      {"\"it's\"", "'it's'"},
      {"'10' > 9", "False"},
      {"10 > '9'", "True"},
      {"1 + NULL", "NULL"},
      {"NULL = NULL", "NULL"},
      {"NULL is NULL", "True"},
      {"True isnot False", "True"},
      {"5 is   not null", "True"},
      {"IsNull(NULL)", "True"},
      {"IsNotNull(NULL)", "False"},
      {"Min(5, NULL)", "NULL"},
      {"Min(NULL, 5)", "5"},
      {"max('b', 'a')", "'b'"},
      {"Min(1 + 1, (3))", "2"},
      {"D'2021-01-31' + 1", "2021 2 1 0 0 0 0 "},
      {"1 + d'2021-01-31'", "2021 2 1 0 0 0 0 "},
      {"D'2021-3-4 7'", "2021 3 4 7 0 0 0 "},
      {"D'20210304T102030.250'", "2021 3 4 10 20 30 250 "},
      {"D'2021-01-31T23:00' - '2021-01-01'", "30"},
      {"D'2021-01-31' - 31", "2020 12 31 0 0 0 0 "},
      {"D'2021-01-31' - 9999999", "1601 1 1 0 0 0 0 "},
      {"D'2021-01-31' > '20210130'", "True"},
      {"'a%c' like 'a!%_' escape '!'", "True"},
      {"'abc' like 'a!%_' escape '!'", "False"},
      {"'a' not like 'A'", "True"},
      {"((1 = 1", "True"},
      {"Size > -5", "open"},
      {"Size / 0", "open"},
      {"Now", "open"},
      {"", kRefused},
      {"  ", kRefused},
      {"1 +", kRefused},
      {"1 2", kRefused},
      {"5x", kRefused},
      {"(1", "1"},
      {"1)", kRefused},
      {"()", kRefused},
      {"'open", kRefused},
      {"a.b", kRefused},
      {"1 / 0", kRefused},
      {"-NULL", kRefused},
      {"-'5'", kRefused},
      {"True = True", kRefused},
      {"True + 5", kRefused},
      {"1 is 1", kRefused},
      {"Size is (1 = 1)", "open"},
      {"IsNull()", kRefused},
      {"IsNull", kRefused},
      {"Min(1)", kRefused},
      {"Min(1, 2, 3)", kRefused},
      {"'a' escape 'b'", kRefused},
      {"'a' like 'a!' escape '!'", kRefused},
      {"'a' like 'a' escape 'bc'", kRefused},
      {"D'2020-02-30'", kRefused},
      {"D'1600-01-01'", kRefused},
      {"D'2020-01-01 '", kRefused},
      {"D'2020-01-01T24'", kRefused},
  };
  for (const auto& row : cases) {
    CAPTURE(row.query);
    CHECK(Compute(row.query) == row.result);
  }
  const std::string deep(100'000, '(');
  CHECK(Compute(deep + "5") == "5");
}

TEST_CASE("a query finds entries by what they are") {
  SearchBox box;
  const struct {
    const char* query;
    const char* names;
  } cases[] = {
      {"True", "a_1.txt ab.TXT link old banana "},
      {"Size > '50'", "ab.TXT banana "},
      {"Size >= 10 and Size < 2000 and IsFile is True", "a_1.txt banana "},
      {"FileName like 'a!_%' escape '!'", "a_1.txt "},
      {"filename like '%.TXT'", "ab.TXT "},
      {"FileName like '%ana'", "banana "},
      {"IsFile is not False", "a_1.txt ab.TXT banana "},
      {"IsDirectory is True or IsLink is True", "link old "},
      {"IsFile = True", ""},
      {"Size is IsNull(NULL)", ""},
      {"FullName = '/docs/old/banana'", "banana "},
      {"Path = '/docs/old'", "banana "},
      {"LinkDestination like '%there'", "link "},
      {"CreationTime > Now - 1 and Today - ModificationTime < 2 and Size = 99", "banana "},
      {"IsEncrypted is True or IsCompressed is True", ""},
      {"100 / (Size - 10) = 1", "banana "},  // an entry that can't be computed doesn't end the search
  };
  for (const auto& row : cases) {
    CAPTURE(row.query);
    CHECK(box.Find(row.query) == row.names);
  }
  CHECK(box.Find("Size > 50", 0) == "ab.TXT ");
  CHECK(box.Find("Size >") == kRefused);
}

TEST_CASE("a query finds entries by their tags") {
  SearchBox box;
  // The type and length of a name, the name, and the value.
  auto set = [&](std::u16string_view path, uint16_t tag, uint8_t type, const std::u16string& name,
                 const std::vector<uint8_t>& value) {
    std::vector<uint8_t> bytes = {static_cast<uint8_t>(name.size()), static_cast<uint8_t>(type << 4)};
    for (char16_t unit : name) bytes.insert(bytes.end(), {static_cast<uint8_t>(unit), 0});
    bytes.insert(bytes.end(), value.begin(), value.end());
    REQUIRE(VaultSetFileTag(box.handle(), path, tag, bytes) == 0);
  };
  set(u"/docs/ab.TXT", 0xD000, 2, u"Department", {'I', 0, 'T', 0, 0, 0});
  set(u"/docs/ab.TXT", 0xD3FF, 4, u"Note", {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF});
  set(u"/docs/old", 0xD001, 1, u"Done", {1});
  set(u"/docs/old", 0xD002, 5, u"NOTE", {'7', 0});
  set(u"/docs/a_1.txt", 0xD400, 0, u"Note", {1, 2, 3});
  const struct {
    const char* query;
    const char* names;
  } cases[] = {
      {"Department = 'IT'", "ab.TXT "},
      {"note = -1", "ab.TXT "},
      {"Done", "old "},
      {"not Done", ""},
      {"Done is True and Note = '7'", "old "},
      {"IsNull(Note)", "a_1.txt link banana "},
      {"Note is not NULL", "ab.TXT old "},
      {"Note < 0 or Size = 10", "ab.TXT "},
  };
  for (const auto& row : cases) {
    CAPTURE(row.query);
    CHECK(box.Find(row.query) == row.names);
  }
}

}  // namespace tarn::vault::test
