// When blocks are saved that nobody saves himself.
#include <doctest/doctest.h>

#include <thread>

#include "cache/blocks/block.h"
#include "cache/blocks/saver.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace tarn::vault;

namespace {

// A Box is a new vault in a temporary folder, with one folder for blocks of 4096 bytes. Write
// changes a block and then reports the use to the CacheSaver, which saves blocks in the background
// while a ManualClock moves only as the tests advance it. The saver shares ownership of a block
// while it has work with it, so a use count of 1 tells the tests that it is done, after which the
// saved copy may be opened and compared.
struct Box {
  Box() {
    storage.Set<&StorageSettings::file>(temp.Wide("box"));
    storage.Set<&StorageSettings::separator>(u'/');
    REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
    REQUIRE(storage.CreateDirectory(folder->path, false) == 0);
  }
  // Asks for the tag of the block's file without opening the block, so it may be called while the
  // saver works. Any error counts as not saved.
  bool HasSaved(const CacheBlock& block) {
    std::vector<uint8_t> tag;
    return storage.GetFileTag(folder->path + u'/' + block.name(), 0x8000, &tag) == 0;
  }
  // Not while it is being saved: the masks have one user.
  int32_t SavedBytes(const CacheBlock& block) {
    std::unique_ptr<CacheBlock> saved;
    REQUIRE(CacheBlock::OpenByName(folder, block.name(), &saved) == 0);
    return saved->ChangedBytes();
  }

  // Members are destroyed from the last to the first: the folder refers to the storage, and the
  // storage has its file in the temporary folder.
  platform::TempFolder temp;
  VaultStorage storage;
  BlockFolderPtr folder{new BlockFolder{storage, u"/file", 4096, false, u""}};
};

void Write(CacheSaver& saver, const std::shared_ptr<CacheBlock>& block, int32_t count) {
  int32_t written = 0;
  CHECK(block->Write(block->start(), std::vector<uint8_t>(static_cast<size_t>(count), 'a'),
                     ByteSource::kApplication, &written) == 0);
  saver.NoteUse(block, CacheUse::kWritten);
}

}  // namespace

TEST_CASE("a block is saved when it rests, and in time when it never does") {
  platform::ManualClock clock;
  Box box;
  const std::shared_ptr<CacheBlock> resting = CacheBlock::Create(box.folder, 0);
  const std::shared_ptr<CacheBlock> busy = CacheBlock::Create(box.folder, 4096);
  {
    // The saver ends with this scope, before SavedBytes opens the blocks below.
    CacheSaver saver;
    REQUIRE(saver.Start() == 0);
    Write(saver, resting, 10);
    Write(saver, busy, 20);
    // The resting block is still unsaved at 500 and let go after the clock reaches 1000. The busy
    // one is used again every 500 up to 4500, still unsaved then, and has to be saved at 5000
    // although its last use was only 500 ago.
    for (int i = 1; i <= 10; ++i) {
      CHECK(!box.HasSaved(*busy));
      if (i <= 2) CHECK(!box.HasSaved(*resting));
      saver.NoteUse(busy, CacheUse::kWritten);
      clock.Advance(500);
      while (i == 2 && resting.use_count() > 1) std::this_thread::yield();  // the saver is done with it
    }
    while (!box.HasSaved(*busy)) std::this_thread::yield();
  }
  CHECK(box.SavedBytes(*resting) == 10);
  CHECK(box.SavedBytes(*busy) == 20);
}

TEST_CASE("many threads write blocks while they are saved") {
  platform::ManualClock clock;
  Box box;
  std::vector<std::shared_ptr<CacheBlock>> blocks;
  for (int i = 0; i < 20; ++i) blocks.push_back(CacheBlock::Create(box.folder, i * 4096));
  CacheSaver saver;
  REQUIRE(saver.Start() == 0);
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (int i = 0; i < 60; ++i) {
        // As 7 and 20 have no common factor, each thread meets all 20 blocks in 20 steps, thus
        // three times, and the threads keep colliding on them.
        Write(saver, blocks[static_cast<size_t>(i * 7 + t) % blocks.size()], 1 + i);
        if (t == 0) clock.Advance(400);
      }
    });
  for (std::thread& thread : threads) thread.join();
  // Nobody writes any more, so this lets the last written blocks come to rest.
  clock.Advance(1000);
  for (const auto& block : blocks) {
    while (block.use_count() > 1) std::this_thread::yield();
    CHECK(box.SavedBytes(*block) == block->ChangedBytes());
  }
}

TEST_CASE("blocks with files of their own come and go side by side") {
  Box box;
  // Unlike the Box's own folder this one names a real directory in its last field. The threads
  // share it, but each has a block at an offset of its own.
  const BlockFolderPtr folder{new BlockFolder{box.storage, u"/file", 4096, false, box.temp.Wide()}};
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      const std::unique_ptr<CacheBlock> block = CacheBlock::Create(folder, t * 4096);
      for (int i = 0; i < 100; ++i) {
        int32_t written = 0;
        CHECK(block->Write(block->start(), std::vector<uint8_t>(10, 'a'), ByteSource::kApplication,
                           &written) == 0);
        CHECK(block->Clear() == 0);
      }
    });
  for (std::thread& thread : threads) thread.join();
}
