// Containers that shrink when something was deleted.

#include "vault/handle/compaction.h"

#include <doctest/doctest.h>

#include <semaphore>

#include "vault/content_cuts.h"
#include "vault/data/stream_handle.h"
#include "vault/paths/files.h"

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

}  // namespace

TEST_CASE("a container is as small as what is in it, whatever moment the power fails at") {
  for (uint32_t page_size : {512u, 4096u}) {
    CAPTURE(page_size);
    const DiskPtr disk = std::make_shared<CrashDisk>();
    HandleOwner handle;
    REQUIRE(FormatOnDisk(disk, page_size, &handle) == 0);
    REQUIRE(VaultSetCompactThreshold(*handle, 0) == 0);
    for (uint32_t i = 0; i < 24; ++i) REQUIRE(Put(*handle, i, i * page_size / 2) == 0);
    for (uint32_t i = 0; i < 24; i += 3) REQUIRE(VaultDeleteFile(*handle, FileName(i)) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    const uint64_t size_before = disk->Size();
    disk->StartLog();
    REQUIRE(OpenOnDisk(disk, &handle) == 0);
    REQUIRE(VaultSetCompactThreshold(*handle, 0) == 0);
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
  REQUIRE(VaultSetCompactThreshold(*handle, 0) == 0);
  REQUIRE(Put(*handle, 1, 200 * kPageSize) == 0);
  REQUIRE(Put(*handle, 2, kPageSize / 4) == 0);
  REQUIRE(VaultDeleteFile(*handle, FileName(1)) == 0);
  bool is_done = false;
  REQUIRE(VaultCompact(*handle, &is_done) == 0);
  CHECK(is_done);
  CHECK(disk->Size() < 100 * kPageSize);
}

TEST_CASE("a container makes itself shorter once nobody works in it") {
  constexpr uint32_t kHour = 3'600'000;
  for (uint32_t delay : {0u, 1u, kHour}) {
    CAPTURE(delay);
    const DiskPtr disk = std::make_shared<CrashDisk>();
    HandleOwner handle;
    REQUIRE(FormatOnDisk(disk, 512, &handle) == 0);
    std::counting_semaphore<> passes(0);
    handle->compaction_hooks.pass = [&passes] { passes.release(); };
    REQUIRE(VaultSetCompactDelay(*handle, delay) == 0);
    for (uint32_t i = 0; i < 12; ++i) REQUIRE(Put(*handle, i, i * 5000) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    disk->StartLog();
    REQUIRE(OpenOnDisk(disk, &handle) == 0);
    handle->compaction_hooks.pass = [&passes] { passes.release(); };
    REQUIRE(VaultSetCompactDelay(*handle, delay) == 0);
    Listing listing;
    REQUIRE(ListFiles(*handle, &listing) == 0);
    ContentCuts cuts(disk, ListFiles);
    cuts.Add(listing);
    const uint64_t size_before = disk->Size();
    for (uint32_t i = 0; i < 10; ++i) {
      REQUIRE(VaultDeleteFile(*handle, FileName(i)) == 0);
      const std::u16string name = FileName(i);
      listing.erase("/" + std::string(name.begin(), name.end()));
      cuts.Add(listing);
    }
    if (delay == kHour) {
      CHECK(disk->Size() == size_before);  // nobody was held up
      continue;
    }
    while (delay != 0 && disk->Size() > size_before / 2) passes.acquire();
    CHECK(disk->Size() < size_before / 2);
    CHECK(FindPageFault(*handle) == "");
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    cuts.Add(listing);
    CHECK(cuts.FirstLoss(23) == "");
  }
}

TEST_CASE("a container that has become shorter leaves a file alone that is overwritten") {
  constexpr uint32_t kPageSize = 4096;
  const std::string bytes(100 * kPageSize, 'a');
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, kPageSize, &handle) == 0);
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(*handle, u"file", {}, &stream) == 0);
  size_t count = 0;
  auto overwrite = [&] { return VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count); };
  REQUIRE(overwrite() == 0);
  REQUIRE(VaultStreamFlush(*stream) == 0);
  REQUIRE(Put(*handle, 1, 5 * bytes.size()) == 0);
  const uint64_t size_before = disk->Size();
  REQUIRE(VaultDeleteFile(*handle, FileName(1)) == 0);
  for (int i = 0; i < 3; ++i) REQUIRE(overwrite() == 0);
  CHECK(disk->Size() < size_before / 2);
  disk->StartLog();
  for (int i = 0; i < 10; ++i) REQUIRE(overwrite() == 0);
  CHECK(std::ranges::count(disk->log(), DiskEvent::kFlush, &DiskEvent::kind) == 0);
}

TEST_CASE("a container gives back what is deleted after there was nothing to give back") {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, 512, &handle) == 0);
  for (uint32_t i = 0; i < 2; ++i) REQUIRE(Put(*handle, i, 100'000) == 0);
  {
    const AutoCompaction::Hold hold(*handle->compaction);
    REQUIRE(VaultDeleteFile(*handle, FileName(0)) == 0);
    bool is_done = false;
    REQUIRE(VaultCompact(*handle, &is_done) == 0);
    CHECK(is_done);
  }
  Listing listing;
  REQUIRE(ListFiles(*handle, &listing) == 0);  // then it tries by itself, too late
  REQUIRE(VaultDeleteFile(*handle, FileName(1)) == 0);
  CHECK(disk->Size() < 50'000);
}

TEST_CASE("files stay open while their container shrinks around them") {
  HandleOwner handle = VaultCreateHandle({.name_case = 1});
  REQUIRE(VaultUseMemoryIo(*handle, 512) == 0);
  REQUIRE(VaultFormat(*handle, {.page_size = 512}) == 0);
  REQUIRE(VaultSetCompactThreshold(*handle, 0) == 0);
  for (uint32_t i = 0; i < 20; ++i) REQUIRE(Put(*handle, i, 3000) == 0);
  StreamOwner stream;
  REQUIRE(VaultOpenFileEx(*handle, FileName(19), {.writes = true}, {}, &stream) == 0);
  size_t count = 0;
  REQUIRE(VaultStreamWriteAt(*stream, 2990, "0123456789written", 17, &count) == 0);
  for (uint32_t i = 0; i < 19; ++i) REQUIRE(VaultDeleteFile(*handle, FileName(i)) == 0);
  bool is_done = false;
  const uint32_t entry = VaultStreamEntry(*stream).entry;
  CHECK(VaultCompact(*handle, &is_done) == 0);
  CHECK(is_done);
  CHECK(VaultStreamEntry(*stream).entry < entry);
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
  StreamOwner full;
  REQUIRE(VaultOpenFileByPath(*handle, u"full", {}, &full) == 0);
  for (int error = 0; error == 0;) error = VaultStreamWrite(*full, text, 8, &count);
  CHECK(VaultSetSizeRange(*handle, 0, 0) == 0);  // although there is no room for what the stream holds
  CHECK(VaultStreamClose(std::move(full)) == 0);
  REQUIRE(VaultOpenFileEx(*handle, FileName(19), {}, {}, &stream) == 0);
  CHECK(VaultStreamReadAt(*stream, 3000, text, 7, &count) == 0);
  CHECK(std::string(text) == "WRITTEN");
}

}  // namespace tarn::vault::test
