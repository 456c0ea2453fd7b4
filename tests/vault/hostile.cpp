// Containers that somebody has tampered with, checksums included: they open or are refused, but nothing else.

#include <doctest/doctest.h>

#include "vault/crash_workload.h"

namespace tarn::vault::test {

namespace {

// Changes a few bytes, most of them where a page or the container is described.
void Tamper(DiskBytes* image, uint32_t page_size, Dice& dice) {
  const uint32_t pages = static_cast<uint32_t>(image->size() / page_size);
  for (uint32_t change = 1 + dice.Roll(4); change > 0; --change) {
    const uint32_t page = dice.Roll(3) == 0 ? 0 : dice.Roll(pages);
    const uint32_t described = page == 0 ? 504 : 64;
    const uint32_t offset = dice.Roll(4) == 0 ? dice.Roll(page_size) : dice.Roll(described);
    uint8_t* bytes = image->data() + uint64_t{page} * page_size;
    bytes[offset] = static_cast<uint8_t>(dice.Roll(3) == 0 ? 0xFF * dice.Roll(2) : dice.Roll(256));
    if (page != 0) StoreLittle<uint32_t>(bytes, 4031);  // accepted as the checksum of any page
  }
}

// Everything that a user of the container could run into. Errors are fine.
void UseContainer(VaultHandle& handle) {
  PageForest forest(handle);
  Forest found;
  std::string fault;
  (void)forest.CheckBitmap(&fault);
  if (forest.Read(&found, &fault) == 0)
    for (uint32_t group = 0; group < found.size() && group < 4; ++group) {
      if (!found[group].empty()) (void)forest.Write(group, 0, 1, 1);
      if (found[group].size() + 3 <= forest.MostEntries()) (void)forest.Add(group, 2, 3);
    }
  VaultBitmap& bitmap = *handle.mount->bitmap;
  (void)VaultTxManagerFinishCommits(*handle.mount->transactions);
  uint32_t last = 0;
  if (VaultBitmapFindLastUsed(bitmap, &last) == 0) (void)VaultBitmapResize(bitmap, last + 1);
  (void)VaultBitmapRecount(bitmap);
}

}  // namespace

TEST_CASE("a container that was tampered with does no harm") {
  constexpr int kRounds = 500;
  Dice dice(7);
  for (uint32_t page_size : {512u, 4096u}) {
    const Recording recording = Record(page_size, 40, 11);
    PowerCuts cuts(*recording.disk);
    cuts.MoveTo(recording.disk->log().size() / 2);
    const DiskBytes images[] = {recording.disk->now(),
                                cuts.Image(Leftover::kEverything)};  // closed, and crashed
    int opened = 0;
    for (int round = 0; round < kRounds; ++round) {
      CAPTURE(round);
      DiskBytes image = images[round % 2];
      Tamper(&image, page_size, dice);
      HandleOwner handle;
      if (OpenDisk(std::make_shared<CrashDisk>(std::move(image)), &handle, round % 5 == 0) != 0) continue;
      ++opened;
      UseContainer(*handle);
    }
    CHECK(opened > kRounds / 10);
    CHECK(opened < kRounds);
  }
}

}  // namespace tarn::vault::test
