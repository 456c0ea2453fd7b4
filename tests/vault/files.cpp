// Files in a container: what was written is read, however it is stored, and takes no more room than it should.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

// Notes reads that nobody has announced.
class AnnouncedReads : public CrashStore {
 public:
  AnnouncedReads(std::shared_ptr<CrashDisk> disk, int* surprises)
      : CrashStore(std::move(disk)), surprises_(*surprises) {}
  void WillRead(uint64_t offset, uint64_t length) override {
    announced_.emplace_back(offset, offset + length);
  }
  int Read(uint64_t offset, void* buffer, uint32_t length) override {
    surprises_ += std::none_of(announced_.begin(), announced_.end(), [&](const auto& range) {
      return range.first <= offset && offset + length <= range.second;
    });
    return CrashStore::Read(offset, buffer, length);
  }

 private:
  std::vector<std::pair<uint64_t, uint64_t>> announced_;
  int& surprises_;
};

}  // namespace

TEST_CASE("the disk hears at once of all that a read of a file needs") {
  FileBox box(4096);
  StreamOwner stream;
  Bytes bytes(500000);
  size_t count = 0;
  REQUIRE(box.Open(u"file", &stream) == 0);
  REQUIRE(VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  REQUIRE(VaultCloseAndFree(std::move(box.handle)) == 0);

  int surprises = 0;
  box.handle = VaultCreateHandle({});
  VaultUseIo(*box.handle, std::make_unique<AnnouncedReads>(box.disk, &surprises));
  REQUIRE(VaultOpenHandle(*box.handle, {}) == 0);
  REQUIRE(box.Open(u"file", &stream) == 0);
  surprises = 0;
  for (const uint64_t offset : {300000, 100000}) {
    CHECK(VaultStreamReadAt(*stream, offset, bytes.data(), 65536, &count) == 0);
    CHECK(surprises == 0);
  }
}

TEST_CASE("a file stays as it was, and takes no more room, when its compression fails half-way") {
  FileBox box(512);
  int calls_left = 5;
  box.handle->compression = {
      .context = &calls_left,
      .compress = [](void* left, const void*, uint32_t, void*, uint32_t*,
                     int) { return --*static_cast<int*>(left) < 0 ? 5 : int{VaultError::kBufferTooSmall}; },
      .decompress = [](void*, const void*, uint32_t, void*, uint32_t*) { return 5; }};
  StreamOwner stream;
  const Bytes bytes(60000, 'x');
  Bytes found;
  size_t count = 0;
  REQUIRE(box.Open(u"file", &stream) == 0);
  REQUIRE(VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count) == 0);
  CHECK(VaultStreamSetCompression(*stream, {.method = CompressionMethod::kApplication, .unit = 4}) == 5);
  CHECK(ReadAll(*stream, &found) == 0);
  CHECK(found == bytes);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  CHECK(FindPageFault(*box.handle) == "");
}

