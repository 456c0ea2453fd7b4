// Lets every write, size change and flush fail in turn. What was reported as done has to be there after the next
// open, and after the power cut that follows a lost write; what was reported as failed is not half there.

#include <doctest/doctest.h>

#include <set>

#include "vault/crash_workload.h"
#include "vault/handle/compaction.h"
#include "vault/paths/files.h"
#include "vault/paths/paths.h"
#include "vault/paths/tags.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

constexpr uint32_t kOperations = 25;

struct Outcome {
  Forest done;     // by all that was reported
  Forest perhaps;  // the same with the operation after which the container gave up
  size_t calls = 0;
};

// A failed operation is forgotten, and the work goes on; after a failure of the container it fails to the end.
Outcome RunWithFault(const DiskPtr& disk, uint32_t page_size, const DiskFault& fault) {
  HandleOwner handle;
  REQUIRE(FormatDisk(disk, page_size, &handle) == 0);
  disk->StartLog();
  disk->SetFault(fault);
  PageForest forest(*handle);
  Outcome outcome;
  bool has_failed = false;
  Dice dice(5);
  for (uint32_t i = 0; i < kOperations; ++i) {
    Forest next = outcome.done;
    int error = Operate(forest, *handle, &next, i + 1, dice);
    if (error == 0) CHECK_FALSE(has_failed);
    if (error == 0) outcome.done = next;
    if (handle->mount->container->failure() != 0 && !has_failed) {
      has_failed = true;
      outcome.perhaps = next;
    }
  }
  if (!has_failed) outcome.perhaps = outcome.done;
  outcome.calls = disk->CallCount();
  int closed = VaultCloseAndFree(std::move(handle));
  if (has_failed) CHECK(closed != 0);
  disk->SetFault({});
  return outcome;
}

void CheckOutcome(const DiskPtr& disk, const Outcome& outcome) {
  HandleOwner handle;
  REQUIRE(OpenDisk(disk, &handle) == 0);
  Forest found;
  std::string fault;
  REQUIRE(PageForest(*handle).Read(&found, &fault) == 0);
  REQUIRE(PageForest(*handle).CheckBitmap(&fault) == 0);
  CHECK(fault == "");
  CHECK((found == outcome.done || found == outcome.perhaps));
}

}  // namespace

TEST_CASE("a failing disk costs nothing that was reported as done") {
  struct {
    std::string name;
    DiskFault fault;
    uint32_t page_size = 512;
  } cases[] = {
      {"any call once", {}},
      {"any call from there on", {.forever = true}},
      {"a flush once", {.writes = false, .sizes = false}},
      {"a flush once, with seals", {.writes = false, .sizes = false}, 4096},
      {"the disk is full from there on",
       {.forever = true, .error = platform::SystemError::kDiskFull, .writes = false, .flushes = false}},
  };
  for (auto& row : cases) {
    CAPTURE(row.name);
    for (size_t call = 0, calls = 1; call < calls; ++call) {
      CAPTURE(call);
      row.fault.call = call;
      auto disk = std::make_shared<CrashDisk>();
      const Outcome outcome = RunWithFault(disk, row.page_size, row.fault);
      calls = std::max(calls, outcome.calls);
      PowerCuts cuts(*disk);
      cuts.MoveTo(disk->log().size());
      auto after_cut = std::make_shared<CrashDisk>(cuts.Image(PowerCuts::SomeSectors(call)));
      // The next process reads what the system still has in memory, and must not rely on it.
      CheckOutcome(disk, outcome);
      CheckOutcome(after_cut, outcome);
      PowerCuts later(*disk);
      later.MoveTo(disk->log().size());
      CheckOutcome(std::make_shared<CrashDisk>(later.Image(Leftover::kNothing)), outcome);
    }
  }
}

// What a file has on a disk that may be full.
struct DiskRoom {
  bool is_full = false;
  std::set<uint64_t> holes = {};  // pieces
  size_t free = 0;                // then
  bool refuses_holes = false;     // then, but where there is one already
};

class HoleStore : public CrashStore {
 public:
  HoleStore(DiskPtr disk, DiskRoom* room) : CrashStore(std::move(disk)), room_(*room) {}
  bool MakeHole(uint64_t offset, uint64_t length) override {
    const auto first = room_.holes.lower_bound(offset / kPieceSize);
    const auto end = room_.holes.lower_bound((offset + length) / kPieceSize);
    if (room_.refuses_holes && room_.is_full &&
        static_cast<uint64_t>(std::distance(first, end)) < length / kPieceSize)
      return false;
    for (uint64_t at = offset; at < offset + length; at += kPieceSize)
      if (room_.holes.insert(at / kPieceSize).second && room_.is_full) ++room_.free;
    return CrashStore::MakeHole(offset, length);
  }
  int Reserve(uint64_t offset, uint64_t length) override {
    const auto first = room_.holes.lower_bound(offset / kPieceSize);
    const auto end = room_.holes.upper_bound((offset + length - 1) / kPieceSize);
    if (int error = Take(static_cast<size_t>(std::distance(first, end)))) return error;
    room_.holes.erase(first, end);
    return 0;
  }
  int Write(uint64_t offset, const void* data, uint32_t length) override {
    const int error = Reserve(offset, length);
    return error != 0 ? error : CrashStore::Write(offset, data, length);
  }
  int SetSize(uint64_t size) override {
    uint64_t old_size = 0;
    (void)GetSize(&old_size);
    if (size > old_size)
      if (int error = Take((size - old_size) / kPieceSize)) return error;
    return CrashStore::SetSize(size);
  }
  bool Lengthen(uint64_t size) override {
    uint64_t old_size = 0;
    (void)GetSize(&old_size);
    for (uint64_t at = old_size; at < size; at += kPieceSize) room_.holes.insert(at / kPieceSize);
    return CrashStore::SetSize(size) == 0;
  }

