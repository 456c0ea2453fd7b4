// Values attached to entries by name.

#include "vault/paths/named_tags.h"

#include <doctest/doctest.h>

#include "vault/paths/find_tags.h"
#include "vault/paths/paths.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

TEST_CASE("a named value comes back as it was given, under its name and type") {
  struct {
    int name_case;
    bool is_same;  // "Owner" and "OWNER"
  } cases[] = {{0, true}, {1, false}, {2, true}};
  for (const auto& row : cases) {
    CAPTURE(row.name_case);
    HandleOwner owner = VaultCreateHandle({.name_case = row.name_case});
    VaultHandle& handle = *owner;
    REQUIRE(VaultUseMemoryIo(handle, 512) == 0);
    REQUIRE(VaultFormat(handle, {.page_size = 512}) == 0);
    const std::u16string long_text(500, u'\u4E00');
    CHECK(VaultSetTagString(handle, u"/", u"Owner", long_text) == 0);
    CHECK(VaultSetTagBool(handle, u"/", u"flag", true) == 0);
    CHECK(VaultSetTagNumber(handle, u"/", u"number", -5) == 0);
    CHECK(VaultSetTagDateTime(handle, u"/", u"time", 77) == 0);
    CHECK(VaultSetTagAnsiString(handle, u"/", u"narrow", "abc") == 0);
    const uint8_t raw[] = {1, 2, 3};
    CHECK(VaultSetNamedTag(handle, u"/", u"Owner", TagType::kRaw, raw) == 0);
    std::u16string text;
    std::string narrow;
    std::vector<uint8_t> bytes;
    int64_t number = 0;
    uint64_t time = 0;
    bool flag = false;
    CHECK(VaultGetTagString(handle, u"/", u"Owner", &text) == 0);
    CHECK(text == long_text);
    CHECK(VaultGetTagString(handle, u"/", u"OWNER", &text) ==
          (row.is_same ? 0 : int{VaultError::kTagNotFound}));
    CHECK(VaultGetTagBool(handle, u"/", u"flag", &flag) == 0);
    CHECK(flag);
    CHECK(VaultGetTagNumber(handle, u"/", u"number", &number) == 0);
    CHECK(number == -5);
    CHECK(VaultGetTagNumber(handle, u"/", u"time", &number) == VaultError::kBadTagType);
    CHECK(VaultGetTagDateTime(handle, u"/", u"time", &time) == 0);
    CHECK(time == 77);
    CHECK(VaultGetTagAnsiString(handle, u"/", u"narrow", &narrow) == 0);
    CHECK(narrow == "abc");
    CHECK(VaultGetNamedTag(handle, u"/", u"Owner", TagType::kRaw, &bytes) == 0);
    CHECK(bytes == std::vector<uint8_t>(raw, raw + 3));
    CHECK(VaultDeleteNamedTag(handle, u"/", u"Owner") == 0);
    CHECK(VaultDeleteNamedTag(handle, u"/", u"Owner") == VaultError::kTagNotFound);
    CHECK(VaultGetNamedTag(handle, u"/", u"Owner", TagType::kRaw, &bytes) == 0);
    CHECK(VaultSetTagBool(handle, u"/", std::u16string(4095, u'n'), true) == VaultError::kInvalidParameter);
    CHECK(FindPageFault(handle) == "");
  }
}

TEST_CASE("a search shows each named value once, also when they change meanwhile") {
  HandleOwner handle = VaultCreateHandle({});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  for (const std::u16string_view name : {u"a", u"b", u"c"})
    REQUIRE(VaultSetTagNumber(*handle, u"/", name, 7) == 0);
  const uint8_t raw[] = {1};
  REQUIRE(VaultSetNamedTag(*handle, u"/", u"raw", TagType::kRaw, raw) == 0);
  VaultFindTagsState found;
  std::u16string names;
  int error = VaultFindTagsFirst(*handle, u"/", kTypedTags, true, &found);
  for (; error == 0; error = VaultFindTagsNext(*handle, &found)) {
    names += found.name;
    CHECK(found.type == TagType::kNumber);
    CHECK(found.value == std::vector<uint8_t>{7, 0, 0, 0, 0, 0, 0, 0});
    CHECK(VaultSetTagString(*handle, u"/", found.name, std::u16string(300, u'x')) == 0);  // it moves
  }
  CHECK(error == VaultError::kTagNotFound);
  CHECK(names == u"abc");

  REQUIRE(VaultFindTagsFirst(*handle, u"/", kTypedTags, false, &found) == 0);
  CHECK(found.size == 602);
  CHECK(found.value.empty());
  REQUIRE(VaultClose(*handle) == 0);
  CHECK(VaultFindTagsNext(*handle, &found) == VaultError::kFileClosed);
}

}  // namespace tarn::vault::test
