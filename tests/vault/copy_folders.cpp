// Folders copied from the disk into a container and out again, beside what the system's own tools see.

#include "vault/copy/copy_folders.h"

#include <doctest/doctest.h>
#include <sys/stat.h>

#include <fstream>

#include "platform/files/temp_folder.h"
#include "vault/base/dates.h"
#include "vault/entries/directory.h"
#include "vault/errors.h"
#include "vault/handle/handle_state.h"
#include "vault/paths/find.h"
#include "vault/storage/vault_storage.h"

namespace tarn::vault::test {

namespace {

namespace fs = std::filesystem;

void Write(const std::string& path, const std::string& bytes) {
  fs::create_directories(fs::path(path).parent_path());
  std::ofstream(path, std::ios::binary) << bytes;
}

std::string Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

HandleOwner MakeContainer(char16_t separator = u'\\') {
  HandleOwner handle = VaultCreateHandle({.separator = separator});
  REQUIRE(VaultUseMemoryIo(*handle, 4096) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 4096}) == 0);
  return handle;
}

// All paths below a folder of the container, with the sizes of files.
std::string List(VaultHandle& handle, std::u16string_view folder) {
  VaultFindState found;
  std::string list;
  int error =
      VaultFindAll(handle, folder, FindFlag::kAttributes | FindFlag::kSizes | FindFlag::kRecursive, &found);
  for (; error == 0; error = VaultFindNext(handle, &found)) {
    const std::u16string& name = found.data.name;
    list += std::string(name.begin(), name.end());
    list += (found.data.attributes & EntryAttribute::kDirectory) != 0
                ? "/ "
                : ":" + std::to_string(found.data.size) + " ";
  }
  CHECK(error == VaultError::kNoMoreFiles);
  return list;
}

std::string Narrow(std::u16string_view text) {
  return {text.begin(), text.end()};
}

}  // namespace

TEST_CASE("a folder comes out of a container as it went in") {
  platform::TempFolder folder;
  std::string large;
  for (int i = 0; i < 3'000'000; ++i) large += std::to_string(i);
  Write(folder.Host("in/a.txt"), "one");
  Write(folder.Host("in/deep/er/large"), large);
  Write(folder.Host("in/empty"), "");
  fs::create_directory(folder.Host("in/nothing"));
  fs::create_symlink("a.txt", folder.Host("in/link"));
  fs::create_symlink("..", folder.Host("in/circle"));
  fs::create_symlink("missing", folder.Host("in/nowhere"));
  REQUIRE(mkfifo(folder.Host("in/pipe").c_str(), 0600) == 0);
  for (const char16_t separator : {u'\\', u'/'}) {
    const HandleOwner handle = MakeContainer(separator);
    const uint8_t password[] = {'p', 'w'};
    const FolderCopy copy{
        .password = password, .encryption = 2, .compression = {.method = 1, .level = 1, .unit = 4}};
    CHECK(VaultImportFolder(*handle, folder.Wide("in/"), u"/kept/here", copy) == 0);
    CHECK(List(*handle, u"/kept/here") ==
          "a.txt:3 deep/ er/ large:" + std::to_string(large.size()) + " empty:0 link:3 nothing/ ");
    CHECK(VaultCreateLink(*handle, u"/kept/here/round", u"..", {}) == 0);
    CHECK(VaultExportFolder(*handle, u"/kept/here", folder.Wide("out/new"), {}) ==
          VaultError::kInvalidPassword);
    fs::remove_all(folder.Host("out"));
    CHECK(VaultExportFolder(*handle, u"/kept/here", folder.Wide("out/new"), copy) == 0);
    fs::remove(folder.Host("in/pipe"));
    const std::string differences =
        "diff -r -x circle -x nowhere " + folder.Host("in") + " " + folder.Host("out/new");
    CHECK(std::system(differences.c_str()) == 0);
    fs::remove_all(folder.Host("out"));
  }
}

