// The page store layer by layer: the header, the page cache, the bitmap, transactions.

#include <doctest/doctest.h>

#include <map>

#include "vault/power_cuts.h"

namespace tarn::vault::test {

TEST_CASE("the first pages of a container stand where others look for them") {
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle = VaultCreateHandle({});
  VaultUseIo(*handle, std::make_unique<CrashStore>(disk));
  // The label is two units longer than its field of 128, so formatting has to cut it.
  FormatRequest request{.page_size = 4096, .label = std::u16string(130, u'x')};
  request.recognition = true;
  REQUIRE(VaultFormat(*handle, request) == 0);
  // Closed before the bytes are looked at, so that the checks see a finished container and not one
  // with work still waiting.
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  const uint8_t* bytes = disk->now().data();
  CHECK(std::string(bytes + 3, bytes + 9) == "Vrask6");
  CHECK(std::string(bytes + 16, bytes + 20) == "FSRS");
  CHECK(std::string(bytes + 4096, bytes + 4104) == "-Vrask6-");
  // 8184 is 8192 - 8: the mark also ends the header's page.
  CHECK(std::string(bytes + 8184, bytes + 8192) == "-Vrask6-");
  struct {
    uint32_t offset;
    uint32_t value;
  } cases[] = {
      {24, 4096},  // where the header is
      {4096 + 8, 0x06000017},
      {4096 + 12, 0x06000000},
      {4096 + 16, 4096},
      {4096 + 24, 1},
      {4096 + 28, 2},  // free pages: the reserve
      {4096 + 32, 6},  // pages in all: record, header, bitmap, root directory, and those two
      {4096 + 56, 0},
      {4096 + 116, 64},
      {4096 + 160 + 254, 'x'},  // all 128 units of the label's field
      {8192 + 8, 0x0C81},
      {8192 + 24, 2},
      {8192 + 32, 1},  // the root directory's page is in use
      {12288 + 8, 0x0182},
  };
  // Each row compares four bytes, so a short value also demands zeros above it. For the label, 254
  // is the offset of unit 127, the last one, and the two bytes behind it must be zero.
  for (const auto& row : cases) {
    CAPTURE(row.offset);
    CHECK(LoadLittle<uint32_t>(bytes + row.offset) == row.value);
  }
}

TEST_CASE("a header is read by engines that know enough") {
  HeaderPage header;
  REQUIRE(VaultWriteHeader({.page_size = 512}, &header) == 0);
  struct {
    uint32_t offset;
    uint32_t value;
    int result;
  } cases[] = {
      {HeaderOffset::kFormatVersion, 0xFFFFFFFF, 0},
      {HeaderOffset::kVersionNeeded, 0x06000017, 0},
      {HeaderOffset::kVersionNeeded, 0x06000018, VaultError::kNewerFormat},
      {HeaderOffset::kPageSize, 1024, VaultError::kNotAVault},
      {HeaderOffset::kPageSize, 0, VaultError::kNotAVault},
      {HeaderOffset::kBitmapDistance, 0, VaultError::kNotAVault},
      {HeaderOffset::kMagic, 0, VaultError::kNotAVault},
  };
  // Each row spoils one field of a fresh copy, so only that field can be the reason for the
  // result. The format version may be as high as it likes; the version needed decides, with the
  // last accepted value and the first refused one side by side. A page size of 1024 is a valid
  // size, but not the one this header was written for.
  for (const auto& row : cases) {
    CAPTURE(row.offset);
    HeaderPage changed = header;
    changed.Set32(row.offset, row.value);
    CHECK(VaultCheckHeader(changed, true) == row.result);
  }
  struct {
    uint32_t page_size;
    uint32_t wanted;
    int result;
    uint32_t units;
  } names[] = {
      {512, 0, 0, 28},   {1024, 0, 0, 32},   {2048, 0, 0, 44},   {65536, 0, 0, 64},
      {4096, 3, -24, 0}, {512, 200, -24, 0}, {65536, 16, 0, 16},
  };
  for (const auto& row : names) {
    CAPTURE(row.page_size);
    // The length goes in as a wish and comes out as the result. A wish of 0 gets the length that
    // the page size allows, such as 28 units for 512 bytes, while 200 units there are refused.
    uint32_t units = row.wanted;
    CHECK(VaultNameLengthForPageSize(row.page_size, &units) == row.result);
    if (row.result == 0) CHECK(units == row.units);
  }
  // One size below those in the table, one between two of them, and one above.
  for (uint32_t page_size : {256u, 1536u, 131072u}) CHECK(VaultCheckPageSize(page_size) == -24);
}

// Pages in memory, with reads and writes that fail on demand.
struct FakeStore : PageStore, PageCheck {
  std::map<uint32_t, std::vector<uint8_t>> pages;
  int read_error = 0;
  int write_error = 0;
  int reads = 0;
  size_t page_size = 512;

