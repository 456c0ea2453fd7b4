// Files of a container that somebody has tampered with, checksums included: what they hold may be wrong, but reading
// and changing them does no harm.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/paths/files.h"
#include "vault/paths/path_walk.h"

namespace tarn::vault::test {

namespace {

// Writes four files, plain, compressed and encrypted, into a small container, then damages copies
// of the closed container and opens, reads, changes and deletes the files in each copy. The names
// pair by position with the requests of the first test, so the two orders have to agree. That test
// only asks that the calls come back, whatever they return. The other two put chosen records in
// place with SetRecord and expect an exact result: the right bytes, or kCorrupted on opening.
constexpr std::u16string_view kFiles[] = {u"small", u"large", u"packed", u"secret"};

// Each file is opened with the password, also those written without one. Results are dropped
// because an error is as good as success here; only a failed opening skips the rest, as there is
// no stream to use then.
void UseFiles(VaultHandle& handle) {
  for (std::u16string_view name : kFiles) {
    StreamOwner stream;
    if (VaultOpenFileEx(handle, name, {.writes = true}, kPassword, &stream) != 0) continue;
    Bytes piece(3000);
    size_t count = 0;
    // Makes up to 50 reads, the last at offset 147000, so in a file of 100000 bytes the final 16
    // begin past the end. An error ends the reading but not the changes after it.
    for (uint64_t offset = 0; offset < 150000; offset += piece.size())
      if (VaultStreamReadAt(*stream, offset, piece.data(), piece.size(), &count) != 0) break;
    (void)VaultStreamWriteAt(*stream, 1000, piece.data(), 2000, &count);
    (void)VaultStreamFlush(*stream);
    (void)VaultStreamSetSize(*stream, 60000);
    (void)VaultStreamSetSize(*stream, 100);
    (void)VaultStreamClose(std::move(stream));
    (void)VaultDeleteFile(handle, name);
  }
}

// Puts a record of the engine's into an entry's, whatever it says.
int SetRecord(VaultHandle& handle, std::u16string_view path, uint16_t tag, const Bytes& bytes) {
  return VaultChangeRecords(handle, path, LastName::kEntry,
                            [&](EntryRecords& records) { return records.Set(tag, bytes); });
}

}  // namespace

TEST_CASE("files that were tampered with do no harm") {
  constexpr int kRounds = 60;
  constexpr uint32_t kPageSize = 512;
  FileBox box(kPageSize);
  const FileRequest requests[] = {
      {}, {}, {.compression = {3, 0, 4}}, {.encryption = 2, .password = kPassword}};
  for (size_t i = 0; i < std::size(kFiles); ++i) {
    StreamOwner stream;
    size_t count = 0;
    Bytes bytes(i == 0 ? 100 : 100000);
    // Runs of 100 equal bytes, which compress well. The value starts again at 0 after 25600 bytes.
    for (size_t at = 0; at < bytes.size(); ++at) bytes[at] = static_cast<uint8_t>(at / 100);
    REQUIRE(VaultOpenFileByPath(*box.handle, kFiles[i], requests[i], &stream) == 0);
    REQUIRE(VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  }
  REQUIRE(VaultCloseAndFree(std::move(box.handle)) == 0);
  const DiskBytes& good = box.disk->now();
  const uint32_t pages = static_cast<uint32_t>(good.size() / kPageSize);
  // One sequence of dice serves all rounds, so a round can be repeated only by running those
  // before it.
  Dice dice(3);
  int opened = 0;
  for (int round = 0; round < kRounds; ++round) {
    CAPTURE(round);
    DiskBytes image = good;
    for (uint32_t change = 1 + dice.Roll(6); change > 0; --change) {
      // Mostly records and index pages: there are few of them among the data.
      uint32_t page = 0;
      uint8_t type = PageType::kData;
      // Starting with kData makes sure of a first draw. After 20 draws the last page is taken even
      // if it holds data. Pages 0 and 1 are never drawn.
      for (int tries = 0; tries < 20 && type == PageType::kData; ++tries) {
        page = 2 + dice.Roll(pages - 2);
        type = image[page * kPageSize + PageOffset::kType];
      }
      uint8_t* bytes = &image[page * kPageSize];
      // Offsets begin at 8, clear of the four checksum bytes stored next. They reach either 127 or
      // the end of the page at 511, and a third of the values are 0 or 0xFF.
      bytes[8 + dice.Roll(dice.Coin() ? 120 : kPageSize - 8)] =
          static_cast<uint8_t>(dice.Roll(3) == 0 ? 0xFF * dice.Roll(2) : dice.Roll(256));
      StoreLittle<uint32_t>(bytes, 4031);  // accepted as the checksum of any page
    }
    FileBox tampered(0, std::make_shared<CrashDisk>(std::move(image)));
    if (tampered.error != 0) continue;
    ++opened;
    UseFiles(*tampered.handle);
  }
  // Without enough containers that still open, the rounds would hardly test the files.
  CHECK(opened > kRounds / 4);
}

TEST_CASE("a file is not read or written by records that can't be true") {
  FileBox box(512);
  const Bytes bytes(100000, 'x');
  Bytes found;
  size_t count = 0;
  const auto open = [&](StreamOwner* stream) {
    return VaultOpenFileEx(*box.handle, u"file", {.writes = true}, {}, stream);
  };
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(*box.handle, u"file", {}, &stream) == 0);
  REQUIRE(VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);

  // Without compression no pages belong together.
  REQUIRE(SetRecord(*box.handle, u"file", RecordTag::kCompression, {0, 0, 16, 0}) == 0);
  REQUIRE(open(&stream) == 0);
  CHECK(ReadAll(*stream, &found) == 0);
  CHECK(found == bytes);
  CHECK(VaultStreamWriteAt(*stream, 0, bytes.data(), bytes.size(), &count) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);

  // Larger than its pages, and so large that counting them overflows.
  for (const uint8_t high : {0x00, 0xFF}) {
    // The first eight bytes are the size of the file, little-endian. With 0x00 on top it is 2^40 -
    // 1, far more than the pages hold; with 0xFF it is 2^64 - 1, where rounding up to whole pages
    // wraps around.
    Bytes size(28, high);
    std::fill(size.begin() + 8, size.end(), uint8_t{0});
    size[4] = 0xFF, size[8] = 250;
    std::fill(size.begin(), size.begin() + 4, uint8_t{0xFF});
    REQUIRE(SetRecord(*box.handle, u"file", RecordTag::kSize, size) == 0);
    CHECK(open(&stream) == VaultError::kCorrupted);
  }
}

TEST_CASE("small data that was compressed once is read") {
  FileBox box(512);
  const Bytes bytes(300, 'x');
  // The whole buffer of 64 bytes becomes the record, and the length stored at byte 16 of the size
  // record tells how much of it is compressed data. The size at byte 0 stays that of the unpacked
  // 300 bytes.
  Bytes packed(64), found;
  const Coded coded = VaultCompressBuffer(bytes, packed, 6);
  REQUIRE(coded.fits);
  Bytes size(28);
  StoreLittle(&size[0], uint64_t{bytes.size()});
  StoreLittle(&size[16], static_cast<uint16_t>(coded.length));
  size[18] = CompressionMethod::kZlib;
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(*box.handle, u"file", {}, &stream) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  REQUIRE(SetRecord(*box.handle, u"file", RecordTag::kInlineData, packed) == 0);
  REQUIRE(SetRecord(*box.handle, u"file", RecordTag::kSize, size) == 0);
  REQUIRE(VaultOpenFileEx(*box.handle, u"file", {.writes = true}, {}, &stream) == 0);
  CHECK(ReadAll(*stream, &found) == 0);
  CHECK(found == bytes);
}

}  // namespace tarn::vault::test
