// What is left of cached files when a page of the container breaks.
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "cache/blocks/file_properties.h"
#include "cache/blocks/salvage.h"
#include "program.h"
#include "vault/base/dates.h"
#include "vault/crash_store.h"

using namespace tarn;
using namespace tarn::test;
using tarn::vault::test::CrashDisk;

namespace {

// Damages a cache on disk and checks that a read afterwards gives a file's own bytes or fails, but
// never zeros or bytes of another file. FillCache writes three files of different letters, so that
// each byte tells where it belongs. The callbacks given to Reopen and Repair get the path of the
// container and can copy it, replace it or break it before the cache is opened again. The tests
// then read the files, and flush some of them, to see that nothing wrong reaches the backend
// either.
constexpr size_t kPage = 65536, kRoot = 2 * kPage;
// A little more than three pages of 65536 bytes, so that a file's bytes can't fit into one page,
// and breaking a page can hit a part of them.
constexpr int64_t kSize = 200000;

std::string BytesOf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

// The size is compared first, so a text that was cut short fails as well as one with a zero or a
// '?' in it.
bool IsMadeOf(const std::string& text, const char* characters) {
  return text.size() == kSize && text.find_first_not_of(characters) == std::string::npos;
}

// Three files whose bytes tell where they come from.
void FillCache(Program& program) {
  program.Store("read", std::string(kSize, 'r'));
  program.Store("changed", std::string(kSize, 'o'));
  for (const std::string name : {"read", "changed"}) program.Open(name, kSize);
  REQUIRE(program.OpenLocal("local", 0) == "");
  CHECK(program.ReadAll("read") == program.Stored("read"));
  // The first 100000 bytes are changed here, and the 'o' of the second half is known to the
  // backend alone. The local file has no backend at all.
  program.Write("changed", 0, std::string(kSize / 2, 'n'));
  program.Write("local", 0, std::string(kSize, 'l'));
  for (const std::string name : {"read", "changed", "local"}) program.Close(name);
}

// False when a file that has a backend fails. None may have bytes that aren't its own.
bool CanUseAll(Program& program) {
  bool can_use = true;
  for (const auto& [name, bytes] :
       std::map<std::string, const char*>{{"read", "r"}, {"changed", "no"}, {"local", "l"}}) {
    CAPTURE(name);
    // Filled with a character that belongs to none of the files, so that places a successful read
    // has left out are noticed.
    std::string text(kSize, '?');
    program.Open(name);
    const Failure failure = program.cache().ReadFile(name, 0, text.data(), kSize);
    CHECK((failure != "" || IsMadeOf(text, bytes)));
    const bool is_written = program.Flush(name) == "";
    const bool is_closed = program.Do(TarnCache_Method_CloseFile, {Address(name)}) == "";
    // Nobody else has the local file, so losing it is allowed. For the other two, a failure to
    // read, flush or close means that the cache needs a repair.
    if (name != "local") can_use &= failure == "" && is_written && is_closed;
  }
  return can_use;
}

// Breaks the page where these begin.
void Break(std::string* container, const char* bytes) {
  // Only the first place is broken, and 200 bytes must follow it in the container.
  const size_t found = container->find(bytes);
  REQUIRE(found != std::string::npos);
  std::fill_n(container->begin() + static_cast<ptrdiff_t>(found), 200, '?');
}

// A container's file that remembers what happens to it.
class DiskEvents final : public vault::VaultEvents {
 public:
  explicit DiskEvents(CrashDisk& disk) : disk_(disk) {}
  // Whatever the name, there is one disk and one handle for it.
  int FireContainerOpen(const char16_t*, int64_t* file, int32_t, bool*) override { return *file = 1, 0; }
  int FireContainerFlush(int64_t) override { return disk_.Flush(); }
  int FireContainerGetSize(int64_t, uint64_t* size) override { return *size = disk_.Size(), 0; }
  int FireContainerSetSize(int64_t, uint64_t size) override { return disk_.SetSize(size); }
  int FireContainerRead(int64_t, uint64_t offset, void* buffer, uint32_t count) override {
    return disk_.Read(offset, buffer, count);
  }
  int FireContainerWrite(int64_t, uint64_t offset, const void* buffer, uint32_t count) override {
    return disk_.Write(offset, buffer, count);
  }

 private:
  // Not owned: the disk outlives the vault that runs on it, and its log is looked at afterwards.
  CrashDisk& disk_;
};

}  // namespace