  // A page that was never written leaves the buffer as it is. With an error set, the bytes are
  // still copied, so only the return value tells that the read failed.
  int ReadPage(uint32_t number, uint8_t* bytes) override {
    ++reads;
    if (pages.contains(number)) std::copy(pages[number].begin(), pages[number].end(), bytes);
    return read_error;
  }
  // Copies just the parts it is given, as a disk would. Bytes that the cache forgets to pass keep
  // their old content, and the tests can find them. A failing write changes nothing.
  int WriteParts(const std::vector<PagePart>& parts) override {
    if (write_error != 0) return write_error;
    for (const PagePart& part : parts) {
      pages[part.number].resize(page_size);
      std::copy_n(part.page + part.first, part.length, pages[part.number].begin() + part.first);
    }
    return 0;
  }
  int AfterLoad(uint32_t, PageView, Change*) override { return 0; }
  void BeforeWrite(PageView) override {}
};

TEST_CASE("the page cache neither shows what it could not read nor drops what it could not write") {
  FakeStore store;
  PageCacheOwner cache = VaultCacheStart({.page_size = 512, .capacity = 2}, &store, &store);
  PageHold page;
  store.read_error = 5;
  CHECK(VaultCacheGetPage(*cache, 1, &page) == 5);
  // The second try must fail as well: a page whose read failed may not stay behind as if it had
  // been loaded.
  CHECK(VaultCacheGetPage(*cache, 1, &page) == 5);
  store.read_error = 0;
  REQUIRE(VaultCacheGetPage(*cache, 1, &page) == 0);
  page->SetOwner(77);
  REQUIRE(VaultCacheMarkDirty(page) == 0);
  page.Release();

  store.write_error = 112;
  CHECK(VaultCacheFlushAll(*cache) == 112);
  // Four other pages pass through a cache with room for two, which would push page 1 out if it
  // were clean. The store never got its change, so reading it again would lose the owner.
  for (uint32_t number = 2; number < 6; ++number) REQUIRE(VaultCacheGetPage(*cache, number, &page) == 0);
  page.Release();
  REQUIRE(VaultCacheGetPage(*cache, 1, &page) == 0);
  CHECK(page->Owner() == 77);  // could not leave, though there was no room for it
  page.Release();
  store.write_error = 0;
  REQUIRE(VaultCacheFlushAll(*cache) == 0);
  CHECK(PageView(store.pages[1].data()).Owner() == 77);
}

TEST_CASE("a page can be held before it is read, and nobody gives it back then") {
  FakeStore store;
  PageCacheOwner cache = VaultCacheStart({.page_size = 512, .capacity = 2}, &store, &store);
  PageHold page;
  store.read_error = 5;  // as a free page may have anything on the disk
  REQUIRE(VaultCacheKeepPage(*cache, 1, &page) == 0);
  // A page that someone holds can't be dropped, even though nothing has been read into it yet.
  CHECK(!VaultCacheDrop(*cache, 1));
  CHECK(VaultCacheReadKept(&page) == 5);
  // The failed read also takes the hold away, which is why the drop on the next line succeeds.
  CHECK(!page);
  CHECK(VaultCacheDrop(*cache, 1));
  REQUIRE(VaultCacheKeepPage(*cache, 1, &page) == 0);
  store.read_error = 0;
  CHECK(VaultCacheReadKept(&page) == 0);
  // Only the two calls that read a kept page reached the store; keeping a page reads nothing.
  CHECK(store.reads == 2);
}

TEST_CASE("a page is on the disk as it is here, whatever lay there when it was made") {
  constexpr uint32_t kSize = 65536, kPages = 8;
  FakeStore store;
  store.page_size = kSize;
  // Fills the store with bytes that nobody here wrote. If the cache leaves out part of a new page,
  // they show through in the comparison.
  const auto put_others = [&store](uint8_t bytes) {
    for (uint32_t number = 0; number < kPages; ++number) store.pages[number].assign(kSize, bytes);
  };
  put_others(0xAA);
  // Room for three of the eight pages, so pages are often written out and read back between the
  // steps.
  PageCacheOwner cache = VaultCacheStart({.page_size = kSize, .capacity = 3}, &store, &store);
  std::map<uint32_t, std::vector<uint8_t>> expected;
  // A fixed seed gives the same steps in each run, so a captured step number can be reached again.
  Dice dice(1);
  for (int step = 0; step < 5000; ++step) {
    CAPTURE(step);
    // The action decides by ranges: below 30 a new page is made, and below 60 one byte is changed.
    // From 60 on the page is only marked, from 80 on it is released too, and 99 throws the whole
    // cache away. An action of 30 or more on a page that isn't expected gets no hold.
    const uint32_t number = dice.Roll(kPages), action = dice.Roll(100);
    PageHold page;
    if (action < 30) {
      REQUIRE(VaultCacheNewPage(*cache, number, &page) == 0);
      expected[number].assign(kSize, 0);
    } else if (expected.contains(number)) {
      REQUIRE(VaultCacheGetPage(*cache, number, &page) == 0);
      REQUIRE(std::equal(expected[number].begin(), expected[number].end(), page->bytes()));
    }
    if (page && action < 60) {
      const uint32_t place = kPageHeaderSize + dice.Roll(kSize - kPageHeaderSize);
      page->bytes()[place] = expected[number][place] = static_cast<uint8_t>(dice.Roll(256));
      // Marks just the one byte. For a page made in this step the zeros around it must reach the
      // store all the same.
      REQUIRE(VaultCacheMarkRangeDirty(page, place, 1) == 0);
    } else if (page) {
      REQUIRE(VaultCacheMarkRangeDirty(page, 0, 1) == 0);  // as who frees it
    }
    // The hold has to go first, or the cache would still see the page in use.
    page.Release();
    // The cache may decline. The page then stays expected, and its content is still checked.
    if (action >= 80 && VaultCacheRelease(*cache, number)) expected.erase(number);  // it is free
    if (action == 99) {  // as when a container gets another key
      // Changes not yet written are thrown away here. If one were written later, it would land on
      // the new bytes underneath.
      VaultCacheDropFrom(*cache, 0);
      put_others(static_cast<uint8_t>(step));
      expected.clear();
    }
    // Between flushes the store may rightly lag behind, so it is compared only after one, every 50
    // steps.
    if (step % 50 != 0) continue;
    REQUIRE(VaultCacheFlushAll(*cache) == 0);
    // With the inner parentheses doctest gets a single bool instead of two vectors of 65536 bytes.
    for (const auto& [written, bytes] : expected) CHECK((store.pages[written] == bytes));
  }
}

TEST_CASE("pages that are asked for often stay in the cache") {
  FakeStore store;
  PageCacheOwner cache = VaultCacheStart({.page_size = 512, .capacity = 4}, &store, &store);
  PageHold page;
  // Page 1 is asked for three times, the five after it once each. With room for four, page 1 must
  // still be there, while page 2 has to be read again.
  for (int i = 0; i < 3; ++i) REQUIRE(VaultCacheGetPage(*cache, 1, &page) == 0);
  for (uint32_t number = 2; number < 7; ++number) REQUIRE(VaultCacheGetPage(*cache, number, &page) == 0);
  store.reads = 0;
  REQUIRE(VaultCacheGetPage(*cache, 1, &page) == 0);
  CHECK(store.reads == 0);
  REQUIRE(VaultCacheGetPage(*cache, 2, &page) == 0);
  CHECK(store.reads == 1);
  CHECK(VaultCacheUse(*cache).pages == 4);
}

TEST_CASE("the bitmap keeps to the bounds of a container") {
  // Four pages to a byte of the bitmap page's body, plus the bitmap page itself. The first one is
  // page 1, so its group ends at page kGroup and the next bitmap page is kGroup + 1.
  constexpr uint32_t kGroup = 4 * (512 - kPageHeaderSize) + 1;
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 512, &handle) == 0);
  VaultBitmap& bitmap = *handle->mount->bitmap;
  CHECK(VaultBitmapPageFor(bitmap, kGroup) == 1);
  CHECK(VaultBitmapPageFor(bitmap, kGroup + 1) == kGroup + 1);
  CHECK(VaultBitmapSetPageState(bitmap, 1, {}) == VaultError::kCorrupted);
  CHECK(VaultBitmapResize(bitmap, 1) == VaultError::kInvalidParameter);
  // The last page would be number kGroup + 1, a bitmap page with nothing to describe, so the
  // container ends one page earlier.
  REQUIRE(VaultBitmapResize(bitmap, kGroup + 2) == 0);
  CHECK(VaultBitmapCounts(bitmap).total == kGroup + 1);  // no bitmap page at the end
  REQUIRE(VaultBitmapResize(bitmap, 12) == 0);

  VaultBitmapSetBounds(bitmap, 0, 12);
  uint32_t taken = 0;
  auto take = [&taken](uint32_t) {
    ++taken;
    return 0;
  };
  REQUIRE(VaultBitmapAllocateMany(bitmap, 0, take) == 0);
  // Of 12 pages, the header, the bitmap page and the root directory are taken, which leaves 9, and
  // 7 without the reserve. Asking for 8 must fail before the callback has run even once.
  CHECK(VaultBitmapAllocateMany(bitmap, 8, take) == VaultError::kVaultFull);
  CHECK(taken == 0);
  REQUIRE(VaultBitmapAllocateMany(bitmap, 7, take) == 0);  // two are the reserve
  uint32_t number = 0;
  CHECK(VaultBitmapAllocate(bitmap, PageWish::kData, &number) == VaultError::kVaultFull);
  // A copy may use the reserve. Pages 3 to 9 went to the seven above, so it gets 10, and cutting
  // the container to 10 pages would remove it.
  REQUIRE(VaultBitmapAllocate(bitmap, PageWish::kCopy, &number) == 0);
  CHECK(number == 10);
  CHECK(VaultBitmapResize(bitmap, 10) == VaultError::kVaultFull);  // would cut it off
}

