// Power cuts while files are made, replaced, split and deleted.

#include <doctest/doctest.h>

#include "vault/crash_folder.h"
#include "vault/page_forest.h"

namespace tarn::vault::test {

// Works on containers in a CrashFolder, which logs what is done to its files and names, and opens
// what a cut among those events would leave. StartLog comes after the setup, which from then on
// counts as safely on the disk. A part holds 8 pages of 512 bytes, so 20 or 30 pages need several
// files. The first test compares each image with the forests noted between steps, the second kills
// the process before the power goes, the third makes one flush fail instead of cutting, and the
// last replaces a container.
TEST_CASE("a container in parts grows and shrinks between power cuts") {
  CrashFolder folder;
  HandleOwner handle = MakeHandle(folder, true);
  REQUIRE(VaultFormat(*handle, {.name = u"box", .page_size = 512}) == 0);
  // An entry pairs the number of events logged when a step had returned with the forest that has
  // to be found from then on.
  struct {
    size_t events;
    Forest forest;
  } steps[6];
  PageForest forest(*handle);
  REQUIRE(forest.AddGroup() == 0);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  folder.StartLog();
  steps[0] = {0, {{}}};
  REQUIRE(forest.Add(0, 1, 20) == 0);
  steps[1] = {folder.EventCount(), {Forest::value_type(20, 1)}};
  CHECK(folder.Has(u"box3"));
  REQUIRE(forest.Remove(0, 18) == 0);
  steps[2] = {folder.EventCount(), {Forest::value_type(2, 1)}};
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  uint32_t last = 0;
  REQUIRE(VaultBitmapFindLastUsed(*handle->mount->bitmap, &last) == 0);
  // The last used page is a number, not a count: if it is 9, ten pages stay, which two parts of
  // eight can hold.
  REQUIRE(VaultBitmapResize(*handle->mount->bitmap, last + 1) == 0);
  steps[3] = {folder.EventCount(), steps[2].forest};
  CHECK_FALSE(folder.Has(u"box3"));
  REQUIRE(forest.Write(0, 0, 2, 2) == 0);
  steps[4] = {folder.EventCount(), {Forest::value_type(2, 2)}};
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  steps[5] = {folder.EventCount(), steps[4].forest};

  size_t step = 0;
  for (size_t events = 0; events <= folder.EventCount(); ++events) {
    while (step < 5 && steps[step + 1].events <= events) ++step;
    for (uint64_t seed = 0; seed < 4; ++seed) {
      CAPTURE(events);
      CAPTURE(seed);
      // Seed 0 drops all unflushed sectors, the other seeds keep some of them. The folder is
      // declared before the handle, since the files opened through the handle refer to it.
      CrashFolder left(folder.Image(events, seed));
      HandleOwner opened = MakeHandle(left, true);
      REQUIRE(VaultOpenHandle(*opened, {.name = u"box"}) == 0);
      PageForest again(*opened);
      Forest found;
      std::string fault;
      REQUIRE(again.Read(&found, &fault) == 0);
      REQUIRE(again.CheckBitmap(&fault) == 0);
      CHECK(fault == "");
      // A cut within a step may already show that step's result, so the next forest is right too;
      // after the last step, index 5 stands for both. The inner parentheses are there because
      // doctest can't take an || apart.
      CHECK((found == steps[step].forest || found == steps[std::min<size_t>(step + 1, 5)].forest));
      REQUIRE(again.Add(0, 3, 25) == 0);  // no part that was left behind is in the way
      REQUIRE(VaultCloseAndFree(std::move(opened)) == 0);
    }
  }
}

TEST_CASE("what a killed process left unflushed in parts is made safe by the next one") {
  CrashFolder folder;
  HandleOwner handle = MakeHandle(folder, true);
  REQUIRE(VaultFormat(*handle, {.name = u"box", .page_size = 512}) == 0);
  REQUIRE(PageForest(*handle).AddGroup() == 0);
  folder.StartLog();
  REQUIRE(PageForest(*handle).Add(0, 1, 30) == 0);
  const size_t count = folder.EventCount();
  for (size_t events = 0; events <= count; ++events) {
    CAPTURE(events);
    // After an odd number of events the unflushed data can still be read but is already lost to a
    // later cut; after an even number it is merely unflushed.
    const std::unique_ptr<CrashFolder> left = folder.AfterKill(events);
    HandleOwner next = MakeHandle(*left, true);
    REQUIRE(VaultOpenHandle(*next, {.name = u"box"}) == 0);
    REQUIRE(VaultCloseAndFree(std::move(next)) == 0);
    // Seed 0 keeps of each file just what was flushed, so this open succeeds only if the process
    // before it put enough on the disk.
    CrashFolder after_cut(left->Image(left->EventCount(), 0));
    HandleOwner last = MakeHandle(after_cut, true);
    REQUIRE(VaultOpenHandle(*last, {.name = u"box"}) == 0);
  }
}

TEST_CASE("a part that could not be flushed when the next one was begun is not forgotten") {
  CrashFolder folder;
  HandleOwner handle = MakeHandle(folder, true);
  REQUIRE(VaultFormat(*handle, {.name = u"box", .page_size = 512}) == 0);
  REQUIRE(PageForest(*handle).AddGroup() == 0);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  // With writes and sizes left out of the count, call 0 is the first flush of this file. It fails
  // once, and later flushes work again.
  folder.Disk(u"box").SetFault({.call = 0, .writes = false, .sizes = false});
  CHECK(PageForest(*handle).Add(0, 1, 30) != 0);
  // The fault is used up by now, yet this small change and the close must report an error as well:
  // the earlier failure has to stick.
  CHECK(PageForest(*handle).Add(0, 1, 1) != 0);
  CHECK(VaultCloseAndFree(std::move(handle)) != 0);
}

TEST_CASE("a container that replaces another is the old one or the new one") {
  struct {
    bool in_parts;
    uint32_t pages;  // of the old one
  } cases[] = {{false, 0}, {true, 0}, {true, 30}};
  for (const auto& row : cases) {
    CAPTURE(row.in_parts);
    CAPTURE(row.pages);
    CrashFolder folder;
    HandleOwner handle = MakeHandle(folder, row.in_parts);
    REQUIRE(VaultFormat(*handle, {.name = u"box", .page_size = 512}) == 0);
    REQUIRE(PageForest(*handle).AddGroup() == 0);
    // 30 pages take four parts of eight, so the old container can't be replaced by changing a
    // single file.
    if (row.pages != 0) REQUIRE(VaultBitmapResize(*handle->mount->bitmap, row.pages) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    folder.StartLog();
    handle = MakeHandle(folder, row.in_parts);
    REQUIRE(VaultFormat(*handle, {.name = u"box", .overwrite = true, .page_size = 512}) == 0);
    // Once the format has returned, the new container must survive any cut; before that, the old
    // one may be found too.
    const size_t done = folder.EventCount();
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    for (size_t events = 0; events <= folder.EventCount(); ++events) {
      CAPTURE(events);
      CrashFolder left(folder.Image(events, events));
      HandleOwner opened = MakeHandle(left, row.in_parts);
      const int error = VaultOpenHandle(*opened, {.name = u"box"});
      if (error !=
          0) {  // several files can't change at once: then there is none, and nothing in the way of another
        REQUIRE(error == platform::SystemError::kFileNotFound);
        CHECK(row.pages != 0);
        CHECK(events < done);
        opened = MakeHandle(left, true);
        REQUIRE(VaultFormat(*opened, {.name = u"box", .page_size = 512}) == 0);
        // 40 pages fill five parts, one more than the old container had, so leftovers under any of
        // its part names would be met here.
        REQUIRE(VaultBitmapResize(*opened->mount->bitmap, 40) == 0);
        CHECK_FALSE(left.Has(u"box.old-parts"));
        continue;
      }
      Forest found;
      std::string fault;
      REQUIRE(PageForest(*opened).Read(&found, &fault) == 0);
      // The old container has one empty group and the new one has none, which tells them apart.
      CHECK((found == Forest{} || (events < done && found == Forest{{}})));
    }
  }
}

}  // namespace tarn::vault::test
