// Folders as their users see them.

#include <doctest/doctest.h>

#include "vault/folder_work.h"

namespace tarn::vault::test {

namespace {

HandleOwner MakeContainer(uint32_t page_size, NameCase name_case = NameCase::kExact) {
  HandleOwner handle = VaultCreateHandle({.name_case = static_cast<int>(name_case)});
  REQUIRE(VaultUseMemoryIo(*handle, page_size) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = page_size}) == 0);
  return handle;
}

bool Exists(VaultHandle& handle, std::u16string_view path) {
  bool exists = false;
  REQUIRE(VaultFileExists(handle, path, false, 0, &exists) == 0);
  return exists;
}

}  // namespace

TEST_CASE("random work on folders ends as in a plain file system") {
  struct {
    uint32_t page_size;
    uint32_t operations;
    uint32_t folders;
    uint32_t names;
  } cases[] = {{512, 1500, 4, 250}, {512, 500, 9, 20}, {4096, 1000, 3, 400}, {65536, 500, 3, 400}};
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(row.names);
    HandleOwner handle = MakeContainer(row.page_size);
    FolderWork work(row.names, row.folders, row.names);
    for (uint32_t i = 0; i < row.operations; ++i) {
      CAPTURE(i);
      REQUIRE(work.Operate(*handle) == "");
      if (i % 500 != 499) continue;
      Listing listing;
      REQUIRE(ListContainer(*handle, &listing) == 0);
      REQUIRE(listing == work.reference().List());
      REQUIRE(FindPageFault(*handle) == "");
    }
  }
}

TEST_CASE("paths that lead nowhere, or not to what is asked for, say so") {
  HandleOwner owner = MakeContainer(512);
  VaultHandle& handle = *owner;
  REQUIRE(VaultCreateDirectories(handle, u"a/b/c", {}) == 0);
  REQUIRE(VaultCreateLink(handle, u"/a/link", u"b", {}) == 0);
  REQUIRE(VaultCreateLink(handle, u"loop", u"/loop", {}) == 0);
  struct {
    const char* what;
    int result;
    int expected;
  } cases[] = {
      {"no parent", VaultCreateDirectory(handle, u"x/y", {}), VaultError::kPathNotFound},
      {"taken", VaultCreateDirectory(handle, u"a/b", {}), VaultError::kNameExists},
      {"the root", VaultCreateDirectory(handle, u"/", {}), VaultError::kNameExists},
      {"through a link", VaultCreateDirectory(handle, u"a/link/new", {}), 0},
      {"again with parents", VaultCreateDirectories(handle, u"a/b/new", {}), 0},
      {"above the top", VaultCreateDirectory(handle, u"../x", {}), VaultError::kInvalidName},
      {"a stream of a folder", VaultDeleteFile(handle, u"a:s"), VaultError::kInvalidName},
      {"not empty", VaultDeleteDirectory(handle, u"a"), VaultError::kDirectoryNotEmpty},
      {"not a folder", VaultDeleteDirectory(handle, u"a/link"), VaultError::kNotADirectory},
      {"missing", VaultDeleteFile(handle, u"a/none"), VaultError::kFileNotFound},
      {"a link to itself", VaultCreateDirectory(handle, u"loop/x", {}), VaultError::kLinkTargetNotFound},
      {"a colon in a target", VaultCreateLink(handle, u"l", u"a:b", {}), VaultError::kInvalidParameter},
      {"a link over a folder", VaultCreateLink(handle, u"a", u"b", {}), VaultError::kNameExists},
      {"into itself", VaultMoveFile(handle, u"a", u"a/b/a", true, false), VaultError::kSharingViolation},
      {"onto a name", VaultMoveFile(handle, u"a/link", u"a/b", false, false), VaultError::kNameExists},
      {"onto a full folder", VaultMoveFile(handle, u"loop", u"a", true, false),
       VaultError::kDirectoryNotEmpty},
  };
  for (const auto& row : cases) {
    CAPTURE(row.what);
    CHECK(row.result == row.expected);
  }
  CHECK(Exists(handle, u"a/b/new"));
  CHECK(FindPageFault(handle) == "");
}

TEST_CASE("33 links in a row are followed, not 34") {
  HandleOwner handle = MakeContainer(4096);
  REQUIRE(VaultCreateDirectory(*handle, u"0", {}) == 0);
  for (char16_t i = 1; i <= 34; ++i)
    REQUIRE(VaultCreateLink(*handle, std::u16string(i, u'l'), i == 1 ? u"0" : std::u16string(i - 1, u'l'),
                            {}) == 0);
  bool exists = false;
  CHECK(VaultFileExists(*handle, std::u16string(33, u'l'), true, 0, &exists) == 0);
  CHECK(exists);
  CHECK(VaultFileExists(*handle, std::u16string(34, u'l'), true, 0, &exists) ==
        VaultError::kLinkTargetNotFound);
}