TEST_CASE("flags choose what is copied, and which files are replaced") {
  platform::TempFolder folder;
  Write(folder.Host("in/a.txt"), "new");
  Write(folder.Host("in/b.dat"), "b");
  Write(folder.Host("in/sub/c.TXT"), "c");
  Write(folder.Host("in/sub/sub/d.txt"), "d");
  const struct {
    uint32_t flags;
    const char* list;
  } cases[] = {
      {0, "a.txt:3 "},
      {CopyFlag::kOneLevel, "a.txt:3 sub/ "},
      {CopyFlag::kTree, "a.txt:3 sub/ c.TXT:1 sub/ d.txt:1 "},
      {CopyFlag::kOnlyFolders, "sub/ sub/ "},
      {CopyFlag::kWithoutData, "a.txt:0 sub/ c.TXT:0 sub/ d.txt:0 "},
  };
  for (const auto& row : cases) {
    CAPTURE(row.flags);
    const HandleOwner handle = MakeContainer();
    CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", {.mask = u"*.txt", .flags = row.flags}) == 0);
    CHECK(List(*handle, u"\\") == row.list);
  }

  const HandleOwner handle = MakeContainer();
  REQUIRE(VaultImportFolder(*handle, folder.Wide("in"), u"\\", {}) == 0);
  const auto now = fs::file_time_type::clock::now();
  const struct {
    uint32_t flags;
    std::chrono::hours age;  // of the file on the disk
    const char* result;
  } policies[] = {
      {0, std::chrono::hours(99), "old"},
      {CopyFlag::kUpdate, std::chrono::hours(-99), "old"},
      {CopyFlag::kUpdate, std::chrono::hours(99), "new"},
      {CopyFlag::kReplace, std::chrono::hours(-99), "new"},
  };
  for (const auto& row : policies) {
    CAPTURE(row.flags);
    Write(folder.Host("out/a.txt"), "old");
    fs::last_write_time(folder.Host("out/a.txt"), now - row.age);
    CHECK(VaultExportFolder(*handle, u"\\", folder.Wide("out"), {.flags = row.flags}) == 0);
    CHECK(Read(folder.Host("out/a.txt")) == row.result);
  }
  Write(folder.Host("in/a.txt"), "longer");
  CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", {.flags = CopyFlag::kReplace}) == 0);
  CHECK(List(*handle, u"\\") == "a.txt:6 b.dat:1 sub/ c.TXT:1 sub/ d.txt:1 ");
}

TEST_CASE("an interrupted copy costs no file that was there") {
  platform::TempFolder folder;
  const std::string large(20 << 20, 'x');  // two pieces
  Write(folder.Host("in/file"), large);
  FolderCopy copy{.flags = CopyFlag::kReplace};
  copy.progress = [](uint32_t, std::u16string_view, bool* cancel) { *cancel = true; };
  const HandleOwner handle = MakeContainer();
  CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == VaultError::kInterrupted);
  VaultSearchData data;
  REQUIRE(VaultGetEntryInfo(*handle, u"\\file", FindFlag::kSizes, false, &data) == 0);
  CHECK((data.size > 0 && data.size < large.size()));  // the beginning of a new file stays
  REQUIRE(VaultImportFolder(*handle, folder.Wide("in"), u"\\", {.flags = CopyFlag::kReplace}) == 0);

  Write(folder.Host("out/file"), "old");
  CHECK(VaultExportFolder(*handle, u"\\", folder.Wide("out"), copy) == VaultError::kInterrupted);
  CHECK(Read(folder.Host("out/file")) == "old");
  Write(folder.Host("in/file"), large + large);
  CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == VaultError::kInterrupted);
  CHECK(List(*handle, u"\\") == "file:" + std::to_string(large.size()) + " ");
  CHECK(std::distance(fs::directory_iterator(folder.Host("out")), {}) == 1);
}

