// What becomes of a block's bytes and marks when its container is opened again, after a save or a crash.
#include <doctest/doctest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "cache/base/errors.h"
#include "cache/blocks/block.h"
#include "platform/files/temp_folder.h"
#include "vault/errors.h"

using namespace tarn;
using namespace tarn::vault;

namespace {

constexpr int32_t kBlockSize = 10000;
constexpr int64_t kStart = 3 * kBlockSize;
const std::u16string kName = u"0000000000007530";

struct Box {
  explicit Box(const std::u16string& file, const std::u16string& data_location = u"")
      : folder(new BlockFolder{storage, u"/file", kBlockSize, false, data_location}) {
    storage.Set<&StorageSettings::file>(file);
    storage.Set<&StorageSettings::separator>(u'/');
    REQUIRE(storage.Open(StorageMode::kOpenAlways, Journaling::kOn) == 0);
    bool exists = false;
    REQUIRE(storage.FileExists(folder->path, &exists) == 0);
    if (!exists) REQUIRE(storage.CreateDirectory(folder->path, false) == 0);
  }
  std::unique_ptr<CacheBlock> Open() {
    bool exists = false;
    REQUIRE(storage.FileExists(folder->path + u'/' + kName, &exists) == 0);
    std::unique_ptr<CacheBlock> block = CacheBlock::Create(folder, kStart + 5);
    if (exists) REQUIRE(CacheBlock::OpenByName(folder, kName, &block) == 0);
    REQUIRE(block->start() == kStart);
    return block;
  }

  VaultStorage storage;
  std::shared_ptr<BlockFolder> folder;
};

enum class Mark : uint8_t { kMissing, kUnchanged, kChanged };

struct PlainByte {
  uint8_t value = 0;
  Mark mark = Mark::kMissing;
  bool operator==(const PlainByte&) const = default;
};
using PlainBlock = std::vector<PlainByte>;

PlainBlock Look(CacheBlock& block) {
  PlainBlock bytes(kBlockSize);
  int64_t start = 0;
  int32_t length = 0, read = 0;
  for (int64_t at = kStart; block.AvailableRun(at, &start, &length); at = start + length) {
    std::vector<uint8_t> values(static_cast<size_t>(length) + 1);
    REQUIRE(block.Read(start, values, &read) == 0);
    REQUIRE(read == length);
    for (int32_t i = 0; i < length; ++i) bytes[start - kStart + i] = {values[i], Mark::kUnchanged};
  }
  for (int64_t at = kStart; block.ChangedRun(at, &start, &length); at = start + length)
    for (int32_t i = 0; i < length; ++i) bytes[start - kStart + i].mark = Mark::kChanged;
  return bytes;
}

// The same random steps on a block, a plain array, or both.
class RandomWork {
 public:
  explicit RandomWork(uint32_t seed)
      : random_(seed), plain(kBlockSize), saved(kBlockSize), last_source(kBlockSize) {}

  void Step(Box* box, CacheBlock* block) {
    const uint32_t kind = random_() % 12;
    int32_t first = static_cast<int32_t>(random_() % kBlockSize),
            count = 1 + static_cast<int32_t>(random_() % 3000);
    if (random_() % 15 == 0) first = 0, count = kBlockSize;
    count = std::min(count, kBlockSize - first);
    const auto value = static_cast<uint8_t>(random_());
    int32_t written = 0;
    if (kind < 8) {
      const ByteSource source = kind < 5 ? ByteSource::kApplication : ByteSource::kBackend;
      const std::vector<uint8_t> bytes(static_cast<size_t>(count) + 9, value);  // cut at the block's end
      const auto given = std::span(bytes).first(first + count == kBlockSize ? bytes.size() : size_t(count));
      if (block) REQUIRE(block->Write(kStart + first, given, source, &written) == 0);
      if (block) REQUIRE(written == count);
      for (int32_t i = first; i < first + count; ++i) {
        if (source == ByteSource::kApplication) plain[i] = {value, Mark::kChanged};
        if (source == ByteSource::kBackend && plain[i].mark != Mark::kMissing) continue;
        if (source == ByteSource::kBackend) plain[i] = {value, Mark::kUnchanged};
        last_source[i] = source;
      }
    } else if (kind == 8) {
      if (block) block->MarkUnchanged(kStart + first, count);
      for (int32_t i = first; i < first + count; ++i)
        if (plain[i].mark == Mark::kChanged) plain[i].mark = Mark::kUnchanged;
    } else if (kind == 9 && random_() % 3 == 0) {
      if (block) REQUIRE(block->Drop(kStart + first, block->end()) == 0);
      std::fill(plain.begin() + first, plain.end(), PlainByte());
    } else if (kind == 10) {
      if (block) REQUIRE((value % 2 == 0 ? block->Save() : block->CloseStream()) == 0);
      saved = plain;
      last_source.assign(kBlockSize, std::nullopt);
    } else if (kind == 11) {
      bool is_done = false;
      if (block) REQUIRE(box->storage.Compact(&is_done) == 0);  // writes all data that is open
    }
  }