TEST_CASE("what a link holds is given to buffers of any size") {
  HandleOwner handle = MakeContainer(512);
  REQUIRE(VaultCreateDirectory(*handle, u"a", {}) == 0);
  const std::u16string long_target(700, u'z');
  REQUIRE(VaultCreateLink(*handle, u"a/l", long_target, {}) == 0);
  REQUIRE(VaultCreateLink(*handle, u"a/l", u"../0123456", {}) == 0);  // its pages are free again
  CHECK(FindPageFault(*handle) == "");
  struct {
    uint32_t size;
    int target_result;
    int resolved_result;
  } cases[] = {{4, VaultError::kBufferTooSmall, VaultError::kBufferTooSmall},
               {16, VaultError::kBufferTooSmall, VaultError::kBufferTooSmall},
               {20, 0, 0},
               {64, 0, 0}};
  for (const auto& row : cases) {
    CAPTURE(row.size);
    char16_t buffer[33] = {};
    uint32_t size = row.size;
    CHECK(VaultGetLinkTarget(*handle, u"a/l", buffer, &size) == row.target_result);
    CHECK(size == 22);
    if (row.target_result == 0) CHECK(std::u16string(buffer) == u"../0123456");
    size = row.size;
    CHECK(VaultResolveLink(*handle, u"a/l", buffer, &size) == row.resolved_result);
    CHECK(size == 18);
    if (row.resolved_result == 0) CHECK(std::u16string(buffer) == u"\\0123456");
  }
}

TEST_CASE("names are told apart as the container was asked to") {
  // Of the long pair only the case differs where a key still holds the name, and the rest behind it.
  const std::u16string upper = std::u16string(40, u'A') + u"rest";
  const std::u16string lower = std::u16string(40, u'a') + u"rest";
  struct {
    NameCase name_case;
    int second;  // making the same name in another case
    bool finds_other_case;
  } cases[] = {{NameCase::kIgnored, VaultError::kNameExists, true},
               {NameCase::kExact, 0, false},
               {NameCase::kPreferred, VaultError::kNameExists, true}};
  for (const auto& row : cases) {
    CAPTURE(static_cast<int>(row.name_case));
    HandleOwner handle = MakeContainer(512, row.name_case);
    for (const auto& [first, second] : {std::pair{upper, lower}, {u"README", u"readme"}}) {
      for (char16_t i = u'a'; i < u'z'; ++i)  // neighbours that a search has to pass
        REQUIRE(VaultCreateDirectory(*handle, std::u16string(40, u'A') + i, {}) == (first == upper ? 0 : -5));
      REQUIRE(VaultCreateDirectory(*handle, first, {}) == 0);
      CHECK(Exists(*handle, second) == row.finds_other_case);
      CHECK(VaultCreateDirectory(*handle, second, {}) == row.second);
      CHECK(VaultMoveFile(*handle, first, second + u"2", false, false) == 0);
      CHECK(VaultMoveFile(*handle, second + u"2", first, true, false) == 0);
      CHECK(VaultMoveFile(*handle, first, second, true, false) ==
            0);  // only its case changes, or it replaces
      CHECK(VaultDeleteFile(*handle, second) == 0);
      CHECK(!Exists(*handle, first));
    }
  }
}

TEST_CASE("an entry whose deletion fails stays, although its last user leaves meanwhile") {
  HandleOwner owner = MakeContainer(512);
  VaultHandle& handle = *owner;
  VaultEntryTable& table = *handle.entries;
  REQUIRE(VaultCreateDirectory(handle, u"open", {}) == 0);
  std::thread leaving;
  int left = -1;
  const auto is_waiting = [&] {
    std::lock_guard lock(table.lock);
    return table.operations == 2;
  };
  CHECK(VaultChangeTree(handle, [&](VaultTx& tx) {
          FoundName found;
          if (int error = VaultDirLookup(table, tx, RootPage(handle), u"open", &found)) return error;
          EntryRef user = VaultEntryOpenNode(table, found.entry);
          if (int error = VaultDeleteEntry(handle, tx, RootPage(handle), u"open", {.defer = true}))
            return error;
          leaving = std::thread(
              [&left, user = std::move(user)]() mutable { left = VaultEntryRelease(std::move(user)); });
          while (!is_waiting()) std::this_thread::yield();
          return int{VaultError::kVaultFull};
        }) == VaultError::kVaultFull);
  leaving.join();
  CHECK(left == 0);
  CHECK((VaultGetStateFlags(handle) & kFlagDamaged) == 0);
  CHECK(VaultDeleteFile(handle, u"open") == 0);
}

TEST_CASE("an entry deleted while it is open stays until its last user has left") {
  HandleOwner owner = MakeContainer(512);
  VaultHandle& handle = *owner;
  REQUIRE(VaultCreateDirectory(handle, u"new", {}) == 0);
  REQUIRE(VaultCreateDirectory(handle, u"open", {}) == 0);
  EntryRef user;
  REQUIRE(VaultReadTree(handle, [&](VaultTx& tx) {
            ResolvedPath found;
            if (int error = VaultResolvePath(handle, tx, u"open", LastName::kEntry, &found)) return error;
            user = VaultEntryOpenNode(*handle.entries, found.entry);
            return 0;
          }) == 0);
  CHECK(VaultDeleteFile(handle, u"open") == VaultError::kSharingViolation);
  CHECK(VaultMoveFile(handle, u"new", u"open", true, false) == VaultError::kSharingViolation);
  CHECK(VaultMoveFile(handle, u"new", u"open", true, true) == 0);
  Listing listing;
  CHECK(ListContainer(handle, &listing) == 0);
  CHECK(listing.size() == 1);
  auto read_records = [&](VaultTx& tx) {
    EntryRecords records;
    return EntryRecords::Load(tx, user->entry, &records);
  };
  CHECK(VaultReadTree(handle, read_records) == 0);
  CHECK(VaultEntryRelease(std::move(user)) == 0);
  CHECK(VaultPurgeUnlinked(*handle.entries) == 0);  // the hidden folder itself, now empty
  CHECK(VaultDeleteFile(handle, u"open") == 0);
  CHECK(FindPageFault(handle) == "");
}

}  // namespace tarn::vault::test
