// Rights of users, and those of an entry that is open.

#include "vault/paths/access.h"

#include <doctest/doctest.h>

#include "vault/base/dates.h"
#include "vault/errors.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"
#include "vault/paths/paths.h"

namespace tarn::vault::test {

TEST_CASE("an entry's mode decides who may do what, along the whole path") {
  HandleOwner handle = VaultCreateHandle({.separator = u'/'});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  constexpr uint32_t kRead = AccessRight::kRead, kWrite = AccessRight::kWrite,
                     kExecute = AccessRight::kExecute;
  REQUIRE(VaultCreateDirectory(*handle, u"/a", {.mode = 0751, .owner = 1, .group = 2}) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"/a/b", {.mode = 0577, .owner = 1, .group = 2}) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"/a/b/c", {.mode = 0700, .owner = 3, .group = 2}) == 0);
  REQUIRE(VaultCreateLink(*handle, u"/short", u"/a/b", {}) == 0);
  const struct {
    const char16_t* path;
    AccessQuestion question;
    bool entry, folder, path_above, whole_path;
  } cases[] = {
      {u"/a/b", {kRead, 1, 9}, true, true, true, true},
      {u"/a/b", {kWrite, 1, 2}, false, true, true, false},  // the owner's bits count, not the group's
      {u"/a/b", {kWrite, 9, 2}, true, false, false, false},
      {u"/a/b/c", {kExecute, 3, 9}, true, true, true, true},
      {u"/a/b/c", {kExecute, 9, 9}, false, true, true, false},
      {u"/a/b/c", {kExecute | kWrite, 0, 0}, false, true, false, false},
      {u"/short/c", {kWrite, 1, 3}, false, false, false, false},
      {u"/a", {kRead, 0, 0}, false, true, true, false},
  };
  for (const auto& row : cases) {
    CAPTURE(std::string(row.path, row.path + std::char_traits<char16_t>::length(row.path)));
    CAPTURE(row.question.user);
    bool allowed = false;
    CHECK(VaultCheckAccess(*handle, row.path, row.question, false, &allowed) == 0);
    CHECK(allowed == row.entry);
    CHECK(VaultCheckAccess(*handle, row.path, row.question, true, &allowed) == 0);
    CHECK(allowed == row.folder);
    CHECK(VaultCheckPathAccess(*handle, row.path, row.question, true, &allowed) == 0);
    CHECK(allowed == row.path_above);
    CHECK(VaultCheckPathAccess(*handle, row.path, row.question, false, &allowed) == 0);
    CHECK(allowed == row.whole_path);
  }
  bool allowed = false;
  CHECK(VaultCheckAccess(*handle, u"/a", {}, false, &allowed) == VaultError::kInvalidParameter);
  CHECK(VaultCheckPathAccess(*handle, u"", {kRead, 0, 0}, false, &allowed) == VaultError::kInvalidParameter);
  CHECK(VaultCheckPathAccess(*handle, u"/", {kRead, 0, 0}, false, &allowed) == 0);
  CHECK(allowed);
}

TEST_CASE("a file gets its times and mode while it is written, and keeps its data") {
  HandleOwner handle = VaultCreateHandle({});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  for (const bool made_at_flush : {false, true}) {
    StreamOwner stream;
    const std::u16string name = made_at_flush ? u"late" : u"early";
    REQUIRE(VaultOpenFileByPath(*handle, name, {.made_at_flush = made_at_flush}, &stream) == 0);
    size_t count = 0;
    REQUIRE(VaultStreamWrite(*stream, "abc", 3, &count) == 0);
    EntryHeader values;
    values.attributes = EntryAttribute::kHidden | EntryAttribute::kDirectory;
    values.created = 5;
    CHECK(VaultSetStreamInfo(*stream, EntryField::kAttributes | EntryField::kCreated, values) == 0);
    REQUIRE(VaultStreamWrite(*stream, "def", 3, &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    VaultSearchData data;
    REQUIRE(VaultGetEntryInfo(*handle, name, FindFlag::kAttributes | FindFlag::kSizes, false, &data) == 0);
    CHECK(data.attributes == (EntryAttribute::kHidden | EntryAttribute::kFile));
    CHECK(data.created == 5);
    CHECK(data.size == 6);
  }
  StreamOwner stream;
  REQUIRE(VaultOpenFileEx(*handle, u"late", {}, {}, &stream) == 0);
  REQUIRE(VaultClose(*handle) == 0);
  CHECK(VaultSetStreamInfo(*stream, EntryField::kCreated, {}) == VaultError::kVaultNotOpen);
}

}  // namespace tarn::vault::test