TEST_CASE("a container that grows by several bitmap pages at once has them all") {
  constexpr uint32_t kGroup = 4 * (512 - kPageHeaderSize) + 1;
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 512, &handle) == 0);
  VaultBitmap& bitmap = *handle->mount->bitmap;
  REQUIRE(VaultBitmapResize(bitmap, 4 * kGroup) == 0);
  const BitmapCounts counts = VaultBitmapCounts(bitmap);
  CHECK(counts.free == counts.total - 6);  // but for the header, four bitmap pages and the root directory
  // Counts again from the bitmap itself. The same result shows that the running count was right
  // after growing over several groups.
  REQUIRE(VaultBitmapRecount(bitmap) == 0);
  CHECK(VaultBitmapCounts(bitmap).free == counts.free);
  uint32_t last = 0;
  REQUIRE(VaultBitmapAllocateMany(bitmap, counts.free - counts.reserve, [&](uint32_t number) {
            CHECK(VaultBitmapPageFor(bitmap, number) != number);
            CHECK(number > last);
            last = number;
            return 0;
          }) == 0);
  CHECK(VaultBitmapCounts(bitmap).total == counts.total);
}

TEST_CASE("recovery refuses a journal with pages that no commit journals") {
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, 512, &handle) == 0);
  REQUIRE(PageForest(*handle).AddGroup() == 0);
  // The handle stays open, so the commit isn't finished on the disk, and the header's first slot
  // still names the journal's page.
  const uint32_t head = LoadLittle<uint32_t>(&disk->now()[HeaderOffset::kSlots]);
  for (uint8_t type : {0, 1, 3, 8, 9, 15}) {
    CAPTURE(type);
    // A fresh copy for each type, as opening a container can change its disk.
    DiskBytes crashed = disk->now();
    StoreLittle<uint32_t>(&crashed[512 * head], 4031);  // accepted as the checksum of any page
    crashed[512 * head + PageOffset::kType] = type;
    const bool is_journaled = type >= PageType::kRecords && type <= PageType::kDataIndex;
    HandleOwner next;
    CHECK(OpenDisk(std::make_shared<CrashDisk>(crashed), &next) ==
          (is_journaled ? 0 : int{VaultError::kCorrupted}));
  }
}