 private:
  std::mt19937 random_;

 public:
  PlainBlock plain, saved;
  std::vector<std::optional<ByteSource>> last_source;  // of the bytes written since the last save
};

}  // namespace

TEST_CASE("a saved block comes back with the same bytes and marks") {
  platform::TempFolder temp;
  for (const bool is_in_files : {false, true}) {
    const std::u16string file = temp.Wide(is_in_files ? "a" : "b"), data = is_in_files ? temp.Wide() : u"";
    RandomWork work(5);
    for (int round = 0; round < 10; ++round) {
      CAPTURE(is_in_files);
      CAPTURE(round);
      Box box(file, data);
      const auto block = box.Open();
      REQUIRE(Look(*block) == work.plain);
      for (int step = 0; step < 12; ++step) work.Step(&box, block.get());
      REQUIRE(block->CloseStream() == 0);
      REQUIRE(Look(*block) == work.plain);
    }
  }
}

TEST_CASE("after a crash no changed byte counts as unchanged, and what was saved is there") {
  platform::TempFolder temp;
  for (uint32_t round = 0; round < 10; ++round) {
    const bool is_in_files = round % 2 != 0;
    const std::string name = std::to_string(round);
    const std::u16string file = temp.Wide(name), data = is_in_files ? temp.Wide() : u"";
    const int steps = 25 + static_cast<int>(round);
    CAPTURE(round);
    { Box made(file, data); }
    const pid_t child = fork();
    if (child == 0) {
      Box box(file, data);
      const auto block = box.Open();
      RandomWork work(round);
      for (int step = 0; step < steps; ++step) work.Step(&box, block.get());
      _exit(0);  // nothing is closed
    }
    int status = 0;
    REQUIRE(waitpid(child, &status, 0) == child);
    REQUIRE(status == 0);

    RandomWork work(round);
    for (int step = 0; step < steps; ++step) work.Step(nullptr, nullptr);
    Box box(file, data);
    const auto block = box.Open();
    const PlainBlock found = Look(*block);
    for (int32_t i = 0; i < kBlockSize; ++i) {
      const PlainByte& saved = work.saved[i];
      if ((found[i].mark == Mark::kMissing) != (saved.mark == Mark::kMissing))
        FAIL("here, or missing, without a save");
      if (saved.mark == Mark::kChanged && found[i].mark != Mark::kChanged) FAIL("a mark is lost");
      if (found[i].value == saved.value) continue;
      if (!work.last_source[i]) FAIL("a saved byte is lost");
      if (work.last_source[i] == ByteSource::kApplication && found[i].mark != Mark::kChanged)
        FAIL("a change is lost");
    }
  }
}

