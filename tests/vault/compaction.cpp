// Containers that shrink when something was deleted.

#include "vault/handle/compaction.h"

#include <doctest/doctest.h>

#include "vault/content_cuts.h"
#include "vault/data/stream_handle.h"
#include "vault/handle/files.h"

namespace tarn::vault::test {

namespace {

std::u16string FileName(uint32_t number) {
  return std::u16string(number % 4 == 0 ? 80 : 1, u'f') + static_cast<char16_t>(u'A' + number);
}

int Put(VaultHandle& handle, uint32_t number, size_t size) {
  StreamOwner stream;
  if (int error = VaultOpenFileByPath(handle, FileName(number), {.overwrite = true}, &stream)) return error;
  const std::string text(size, static_cast<char>('a' + number % 26));
  size_t count = 0;
  if (int error = VaultStreamWrite(*stream, text.data(), text.size(), &count)) return error;
  return VaultStreamClose(std::move(stream));
}

// Names, and of each file its first byte and how many follow that are the same.
int ListFiles(VaultHandle& handle, Listing* listing) {
  if (int error = ListContainer(handle, listing)) return error;
  listing->erase("/after the cut");
  for (auto& [path, what] : *listing) {
    StreamOwner stream;
    uint64_t size = 0;
    const std::u16string name(path.begin(), path.end());
    if (int error = VaultOpenFileEx(handle, name, {}, {}, &stream)) return error;
    if (int error = VaultStreamGetSize(*stream, &size)) return error;
    std::string text(size, '?');
    size_t count = 0;
    if (size > 0)
      if (int error = VaultStreamReadAt(*stream, 0, text.data(), size, &count)) return error;
    const size_t same = std::min(text.find_first_not_of(text.substr(0, 1)), text.size());
    what = text.substr(0, 1) + std::to_string(same);
  }
  return 0;
}

}  // namespace

TEST_CASE("a container is as small as what is in it, whatever moment the power fails at") {
  for (uint32_t page_size : {512u, 4096u}) {
    CAPTURE(page_size);
    const DiskPtr disk = std::make_shared<CrashDisk>();
    HandleOwner handle;
    REQUIRE(FormatOnDisk(disk, page_size, &handle) == 0);
    for (uint32_t i = 0; i < 24; ++i) REQUIRE(Put(*handle, i, i * page_size / 2) == 0);
    for (uint32_t i = 0; i < 24; i += 3) REQUIRE(VaultDeleteFile(*handle, FileName(i)) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    const uint64_t size_before = disk->Size();
    disk->StartLog();
    REQUIRE(OpenOnDisk(disk, &handle) == 0);
    Listing listing;
    REQUIRE(ListFiles(*handle, &listing) == 0);
    ContentCuts cuts(disk, ListFiles);
    cuts.Add(listing);

    bool is_done = false;
    int steps = 0;
    VaultProgress stop{
        .report = [&steps](uint32_t, uint32_t, uint32_t, bool* cancel) { *cancel = ++steps > 5; }};
    CHECK(VaultCompact(*handle, &is_done, stop) == VaultError::kInterrupted);
    CHECK(FindPageFault(*handle) == "");
    cuts.Add(listing);
    REQUIRE(VaultCompact(*handle, &is_done) == 0);
    CHECK(is_done);
    cuts.Add(listing);
    CHECK(FindPageFault(*handle) == "");
    CHECK(disk->Size() < size_before * 3 / 4);
    Listing after;
    REQUIRE(ListFiles(*handle, &after) == 0);
    CHECK(after == listing);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    cuts.Add(listing);
    CHECK(cuts.FirstLoss(page_size == 512 ? 5 : 9) == "");
  }
}

TEST_CASE("what was deleted a moment ago is given back") {
  constexpr uint32_t kPageSize = 4096;
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, kPageSize, &handle) == 0);
  REQUIRE(Put(*handle, 1, 200 * kPageSize) == 0);
  REQUIRE(Put(*handle, 2, kPageSize / 4) == 0);
  REQUIRE(VaultDeleteFile(*handle, FileName(1)) == 0);
  bool is_done = false;
  REQUIRE(VaultCompact(*handle, &is_done) == 0);
  CHECK(is_done);
  CHECK(disk->Size() < 100 * kPageSize);
}

TEST_CASE("files stay open while their container shrinks around them") {
  HandleOwner handle = VaultCreateHandle({.name_case = 1});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  for (uint32_t i = 0; i < 20; ++i) REQUIRE(Put(*handle, i, 3000) == 0);
  StreamOwner stream;
  REQUIRE(VaultOpenFileEx(*handle, FileName(19), {.writes = true}, {}, &stream) == 0);
  size_t count = 0;
  REQUIRE(VaultStreamWriteAt(*stream, 2990, "0123456789written", 17, &count) == 0);
  for (uint32_t i = 0; i < 19; ++i) REQUIRE(VaultDeleteFile(*handle, FileName(i)) == 0);
  bool is_done = false;
  CHECK(VaultCompact(*handle, &is_done) == 0);
  CHECK(!is_done);  // its own pages are at the end
  char text[8] = {};
  CHECK(VaultStreamReadAt(*stream, 3000, text, 7, &count) == 0);
  CHECK(std::string(text) == "written");
  CHECK(VaultStreamWriteAt(*stream, 3000, "WRITTEN", 7, &count) == 0);
  CHECK(VaultStreamClose(std::move(stream)) == 0);
  CHECK(VaultCompact(*handle, &is_done) == 0);
  CHECK(is_done);
  CHECK(FindPageFault(*handle) == "");
  CHECK(VaultSetSize(*handle, 512) == VaultError::kVaultFull);
  CHECK(VaultSetSize(*handle, 512 * 300) == 0);
  CHECK(VaultSetSizeRange(*handle, 0, 512 * 100) == 0);
  CHECK(Put(*handle, 1, 512 * 100) == VaultError::kVaultFull);
  REQUIRE(VaultOpenFileEx(*handle, FileName(19), {}, {}, &stream) == 0);
  CHECK(VaultStreamReadAt(*stream, 3000, text, 7, &count) == 0);
  CHECK(std::string(text) == "WRITTEN");
}

}  // namespace tarn::vault::test