TEST_CASE("an encrypted container that crashed waits for its key as it is") {
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, 512, &handle) == 0);
  REQUIRE(PageForest(*handle).AddGroup() == 0);
  DiskBytes crashed = disk->now();
  // Makes sure that a journal is really there. Without one there would be nothing to recover, and
  // the comparison at the end would prove little.
  REQUIRE(LoadLittle<uint32_t>(&crashed[HeaderOffset::kSlots]) != 0);
  crashed[HeaderOffset::kEncryptionMode] = 2;
  auto left = std::make_shared<CrashDisk>(crashed);
  REQUIRE(OpenDisk(left, &handle) == 0);
  CHECK((VaultGetStateFlags(*handle) & VaultState::kAccessible) == 0);
  CHECK(PageForest(*handle).AddGroup() == VaultError::kInvalidPassword);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  // Neither opening, nor the refused transaction, nor closing may write: the journal has to wait
  // until the key is known.
  CHECK(left->now() == crashed);
}

TEST_CASE("what a transaction has begun ends with it") {
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 512, &handle) == 0);
  VaultTxManager& manager = *handle->mount->transactions;
  uint32_t page_number = 0;
  REQUIRE(VaultRunInTransaction(manager, [&](VaultTx& tx) {
            PageHold page;
            if (int error = VaultTxNewPage(tx, PageType::kData, &page)) return error;
            page_number = page.number();
            return 0;
          }) == 0);
  REQUIRE(VaultTxManagerFinishCommits(manager) == 0);

  // Rolling back comes first, as it expects the owner to be still 0. After the pass that commits,
  // the page keeps 99.
  for (bool commits : {false, true}) {
    CAPTURE(commits);
    int committed = 0;
    int rolled_back = 0;
    TxOwner tx;
    REQUIRE(VaultTxBegin(manager, &tx) == 0);
    REQUIRE(VaultTxAddHook(
                *tx, [&] { return ++committed, 0; }, [&] { ++rolled_back; }) == 0);
    REQUIRE(VaultTxSetPageOwner(*tx, page_number, 99) == 0);
    PageHold page;
    // One new page is discarded and another freed within the same transaction. Neither may still
    // be in use afterwards, however it ends; the count of free pages below shows that.
    REQUIRE(VaultTxNewPage(*tx, PageType::kData, &page) == 0);
    REQUIRE(VaultTxDiscardNewPage(*tx, std::move(page)) == 0);
    REQUIRE(VaultTxNewPage(*tx, PageType::kData, &page) == 0);
    REQUIRE(VaultTxFreePage(*tx, std::move(page)) == 0);

    // Pages that were only looked at are others' again.
    const uint32_t root = RootPage(*handle);
    REQUIRE(VaultTxAcquirePage(*tx, root, PageAccess::kChange, &page) == 0);
    CHECK(VaultTxUpdatePage(*tx, page) == VaultError::kPageNotLocked);
    VaultTxReleasePage(*tx, std::move(page));
    // The first transaction is still open here. The other can have the root only because it was
    // released.
    CHECK(VaultRunInTransaction(manager, [root](VaultTx& other) {
            PageHold taken;
            return VaultTxAcquirePage(other, root, PageAccess::kChange, &taken);
          }) == 0);

    // The result of the work decides: 0 commits, and an error rolls back and is returned as it is.
    CHECK(VaultTxEnd(std::move(tx), commits ? 0 : -26) == (commits ? 0 : -26));
    CHECK(committed == (commits ? 1 : 0));
    CHECK(rolled_back == (commits ? 0 : 1));
    // A commit that isn't finished can still hold pages, which would spoil the count.
    REQUIRE(VaultTxManagerFinishCommits(manager) == 0);
    const BitmapCounts counts = VaultBitmapCounts(*handle->mount->bitmap);
    CHECK(counts.free == counts.total - 4);  // but for header, bitmap, root directory and the page
    REQUIRE(VaultCacheGetPage(*handle->mount->cache, page_number, &page) == 0);
    CHECK(page->Owner() == (commits ? 99 : 0));
  }
}

