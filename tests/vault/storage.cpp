// A container as the cache uses it, on the disk.

#include <doctest/doctest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "vault/base/dates.h"
#include "vault/base/os.h"
#include "vault/storage/block_file_stream.h"
#include "vault/storage/vault_storage.h"

namespace tarn::vault::test {

namespace {

// Drives VaultStorage on real files and on a container held in memory: opening, locking,
// passwords, tags, searches, resizing and recovery after a kill. Settings go in first, then comes
// Open, then files through VaultStream, then Close; several checks make calls outside that order
// and want the matching error. WriteBlock and ReadBlock are a pair: one saves a number as a file's
// data and again as its tag under this constant, the other accepts the data only if both agree.
// The last test turns to BlockFileStream, which keeps a block in a plain file.
constexpr uint16_t kBlockSizeTag = 0x8000;

// Has to run before Open, since an open storage refuses a new page size. The encryption mode is
// set only along with a password: mode 2 without one makes the creation of a container fail.
void Configure(VaultStorage& storage, const std::u16string& file, std::u16string_view password) {
  CHECK(storage.Set<&StorageSettings::file>(file) == 0);
  CHECK(storage.Set<&StorageSettings::page_size>(65536u) == 0);
  CHECK(storage.Set<&StorageSettings::separator>(u'/') == 0);
  CHECK(storage.Set<&StorageSettings::max_inline_name>(16u) == 0);
  if (!password.empty()) CHECK(storage.Set<&StorageSettings::encryption_mode>(uint8_t{2}) == 0);
  CHECK(storage.SetPassword(password) == 0);
}

// Returns the first error, or 0 once Save has taken the data, the tag and the extra stream. The
// killed-process test relies on this: a value counts as saved only after a 0 from here.
int WriteBlock(VaultStorage& storage, std::u16string_view path, uint64_t value) {
  std::unique_ptr<VaultStream> stream;
  if (int error = storage.OpenFile(path, {}, &stream)) return error;
  int32_t written = 0;
  if (int error = stream->Write(&value, sizeof value, &written)) return error;
  const uint8_t mask[] = {1, 2, 3};
  // The tag holds the number's bytes as they lie in memory, and ReadBlock compares them the same
  // way, so byte order plays no part.
  const SavedTag tags[] = {{kBlockSizeTag, {reinterpret_cast<const uint8_t*>(&value), sizeof value}}};
  const SavedStream masks[] = {{u"mask", mask}};
  return stream->Save(tags, masks);
}

// A block's data, 0 unless the tag that was saved with it agrees.
uint64_t ReadBlock(VaultStorage& storage, std::u16string_view path) {
  std::unique_ptr<VaultStream> stream;
  // 0 stands for every failure, so the numbers that are saved have to start at 1.
  uint64_t value = 0;
  int32_t read = 0;
  if (storage.OpenFile(path, {.mode = StorageMode::kOpenExisting, .writes = false}, &stream) != 0) return 0;
  if (stream->Read(&value, sizeof value, &read) != 0 || read != sizeof value) return 0;
  std::vector<uint8_t> tag;
  if (storage.GetFileTag(path, kBlockSizeTag, &tag) != 0 || tag.size() != sizeof value) return 0;
  return std::equal(tag.begin(), tag.end(), reinterpret_cast<const uint8_t*>(&value)) ? value : 0;
}

}  // namespace

TEST_CASE("the cache finds its storage again, or hears why not") {
  platform::TempFolder folder;
  const std::u16string file = folder.Wide("cache");
  // Each round deletes the container at its end, because the next one begins by expecting that
  // there is none.
  for (const std::u16string_view password : {u"", u"key"}) {
    CAPTURE(password.size());
    bool is_valid = false;
    {
      VaultStorage storage;
      Configure(storage, file, password);
      CHECK(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == VaultError::kVaultMissing);
      REQUIRE(storage.Open(StorageMode::kOpenAlways, Journaling::kOn) == 0);
      CHECK(storage.Set<&StorageSettings::page_size>(512u) == VaultError::kVaultOpen);
      CHECK(std::string(storage.LastErrorText()) ==
            "This operation cannot be performed while a vault is open");
      CHECK(storage.SetFileTag(u"/", kBlockSizeTag, {}) == 0);
      REQUIRE(storage.CreateDirectory(u"/file", false) == 0);
      REQUIRE(WriteBlock(storage, u"/file/0", 11) == 0);
      // A second storage object is refused while the first has the container open, even within one
      // process.
      VaultStorage other;
      Configure(other, file, password);
      CHECK(other.Open(StorageMode::kOpenExisting, Journaling::kOn) == platform::SystemError::kLockViolation);
      CHECK(storage.Close() == 0);
    }
    VaultStorage storage;
    Configure(storage, file, password);
    // Asked before Open: the check works on the closed container with nothing but the settings.
    CHECK(storage.IsValidVault(&is_valid) == 0);
    CHECK(is_valid);
    CHECK(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == VaultError::kVaultExists);
    if (!password.empty()) {
      VaultStorage wrong;
      Configure(wrong, file, u"other");
      CHECK(wrong.Open(StorageMode::kOpenExisting, Journaling::kOn) == VaultError::kInvalidPassword);
      CHECK(!wrong.IsOpen());
    }
    CHECK(storage.CheckAndRepair() == 0);
    REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
    CHECK(storage.CheckPassword(password, &is_valid) == 0);
    CHECK(is_valid);
    CHECK(storage.settings().page_size == 65536);
    CHECK(storage.settings().max_inline_name == 16);
    CHECK(ReadBlock(storage, u"/file/0") == 11);
    VaultFindState found;
    bool is_found = false;
    // The root holds one directory, so the first search step finds it and the second reports the
    // end through is_found, not through an error.
    CHECK(storage.FindFirst(u"/*", EntryAttribute::kDirectory, 0, &found, &is_found) == 0);
    CHECK(is_found);
    CHECK(found.data.name == u"file");
    CHECK(storage.FindNext(&found, &is_found) == 0);
    CHECK(!is_found);
    // Starts as the wrong answer, so a call that left it alone would fail the check.
    bool is_empty = true;
    CHECK(storage.CheckDirectoryEntries(u"/file", &is_empty) == 0);
    CHECK(!is_empty);
    CHECK(storage.DeleteFile(u"/file") == VaultError::kDirectoryNotEmpty);
    VaultSpace space;
    CHECK(storage.QuerySpace(false, &space) == 0);
    CHECK(space.free < space.total);
    // The variable only lends its room here. It was false before, so the true has to come from
    // Compact.
    CHECK(storage.Compact(&is_empty) == 0);
    CHECK(is_empty);
    std::unique_ptr<VaultStream> stream;
    REQUIRE(storage.OpenFile(u"/file/0", {}, &stream) == 0);
    int32_t count = 0;
    // Eight bytes, exactly as many as the number they overwrite, so the file keeps its length and
    // the later reads end where this text ends.
    CHECK(stream->Write("lasting!", 8, &count) == 0);
    CHECK(storage.Close() == 0);  // takes the stream along
    CHECK(stream->Write("x", 1, &count) == platform::SystemError::kInvalidHandle);
    CHECK(storage.FileExists(u"/file", &is_valid) == VaultError::kVaultNotOpen);
    REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
    REQUIRE(storage.OpenFile(u"/file/0", {}, &stream) == 0);
    // One byte more than is read, so that the text stays terminated.
    char text[9] = {};
    CHECK(stream->Read(text, 8, &count) == 0);
    CHECK(std::string(text) == "lasting!");
    // Reading at the end is no error; only the count of 0 tells.
    CHECK(stream->Read(text, 8, &count) == 0);
    CHECK(count == 0);
    stream.reset();
    CHECK(storage.Close() == 0);
    REQUIRE(VaultOsDisk().Delete(file) == 0);
  }
}

TEST_CASE("a killed cache has every block that was saved, with its tag") {
  platform::TempFolder folder;
  const std::u16string file = folder.Wide("cache");
  {
    // Closed by its destructor before the first fork. The child opens the container itself, which
    // would fail while this process still had it open.
    VaultStorage storage;
    Configure(storage, file, u"key");
    REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  }
  // The highest number that a child has reported as saved. It carries over from round to round, so
  // the numbers keep growing.
  uint64_t last = 0;
  for (int round = 0; round < 4; ++round) {
    CAPTURE(round);
    int ends[2];
    REQUIRE(pipe(ends) == 0);
    const pid_t child = fork();
    if (child == 0) {
      VaultStorage storage;
      Configure(storage, file, u"key");
      // The child leaves through _exit alone, so it runs neither the destructors nor the rest of
      // the tests that it inherited from its parent.
      if (storage.Open(StorageMode::kOpenExisting, Journaling::kOn) != 0) _exit(1);
      for (uint64_t value = last + 1;; ++value) {
        // Five files are written in turn: 40 goes to "/a", 41 to "/b", and 45 overwrites "/a"
        // again.
        const char16_t path[] = {u'/', static_cast<char16_t>(u'a' + value % 5), 0};
        if (WriteBlock(storage, path, value) != 0) _exit(2);
        // Reported only after the save has succeeded, so whatever the parent reads from the pipe
        // must survive the kill.
        if (write(ends[1], &value, sizeof value) != sizeof value) _exit(3);
      }
    }
    // The parent has to give up its own writing end, or the pipe would never end and the draining
    // loop below would wait forever after the child's death.
    close(ends[1]);
    // Six reports mean that each of the five files has been written in this round and at least one
    // has been overwritten.
    for (int i = 0; i < 6; ++i) REQUIRE(read(ends[0], &last, sizeof last) == sizeof last);
    REQUIRE(kill(child, SIGKILL) == 0);
    // Waits until the child is really gone, and with it its hold on the container, which is opened
    // again below.
    REQUIRE(waitpid(child, nullptr, 0) == child);
    while (read(ends[0], &last, sizeof last) == sizeof last) continue;
    close(ends[0]);
    VaultStorage storage;
    Configure(storage, file, u"key");
    bool is_valid = false;
    CHECK(storage.IsValidVault(&is_valid) == 0);
    CHECK(is_valid);
    REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
    // Goes through the last five numbers, one for each file. With 42 as the last these are 42 down
    // to 38. The sum stands on the left because last - 5 would wrap around for small unsigned
    // numbers.
    for (uint64_t value = last; value + 5 > last && value > 0; --value) {
      const char16_t path[] = {u'/', static_cast<char16_t>(u'a' + value % 5), 0};
      const uint64_t found = ReadBlock(storage, path);
      // The child may have died between saving a number and reporting it. After 42 that is 43,
      // which lies in the same file as 38, so either is right there. A torn block would read as 0
      // and fail.
      CHECK((found == value || found == last + 1));
    }
    // So the next child starts at 44 if 42 was reported, and doesn't use 43 a second time.
    ++last;  // may have been saved
  }
}

TEST_CASE("a container that can't be made leaves the one that it would have replaced") {
  // Each setter must succeed by itself; it is Open that has to notice that the settings can't
  // work.
  struct {
    const char* what;
    std::function<int(VaultStorage&)> set;
  } cases[] = {
      {"no password", [](VaultStorage& s) { return s.Set<&StorageSettings::encryption_mode>(uint8_t{2}); }},
      {"no such encryption",
       [](VaultStorage& s) {
         // The comma drops the result of Set and returns that of SetPassword. The password is
         // there so that the unknown mode, and not a lacking password, is the reason for the
         // failure.
         return s.Set<&StorageSettings::encryption_mode>(uint8_t{9}), s.SetPassword(u"key");
       }},
      {"no such compression",
       [](VaultStorage& s) {
         return s.Set<&StorageSettings::file_compression>(CompressionRecord{.method = 9});
       }},
      {"hardly any memory", [](VaultStorage& s) { return s.SetPageCacheSize(1000); }},
      {"hardly any room", [](VaultStorage& s) { return s.SetSizeRange(0, 4096); }},
  };
  platform::TempFolder folder;
  const std::u16string file = folder.Wide("box");
  VaultStorage first;
  first.Set<&StorageSettings::file>(file);
  REQUIRE(first.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  REQUIRE(first.CreateDirectory(u"kept", false) == 0);
  REQUIRE(first.Close() == 0);
  for (const auto& row : cases)
    for (uint32_t part_size : {0u, 8192u}) {
      CAPTURE(row.what);
      CAPTURE(part_size);
      VaultStorage storage;
      storage.Set<&StorageSettings::file>(file);
      storage.Set<&StorageSettings::part_size>(part_size);
      REQUIRE(row.set(storage) == 0);
      // This mode would replace the container if it succeeded, so the failure must come before the
      // old one is touched.
      CHECK(storage.Open(StorageMode::kCreateAlways, Journaling::kOn) != 0);
      // Only the old container may be in the folder: a failed attempt leaves no half-made file or
      // part behind.
      CHECK(std::distance(std::filesystem::directory_iterator(folder.Host("")), {}) == 1);
      REQUIRE(first.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
      bool exists = false;
      CHECK(first.FileExists(u"kept", &exists) == 0);
      CHECK(exists);
      REQUIRE(first.Close() == 0);
    }
}

TEST_CASE("a new container keeps its bounds, and its files the password that is meant for all") {
  platform::TempFolder folder;
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  storage.Set<&StorageSettings::maximum_size>(uint64_t{1} << 20);
  CHECK(storage.SetDefaultFileEncryption(2, u"secret", u"secret") == 0);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  std::unique_ptr<VaultStream> stream;
  int32_t count = 0;
  REQUIRE(storage.OpenFile(u"file", {}, &stream) == 0);
  CHECK(stream->Write("text", 4, &count) == 0);
  // Closed explicitly, and the error is asked for afterwards, so that a failure while closing
  // shows too. A destructor couldn't report it.
  stream->Close();
  CHECK(stream->GetLastErrorCode() == 0);
  VaultSearchData found;
  CHECK(storage.GetEntryInfo(u"file", FindFlag::kAttributes, &found) == 0);
  CHECK(found.encryption == 2);
  REQUIRE(storage.OpenFile(u"large", {}, &stream) == 0);
  // Two mebibytes can't fit into a container that is limited to one.
  CHECK(stream->SetLength(2 << 20) == VaultError::kVaultFull);
  stream.reset();
  REQUIRE(storage.SetDefaultFileEncryption(0, u"", u"") == 0);
  char text[5] = {};
  // The refusal may come at either step. If the file opens all the same, reading it has to name
  // the password as the reason.
  if (storage.OpenFile(u"file", {}, &stream) == 0)
    CHECK(stream->Read(text, 4, &count) == VaultError::kInvalidPassword);
}

TEST_CASE(
    "a container gets another label and size while it is open, and its state can be asked while it is not") {
  platform::TempFolder folder;
  const std::u16string file = folder.Wide("box");
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(file);
  // There is no container yet. The state is 0 then, and only the error code tells this from a
  // state without flags.
  CHECK(storage.VaultState() == 0);
  CHECK(storage.LastErrorCode() != 0);
  CHECK(storage.SetSize(1 << 20) == VaultError::kVaultNotOpen);
  CHECK(storage.SetLabel(u"first") == 0);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  CHECK(storage.settings().label == u"first");
  // Longer than a label can be. It is accepted but cut, and the last check finds 127 characters of
  // it.
  CHECK(storage.SetLabel(std::u16string(200, u'x')) == 0);
  // The odd 100 bytes are dropped: the file has exactly 1 << 20 bytes after closing.
  CHECK(storage.SetSize((1 << 20) + 100) == 0);
  CHECK((storage.VaultState() & VaultState::kJournaling) != 0);
  CHECK(storage.Reset() == VaultError::kVaultOpen);
  REQUIRE(storage.Close() == 0);
  CHECK(std::filesystem::file_size(folder.Host("box")) == 1 << 20);
  CHECK((storage.VaultState() & VaultState::kReadOnly) != 0);

  // Reset has to discard this password together with the settings, or the container, which has
  // none, might not open below.
  CHECK(storage.SetPassword(u"forgotten") == 0);
  CHECK(storage.Reset() == 0);
  CHECK(storage.settings().file.empty());
  CHECK(storage.settings().label == u"Tarn Vault");
  // Reset has emptied the file name too, so it must be set again before opening.
  storage.Set<&StorageSettings::file>(file);
  REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
  CHECK(storage.settings().label == std::u16string(127, u'x'));
}

TEST_CASE(
    "an application that holds the container is asked for its bytes and its room, and hears what goes on") {
  // Keeps the whole container in one string and plays the part of the file system for the storage,
  // which reaches it through callback mode.
  struct Events : VaultEvents {
    int FireContainerOpen(const char16_t* name, int64_t* file, int32_t mode, bool*) override {
      const bool creates = mode < 2;
      if (!creates && bytes.empty()) return platform::SystemError::kFileNotFound;
      if (creates) bytes.clear();
      CHECK(std::u16string_view(name) == u"somewhere");
      *file = 7;
      return 0;
    }
    // Adds the handle to the round number, so the 1'000'007 expected below proves that the 7 given
    // out on opening has come back.
    int FireContainerGetFreeSpace(const char16_t*, int64_t file, uint64_t* free) override {
      *free = 1'000'000 + static_cast<uint64_t>(file);
      return 0;
    }
    int FireContainerGetSize(int64_t, uint64_t* size) override {
      *size = bytes.size();
      return 0;
    }
    int FireContainerSetSize(int64_t, uint64_t size) override {
      bytes.resize(size);
      return 0;
    }
    int FireContainerRead(int64_t, uint64_t offset, void* buffer, uint32_t count) override {
      bytes.copy(static_cast<char*>(buffer), count, offset);
      return 0;
    }
    int FireContainerWrite(int64_t, uint64_t offset, const void* buffer, uint32_t count) override {
      // Overwrites in place, and also grows the string when the range goes past its end, because
      // replace cuts the replaced part short there. An offset beyond the end would throw.
      bytes.replace(offset, count, static_cast<const char*>(buffer), count);
      return 0;
    }
    void FireProgress(uint32_t operation, const char16_t*, uint32_t, uint32_t) override {
      // Progress comes many times for one operation, so a number is added only if it isn't the
      // last one already. The space belongs to the comparison: without it 5 would pass as heard
      // after " 15".
      if (!heard.ends_with(" " + std::to_string(operation))) heard += " " + std::to_string(operation);
    }
    std::string bytes;
    std::string heard;
  } events;
  VaultStorage storage(&events);
  storage.Set<&StorageSettings::file>(u"somewhere");
  storage.Set<&StorageSettings::callback_mode>(true);
  // The lower bound is above the upper one.
  CHECK(storage.SetSizeRange(10 << 20, 5 << 20) == platform::SystemError::kInvalidParameter);
  CHECK(storage.SetSizeRange(0, -1) == platform::SystemError::kInvalidParameter);
  CHECK(storage.SetSizeRange(0, 8 << 20) == 0);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  CHECK(storage.Exists());
  CHECK_FALSE(events.bytes.empty());  // only the first opening has made it anew
  VaultSpace own, possible;
  CHECK(storage.QuerySpace(false, &own) == 0);
  CHECK(own.maximum == 8 << 20);
  CHECK(storage.QuerySpace(true, &possible) == 0);
  // The possible room is what is free inside plus what the application says is free around the
  // container.
  CHECK(possible.free == own.free + 1'000'007);
  CHECK(storage.SetSize(1 << 20) == 0);
  CHECK(storage.SetEncryption(2, u"", u"key") == 0);
  bool is_done = false;
  CHECK(storage.Compact(&is_done) == 0);
  CHECK(storage.Close() == 0);
  CHECK(storage.CheckAndRepair() == 0);
  CHECK(events.heard == " 15 12 14 1 5");  // resized, encrypted, compacted, repaired
  std::u16string path;
  CHECK(storage.GetModulePath(&path) == VaultError::kVaultNotOpen);
  // Takes the limit out of the settings, so the 8 << 20 read after opening must come from the
  // container itself.
  storage.Set<&StorageSettings::maximum_size>(uint64_t{0});
  // Nobody has called SetPassword here: the storage goes on with the password that SetEncryption
  // was given.
  REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
  CHECK(storage.settings().maximum_size == 8 << 20);
  CHECK(storage.GetModulePath(&path) == 0);
  CHECK(path.ends_with(u"test_vault"));
  bool matches = false;
  CHECK(storage.FileMatchesMask(u"*.TXT", u"a.txt", false, &matches) == 0);
  CHECK(matches);
}

TEST_CASE("values with a name keep their type, and queries find files by them") {
  platform::TempFolder folder;
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  CHECK(storage.SetFileTagAsBool(u"/", u"a", true) == VaultError::kVaultNotOpen);
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  std::unique_ptr<VaultStream> stream;
  // Each opening replaces the stream of the one before and so closes it. "/b" gets no tags, so
  // that the queries have a file to pass over.
  for (const char16_t* name : {u"/a", u"/b"}) REQUIRE(storage.OpenFile(name, {}, &stream) == 0);
  stream.reset();
  CHECK(storage.SetFileTagAsBool(u"/a", u"bool", true) == 0);
  CHECK(storage.SetFileTagAsDateTime(u"/a", u"time", 1234567890123) == 0);
  CHECK(storage.SetFileTagAsNumber(u"/a", u"number", -5) == 0);
  CHECK(storage.SetFileTagAsString(u"/a", u"text", u"\u03b1 text") == 0);
  CHECK(storage.SetFileTagAsAnsiString(u"/a", u"narrow", u"\u03b1 narrow") == 0);
  struct {
    const char16_t* name;
    // kRaw in the row for "none" is what the type call answers for a name that has no value,
    // without an error.
    TagType type;
  } cases[] = {{u"bool", TagType::kBool}, {u"time", TagType::kTime},         {u"number", TagType::kNumber},
               {u"text", TagType::kText}, {u"narrow", TagType::kNarrowText}, {u"none", TagType::kRaw}};
  for (const auto& row : cases) {
    CAPTURE(static_cast<int>(row.type));
    TagType type = TagType::kRaw;
    CHECK(storage.GetFileTagType(u"/a", row.name, &type) == 0);
    CHECK(type == row.type);
    bool exists = false;
    CHECK(storage.FileTagExists(u"/a", row.name, &exists) == 0);
    CHECK(exists == (row.type != TagType::kRaw));
  }
  bool is_true = false;
  uint64_t time = 0;
  int64_t number = 0;
  std::u16string text;
  CHECK(storage.GetFileTagAsBool(u"/a", u"bool", &is_true) == 0);
  CHECK(is_true);
  CHECK(storage.GetFileTagAsDateTime(u"/a", u"time", &time) == 0);
  CHECK(time == 1234567890123);
  CHECK(storage.GetFileTagAsNumber(u"/a", u"number", &number) == 0);
  CHECK(number == -5);
  CHECK(storage.GetFileTagAsString(u"/a", u"text", &text) == 0);
  CHECK(text == u"\u03b1 text");
  CHECK(storage.GetFileTagAsAnsiString(u"/a", u"narrow", &text) == 0);
  CHECK(text == u"\u03b1 narrow");
  // A value is not converted: asking for a number where text is kept is an error.
  CHECK(storage.GetFileTagAsNumber(u"/a", u"text", &number) == VaultError::kBadTagType);

  const uint8_t no_named_value[] = {0xFF, 0x4F, 0};
  for (uint16_t tag : {0xD001, 0xD401})
    CHECK(storage.SetFileTag(u"/a", tag, no_named_value) == VaultError::kInvalidParameter);

  VaultFindState found;
  bool is_found = false;
  // Compares the named value, -5 here. "/b" has no such value and doesn't count as a match, as
  // "/a" doesn't either once its value is deleted.
  CHECK(storage.FindFirstEx(u"/", u"number < 0", 0, &found, &is_found) == 0);
  CHECK(is_found);
  CHECK(found.data.name == u"a");
  CHECK(storage.FindNext(&found, &is_found) == 0);
  CHECK(!is_found);
  CHECK(storage.DeleteFileTag(u"/a", u"number") == 0);
  CHECK(storage.FindFirstEx(u"/", u"number < 0", 0, &found, &is_found) == 0);
  CHECK(!is_found);
}

TEST_CASE("files and the whole container change how they are kept, and open with the new password only") {
  platform::TempFolder folder;
  VaultStorage storage;
  storage.Set<&StorageSettings::file>(folder.Wide("box"));
  storage.Set<&StorageSettings::file_compression>(CompressionRecord{.method = CompressionMethod::kUsual});
  REQUIRE(storage.Open(StorageMode::kCreateNew, Journaling::kOn) == 0);
  std::unique_ptr<VaultStream> stream;
  const std::string data(20000, 'd');
  int32_t count = 0;
  REQUIRE(storage.OpenFile(u"/a", {}, &stream) == 0);
  REQUIRE(stream->Write(data.data(), 20000, &count) == 0);
  stream.reset();
  VaultSearchData entry;
  CHECK(storage.GetEntryInfo(u"/a", FindFlag::kAttributes, &entry) == 0);
  // kUsual is only a request; the entry names the method that was really taken.
  CHECK(entry.compression_method == CompressionMethod::kZlib);
  CHECK(storage.SetFileCompression(u"/a", {.method = CompressionMethod::kRunLength, .unit = 4}, u"") == 0);
  CHECK(storage.SetFileEncryption(u"/a", u"", 2, u"key") == 0);
  CHECK(storage.SetFileSize(u"/a", 10000, u"other") == VaultError::kInvalidPassword);
  CHECK(storage.SetFileSize(u"/a", 10000, u"key") == 0);
  // The flag picks the field to change, so the others in the record are ignored: size and
  // encryption are still right below.
  CHECK(storage.SetEntryInfo(u"/a", EntryField::kModified, {.modified = 77}) == 0);
  CHECK(storage.GetEntryInfo(u"/a", FindFlag::kAttributes | FindFlag::kSizes | FindFlag::kTimes, &entry) ==
        0);
  CHECK(entry.size == 10000);
  CHECK(entry.modified == 77);
  CHECK(entry.encryption == 2);
  CHECK(entry.compression_method == CompressionMethod::kRunLength);

  // Leaves the stream open if the file could be opened, so each use is followed by a reset before
  // the password or the file is changed.
  const auto reads = [&] {
    char byte = 0;
    return storage.OpenFile(u"/a", {.writes = false}, &stream) == 0 && stream->Read(&byte, 1, &count) == 0 &&
           byte == 'd';
  };
  bool is_valid = true;
  CHECK(storage.CheckFilePassword(u"/a", u"other", &is_valid) == 0);
  CHECK(!is_valid);
  // A wrong password is refused at once and not remembered.
  CHECK(storage.SetFilePassword(u"/a", u"other", 60) == VaultError::kInvalidPassword);
  // The first check of the second round also proves that the first round's password was forgotten;
  // the check after the loop does so for the second.
  for (const char16_t* forgotten : {u"/a", u""}) {
    CHECK(!reads());
    stream.reset();
    CHECK(storage.SetFilePassword(u"/a", u"key", 3600) == 0);
    CHECK(reads());
    stream.reset();
    CHECK(storage.ForgetFilePassword(forgotten) == 0);
  }
  CHECK(!reads());
  stream.reset();

  CHECK(storage.SetEncryption(2, u"", u"first") == 0);
  CHECK(storage.settings().encryption_mode == 2);
  CHECK(storage.SetEncryption(2, u"other", u"second") == VaultError::kInvalidPassword);
  CHECK(storage.SetEncryption(2, u"first", u"second") == 0);
  REQUIRE(storage.Close() == 0);
  // Opens with "second", which the storage has kept since the change. Only the older password set
  // below makes it fail.
  REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
  REQUIRE(storage.Close() == 0);
  CHECK(storage.SetPassword(u"first") == 0);
  CHECK(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == VaultError::kInvalidPassword);
}

TEST_CASE("a block in a plain file is written in pieces of its buffer, and none is lost") {
  platform::TempFolder folder;
  const std::u16string place = folder.Wide("");
  const std::vector<char> bytes(5000, 'b');
  int32_t count = 0;
  {
    BlockFileStream stream(place, u"file", u"00", true, true);
    REQUIRE(stream.GetLastErrorCode() == 0);
    // A constructor can't return an error, so it is asked for afterwards, and a stream that failed
    // to open gives -1 as its length.
    BlockFileStream second(place, u"file", u"00", true, false);
    CHECK(second.GetLastErrorCode() == platform::SystemError::kSharingViolation);
    CHECK(second.GetLength() == -1);
    for (int length : {1000, 1000, 1000, 2000}) CHECK(stream.Write(bytes.data(), length, &count) == 0);
    CHECK(stream.GetPosition() == 5000);
    CHECK(stream.GetLength() == 5000);
    int64_t position = 0;
    // The read moves from 10 to 20 and the write from there to 24. A buffer that had read ahead
    // must not shift the place of the write.
    CHECK(stream.Seek(10, SeekOrigin::kBegin, &position) == 0);
    char text[10];
    CHECK(stream.Read(text, 10, &count) == 0);
    CHECK(stream.Write("here", 4, &count) == 0);
    CHECK(stream.Flush() == 0);
    CHECK(stream.SetLength(100) == 0);
    // Shortening the file leaves the position alone while it still lies inside.
    CHECK(stream.GetPosition() == 24);
    stream.Close();
    CHECK(stream.GetLastErrorCode() == 0);
    CHECK(stream.Write("x", 1, &count) == BlockFileError::kNotOpen);
  }
  BlockFileStream stream(place, u"file", u"00", true, false);
  char text[200] = {};
  CHECK(stream.Read(text, 200, &count) == 0);
  CHECK(count == 100);
  // The four letters stand at 20 to 23, with two of the old bytes on each side.
  CHECK(std::string(text).substr(18, 8) == "bbherebb");
  CHECK(stream.Write("x", 1, &count) == BlockFileError::kNoAccess);
}

}  // namespace tarn::vault::test