 private:
  int Take(size_t pieces) {
    if (!room_.is_full || pieces == 0) return 0;
    if (pieces > room_.free) return platform::SystemError::kDiskFull;
    room_.free -= pieces;
    return 0;
  }

  DiskRoom& room_;
};

TEST_CASE("what counts finds its room on a full disk") {
  constexpr uint32_t kPageSize = 65536;
  const DiskPtr disk = std::make_shared<CrashDisk>();
  DiskRoom room;
  HandleOwner handle = VaultCreateHandle({.name_case = 1});
  VaultUseIo(*handle, std::make_unique<HoleStore>(disk, &room));
  REQUIRE(VaultFormat(*handle, {.page_size = kPageSize}) == 0);
  const auto name = [](int number) { return std::u16string(100, static_cast<char16_t>(0x4E00 + number)); };
  for (int i = 0; i < 40; ++i) REQUIRE(VaultCreateDirectory(*handle, name(i), {}) == 0);
  CHECK(room.holes.size() > 40 * 10);
  room.is_full = true;
  const std::vector<uint8_t> tag(30000, 't');
  int refused = 0, done = 0;
  for (int i = 0; i < 40; ++i) {
    const int error =
        i % 2 == 0 ? VaultSetFileTag(*handle, name(i), 1, tag) : VaultDeleteFile(*handle, name(i));
    REQUIRE((error == 0 || error == platform::SystemError::kDiskFull));
    ++(error == 0 ? done : refused);
  }
  CHECK(refused > 0);
  CHECK(done >= 20);  // what is deleted leaves room for others
  CHECK(handle->mount->container->failure() == 0);
  bool is_done = false;
  const int compacted = VaultCompact(*handle, &is_done);  // gives up, too
  CHECK(compacted == platform::SystemError::kDiskFull);
  CHECK(handle->mount->container->failure() == 0);
  const DiskPtr killed = std::make_shared<CrashDisk>(disk->now());
  handle = VaultCreateHandle({.name_case = 1});
  VaultUseIo(*handle, std::make_unique<HoleStore>(killed, &room));
  REQUIRE(VaultOpenHandle(*handle, {}) == 0);
  CHECK(FindPageFault(*handle) == "");
}

TEST_CASE("who deletes on a full disk can write again") {
  struct {
    bool others_take, refuses_holes;
  } cases[] = {{false, false}, {true, false}, {false, true}, {true, true}};
  for (const auto [others_take, refuses_holes] : cases) {
    CAPTURE(others_take);
    CAPTURE(refuses_holes);
    DiskPtr disk = std::make_shared<CrashDisk>();
    DiskRoom room{.refuses_holes = refuses_holes};
    HandleOwner handle = VaultCreateHandle({.name_case = 1});
    VaultUseIo(*handle, std::make_unique<HoleStore>(disk, &room));
    REQUIRE(VaultFormat(*handle, {.page_size = 16384}) == 0);
    int next = 0, oldest = 0;
    const auto name = [](int number) {
      std::u16string text(150, u'n');
      for (char digit : std::to_string(number)) text += static_cast<char16_t>(digit);
      return text;
    };
    const auto add = [&] {
      StreamOwner stream;
      if (int error = VaultOpenFileByPath(*handle, name(next), {.made_at_flush = true}, &stream))
        return error;
      const std::string bytes(4096, 'b');
      size_t count = 0;
      const int written = VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count);
      const int closed = VaultStreamClose(std::move(stream));
      if (written == 0 && closed == 0) ++next;
      return written != 0 ? written : closed;
    };
    while (next < 200) REQUIRE(add() == 0);
    room.is_full = true;
    const auto let_others_take = [&] { room.free = others_take ? 0 : room.free; };
    while (oldest < next) {
      CAPTURE(oldest);
      int error = 0;
      while (next < 500 && error == 0) error = add();
      REQUIRE((error == 0 || error == platform::SystemError::kDiskFull));
      for (int i = 0; i < 40 && oldest < next; ++i, ++oldest) {
        let_others_take();
        REQUIRE(VaultDeleteFile(*handle, name(oldest)) == 0);
      }
      if (next < 500 && !refuses_holes) REQUIRE(add() == 0);
      if (oldest % 3 == 0) REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
      disk = std::make_shared<CrashDisk>(disk->now());  // else it is killed
      handle = VaultCreateHandle({.name_case = 1});
      VaultUseIo(*handle, std::make_unique<HoleStore>(disk, &room));
      REQUIRE(VaultOpenHandle(*handle, {}) == 0);
    }
    CHECK(FindPageFault(*handle) == "");
  }
}

}  // namespace tarn::vault::test
