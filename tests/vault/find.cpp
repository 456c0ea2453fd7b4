// Searches in a container, and what they tell of its entries.

#include "vault/handle/find.h"

#include <doctest/doctest.h>

#include "vault/base/dates.h"
#include "vault/handle/entry_settings.h"
#include "vault/handle/files.h"
#include "vault/reference_fs.h"

namespace tarn::vault::test {

namespace {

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
  CHECK(VaultFindNext(*other, &state) == VaultError::kFileClosed);
}

TEST_CASE("attributes and mode agree on whether an entry may be written") {
  HandleOwner handle = MakeContainer();
  REQUIRE(Put(*handle, u"/file", 3000) == 0);
  struct {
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
    CHECK(found.space_used == 512 * (1 + 7 + 1));  // records, data, index
  }
}

}  // namespace tarn::vault::test