TEST_CASE("a repair loses what was in a broken page, and never makes zeros of it") {
  Program program;
  FillCache(program);
  std::string whole;
  int lost_changes = 0, lost_bytes = 0;
  // This first repair has nothing to mend. It serves to get at the container while it is whole.
  CHECK(program.Repair([&](const std::string& path) { whole = BytesOf(path); }) == "");
  // Breaks one page in each round, always in a fresh copy, from the first one behind kRoot, at
  // byte 196608.
  for (size_t page = kRoot + kPage; page < whole.size(); page += kPage) {
    CAPTURE(page);
    std::string broken = whole;
    std::fill_n(broken.begin() + static_cast<ptrdiff_t>(page) + 100, 200, '?');
    CHECK(program.Repair([&](const std::string& path) { std::ofstream(path, std::ios::binary) << broken; }) ==
          "");
    // A file that the repair had to give up is opened as a new one with its size at the backend.
    // One that is still there keeps the size it has.
    for (const std::string name : {"read", "changed"})
      program.Open(name, program.cache().HasFile(name) ? -1 : kSize);
    CHECK(IsMadeOf(program.ReadAll("read"), "r"));
    const std::string changed = program.ReadAll("changed");
    CHECK(IsMadeOf(changed, "no"));
    // Counts the rounds in which not all of the 100000 changed bytes were left. The lost ones must
    // then read as 'o', the backend's.
    lost_changes += std::ranges::count(changed, 'n') != kSize / 2;
    for (const std::string name : {"read", "changed"}) program.Close(name);
    if (!program.cache().HasFile("local")) continue;
    program.Open("local");
    std::string local(kSize, '?');
    const Failure failure = program.cache().ReadFile("local", 0, local.data(), kSize);
    CHECK((failure != "" || IsMadeOf(local, "l")));
    lost_bytes += failure != "";
    program.Close("local");
  }
  // Makes sure that the loop did hit pages with data in them. Otherwise all the checks above would
  // hold without proving anything.
  CHECK(lost_changes > 0);
  CHECK(lost_bytes > 0);
}

TEST_CASE("a repair that a power cut ends leaves no zeros either") {
  Program program;
  FillCache(program);
  std::string image;
  program.Reopen([&](const std::string& path) { image = BytesOf(path); });
  for (const char* bytes : {"rrrrrrrr", "nnnnnnnn", "llllllll"}) Break(&image, bytes);

  // The repair runs on a disk that logs what is done to it, so that each state between two of its
  // steps can be set up later.
  CrashDisk disk({image.begin(), image.end()});
  {  // as CheckAndRepair does it
    DiskEvents events(disk);
    vault::VaultStorage vault(&events);
    CacheSettings settings;
    StoredCache found;
    bool has_mended = false;
    vault.Set<&vault::StorageSettings::callback_mode>(true);
    ConfigureStorage(vault, settings, u"");
    REQUIRE(vault.CheckAndRepair(kLostTag, &has_mended) == 0);
    // Without something to mend, the log would have no repair that a power cut could end.
    CHECK(has_mended);
    REQUIRE(OpenStorage(vault, settings, u"", &found) == 0);
    REQUIRE(vault.Close() == 0);
  }
  vault::test::PowerCuts cuts(disk);
  // Takes every second point of the log. At 0, 4, 8 and so on one kind of leftover is tried, at 2,
  // 6, 10 the other.
  for (size_t events = 0; events <= disk.log().size(); events += 2) {
    CAPTURE(events);
    cuts.MoveTo(events);
    const vault::test::DiskBytes left = cuts.Image(
        events % 4 == 0 ? vault::test::Leftover::kEverything : vault::test::PowerCuts::SomeSectors(events));
    // An earlier round may have flushed its changes to the backend, so the older text is put back.
    program.Store("changed", std::string(kSize, 'o'));
    program.Reopen([&](const std::string& path) {
      std::ofstream(path, std::ios::binary) << std::string(left.begin(), left.end());
    });
    // What a cut leaves may be unusable at first, but one repair that isn't interrupted must be
    // enough.
    if (!CanUseAll(program)) {
      CHECK(program.Repair([](const std::string&) {}) == "");
      CHECK(CanUseAll(program));
    }
    // The flushes above have sent what the cache took for changes. Zeros among them would show
    // here.
    CHECK(IsMadeOf(program.Stored("changed"), "no"));
  }
}

