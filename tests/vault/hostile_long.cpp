// Containers with everything in them that somebody has tampered with, checksums included, for long: all that a user can do
// ends in a result or an error, and a repair leaves a sound container.

#include <doctest/doctest.h>

#include "platform/files/temp_folder.h"
#include "vault/content_cuts.h"
#include "vault/copy/copy_folders.h"
#include "vault/disk_callbacks.h"
#include "vault/file_box.h"
#include "vault/handle/compaction.h"
#include "vault/pages/page_chain.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/find.h"
#include "vault/paths/find_tags.h"
#include "vault/paths/named_tags.h"
#include "vault/upkeep/repair.h"

namespace tarn::vault::test {

namespace {

// Builds a container with one or more of each kind of content for each of two page sizes, damages
// a copy per round and puts it on two disks. On one, the entries are listed, read, perhaps
// exported, changed and perhaps compacted, with results ignored. The other is repaired, and if
// that succeeds, the container must open, list and pass FindPageFault. Tamper aims mostly at
// places that describe something, using PlaceInRecords for pages of records.
constexpr uint32_t kAcceptedChecksum = 4031;  // on any page

void Put(VaultHandle& handle, const std::u16string& name, size_t size, const FileRequest& request = {}) {
  StreamOwner stream;
  Bytes bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i / 100);
  size_t count = 0;
  REQUIRE(VaultOpenFileByPath(handle, name, request, &stream) == 0);
  REQUIRE(VaultStreamWrite(*stream, bytes.data(), size, &count) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
}

// Most sizes are multiples of the page size, so that a file fills about as many pages whether they
// are small or large.
DiskBytes MakeVictim(uint32_t page_size) {
  const DiskPtr disk = std::make_shared<CrashDisk>();
  HandleOwner handle;
  REQUIRE(FormatOnDisk(disk, page_size, &handle) == 0);
  FolderWork work(5, 3, 60);
  for (int i = 0; i < 60; ++i) REQUIRE(work.Operate(*handle) == "");
  const FileRequest secret{.encryption = 2, .password = kPassword};
  FileRequest secret_and_packed = secret;
  secret_and_packed.compression = {CompressionMethod::kZlib, 0, 4};
  Put(*handle, u"small", 100);
  Put(*handle, u"large", 250 * 512);  // an index of two levels where pages are small
  Put(*handle, u"packed", 40 * page_size, {.compression = {CompressionMethod::kZlib, 0, 4}});
  Put(*handle, u"runs", 9 * page_size, {.compression = {CompressionMethod::kRunLength, 0, 8}});
  Put(*handle, u"secret", 5 * page_size, secret);
  Put(*handle, u"both", 12 * page_size, secret_and_packed);
  Put(*handle, u"small:stream", 7 * page_size);
  REQUIRE(VaultCreateLink(*handle, u"link", u"/small", {}) == 0);
  // The target has as many units as a page has bytes. At two bytes a unit it is twice the size of
  // a page and can't fit into one.
  REQUIRE(VaultCreateLink(*handle, u"long link", std::u16string(page_size, u'x'), {}) == 0);
  REQUIRE(VaultSetFileTag(*handle, u"small", 5, Bytes(200)) == 0);
  REQUIRE(VaultSetTagNumber(*handle, u"small", u"Number", 99) == 0);
  REQUIRE(VaultSetTagString(*handle, u"small", u"Text", u"text") == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  return disk->now();
}

// Somewhere in one of the page's records, if it has any.
uint32_t PlaceInRecords(const uint8_t* page, uint32_t page_size, Dice& dice) {
  std::vector<uint32_t> records;
  const uint32_t end = ChainOffset::kBytes + LoadLittle<uint16_t>(page + ChainOffset::kUsed);
  // Earlier changes may have damaged this page already, so the end is cut to the page and each
  // step is at least 8, which keeps a length of 0 from looping forever.
  for (uint32_t at = ChainOffset::kBytes; at + 8 <= std::min(end, page_size);
       at += std::max(8u, (LoadLittle<uint16_t>(page + at) + 7u) / 8 * 8))
    records.push_back(at);
  if (records.empty()) return ChainOffset::kUsed;
  const uint32_t record = records[dice.Roll(static_cast<uint32_t>(records.size()))];
  // Falls anywhere from the length field to just behind the record. A damaged length can carry it
  // past the page; Tamper cuts it back.
  return record + dice.Roll(LoadLittle<uint16_t>(page + record) + 1u);
}

void Tamper(DiskBytes* bytes, uint32_t page_size, Dice& dice) {
  const uint32_t pages = static_cast<uint32_t>(bytes->size() / page_size);
  for (uint32_t changes = 1 + dice.Roll(5); changes > 0; --changes) {
    const uint32_t number = dice.Roll(12) == 0 ? 0 : 1 + dice.Roll(pages - 1);
    uint8_t* page = bytes->data() + size_t{number} * page_size;
    uint32_t at = dice.Roll(dice.Coin() ? 64 : 512);
    // Page 0 gets no accepted checksum and may be changed from its first byte on. On other pages
    // the offset is kept at 8 or more, so that the checksum survives.
    if (number != 0) {
      StoreLittle(page, kAcceptedChecksum);
      at = std::max(at, 8u);
      if (page[PageOffset::kType] == PageType::kRecords && dice.Roll(4) != 0)
        at = PlaceInRecords(page, page_size, dice);
    }
    // Leaves room for the widest value: on a page of 512 bytes, four bytes from 508 end exactly at
    // its end.
    at = std::min(at, page_size - 4);
    const uint32_t old = LoadLittle<uint32_t>(page + at);
    // Neighbours of the old value make counts and page numbers wrong by just one. Narrower writes
    // keep the low bits only, so 0x80000000 then stores 0.
    const uint32_t values[] = {0,          1,          old + 1,          old - 1,
                               0xFFFFFFFF, 0x80000000, dice.Roll(pages), dice.Roll(300)};
    const uint32_t value = values[dice.Roll(8)];
    if (dice.Coin())
      page[at] = static_cast<uint8_t>(value);
    else if (dice.Coin())
      StoreLittle(page + at, static_cast<uint16_t>(value));
    else
      StoreLittle(page + at, value);
  }
}

// Has no limit of its own: the search has to end by itself, or the round never does.
std::vector<std::u16string> List(VaultHandle& handle) {
  std::vector<std::u16string> paths;
  VaultFindState found;
  int error = VaultFindAll(handle, u"/", FindFlag::kRecursive | 0x7F, &found);
  for (; error == 0; error = VaultFindNext(handle, &found)) paths.push_back(found.data.full_path);
  return paths;
}

void Look(VaultHandle& handle, const std::u16string& path) {
  constexpr uint64_t kMost = 1 << 20;
  Bytes piece(50000);
  size_t count = 0;
  if (StreamOwner stream; VaultOpenFileEx(handle, path, {}, kPassword, &stream) == 0) {
    // Moves on by what was delivered and stops at the first error or after 1 MiB, since a damaged
    // size may promise almost endless data.
    for (uint64_t at = 0; at < kMost; at += count)
      if (VaultStreamReadAt(*stream, at, piece.data(), piece.size(), &count) != 0) break;
    VaultFindState streams;
    int error = VaultStreamFindStreams(handle, *stream, FindFlag::kSizes, &streams);
    while (error == 0) error = VaultFindNext(handle, &streams);
  }
  for (const TagRange range : {kTypedTags, kRawTags}) {
    VaultFindTagsState tags;
    int error = VaultFindTagsFirst(handle, path, range, true, &tags);
    while (error == 0) error = VaultFindTagsNext(handle, &tags);
  }
}

void Change(VaultHandle& handle, const std::u16string& path, const std::u16string& other, Dice& dice) {
  const Bytes piece(5000, 9);
  size_t count = 0;
  // One roll picks one action for the path. 8 and 9 pick none, so about a fifth of the entries
  // stay as they are.
  const uint32_t kind = dice.Roll(10);
  if (StreamOwner stream;
      kind == 0 && VaultOpenFileEx(handle, path, {.writes = true}, kPassword, &stream) == 0) {
    (void)VaultStreamWriteAt(*stream, dice.Roll(100000), piece.data(), piece.size(), &count);
    (void)VaultStreamSetSize(*stream, dice.Roll(200000));
    (void)VaultStreamClose(std::move(stream));
  }
  if (kind == 1) (void)VaultDeleteFile(handle, path);
  // The other path may be the same one, or already deleted or moved by an earlier call. The same
  // goes for the exchange of data below.
  if (kind == 2) (void)VaultMoveFile(handle, path, other, true, dice.Coin());
  if (kind == 3) (void)VaultSetTagString(handle, path, u"New", std::u16string(dice.Roll(500), u'n'));
  if (kind == 4)
    (void)VaultSetFileCompression(handle, path, {static_cast<uint8_t>(dice.Roll(5)), 0, 4}, kPassword);
  if (kind == 5)
    (void)VaultSetFileEncryption(handle, path, kPassword, static_cast<uint8_t>(dice.Roll(3)), kPassword);
  if (kind == 6) (void)VaultExchangeFileData(handle, path, kPassword, other, kPassword);
  // The path may be that of a file, which is then asked to hold a folder.
  if (kind == 7) (void)VaultCreateDirectory(handle, path + u"/new", {});
}

void UseEverything(VaultHandle& handle, Dice& dice) {
  // The paths are collected first, because the changes below delete and move entries. For the same
  // reason all reading is done before the first change.
  const std::vector<std::u16string> paths = List(handle);
  for (const std::u16string& path : paths) Look(handle, path);
  if (dice.Roll(4) == 0) {
    const platform::TempFolder folder;
    uint32_t steps = 0;
    (void)VaultExportFolder(
        handle, u"", folder.Wide("in"),
        {.password = kPassword,
         .progress = [&](uint32_t, std::u16string_view, bool* cancel) { *cancel = ++steps > 200; }});
    // The export may only have made the folder it was given, whatever names the container holds;
    // anything else beside it means that it wrote outside.
    for (const auto& made : std::filesystem::directory_iterator(folder.Host()))
      CHECK(made.path().filename() == "in");
  }
  for (const std::u16string& path : paths)
    Change(handle, path, paths[dice.Roll(static_cast<uint32_t>(paths.size()))], dice);
  bool is_done = false;
  if (dice.Coin()) (void)VaultCompact(handle, &is_done);
}

}  // namespace

TEST_CASE("whatever a container says, using and repairing it does no harm") {
  constexpr uint32_t kRounds = 1000, kPageSizes[] = {512, 4096};
  const DiskBytes victims[] = {MakeVictim(kPageSizes[0]), MakeVictim(kPageSizes[1])};
  for (uint32_t round = 0; round < kRounds; ++round) {
    CAPTURE(round);
    // A seed for each round, so that a failing round can be repeated alone.
    Dice dice(round);
    DiskBytes bytes = victims[round % 2];
    Tamper(&bytes, kPageSizes[round % 2], dice);
    // The order matters: the first disk copies the bytes before the second takes them over.
    CrashDisk used(bytes), repaired(std::move(bytes));
    HandleOwner handle;
    if (VaultOpenCallbacks({.name = u"box"}, {.name_case = 1, .separator = u'/'}, Behind(&used), &handle) ==
        0)
      UseEverything(*handle, dice);
    // Ends the use of the first disk before the handle serves for the repaired one.
    handle.reset();

    const VaultUserIoCallbacks io = Behind(&repaired);
    // A refused repair is accepted, and no number of successes is asked for here.
    if (VaultCheckAndRepair({.name = u"box", .callbacks = &io}) != 0) continue;
    REQUIRE(VaultOpenCallbacks({.name = u"box"}, {.name_case = 1}, io, &handle) == 0);
    Listing listing;
    CHECK(ListContainer(*handle, &listing) == 0);
    CHECK(FindPageFault(*handle) == "");
  }
}

}  // namespace tarn::vault::test
