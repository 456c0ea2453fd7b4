// Containers with a broken page in them.

#include "vault/upkeep/repair.h"

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

#include "platform/files/temp_folder.h"
#include "vault/base/os.h"
#include "vault/paths/files.h"
#include "vault/upkeep/keys.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kPageSize = 512;
constexpr int kFiles = 30;

std::u16string FileName(int number) {
  return u"folder/" + std::u16string(number % 5 == 0 ? 70 : 1, u'f') + static_cast<char16_t>(u'A' + number);
}

std::string FileText(int number) {
  return std::string(static_cast<size_t>(number) * 97, static_cast<char>('a' + number % 26));
}

std::string Read(VaultHandle& handle, std::u16string_view path) {
  StreamOwner stream;
  if (VaultOpenFileEx(handle, path, {}, {}, &stream) != 0) return "missing";
  uint64_t size = 0;
  if (VaultStreamGetSize(*stream, &size) != 0) return "damaged";
  std::string text(size, '?');
  size_t count = 0;
  if (size != 0 && VaultStreamReadAt(*stream, 0, text.data(), size, &count) != 0) return "damaged";
  return text;
}

void Fill(const std::u16string& name) {
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = name, .page_size = kPageSize}, {.name_case = 1}, &handle) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"folder", {}) == 0);
  REQUIRE(VaultCreateLink(*handle, u"link", std::u16string(500, u'l'), {}) == 0);
  for (int i = 0; i < kFiles; ++i) {
    StreamOwner stream;
    size_t count = 0;
    REQUIRE(VaultOpenFileByPath(*handle, FileName(i), {}, &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, FileText(i).data(), FileText(i).size(), &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  }
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
}

}  // namespace

TEST_CASE("a page that breaks takes along only what was in it") {
  platform::TempFolder folder;
  const std::u16string name = folder.Wide("box");
  Fill(name);
  FileOwner file;
  bool read_only = false;
  uint64_t size = 0;
  REQUIRE(VaultOsDisk().Open(name, &read_only, &file) == 0);
  REQUIRE(file->GetSize(&size) == 0);
  std::vector<uint8_t> whole(size);
  REQUIRE(file->Read(0, whole.data(), size) == 0);
  file.reset();
  const uint32_t pages = static_cast<uint32_t>(size / kPageSize);
  const uint32_t root = 2;
  int lost = 0;
  for (uint32_t page = root; page <= pages; ++page) {  // the last round breaks nothing
    if (page > 30 && page < pages && page % 4 != 0) continue;
    CAPTURE(page);
    std::vector<uint8_t> broken = whole;
    if (page < pages) std::fill_n(broken.begin() + page * kPageSize + 100, 200, uint8_t{0x5A});
    REQUIRE(VaultOsDisk().Open(name, &read_only, &file) == 0);
    REQUIRE(file->SetSize(size) == 0);
    REQUIRE(file->Write(0, broken.data(), size) == 0);
    file.reset();
    const int repaired = VaultCheckAndRepair({.name = name});
    if (page == root) {
      CHECK(repaired == VaultError::kCorrupted);
      continue;
    }
    REQUIRE(repaired == 0);
    HandleOwner handle;
    REQUIRE(VaultOpen({.name = name}, {.name_case = 1}, &handle) == 0);
    CHECK((VaultGetStateFlags(*handle) & kFlagDamaged) == 0);
    Listing listing;
    CHECK(ListContainer(*handle, &listing) == 0);
    CHECK(FindPageFault(*handle) == "");
    int intact = 0;
    for (int i = 0; i < kFiles; ++i) intact += Read(*handle, FileName(i)) == FileText(i);
    lost += kFiles - intact;
    if (page == pages) CHECK(intact == kFiles);
    if (listing.contains("/folder")) CHECK(intact >= kFiles - 8);  // a page of the folder has up to 7 names
    int found = 0;                                                 // without its name, a file is still there
    for (const auto& [path, what] : listing) found += path.find('/', 1) != std::string::npos;
    CHECK(found >= kFiles - 1);
    for (int i = 0; i < kFiles; ++i) {  // what is lost can be made anew
      const std::u16string path = FileName(i);
      if (!listing.contains("/folder") || Read(*handle, path) != "missing") continue;
      StreamOwner stream;
      CHECK(VaultOpenFileByPath(*handle, path, {}, &stream) == 0);
    }
  }
  CHECK(lost > 0);
}

// What a killed process leaves of a container in parts, with the newest commit's journal broken.
void LeaveBrokenJournal(const platform::TempFolder& folder) {
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = folder.Wide("open"), .page_size = kPageSize, .part_size = 8 * kPageSize}, {},
                      &handle) == 0);
  for (int i = 0; i < 9; ++i) REQUIRE(VaultCreateDirectory(*handle, FileName(i).substr(7), {}) == 0);
  const auto copy = [&](const std::string& part) {
    return std::filesystem::copy_file(folder.Host("open" + part), folder.Host("box" + part));
  };
  REQUIRE(copy(""));
  for (int part = 1; std::filesystem::exists(folder.Host("open" + std::to_string(part))); ++part)
    REQUIRE(copy(std::to_string(part)));
  const HeaderPage header = handle->mount->container->Header();
  uint32_t journal = 0;
  for (uint32_t i = 0; i < kSlotCount; ++i) journal = std::max(journal, header.Slot(i));
  REQUIRE(journal != 0);
  std::string name = folder.Host("box");
  if (journal >= 8) name += std::to_string(journal / 8);
  std::fstream(name, std::ios::in | std::ios::out).seekp(journal % 8 * kPageSize) << std::string(200, 'Z');
}

TEST_CASE("a container in parts is repaired, journal and all") {
  platform::TempFolder folder;
  LeaveBrokenJournal(folder);
  const std::u16string name = folder.Wide("box");
  HandleOwner handle;
  REQUIRE(VaultOpen({.name = name}, {}, &handle) == VaultError::kCorrupted);
  REQUIRE(VaultCheckAndRepair({.name = name}) == 0);
  REQUIRE(VaultOpen({.name = name}, {}, &handle) == 0);
  Listing listing;
  CHECK(ListContainer(*handle, &listing) == 0);
  CHECK(listing.size() >= 7);
  CHECK(FindPageFault(*handle) == "");
}

TEST_CASE("a repair needs the password of an encrypted container, and keeps it encrypted") {
  platform::TempFolder folder;
  const std::u16string name = folder.Wide("box");
  const uint8_t key[] = {1, 2, 3};
  const uint8_t other[] = {1, 2};
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = name, .page_size = kPageSize}, {}, &handle) == 0);
  REQUIRE(VaultSetEncryption(*handle, 2, key) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"folder", {}) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  CHECK(VaultCheckAndRepair({.name = name}) == VaultError::kInvalidPassword);
  CHECK(VaultCheckAndRepair({.name = name, .password = other}) == VaultError::kInvalidPassword);
  CHECK(VaultCheckAndRepair({.name = name, .password = key}) == 0);
  REQUIRE(VaultOpen({.name = name}, {}, &handle) == 0);
  bool exists = false;
  CHECK(VaultFileExists(*handle, u"folder", false, 0, &exists) == VaultError::kInvalidPassword);
  CHECK(VaultChangePassword(*handle, key) == 0);
  CHECK(VaultFileExists(*handle, u"folder", false, 0, &exists) == 0);
  CHECK(exists);
}

}  // namespace tarn::vault::test