TEST_CASE("zeros that were overwritten before a crash don't come back with a repair") {
  Program program;
  REQUIRE(program.OpenLocal("local", kSize) == "");
  program.Write("local", 0, std::string(kSize, 'l'));
  vault::VaultFindState folder;
  bool is_found = false;
  REQUIRE(program.Vault().FindFirst(u"/*", vault::EntryAttribute::kDirectory, vault::FindFlag::kName, &folder,
                                    &is_found) == 0);
  // Starts from a range that isn't empty, so that the properties are loaded at least once. Each
  // round moves the program's clock on, until the saved properties no longer call any part of the
  // file zeros.
  for (FileProperties saved{.zeros = {0, kSize}}; !saved.zeros.IsEmpty(); usleep(1000)) {
    program.clock().Advance(100);
    REQUIRE(LoadFileProperties(program.Vault(), u'/' + folder.data.name, &saved) == 0);
  }
  // The crash must come after the vault is done with its changes, or it might bring back the older
  // properties, with their zeros.
  REQUIRE(program.Vault().AwaitChanges() == 0);
  program.Crash();
  CHECK(program.Repair([](const std::string& path) {
    std::string image = BytesOf(path);
    Break(&image, "llllllll");
    std::ofstream(path, std::ios::binary) << image;
  }) == "");
  program.Open("local");
  std::string text(kSize, '?');
  // The broken bytes were written and are nowhere else. Reading them has to fail, as zeros would
  // look like a good answer.
  CHECK(program.cache().ReadFile("local", 0, text.data(), kSize) != "");
  program.Close("local");
}

TEST_CASE("data files that somebody deletes or cuts are read again, or missed where nobody else has them") {
  Program program({}, "StoreDataInFiles=True");
  program.Store("read", std::string(kSize, 'r'));
  program.Open("read", kSize);
  CHECK(program.ReadAll("read") == program.Stored("read"));
  program.Close("read");
  REQUIRE(program.OpenLocal("local", 0) == "");
  program.Write("local", 0, "here only");
  program.Close("local");
  // The first round cuts files longer than 100000 bytes to that, which spares the 9 bytes of the
  // local one. The second empties them all, and then the local file can't be opened any more.
  for (const uintmax_t left : {uintmax_t{kSize / 2}, uintmax_t{0}}) {
    CHECK(program.Repair([&](const std::string&) {
      for (const auto& entry : std::filesystem::recursive_directory_iterator(program.Folder()))
        if (entry.is_regular_file() && entry.path().filename() != "box" &&
            (left == 0 || entry.file_size() > left))
          std::filesystem::resize_file(entry.path(), left);
    }) == "");
    program.Open("read");
    CHECK(program.ReadAll("read") == program.Stored("read"));
    program.Close("read");
    const Failure failure = program.OpenLocal("local", -1);
    CHECK((failure == "") == (left != 0));
    if (failure != "") continue;
    CHECK(program.ReadAll("local") == "here only");
    program.Close("local");
  }
}

TEST_CASE("a change whose data file is gone is missed until a repair, and no zeros reach the backend") {
  constexpr int64_t kAsItIs = -1, kNoPrefetch = 0;
  // Without automatic flushes the change stays here alone when the file is closed.
  Program program({{TarnCache_Property_AutoFlush, 0}}, "StoreDataInFiles=True");
  program.Store("file", std::string(kSize, 'o'));
  program.Open("file", kSize);
  CHECK(program.ReadAll("file") == program.Stored("file"));
  program.Write("file", 1000, "new");
  program.Close("file");
  // Removes the folders beside the container, and with them the data files, but leaves the
  // container, which still knows of the change.
  const auto damage = [&](const std::string&) {
    for (const auto& entry : std::filesystem::directory_iterator(program.Folder()))
      if (entry.is_directory()) std::filesystem::remove_all(entry.path());
  };
  program.Reopen(damage);
  CHECK(program.Do(TarnCache_Method_OpenFile, {Address("file"), Address(&kAsItIs), Address(&kNoPrefetch), 0})
            .starts_with("0x48000014"));
  // Failing to open the file must not make the cache forget that there was something to send.
  CHECK(program.HasChanges("file"));
  CHECK(program.Repair([&](const std::string& path) {
    damage(path);
    // For new caches only.
    CHECK(program.Do(TarnCache_Method_Config, {Address("StoreDataInFiles=False")}) == "");
  }) == "");
  program.Open("file");
  // The three changed bytes at 1000 are given up, and the backend's stand in their place.
  CHECK(program.ReadAll("file") == std::string(kSize, 'o'));
  CHECK(!program.HasChanges("file"));
  program.Close("file");
}
