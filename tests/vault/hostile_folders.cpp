// Containers with folders and files that somebody has tampered with, checksums included. Reading and repairing them
// ends, in a result or an error.

#include <doctest/doctest.h>

#include "vault/content_cuts.h"
#include "vault/disk_callbacks.h"
#include "vault/names/name_keys.h"
#include "vault/pages/page_chain.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"
#include "vault/upkeep/repair.h"

namespace tarn::vault::test {

namespace {

// Builds one container of folders and files and damages copies of it, at random or in one chosen
// way on all pages of a kind, then reads, changes and repairs the copies. Random damage may make
// opening or repair fail, but once a repair reports success, the container has to open, list and
// pass FindPageFault. Chosen damage is stricter: there the repair itself must succeed. The last
// test damages nothing on disk by hand but links a folder into itself through the tree functions,
// and expects a search to notice.
constexpr uint32_t kPageSize = 512;
constexpr uint32_t kAcceptedChecksum = 4031;  // on any page

// Closes the container before its bytes are taken, so that victims start from a finished state.
// The REQUIREs mean that it can only be called while a test case runs.
DiskBytes MakeVictim() {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, kPageSize, &handle) == 0);
  FolderWork work(5, 3, 60);
  for (int i = 0; i < 150; ++i) REQUIRE(work.Operate(*handle) == "");
  for (size_t size : {10u, 2000u, 70000u}) {
    StreamOwner stream;
    const std::string text(size, 'x');
    size_t count = 0;
    // The remainder by 7 gives each size a name of its own: 10 becomes f3, 2000 becomes f5 and
    // 70000 becomes f0. Equal names would write into one file.
    const char16_t name[] = {u'f', static_cast<char16_t>(u'0' + size % 7), 0};
    REQUIRE(VaultOpenFileByPath(*handle, name, {.compression = {uint8_t(size == 2000 ? 4 : 0), 0, 0}},
                                &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, text.data(), text.size(), &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  }
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  return disk->now();
}

void Tamper(DiskBytes* bytes, Dice& dice) {
  const uint32_t pages = static_cast<uint32_t>(bytes->size() / kPageSize);
  for (uint32_t changes = 1 + dice.Roll(4); changes > 0; --changes) {
    // Leaves pages 0 and 1 alone, so the damage is in what the container holds.
    uint8_t* page = bytes->data() + size_t{2 + dice.Roll(pages - 2)} * kPageSize;
    StoreLittle(page, kAcceptedChecksum);
    // Mostly where the structure is: the header of the page, and what follows it.
    const uint32_t at = 8 + dice.Roll(dice.Coin() ? 40 : kPageSize - 12);
    // Zero, small numbers, page numbers up to just past the end, the largest number, and anything.
    // A single byte gets only the lowest eight bits.
    const uint32_t values[] = {0, 1, 2 + dice.Roll(pages), 0xFFFFFFFF, dice.Roll(0xFFFFFFFF)};
    const uint32_t value = values[dice.Roll(5)];
    if (dice.Coin())
      StoreLittle(page + at, value);
    else
      page[at] = static_cast<uint8_t>(value);
  }
}

void ReadEverything(VaultHandle& handle) {
  VaultFindState found;
  int error = VaultFindAll(handle, u"/", FindFlag::kRecursive | 0x7F, &found);
  // The limit of 1000 entries ends the walk even if damaged folders keep delivering entries. An
  // entry that can't be opened is passed over.
  for (int i = 0; error == 0 && i < 1000; ++i, error = VaultFindNext(handle, &found)) {
    StreamOwner stream;
    char buffer[4096];
    size_t count = 0;
    if (VaultOpenFileEx(handle, found.data.full_path, {}, {}, &stream) != 0) continue;
    // 40 reads of 4096 bytes make 163840, more than the largest file written, and bound the loop
    // if a damaged size promises far more.
    for (int reads = 0; reads < 40 && VaultStreamRead(*stream, buffer, sizeof buffer, &count) == 0; ++reads)
      continue;
  }
}

}  // namespace

TEST_CASE("a crafted container is read and repaired without harm") {
  const DiskBytes victim = MakeVictim();
  Dice dice(7);
  int repaired = 0;
  for (int round = 0; round < 150; ++round) {
    CAPTURE(round);
    DiskBytes bytes = victim;
    Tamper(&bytes, dice);
    // A copy for the use below. The repair further down gets a disk of its own, so it meets the
    // damage as it was made and not what the changes left behind.
    const DiskPtr disk = std::make_shared<CrashDisk>(bytes);
    if (HandleOwner handle; OpenOnDisk(disk, &handle) == 0) {
      ReadEverything(*handle);
      (void)VaultCreateDirectory(*handle, u"/new", {});
      (void)VaultDeleteFile(*handle, u"/folder0");
    }
    CrashDisk broken(bytes);
    const VaultUserIoCallbacks io = Behind(&broken);
    // A repair may give up, but one that reports success is held to the checks below.
    if (VaultCheckAndRepair({.name = u"box", .callbacks = &io}) != 0) continue;
    ++repaired;
    HandleOwner handle;
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    Listing listing;
    CHECK(ListContainer(*handle, &listing) == 0);
    CHECK(FindPageFault(*handle) == "");
  }
  // More than half of the 150 rounds, so that a repair that mostly gives up doesn't pass.
  CHECK(repaired > 75);
}

TEST_CASE("a repair mends the pages of all entries at once") {
  struct {
    const char* what;
    std::function<void(uint8_t* page, uint32_t number)> change;
  } cases[] = {
      {"records are looked for at the wrong place",
       [](uint8_t* page, uint32_t) { StoreLittle<uint16_t>(page + ChainOffset::kFirstRecord, 8); }},
      {"sizes are impossible, and nobody knows what refers to the data",
       [](uint8_t* page, uint32_t) {
         const uint32_t end = ChainOffset::kBytes + LoadLittle<uint16_t>(page + ChainOffset::kUsed);
         // A record starts with its length and tag, two bytes each, and the next one begins at a
         // multiple of 8: a length of 12 moves on by 16. Lengths under 4 end the walk, since 0
         // would never move on. The 12 bytes asked for leave room for the eight written at offset
         // 4.
         for (uint32_t at = ChainOffset::kBytes; at + 12 <= end && LoadLittle<uint16_t>(page + at) >= 4;
              at += (LoadLittle<uint16_t>(page + at) + 7u) / 8 * 8) {
           const uint16_t tag = LoadLittle<uint16_t>(page + at + 2);
           if (tag == RecordTag::kSize) StoreLittle(page + at + 4, UINT64_MAX);
           if (tag == RecordTag::kDataRoot) StoreLittle<uint16_t>(page + at + 2, RecordTag::kLastReference);
         }
       }},
      {"nothing in them is right, and each belongs to itself",
       [](uint8_t* page, uint32_t number) {
         // The owner is the page itself, a circle of one for whoever follows owners upwards. The
         // zero stored next is the length of the first record, so no record can be read from the
         // page.
         StoreLittle(page + PageOffset::kOwner, number);
         StoreLittle(page + ChainOffset::kBytes, uint16_t{0});
       }},
      {"the same, and each belongs to the one before it",
       [](uint8_t* page, uint32_t number) {
         // Following owners now runs down through neighbouring pages, whatever type they have.
         // Numbers begin at 3 below, so this is never less than 2.
         StoreLittle(page + PageOffset::kOwner, number - 1);
         StoreLittle(page + ChainOffset::kBytes, uint16_t{0});
       }},
  };
  const DiskBytes victim = MakeVictim();
  for (const auto& c : cases) {
    CAPTURE(c.what);
    DiskBytes bytes = victim;
    for (uint32_t number = 3; number < bytes.size() / kPageSize; ++number) {
      uint8_t* page = bytes.data() + size_t{number} * kPageSize;
      // Only pages of records are changed, but all of them from page 3 on, so no intact one is
      // left there to go by.
      if (page[PageOffset::kType] != PageType::kRecords) continue;
      StoreLittle(page, kAcceptedChecksum);
      c.change(page, number);
    }
    CrashDisk disk(bytes);
    const VaultUserIoCallbacks io = Behind(&disk);
    REQUIRE(VaultCheckAndRepair({.name = u"box", .callbacks = &io}) == 0);
    HandleOwner handle;
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    Listing files;
    // Asks only that the listing succeeds, not that the files of the victim are still there.
    CHECK(ListFiles(*handle, &files) == 0);
    CHECK(FindPageFault(*handle) == "");
  }
}

TEST_CASE("a long name whose page has no unit of it is damage, and a repair mends it") {
  const DiskBytes victim = MakeVictim();
  // The field counts bytes, and a unit of a name takes two: 0 and 1 hold no whole unit, and 3 ends
  // in the middle of one.
  for (uint16_t used : {0, 1, 3}) {
    CAPTURE(used);
    DiskBytes bytes = victim;
    int changed = 0;
    for (size_t page = 3 * kPageSize; page < bytes.size(); page += kPageSize) {
      if (bytes[page + PageOffset::kType] != PageType::kNameChain) continue;
      StoreLittle(&bytes[page], kAcceptedChecksum);
      StoreLittle(&bytes[page + ChainOffset::kUsed], used);
      ++changed;
    }
    // Proves that the victim has names long enough for pages of their own; without them the test
    // would check nothing.
    REQUIRE(changed > 0);
    CrashDisk disk(bytes);
    const VaultUserIoCallbacks io = Behind(&disk);
    HandleOwner handle;
    Listing listing;
    // Opening still succeeds, as the damage only shows when the listing gets to the names.
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    CHECK(ListContainer(*handle, &listing) == VaultError::kCorrupted);
    // Lets go of the container before the repair works on the same disk.
    handle.reset();
    REQUIRE(VaultCheckAndRepair({.name = u"box", .callbacks = &io}) == 0);
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    CHECK(ListContainer(*handle, &listing) == 0);
    handle.reset();
  }
}

TEST_CASE("what a repaired file holds can be read and written") {
  struct {
    const char* what;
    uint32_t field;
    // Stored little-endian over two bytes: 0x7F03 puts 0x03 at the field and 0x7F into the byte
    // after it.
    uint16_t value;
    bool is_packed;
  } cases[] = {
      {"more than a page", DataOffset::kUsed, 0xFFFF, false},
      {"compressed, in a file that isn't", DataOffset::kMethod, 0x0203, false},
      {"more than a page, compressed", DataOffset::kUsed, 0xFFFF, true},
      {"too large a group", DataOffset::kMethod, 0x7F03, true},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    const DiskPtr made = std::make_shared<CrashDisk>();
    HandleOwner handle;
    StreamOwner stream;
    size_t count = 0;
    std::string text(30000, 't');
    // Every third letter varies from a to w, as with i = 6, where 36 % 23 = 13 gives n. The text
    // still compresses, but isn't one long run.
    for (size_t i = 0; i < text.size(); i += 3) text[i] = static_cast<char>('a' + i * i % 23);
    REQUIRE(FormatOnDisk(made, kPageSize, &handle) == 0);
    const CompressionRecord compression{uint8_t(c.is_packed ? 3 : 0), 0, uint8_t(c.is_packed ? 8 : 1)};
    REQUIRE(VaultOpenFileByPath(*handle, u"file", {.compression = compression}, &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, text.data(), text.size(), &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    DiskBytes bytes = made->now();
    for (size_t page = 3 * kPageSize; page < bytes.size(); page += kPageSize) {
      const uint32_t number = LoadLittle<uint32_t>(&bytes[page + DataOffset::kNumber]);
      // Damages data pages with this one number, so the rest of the file stays as written.
      if (bytes[page + PageOffset::kType] != PageType::kData || number != 8) continue;
      StoreLittle(&bytes[page], kAcceptedChecksum);
      StoreLittle(&bytes[page + c.field], c.value);
    }
    CrashDisk disk(bytes);
    const VaultUserIoCallbacks io = Behind(&disk);
    bool has_mended = false;
    REQUIRE(VaultCheckAndRepair({.name = u"box", .callbacks = &io}, &has_mended) == 0);
    CHECK(has_mended);
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    REQUIRE(VaultOpenFileEx(*handle, u"file", {.writes = true}, {}, &stream) == 0);
    std::string found(text.size(), '?');
    CHECK(VaultStreamReadAt(*stream, 0, found.data(), found.size(), &count) == 0);
    // Uncompressed text comes back whole, because only the description of the page was wrong. For
    // compressed text the read succeeds too, but some of the content is lost.
    CHECK((found == text) == !c.is_packed);
    for (size_t at = 0; at < text.size(); at += 1000)
      CHECK(VaultStreamWriteAt(*stream, at, "x", 1, &count) == 0);
    CHECK(VaultStreamClose(std::move(stream)) == 0);
    CHECK(FindPageFault(*handle) == "");
    // The handle is declared before the disk and would outlive it, so it has to be let go here.
    handle.reset();
  }
}

TEST_CASE("a search ends where a folder is inside itself") {
  HandleOwner handle;
  REQUIRE(FormatOnDisk(std::make_shared<CrashDisk>(), kPageSize, &handle) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"outer", {}) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"outer/inner", {}) == 0);
  // Gives inner a tree of names whose one entry leads back to outer. All of it happens in one
  // transaction, and the first error is returned to the REQUIRE.
  REQUIRE(VaultChangeTree(*handle, [&](VaultTx& tx) {
            const VaultTreeDescriptor& names = handle->entries->settings.names;
            ResolvedPath inner;
            if (int error = VaultResolvePath(*handle, tx, u"outer/inner", LastName::kEntry, &inner))
              return error;
            EntryRecords records;
            if (int error = EntryRecords::Load(tx, inner.entry, &records)) return error;
            TreeKey key;
            VaultTree tree;
            if (int error = VaultKeyFromName(tx, names, u"outer", inner.above.back(), &key)) return error;
            if (int error =
                    VaultTreeInsert(tx, names, &tree, VaultNameOrder(tx, names, u"outer", true), key.bytes))
              return error;
            // Until the root is in the records of inner, nothing refers to the new tree.
            if (int error = records.SetPage(RecordTag::kNameTree, tree.root)) return error;
            return records.Save(tx);
          }) == 0);
  VaultFindState found;
  // The pattern matches neither folder, so the search can't stop at a find and has to go down
  // until it meets outer again.
  CHECK(VaultFindFirst(*handle, u"none*", 0, FindFlag::kRecursive, &found) == VaultError::kCorrupted);
}

}  // namespace tarn::vault::test