TEST_CASE("what a file was never written to takes no room") {
  for (uint32_t page_size : {512u, 4096u}) {
    CAPTURE(page_size);
    FileBox box(page_size);
    const BitmapCounts before = box.Counts();
    StreamOwner stream;
    size_t count = 0;
    REQUIRE(box.Open(u"file", &stream) == 0);
    for (uint64_t offset : {3000000u, 1000000u, 5000000u})
      REQUIRE(VaultStreamWriteAt(*stream, offset, "text", 4, &count) == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    const BitmapCounts after = box.Counts();
    CHECK(after.total - after.free - (before.total - before.free) < 5000000 / page_size / 50);
    box.Reopen();
    Bytes expected(5000004), found;
    for (size_t offset : {3000000u, 1000000u, 5000000u}) std::copy_n("text", 4, expected.begin() + offset);
    REQUIRE(box.Open(u"file", &stream) == 0);
    CHECK(ReadAll(*stream, &found) == 0);
    CHECK(found == expected);
  }
}

TEST_CASE("a file that a full disk lets nobody cut stays as it was") {
  constexpr size_t kSize = 100000, kOneLeaf = 20000, kCut = 1000;
  constexpr int kFiles = 12;
  // One of them leaves room for the copy of a file's first index page alone.
  for (const int used_before : {0, 1}) {
    CAPTURE(used_before);
    FileBox box(512);
    StreamOwner streams[kFiles], rest;
    size_t count = 0;
    for (int i = 0; i < kFiles; ++i) {
      const Bytes bytes(i < used_before ? kOneLeaf : kSize, 'a');
      REQUIRE(box.Open(std::u16string(1, static_cast<char16_t>(u'a' + i)), &streams[i]) == 0);
      REQUIRE(VaultStreamWriteAt(*streams[i], 0, bytes.data(), bytes.size(), &count) == 0);
      REQUIRE(VaultStreamFlush(*streams[i]) == 0);
    }
    REQUIRE(box.Open(u"rest", &rest) == 0);
    constexpr int kFull = platform::SystemError::kDiskFull;
    box.disk->SetFault({.call = 0, .forever = true, .error = kFull, .writes = false, .flushes = false});
    const Bytes page(480, 'b');
    while (VaultStreamWrite(*rest, page.data(), page.size(), &count) == 0) {
    }
    int refused = 0;
    for (int i = 0; i < kFiles; ++i) {
      CAPTURE(i);
      const bool is_cut = VaultStreamSetSize(*streams[i], kCut) == 0;
      refused += !is_cut;
      Bytes found;
      CHECK(ReadAll(*streams[i], &found) == 0);
      CHECK(found == Bytes(is_cut ? kCut : i < used_before ? kOneLeaf : kSize, 'a'));
    }
    CHECK(refused > 0);
    box.disk->SetFault({});
    for (StreamOwner& stream : streams) CHECK(VaultStreamClose(std::move(stream)) == 0);
    CHECK(VaultStreamClose(std::move(rest)) == 0);
  }
}

TEST_CASE("a size that no container can hold is refused") {
  FileBox box(512);
  StreamOwner stream;
  REQUIRE(box.Open(u"file", &stream) == 0);
  for (const uint64_t size : {UINT64_MAX, UINT64_MAX - 512, uint64_t{1} << 42}) {
    CAPTURE(size);
    CHECK(VaultStreamSetSize(*stream, size) == VaultError::kInvalidParameter);
    CHECK(VaultStreamSetSizeAlt(*stream, size) == VaultError::kInvalidParameter);
  }
}

TEST_CASE("a file holds what was written to it, in every form") {
  struct {
    uint32_t page_size;
    uint8_t method;
    uint8_t cipher;
    bool full_journaling;
    uint32_t most;
    int rounds;
  } cases[] = {
      {512, 0, 0, false, 120000, 150},   {512, 0, 0, true, 60000, 100},   {512, 3, 0, false, 60000, 60},
      {512, 4, 2, false, 60000, 40},     {4096, 0, 2, false, 100000, 60}, {65536, 0, 0, false, 500000, 40},
      {65536, 3, 6, false, 1000000, 10},
  };
  for (const auto& row : cases) {
    CAPTURE(row.page_size);
    CAPTURE(int{row.method});
    CAPTURE(int{row.cipher});
    FileBox box(row.page_size, std::make_shared<CrashDisk>(), {.full_journaling = row.full_journaling});
    REQUIRE(box.error == 0);
    const uint32_t free_before = box.Counts().total - box.Counts().free;
    Dice dice(row.page_size + row.method);
    Bytes model;
    StreamOwner stream;
    REQUIRE(box.Open(u"file", &stream) == 0);
    REQUIRE(VaultStreamSetCompression(*stream, {.method = row.method, .unit = 0}) == 0);
    REQUIRE(VaultStreamSetEncryption(*stream, row.cipher, kPassword) == 0);
    for (int round = 0; round < row.rounds; ++round) {
      CAPTURE(round);
      REQUIRE(ChangeFile(*stream, &model, row.most, dice) == 0);
      if (dice.Roll(5) == 0) {
        REQUIRE(VaultStreamFlush(*stream) == 0);
        REQUIRE(FindPageFault(*box.handle) == "");
      }
      Bytes found;
      if (!model.empty()) REQUIRE(ReadAll(*stream, &found) == 0);
      REQUIRE((found == model));
      if (round % 20 == 7) {
        REQUIRE(VaultStreamClose(std::move(stream)) == 0);
        box.Reopen();
        REQUIRE(box.Open(u"file", &stream) == 0);
        if (row.cipher != 0 && !model.empty())
          CHECK(ReadAll(*stream, &found) == VaultError::kInvalidPassword);
        REQUIRE(VaultStreamUnlock(*stream, kPassword) == 0);
      }
    }
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    REQUIRE(box.Delete(u"file") == 0);
    const BitmapCounts counts = box.Counts();
    CHECK(counts.total - counts.free == free_before);
    REQUIRE(VaultBitmapRecount(*box.handle->mount->bitmap) == 0);
    CHECK(VaultBitmapCounts(*box.handle->mount->bitmap).free == counts.free);
  }
}

}  // namespace tarn::vault::test
