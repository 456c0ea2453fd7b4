// Power cuts while a damaged container is repaired: the next repair ends as the first one would have.

#include <doctest/doctest.h>

#include "vault/content_cuts.h"
#include "vault/upkeep/repair.h"

namespace tarn::vault::test {

namespace {

// Damages containers on a CrashDisk, repairs them through user callbacks that end in the disk's
// log, and then cuts the power within the repair. The first test repairs each cut image again and
// wants the same listing, lost ranges included, as the unbroken repair gave. The second spoils the
// pages of unfinished commits and wants each cut of the repair to leave a container that fails to
// open, says it is damaged, or is sound.
constexpr uint32_t kPageSize = 512;
constexpr uint16_t kLostTag = 1;

CrashDisk& Of(void* context) {
  return *static_cast<CrashDisk*>(context);
}

// Open and close don't touch the disk, and the file number 1 is ignored by the other calls, which
// find the disk through the context. The disk has to outlive the callbacks.
VaultUserIoCallbacks CallbacksOf(CrashDisk& disk) {
  return {.context = &disk,
          .open =
              [](void*, const char16_t*, int64_t* file, uint8_t*) {
                *file = 1;
                return 0;
              },
          .close = [](void*, int64_t*) { return 0; },
          .flush = [](void* on, int64_t) { return Of(on).Flush(); },
          .get_size =
              [](void* on, int64_t, uint64_t* size) {
                *size = Of(on).Size();
                return 0;
              },
          .set_size = [](void* on, int64_t, uint64_t size) { return Of(on).SetSize(size); },
          .read = [](void* on, int64_t, uint64_t offset, void* buffer,
                     uint32_t count) { return Of(on).Read(offset, buffer, count); },
          .write = [](void* on, int64_t, uint64_t offset, const void* data,
                      uint32_t count) { return Of(on).Write(offset, data, count); }};
}

int Repair(CrashDisk& disk) {
  const VaultUserIoCallbacks io = CallbacksOf(disk);
  return VaultCheckAndRepair({.callbacks = &io, .lost_tag = kLostTag});
}

// With what the repair says that each has lost.
int ListRepaired(VaultHandle& handle, Listing* listing) {
  if (int error = ListFiles(handle, listing)) return error;
  // Giving the same tag as first and last limits the walk to it. Paths are widened character by
  // character, which is enough for the ASCII names made here.
  for (auto& [path, what] : *listing)
    if (int error = VaultTagIterate(handle, std::u16string(path.begin(), path.end()), kLostTag, kLostTag,
                                    [&what = what](uint16_t, TagBytes value) {
                                      // A loss of 512 bytes at 1024 adds " 1024+512", so comparing
                                      // two listings compares the losses as well.
                                      for (const LostData& lost : VaultReadLostTag(value))
                                        what += " " + std::to_string(lost.offset) + "+" +
                                                std::to_string(lost.length);
                                      return 0;
                                    }))
      return error;
  return 0;
}

DiskBytes MakeContainer() {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, kPageSize, &handle) == 0);
  for (int i = 0; i < 16; ++i) {
    StreamOwner stream;
    size_t count = 0;
    // Files 0, 4, 8 and 12 get names of 61 characters, the others of 4; the last letter keeps them
    // all different. Sizes run from 0 to 4500 bytes, so that there are pages of every type that
    // the first test breaks.
    const std::u16string name = std::u16string(i % 4 == 0 ? 60 : 3, u'f') + char16_t(u'a' + i);
    const std::string text(static_cast<size_t>(i) * 300, static_cast<char>('a' + i));
    REQUIRE(VaultOpenFileByPath(*handle, name, {}, &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, text.data(), text.size(), &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  }
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  return disk->now();
}

// Of the type, and in use.
uint32_t FindLastPage(const DiskBytes& container, uint8_t type) {
  // Here page is one more than the page looked at: with 40 pages the search goes from 39 down to
  // 3. Pages 0 to 2 are never returned, so 0 can mean that none was found.
  for (size_t page = container.size() / kPageSize; page > 3; --page)
    if ((container[(page - 1) * kPageSize + PageOffset::kType] & PageType::kMask) == type)
      return static_cast<uint32_t>(page - 1);
  return 0;
}

}  // namespace

TEST_CASE("a repair that a power cut ends can be made again") {
  const DiskBytes whole = MakeContainer();
  for (uint8_t type : {PageType::kDirectory, PageType::kRecords, PageType::kNameChain, PageType::kDataLeaf,
                       PageType::kData}) {
    CAPTURE(int{type});
    const uint32_t broken = FindLastPage(whole, type);
    REQUIRE(broken != 0);
    DiskBytes image = whole;
    // Bytes 100 to 299 of that page alone are spoiled; for page 40 they begin at 20580.
    std::fill_n(image.begin() + broken * kPageSize + 100, 200, uint8_t{0x5A});
    const DiskPtr disk = std::make_shared<CrashDisk>(std::move(image));
    REQUIRE(Repair(*disk) == 0);
    HandleOwner handle;
    Listing repaired;
    // A copy is opened, so that nothing the handle does gets into the log that the cuts are about
    // to walk.
    REQUIRE(OpenOnDisk(std::make_shared<CrashDisk>(disk->now()), &handle) == 0);
    REQUIRE(ListRepaired(*handle, &repaired) == 0);
    PowerCuts cuts(*disk);
    for (size_t events = 0; events <= disk->log().size(); events += 3) {
      CAPTURE(events);
      cuts.MoveTo(events);
      for (Leftover leftover : {Leftover::kEverything, Leftover::kNothing, PowerCuts::SomeSectors(events)}) {
        const DiskPtr left = std::make_shared<CrashDisk>(cuts.Image(leftover));
        REQUIRE(Repair(*left) == 0);
        REQUIRE(OpenOnDisk(left, &handle) == 0);
        CHECK((VaultGetStateFlags(*handle) & kFlagDamaged) == 0);
        CHECK(FindPageFault(*handle) == "");
        Listing found;
        REQUIRE(ListRepaired(*handle, &found) == 0);
        CHECK(found == repaired);
      }
    }
  }
}

TEST_CASE("a container whose unfinished commits were forgotten says that it is damaged until it is mended") {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, kPageSize, &handle) == 0);
  disk->StartLog();
  // Fourteen folders, a to n, with names of 51 characters and of 1 by turns, as the code of a is
  // odd.
  for (char16_t name = u'a'; name < u'o'; ++name)
    REQUIRE(VaultCreateDirectory(*handle, std::u16string(1 + name % 2 * 50, name), {}) == 0);
  const auto has_commits = [](const DiskBytes& image) {
    return std::any_of(image.begin() + HeaderOffset::kSlots, image.begin() + HeaderOffset::kDamage,
                       [](uint8_t byte) { return byte != 0; });
  };
  PowerCuts first_cuts(*disk);
  int broken = 0;
  for (size_t events = 0; events <= disk->log().size(); events += 5) {
    CAPTURE(events);
    first_cuts.MoveTo(events);
    DiskBytes image = first_cuts.Image(PowerCuts::SomeSectors(events));
    // Without a slot in use there is no unfinished commit that a repair could forget.
    if (!has_commits(image)) continue;
    ++broken;
    // A slot is a little-endian page number of four bytes, and 0 marks an empty one. Spoiling
    // bytes 8 to 107 of the page it names ruins the commit.
    for (uint32_t i = 0; i < kSlotCount; ++i)
      if (const uint32_t page = LoadLittle<uint32_t>(&image[HeaderOffset::kSlots + 4 * i]))
        std::fill_n(image.begin() + page * kPageSize + 8, 100, uint8_t{0x5A});
    const DiskPtr repaired = std::make_shared<CrashDisk>(std::move(image));
    REQUIRE(Repair(*repaired) == 0);
    PowerCuts cuts(*repaired);
    for (size_t later = 0; later <= repaired->log().size(); later += 2) {
      CAPTURE(later);
      cuts.MoveTo(later);
      // A cut in mid-repair may leave a container that can't be opened or that admits its damage;
      // only one that claims to be whole is examined.
      if (OpenOnDisk(std::make_shared<CrashDisk>(cuts.Image(Leftover::kEverything)), &handle) != 0) continue;
      if ((VaultGetStateFlags(*handle) & kFlagDamaged) != 0) continue;
      Listing listing;
      CHECK(ListContainer(*handle, &listing) == 0);
      CHECK(FindPageFault(*handle) == "");
    }
  }
  // Makes sure that enough cuts did meet unfinished commits, since the others were skipped.
  CHECK(broken > 10);
}

}  // namespace tarn::vault::test
