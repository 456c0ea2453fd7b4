// Files in a container that is full again and again, for long.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/paths/files.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

// Drives four files at random against a model of each in memory, with bounds on the pages so that
// writes and flushes may report a full vault. Each of the 120 seeds gets its own container, works
// for 150 rounds, closes the files, checks the pages and compares what the reopened container
// holds. A file whose change failed counts as unknown and is compared again only after it has been
// emptied.
TEST_CASE("a container that is always nearly full loses no page and no flushed byte") {
  constexpr uint32_t kFiles = 4;
  constexpr size_t kMost = 60000;
  for (uint64_t seed = 0; seed < 120; ++seed) {
    CAPTURE(seed);
    Dice dice(seed);
    const uint8_t method = dice.Roll(3) == 0 ? 4 : 0;
    FileBox box(512, std::make_shared<CrashDisk>(), {.full_journaling = dice.Roll(4) == 0});
    VaultHandle& handle = *box.handle;
    // Declared after the box, so they are destroyed before it when a REQUIRE throws.
    StreamOwner streams[kFiles];
    Bytes models[kFiles];
    bool is_known[kFiles];  // what a failed write has left is the file's own affair
    for (uint32_t i = 0; i < kFiles; ++i) {
      const std::u16string name(1, static_cast<char16_t>(u'a' + i));
      REQUIRE(VaultOpenFileByPath(handle, name, {.compression = {method, 0, 4}, .made_at_flush = true},
                                  &streams[i]) == 0);
      is_known[i] = true;
    }
    VaultBitmapSetBounds(*handle.mount->bitmap, 0, 100 + dice.Roll(200));
    for (int round = 0; round < 150; ++round) {
      CAPTURE(round);
      const uint32_t file = dice.Roll(kFiles);
      VaultStreamHandle& stream = *streams[file];
      if (dice.Roll(3) == 0) {
        const int error = VaultStreamFlush(stream);
        REQUIRE((error == 0 || error == VaultError::kVaultFull));
        if (error == 0 && dice.Roll(4) == 0) {
          bool is_idle = true;  // no other file has pages that it has not flushed
          // The && stops at the first flush that fails: if the second file fails, the third and
          // fourth are not tried and the page check is left out.
          for (const StreamOwner& other : streams) is_idle = is_idle && VaultStreamFlush(*other) == 0;
          if (is_idle) REQUIRE(FindPageFault(handle) == "");
        }
      } else if (dice.Roll(12) == 0) {
        REQUIRE(VaultStreamSetSize(stream, 0) == 0);
        models[file].clear();
        is_known[file] = true;
      } else {
        // Works on a copy, as the model may move on only when the change succeeded. An unknown
        // file is cut to nothing first, so that it and the copy both start empty.
        Bytes next = is_known[file] ? models[file] : Bytes();
        if (!is_known[file]) REQUIRE(VaultStreamSetSize(stream, 0) == 0);
        const int error = ChangeFile(stream, &next, kMost, dice);
        REQUIRE((error == 0 || error == VaultError::kVaultFull));
        is_known[file] = error == 0;
        if (error == 0) models[file] = next;
      }
      Bytes found;
      if (is_known[file] && !models[file].empty()) {
        REQUIRE(ReadAll(stream, &found) == 0);
        REQUIRE((found == models[file]));
      }
    }
    // Replaces the bounds set before the rounds. From here on a full vault is no longer an
    // accepted answer, and each close must succeed.
    VaultBitmapSetBounds(*handle.mount->bitmap, 0, 0);
    for (StreamOwner& stream : streams) REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    REQUIRE(FindPageFault(handle) == "");
    box.Reopen();
    for (uint32_t i = 0; i < kFiles; ++i) {
      if (!is_known[i]) continue;
      Bytes found;
      REQUIRE(VaultOpenFileEx(*box.handle, std::u16string(1, static_cast<char16_t>(u'a' + i)), {}, {},
                              &streams[i]) == 0);
      if (!models[i].empty()) REQUIRE(ReadAll(*streams[i], &found) == 0);
      CHECK((found == models[i]));
      streams[i].reset();
    }
  }
}

}  // namespace tarn::vault::test