TEST_CASE("names in a crafted container lead nowhere else") {
  platform::TempFolder folder;
  for (const std::u16string name : {u"..", u"../up", u"..\\up", u"a:b"}) {
    CAPTURE(Narrow(name));
    const HandleOwner handle = MakeContainer();
    uint32_t entry = 0;
    REQUIRE(VaultChangeTree(*handle->entries, [&](VaultTx& tx) {
              return VaultDirCreateEntry(*handle->entries, tx, RootPage(*handle), name,
                                         {.attributes = EntryAttribute::kFile}, &entry);
            }) == 0);
    CHECK(VaultExportFolder(*handle, u"\\", folder.Wide("out/in"), {}) == VaultError::kInvalidName);
    CHECK(fs::is_empty(folder.Host()));
  }
}

TEST_CASE("hooks see each item and can leave it out or change its rights") {
  platform::TempFolder folder;
  Write(folder.Host("in/a/b/file"), "1");
  Write(folder.Host("in/a/z"), "2");
  Write(folder.Host("in/no/file"), "3");
  const HandleOwner handle = MakeContainer();
  std::string calls;
  FolderCopy copy{.flags = CopyFlag::kTree | CopyFlag::kCallHooks};
  copy.hooks.before = [&](std::u16string_view, std::u16string_view target, EntryRights* rights, bool exists,
                          bool* skip) {
    CHECK_FALSE(exists);
    calls += "+" + Narrow(target) + " ";
    *skip = target == u"\\no";
    *rights = {EntryAttribute::kHidden | EntryAttribute::kSymbolicLink, 0100400, 7, 8};
    return 0;
  };
  copy.hooks.after = [&](std::u16string_view, std::u16string_view target, const EntryRights&) {
    calls += "-" + Narrow(target) + " ";
    return target == u"\\a" ? 5 : 0;
  };
  CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == 5);
  CHECK(calls == "+\\a +\\a\\b +\\a\\b\\file -\\a\\b\\file +\\a\\z -\\a\\z -\\a\\b -\\a ");
  VaultSearchData data;
  REQUIRE(VaultGetEntryInfo(*handle, u"\\a", FindFlag::kAttributes, false, &data) == 0);
  CHECK(data.attributes == (EntryAttribute::kDirectory | EntryAttribute::kHidden));
  CHECK((data.mode & 0777) == 0400);
  CHECK(data.owner == 7);
  copy.hooks.after = {};
  copy.hooks.before = [&](auto, std::u16string_view target, auto, bool, bool* skip) {
    *skip = target == u"\\no";
    return 0;
  };
  CHECK(VaultImportFolder(*handle, folder.Wide("in"), u"\\", copy) == 0);
  CHECK(List(*handle, u"\\") == "a/ b/ file:1 z:1 ");
}

TEST_CASE("an application hears of what its storage copies, and decides") {
  struct Events : VaultEvents {
    int FireFileCopying(const char16_t*, const char16_t* target, uint32_t*, bool, bool* skip) override {
      *skip = *skip || std::u16string_view(target).ends_with(u"secret");
      return 0;
    }
    int FireFileCopied(const char16_t*, const char16_t* target, uint32_t) override {
      calls += Narrow(target) + " ";
      return 0;
    }
    void FireProgress(uint32_t operation, const char16_t*, uint32_t, uint32_t) override {
      calls += std::to_string(operation) + " ";
    }
    std::string calls;
  } events;
  platform::TempFolder folder;
  Write(folder.Host("in/file"), "1");
  Write(folder.Host("in/secret"), "2");
  VaultStorage storage(&events);
  const FolderCopy copy{.flags = CopyFlag::kTree | CopyFlag::kCallHooks};
  CHECK(storage.ImportFolder(folder.Wide("in"), u"\\", copy) == VaultError::kVaultNotOpen);
  REQUIRE(storage.Set<&StorageSettings::file>(folder.Wide("box")) == 0);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  CHECK(storage.ImportFolder(folder.Wide("in"), u"\\", copy) == 0);
  CHECK(storage.ExportFolder(u"\\", folder.Wide("out"), {}) == 0);
  CHECK(events.calls == "17 \\file 17 17 18 17 ");
  CHECK(Read(folder.Host("out/file")) == "1");
  CHECK_FALSE(fs::exists(folder.Host("out/secret")));
  CHECK(storage.Close() == 0);
}

}  // namespace tarn::vault::test
