// Searches in a container, and what they tell of its entries.

#include "vault/paths/find.h"

#include <doctest/doctest.h>

#include "vault/base/dates.h"
#include "vault/crash_store.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/files.h"
#include "vault/reference_fs.h"

namespace tarn::vault::test {

namespace {

// Checks what searches and queries tell of entries. MakeContainer gives a fresh container in
// memory, Put fills a file with so many bytes, and Search runs a find to its end and joins the
// full paths, so that one string fixes both the hits and their order. The tests go from masks over
// attributes and the streams of an open file to access times, where a disk that outlives the
// handle replaces the memory so that the container can be opened again.
HandleOwner MakeContainer() {
  HandleOwner handle = VaultCreateHandle({.name_case = 1, .separator = u'/'});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  return handle;
}

int Put(VaultHandle& handle, std::u16string_view path, size_t size = 0) {
  StreamOwner stream;
  if (int error = VaultOpenFileByPath(handle, path, {}, &stream)) return error;
  const std::string text(size, 'x');
  size_t count = 0;
  if (int error = VaultStreamWrite(*stream, text.data(), size, &count)) return error;
  return VaultStreamClose(std::move(stream));
}

// The full paths that a search finds, in its order.
std::string Search(VaultHandle& handle, std::u16string_view mask, uint32_t attributes, uint32_t flags) {
  VaultFindState state;
  std::string found;
  int error = VaultFindFirst(handle, mask, attributes, flags | FindFlag::kFullPath, &state);
  for (; error == 0; error = VaultFindNext(handle, &state)) found += Narrow(state.data.full_path) + " ";
  // Running out of entries is the normal end, also when nothing matched, which gives an empty
  // string. With another error the paths found so far are dropped.
  return error == VaultError::kNoMoreFiles ? found : "error " + std::to_string(error);
}

}  // namespace

TEST_CASE("a mask finds the entries that it says, in their order") {
  HandleOwner handle = MakeContainer();
  REQUIRE(VaultCreateDirectories(*handle, u"/abc/below", {}) == 0);
  for (const char16_t* name : {u"/ABC2", u"/abc3", u"/abc1.txt", u"/b", u"/abc/x.txt", u"/abc/below/y.txt"})
    REQUIRE(Put(*handle, name) == 0);
  constexpr uint32_t kFolders = EntryAttribute::kDirectory;
  struct {
    const char16_t* mask;
    uint32_t attributes;
    uint32_t flags;
    const char* found;
  } cases[] = {
      {u"/*", 0, 0, "/abc1.txt /ABC2 /abc3 /b "},
      {u"/*", kFolders, 0, "/abc "},
      {u"/abc*", 0, 0, "/abc1.txt /abc3 "},  // a name that differs in case stands between them
      {u"/abc*", 0, FindFlag::kIgnoreCase, "/abc1.txt /ABC2 /abc3 "},
      {u"/abc*", kAnyAttributes, 0, "/abc /abc1.txt /abc3 "},
      {u"/*.txt", 0, FindFlag::kRecursive, "/abc/below/y.txt /abc/x.txt /abc1.txt "},
      {u"/abc/*", kAnyAttributes, FindFlag::kDots, "/abc/. /abc/.. /abc/below /abc/x.txt "},
      {u"/b", 0, 0, "/b "},
      {u"/b", kFolders, 0, ""},
      {u"/nothing", 0, 0, ""},
      {u"/nothing/*", 0, 0, "error -9"},
  };
  for (const auto& row : cases) {
    CAPTURE(Narrow(row.mask));
    CAPTURE(row.flags);
    CHECK(Search(*handle, row.mask, row.attributes, row.flags) == row.found);
  }
  VaultFindState state;
  REQUIRE(VaultFindAll(*handle, u"/", 0, &state) == 0);
  const HandleOwner other = MakeContainer();
  // The state belongs to the handle that began the search, and another container refuses it.
  CHECK(VaultFindNext(*other, &state) == VaultError::kFileClosed);
}

TEST_CASE("a mask that ignores case finds names in all of them") {
  HandleOwner handle = MakeContainer();
  // The two names differ only in case within the first 28 of their 31 units, so matching has to
  // look beyond the key. The one in capitals is expected first although its last digit is higher:
  // the case of the letters decides before that digit does.
  const std::u16string large(30, u'Z'), small(30, u'z');  // keys hold 28 units
  for (const std::u16string& name :
       {std::u16string(u"ABC"), std::u16string(u"abcd"), large + u'2', small + u'1'})
    REQUIRE(Put(*handle, name) == 0);
  CHECK(Search(*handle, u"abc*", 0, FindFlag::kIgnoreCase) == "/ABC /abcd ");
  CHECK(Search(*handle, small + u'*', 0, FindFlag::kIgnoreCase) ==
        Narrow(u'/' + large + u"2 /" + small + u"1 "));
}

TEST_CASE("attributes and mode agree on whether an entry may be written") {
  HandleOwner handle = MakeContainer();
  REQUIRE(Put(*handle, u"/file", 3000) == 0);
  // The rows build on one another, as they all change the same file. Bit 0x40 goes with a mode
  // that lacks write permission: 0444 sets it, 0644 clears it, and setting it through the
  // attributes leads back to 0444. Bit 0x1 stays even when it is not passed, and 0x2 is not taken
  // over.
  struct {
    // Says which of the two values below counts. The other is passed as 0 and must be worked out
    // from the first.
    uint32_t fields;
    uint32_t attributes;
    uint32_t mode;
    uint32_t new_attributes;
    uint32_t new_mode;
  } cases[] = {
      {EntryField::kMode, 0, 0444, 0x41, 0100444},
      {EntryField::kMode, 0, 0644, 0x01, 0100644},
      {EntryField::kAttributes, 0x40 | 0x2, 0, 0x41, 0100444},  // it stays a file
      {EntryField::kAttributes, 0x100, 0, 0x101, 0100644},
  };
  for (const auto& row : cases) {
    CAPTURE(row.new_mode);
    VaultSearchData found;
    REQUIRE(VaultSetEntryInfo(*handle, u"/file", row.fields,
                              {.attributes = row.attributes, .mode = row.mode}) == 0);
    REQUIRE(VaultGetEntryInfo(*handle, u"/file", 0x7F, false, &found) == 0);
    CHECK(found.attributes == row.new_attributes);
    CHECK(found.mode == row.new_mode);
    CHECK(found.size == 3000);
    // Whole pages are counted, 9 * 512 = 4608 for 3000 bytes, and that holds in each row since
    // only attributes and mode change.
    CHECK(found.space_used == 512 * (1 + 7 + 1));  // records, data, index
  }
}

TEST_CASE("an open file tells what it is, and which streams it has") {
  HandleOwner handle = MakeContainer();
  StreamOwner stream;
  size_t count = 0;
  REQUIRE(VaultOpenFileByPath(*handle, u"/file", {.made_at_flush = true}, &stream) == 0);
  // No flush follows before the query, so the size of 5 has to be known from the open stream.
  REQUIRE(VaultStreamWrite(*stream, "12345", 5, &count) == 0);
  VaultSearchData data;
  CHECK(VaultFileQueryInfo(*handle, *stream, FindFlag::kName, &data) == VaultError::kInvalidParameter);
  CHECK(VaultFileQueryInfo(*handle, *stream, FindFlag::kSizes, &data) == 0);
  CHECK(data.size == 5);
  REQUIRE(Put(*handle, u"/file:b", 20) == 0);
  REQUIRE(Put(*handle, u"/file:a", 10) == 0);
  VaultFindState found;
  CHECK(VaultStreamFindStreams(*handle, *stream, FindFlag::kRecursive, &found) ==
        VaultError::kInvalidParameter);
  // The call itself yields the first stream, and FindNext goes on with the second. They were made
  // as b, a and must come as a, b.
  REQUIRE(VaultStreamFindStreams(*handle, *stream, FindFlag::kSizes, &found) == 0);
  CHECK(found.data.name == u"a");
  CHECK(found.data.size == 10);
  CHECK(VaultFindNext(*handle, &found) == 0);
  CHECK(found.data.name == u"b");
  CHECK(VaultFindNext(*handle, &found) == VaultError::kNoMoreFiles);
}

TEST_CASE("names come in the system's code page too if they are asked for") {
  HandleOwner handle = MakeContainer();
  REQUIRE(VaultCreateLink(*handle, u"/link", u"target", {}) == 0);
  VaultSearchData data;
  constexpr uint32_t kTexts = FindFlag::kFullPath | FindFlag::kLinkTarget;
  // Nothing called "target" exists here, so the answer has to be about the link itself.
  REQUIRE(VaultGetEntryInfo(*handle, u"/link", kTexts | FindFlag::kNarrow, false, &data) == 0);
  CHECK(data.narrow_name == "link");
  CHECK(data.narrow_full_path == "/link");
  CHECK(data.narrow_link_target == "target");
  // Uses the same data again, so the narrow name from the call before must be cleared, not left
  // standing.
  REQUIRE(VaultGetEntryInfo(*handle, u"/link", kTexts, false, &data) == 0);
  CHECK(data.narrow_name.empty());
}

TEST_CASE("a container remembers when its files were read, if it shall") {
  for (const bool remembers : {true, false}) {
    CAPTURE(remembers);
    const auto disk = std::make_shared<CrashDisk>();
    const auto open = [&](bool is_new) {
      HandleOwner handle = VaultCreateHandle({.update_access_time = remembers});
      VaultUseIo(*handle, std::make_unique<CrashStore>(disk));
      REQUIRE((is_new ? VaultFormat(*handle, {.page_size = 512}) : VaultOpenHandle(*handle, {})) == 0);
      return handle;
    };
    const auto accessed = [](VaultHandle& handle, std::u16string_view path) {
      VaultSearchData data;
      REQUIRE(VaultGetEntryInfo(handle, path, FindFlag::kTimes, false, &data) == 0);
      return data.accessed;
    };
    HandleOwner handle = open(true);
    constexpr int kFiles = 300;
    const auto name = [](int number) {
      return u"f" + std::u16string(1, static_cast<char16_t>(0x100 + number));
    };
    for (int i = 0; i < kFiles; ++i) {
      REQUIRE(Put(*handle, name(i), 10) == 0);
      // A time of 5 lies far before the present, so a remembered reading shows as a greater value.
      REQUIRE(VaultSetEntryInfo(*handle, name(i), EntryField::kAccessed, {.accessed = 5}) == 0);
    }
    const auto read = [&](int number) {
      StreamOwner stream;
      char byte = 0;
      size_t count = 0;
      REQUIRE(VaultOpenFileEx(*handle, name(number), {}, {}, &stream) == 0);
      REQUIRE(VaultStreamRead(*stream, &byte, 1, &count) == 0);
    };
    disk->StartLog();
    read(0);
    CHECK(disk->EventCount() == 0);  // a look costs no write
    // The new time is visible although nothing has been written, so until then it is kept in
    // memory.
    CHECK((accessed(*handle, name(0)) > 5) == remembers);
    // Leaves out the last file, whose time must stay 5. File 1 is deleted after its reading, so
    // closing the container must cope with a remembered time whose file is gone.
    for (int i = 1; i < kFiles - 1; ++i) read(i);
    REQUIRE(VaultDeleteFile(*handle, name(1)) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    handle = open(false);
    CHECK((accessed(*handle, name(0)) > 5) == remembers);
    CHECK((accessed(*handle, name(kFiles - 2)) > 5) == remembers);
    CHECK(accessed(*handle, name(kFiles - 1)) == 5);
    CHECK((VaultGetStateFlags(*handle) & kFlagDamaged) == 0);
  }
}

}  // namespace tarn::vault::test