TEST_CASE("a container with many free pages is worth compacting once nobody works in it") {
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 512, &handle) == 0);
  VaultTxManager& manager = *handle->mount->transactions;
  VaultBitmap& bitmap = *handle->mount->bitmap;
  REQUIRE(VaultBitmapResize(bitmap, 1001) == 0);  // 1000 pages from the first bitmap page on
  uint32_t last = 0;
  // Leaves 250 pages free besides the reserve, a quarter of the 1000.
  const uint32_t taken = VaultBitmapCounts(bitmap).free - 250 - VaultBitmapCounts(bitmap).reserve;
  REQUIRE(VaultBitmapAllocateMany(bitmap, taken, [&last](uint32_t number) { return last = number, 0; }) == 0);
  int woken = 0;
  int begun = 0;
  VaultTxManagerSetWakeEvent(manager, [&woken](uint32_t) { ++woken; });
  VaultTxManagerSetActivityEvent(manager, [&begun] { ++begun; });
  // An empty transaction is enough, as the check comes with the end of a transaction and needs no
  // change.
  auto work = [&manager] { REQUIRE(VaultRunInTransaction(manager, [](VaultTx&) { return 0; }) == 0); };
  work();
  CHECK(woken == 0);  // exactly 25 percent
  // One page more makes 251 and crosses the limit.
  REQUIRE(VaultBitmapFreePage(bitmap, last) == 0);
  work();
  CHECK(woken == 1);
  // The limit is still exceeded, but the callback now says no, so nobody is woken.
  VaultTxManagerSetCompaction(manager, 25, [] { return false; });
  work();
  CHECK(woken == 1);
  CHECK(begun == 3);
}