TEST_CASE("a save that finds no space keeps everything for the next one") {
  platform::TempFolder temp;
  Box box(temp.Wide("box"));
  const auto block = box.Open();
  int32_t count = 0;
  REQUIRE(block->Write(kStart, std::vector<uint8_t>(4000, 'a'), ByteSource::kApplication, &count) == 0);
  REQUIRE(block->Save() == 0);
  REQUIRE(box.storage.SetSizeRange(0, 1 << 20) == 0);
  std::unique_ptr<VaultStream> rest;
  REQUIRE(box.storage.OpenFile(u"/rest", {}, &rest) == 0);
  const std::vector<uint8_t> page(4096);
  int error = 0;
  for (int i = 0; i < 1000 && error == 0; ++i) error = rest->Write(page.data(), 4096, &count);
  REQUIRE(error == VaultError::kVaultFull);
  const std::vector<uint8_t> more(5000, 'b');
  error = block->Write(kStart + 3000, more, ByteSource::kApplication, &count);
  if (error == 0) error = block->Save();
  CHECK(error == VaultError::kVaultFull);
  CHECK(block->ChangedBytes() >= 4000);
  rest.reset();
  REQUIRE(block->Write(kStart + 3000, more, ByteSource::kApplication, &count) == 0);
  REQUIRE(block->CloseStream() == 0);
  const PlainBlock found = Look(*box.Open());
  CHECK(found[2999] == PlainByte{'a', Mark::kChanged});
  CHECK(found[3000] == PlainByte{'b', Mark::kChanged});
  CHECK(found[7999] == PlainByte{'b', Mark::kChanged});
  CHECK(found[8000].mark == Mark::kMissing);
}

TEST_CASE("after a save that failed a block is what the container has") {
  platform::TempFolder temp;
  Box box(temp.Wide("box"));
  const auto block = box.Open();
  int32_t count = 0;
  REQUIRE(block->Write(kStart, std::vector<uint8_t>(4000, 'a'), ByteSource::kBackend, &count) == 0);
  REQUIRE(block->Save() == 0);
  CHECK(!block->HasChanges());
  REQUIRE(block->Write(kStart + 3000, std::vector<uint8_t>(2000, 'b'), ByteSource::kApplication, &count) ==
          0);
  REQUIRE(box.storage.Close() == 0);
  CHECK(block->Save() != 0);
  CHECK(block->HasChanges());  // nobody knows
  CHECK(block->Save() != 0);   // nor whether it is safe
  REQUIRE(box.storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
  CHECK(block->Save() == 0);
  std::vector<uint8_t> bytes(5000);
  REQUIRE(block->Read(kStart, bytes, &count) == 0);
  CHECK(count == 4000);
  CHECK(bytes[3999] == 'b');
  const PlainBlock found = Look(*block);
  CHECK(found[3999].mark == Mark::kChanged);
  CHECK(found[4000].mark == Mark::kMissing);
}

TEST_CASE("a data file that somebody deletes while its block rests isn't made again with zeros") {
  platform::TempFolder temp;
  Box box(temp.Wide("box"), temp.Wide());
  const auto block = box.Open();
  const std::vector<uint8_t> bytes(kBlockSize, 'a');
  int32_t count = 0;
  REQUIRE(block->Write(kStart, bytes, ByteSource::kBackend, &count) == 0);
  REQUIRE(block->CloseStream() == 0);
  std::filesystem::remove_all(temp.Host("file"));
  CHECK(block->Write(kStart + 5000, std::span(bytes).first(1), ByteSource::kApplication, &count) != 0);
  int64_t start = 0;
  CHECK(!box.Open()->AvailableRun(kStart, &start, &count));  // the backend has them
}

TEST_CASE("a block's name is its place, and nothing else is one") {
  platform::TempFolder temp;
  Box box(temp.Wide("box"));
  for (const char16_t* name :
       {u"", u"12G", u"-1", u"0x10", u"\u0141", u"8000000000000000", u"7FFFFFFFFFFFFFFF"}) {
    std::unique_ptr<CacheBlock> block;
    CHECK(CacheBlock::OpenByName(box.folder, name, &block) == CacheError::kInvalidValue);
  }
  box.folder->is_local = true;
  const auto local = CacheBlock::Create(box.folder, kStart);
  CHECK(local->ChangedBytes() == kBlockSize);
}