TEST_CASE("a full container finds the room that finished commits still hold") {
  HandleOwner handle;
  REQUIRE(FormatDisk(std::make_shared<CrashDisk>(), 512, &handle) == 0);
  PageForest forest(*handle);
  REQUIRE(forest.AddGroup() == 0);
  REQUIRE(forest.Add(0, 1, 4) == 0);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  const uint32_t total = VaultBitmapCounts(*handle->mount->bitmap).total;
  // The container may not grow past its present size. Each round needs room for a changed page, so
  // without taking back what earlier commits hold, a write would fail as full.
  VaultBitmapSetBounds(*handle->mount->bitmap, 0, total);
  for (uint32_t round = 0; round < 20; ++round) REQUIRE(forest.Write(0, round % 4, 1, round) == 0);
  CHECK(VaultBitmapCounts(*handle->mount->bitmap).total == total);
}

TEST_CASE("a transaction pays only for what it changes") {
  auto disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, 65536, &handle) == 0);
  VaultMount& mount = *handle->mount;
  std::vector<uint32_t> pages(8);
  REQUIRE(VaultRunInTransaction(*handle, [&](VaultTx& tx) {
            for (uint32_t& number : pages) {
              PageHold page;
              if (int error = VaultTxNewPage(tx, PageType::kData, &page)) return error;
              number = page.number();
            }
            return 0;
          }) == 0);
  REQUIRE(VaultTxManagerFinishCommits(*mount.transactions) == 0);
  auto change = [&](uint32_t index, uint32_t offset) {
    return VaultRunInTransaction(*handle, [&](VaultTx& tx) {
      PageHold page;
      if (int error = VaultTxAcquirePage(tx, pages[index], PageAccess::kChange, &page)) return error;
      if (int error = VaultTxMakeWritable(tx, &page)) return error;
      const uint32_t copy = page.number();
      // Counts up, so that each commit has a real change to write.
      page->Set(offset, page->Get<uint32_t>(offset) + 1);
      if (int error = VaultTxMakeWritable(tx, &page)) return error;
      // Making the page writable a second time in one transaction must not cost another copy.
      CHECK(page.number() == copy);
      return 0;
    });
  };
  struct {
    std::string what;
    std::function<int(uint32_t round)> commit;
    size_t flushes;  // for each commit
    double pages_written;
  } cases[] = {
      {"nothing",
       [&](uint32_t) {
         return VaultRunInTransaction(*handle, [&](VaultTx& tx) {
           PageHold page;
           return VaultTxAcquirePage(tx, pages[0], PageAccess::kRead, &page);
         });
       },
       0, 0},
      {"other pages than the commit before", [&](uint32_t round) { return change(round % 8, 5000); }, 1,
       1.25},
      {"the same page again", [&](uint32_t) { return change(0, 40000); }, 1, 1.25},
  };
  constexpr uint32_t kRounds = 16;
  for (const auto& row : cases) {
    CAPTURE(row.what);
    // Runs once before the log starts, so the first commit isn't measured. It uses round 7, so
    // that round 0 of the second case also follows a change to another page.
    REQUIRE(row.commit(7) == 0);
    disk->StartLog();
    for (uint32_t round = 0; round < kRounds; ++round) REQUIRE(row.commit(round) == 0);
    size_t flushes = 0;
    size_t bytes = 0;
    for (const DiskEvent& event : disk->log()) {
      flushes += event.kind == DiskEvent::kFlush;
      bytes += event.bytes.size();
    }
    // Flushes must match exactly, while the bytes have an upper limit: 1.25 pages are 81920 bytes
    // for each commit, so one whole page fits but two don't. The case that only reads may write
    // nothing at all.
    CHECK(flushes == row.flushes * kRounds);
    CHECK(static_cast<double>(bytes) <= row.pages_written * 65536 * kRounds);
  }
}

}  // namespace tarn::vault::test
