// What handles of one file share, when their data is on the disk, and what becomes of it when there is no room.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/files.h"
#include "vault/paths/find.h"

namespace tarn::vault::test {

namespace {

std::string Get(VaultHandle& handle, std::u16string_view path, Password password = {}) {
  StreamOwner stream;
  if (int error = VaultOpenFileEx(handle, path, {}, password, &stream))
    return "error " + std::to_string(error);
  Bytes bytes;
  if (int error = ReadAll(*stream, &bytes)) return "error " + std::to_string(error);
  return {bytes.begin(), bytes.end()};
}

int Write(VaultStreamHandle& stream, std::string_view text) {
  size_t count = 0;
  return VaultStreamWrite(stream, text.data(), text.size(), &count);
}

int Put(VaultHandle& handle, std::u16string_view path, std::string_view text, const FileRequest& file = {}) {
  StreamOwner stream;
  if (int error = VaultOpenFileByPath(handle, path, file, &stream)) return error;
  if (int error = Write(*stream, text)) return error;
  return VaultStreamClose(std::move(stream));
}

}  // namespace

TEST_CASE("handles keep others out, and share what they write") {
  FileBox box(4096);
  VaultHandle& handle = *box.handle;
  REQUIRE(Put(handle, u"file", "0123456789") == 0);
  StreamOwner reader, writer;
  REQUIRE(VaultOpenFileEx(handle, u"file", {.shares_writing = false}, {}, &reader) == 0);
  CHECK(VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &writer) == VaultError::kSharingViolation);
  REQUIRE(VaultStreamClose(std::move(reader)) == 0);
  REQUIRE(VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &writer) == 0);
  REQUIRE(VaultOpenFileEx(handle, u"file", {}, {}, &reader) == 0);
  CHECK(VaultDeleteFile(handle, u"file") == VaultError::kSharingViolation);

  char text[20] = {};
  size_t count = 0;
  uint64_t position = 0;
  CHECK(Write(*reader, "x") == VaultError::kAccessDenied);
  REQUIRE(VaultStreamSeek(*writer, -2, SeekFrom::kEnd) == 0);
  REQUIRE(Write(*writer, "abcd") == 0);
  REQUIRE(VaultStreamSeek(*reader, 7, SeekFrom::kStart) == 0);
  REQUIRE(VaultStreamRead(*reader, text, sizeof text, &count) == 0);
  CHECK(std::string(text, count) == "7abcd");
  CHECK(VaultStreamRead(*reader, text, sizeof text, &count) == VaultError::kSeekBeyondEnd);
  CHECK(VaultStreamWriteAt(*writer, ~uint64_t{0}, "x", 1, &count) == VaultError::kInvalidParameter);
  REQUIRE(VaultStreamGetPosition(*reader, &position) == 0);
  CHECK(position == 12);
  REQUIRE(VaultStreamSeek(*writer, 3, SeekFrom::kStart) == 0);
  REQUIRE(VaultStreamTruncate(*writer) == 0);
  CHECK(Get(handle, u"file") == "012");

  // Replaced while it is open, it stays until the last one closes it.
  REQUIRE(Put(handle, u"new", "new") == 0);
  REQUIRE(VaultMoveFile(handle, u"new", u"file", true, true) == 0);
  REQUIRE(VaultStreamWriteAt(*writer, 0, "9", 1, &count) == 0);
  REQUIRE(VaultStreamReadAt(*reader, 0, text, 3, &count) == 0);
  CHECK(std::string(text, count) == "912");
  CHECK(Get(handle, u"file") == "new");
  REQUIRE(VaultStreamClose(std::move(writer)) == 0);
  REQUIRE(VaultStreamClose(std::move(reader)) == 0);

  REQUIRE(VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &writer) == 0);
  REQUIRE(Write(*writer, "kept") == 0);
  REQUIRE(VaultClose(handle) == 0);
  CHECK(Write(*writer, "x") == VaultError::kFileClosed);
  CHECK(VaultStreamClose(std::move(writer)) == 0);
  FileBox again(0, box.disk);
  CHECK(Get(*again.handle, u"file") == "kept");
}

TEST_CASE("a file that is made at its first flush is there for everybody who asks") {
  const FileRequest late{.made_at_flush = true};
  struct {
    const char* what;
    std::function<int(VaultHandle&)> ask;
    int result;
  } cases[] = {
      {"nobody", [](VaultHandle&) { return 0; }, 0},
      {"who opens it", [](VaultHandle& handle) { return Get(handle, u"a/file") == "text" ? 0 : 1; }, 0},
      {"who makes it in another case", [](VaultHandle& handle) { return Put(handle, u"a/FILE", ""); },
       VaultError::kNameExists},
      {"who makes it late, too", [&late](VaultHandle& handle) { return Put(handle, u"a/file", "", late); },
       VaultError::kNameExists},
      {"who lists the folder",
       [](VaultHandle& handle) {
         bool is_empty = true;
         const int error = VaultCheckDirectoryEntries(handle, u"a", &is_empty);
         return error != 0 ? error : int{is_empty};
       },
       0},
      {"who deletes the folder", [](VaultHandle& handle) { return VaultDeleteDirectory(handle, u"a"); },
       VaultError::kDirectoryNotEmpty},
      {"who moves the folder",
       [](VaultHandle& handle) { return VaultMoveFile(handle, u"a", u"b", false, false); }, 0},
  };
  for (const auto& row : cases) {
    CAPTURE(row.what);
    FileBox box(512);
    VaultHandle& handle = *box.handle;
    REQUIRE(VaultCreateDirectory(handle, u"a", {}) == 0);
    box.Counts();
    StreamOwner stream;
    const size_t events = box.disk->EventCount();
    REQUIRE(VaultOpenFileByPath(handle, u"a/file", late, &stream) == 0);
    REQUIRE(Write(*stream, "text") == 0);
    CHECK(box.disk->EventCount() == events);
    CHECK(row.ask(handle) == row.result);
    const SavedTag tags[] = {{.tag = 0x8000, .bytes = kPassword}};
    REQUIRE(VaultStreamSave(*stream, tags, {}) == 0);
    REQUIRE(Write(*stream, "+") == 0);
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    box.Reopen();
    const bool has_moved = std::string_view(row.what) == "who moves the folder";
    CHECK(Get(*box.handle, has_moved ? u"b/file" : u"a/file") == "text+");
  }
}

TEST_CASE("what finds no room in a full container stays in memory until it does") {
  for (bool is_new : {false, true}) {
    CAPTURE(is_new);
    FileBox box(512);
    VaultHandle& handle = *box.handle;
    REQUIRE(Put(handle, u"ballast", std::string(20000, 'b')) == 0);
    if (!is_new) REQUIRE(Put(handle, u"file", "old") == 0);
    StreamOwner stream;
    REQUIRE((is_new ? VaultOpenFileByPath(handle, u"file", {.made_at_flush = true}, &stream)
                    : VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &stream)) == 0);
    const BitmapCounts counts = box.Counts();
    VaultBitmapSetBounds(*handle.mount->bitmap, 0, counts.total);
    // Fills what is left, but for a page or two.
    std::string text;
    int error = 0;
    for (char letter = 'a'; error == 0 && text.size() < 100000; letter = letter == 'z' ? 'a' : letter + 1) {
      const std::string piece(200, letter);
      error = Write(*stream, piece);
      if (error == 0) text += piece;
    }
    REQUIRE(error == VaultError::kVaultFull);
    const Bytes mask(3000, 7);
    const SavedTag tags[] = {{.tag = 0x8000, .bytes = mask}};
    const SavedStream streams[] = {{.name = u"mask", .bytes = mask}};
    CHECK(VaultStreamSave(*stream, tags, streams) == VaultError::kVaultFull);
    CHECK(VaultStreamSave(*stream, tags, streams) == VaultError::kVaultFull);
    Bytes found;
    REQUIRE(ReadAll(*stream, &found) == 0);
    CHECK(std::string(found.begin(), found.end()) == text);
    REQUIRE(VaultDeleteFile(handle, u"ballast") == 0);
    REQUIRE(VaultStreamSave(*stream, tags, streams) == 0);
    const DiskBytes killed = box.disk->now();
    REQUIRE(VaultStreamClose(std::move(stream)) == 0);
    FileBox again(0, std::make_shared<CrashDisk>(killed));
    REQUIRE(again.error == 0);
    CHECK(Get(*again.handle, u"file") == text);
    CHECK(Get(*again.handle, u"file:mask") == std::string(3000, 7));
    REQUIRE(VaultBitmapRecount(*again.handle->mount->bitmap) == 0);
  }
}

TEST_CASE("a file that finds no room while an exception is on its way is lost alone") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  try {
    StreamOwner lost;
    REQUIRE(VaultOpenFileByPath(handle, u"lost", {.made_at_flush = true}, &lost) == 0);
    VaultBitmapSetBounds(*handle.mount->bitmap, 0, box.Counts().total);
    int error = 0;
    while (error == 0) error = Write(*lost, std::string(480, 'l'));
    REQUIRE(error == VaultError::kVaultFull);
    throw error;
  } catch (int) {
  }
  CHECK(Get(handle, u"lost") == "error " + std::to_string(VaultError::kFileNotFound));
}

TEST_CASE("on a full disk a folder shows what is in it, but for the file that finds no room") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  StreamOwner late, filler;
  REQUIRE(VaultOpenFileByPath(handle, u"late", {.made_at_flush = true}, &late) == 0);
  REQUIRE(Write(*late, "text") == 0);
  REQUIRE(VaultOpenFileByPath(handle, u"there", {}, &filler) == 0);
  box.disk->SetFault({.call = 0,
                      .forever = true,
                      .error = platform::SystemError::kDiskFull,
                      .writes = false,
                      .flushes = false});
  int error = 0;
  while (error == 0) error = Write(*filler, std::string(480, 'f'));
  REQUIRE(error == platform::SystemError::kDiskFull);
  VaultFindState found;
  CHECK(VaultFindAll(handle, u"/", FindFlag::kName, &found) == 0);
  CHECK(found.data.name == u"there");
  CHECK(VaultFindNext(handle, &found) == VaultError::kNoMoreFiles);
  box.disk->SetFault({});
  CHECK(VaultFindAll(handle, u"/", FindFlag::kName, &found) == 0);
  CHECK(found.data.name == u"late");
}

TEST_CASE("times that were set on an open file hold until it is closed") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  const auto times = [&handle] {
    VaultSearchData found;
    CHECK(VaultGetEntryInfo(handle, u"file", FindFlag::kTimes, false, &found) == 0);
    return std::pair(found.modified, found.changed);
  };
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(handle, u"file", {}, &stream) == 0);
  REQUIRE(VaultSetStreamInfo(*stream, EntryField::kModified, {.modified = 77}) == 0);
  REQUIRE(Write(*stream, "text") == 0);
  CHECK(times().first == 77);
  REQUIRE(VaultStreamFlush(*stream) == 0);
  CHECK(times().first == 77);
  CHECK(times().second > 77);
  REQUIRE(VaultSetEntryInfo(handle, u"file", EntryField::kChanged, {.changed = 78}) == 0);
  REQUIRE(Write(*stream, std::string(5000, 't')) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  CHECK(times() == std::pair<uint64_t, uint64_t>(77, 78));
  REQUIRE(VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &stream) == 0);
  REQUIRE(Write(*stream, "more") == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  CHECK(times().first > 77);
}

TEST_CASE("room that a file has reserved is its own until the next flush") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  REQUIRE(Put(handle, u"file", "start") == 0);
  const BitmapCounts before = box.Counts();
  StreamOwner stream;
  REQUIRE(VaultOpenFileEx(handle, u"file", {.writes = true}, {}, &stream) == 0);
  REQUIRE(VaultStreamSetSizeAlt(*stream, 20000) == 0);
  uint64_t size = 0;
  CHECK(VaultStreamGetSize(*stream, &size) == 0);
  CHECK(size == 5);
  VaultBitmapSetBounds(*handle.mount->bitmap, 0, VaultBitmapCounts(*handle.mount->bitmap).total);
  CHECK(Put(handle, u"other", std::string(20000, 'o')) == VaultError::kVaultFull);
  const std::string text(20000, 't');
  CHECK(Write(*stream, text) == 0);
  VaultBitmapSetBounds(*handle.mount->bitmap, 0, 0);
  CHECK(VaultStreamSetSize(*stream, 5) == 0);
  CHECK(VaultStreamSetSizeAlt(*stream, 20000) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  CHECK(Get(handle, u"file") == "ttttt");
  (void)VaultDeleteFile(handle, u"other");  // there may have been room for its name
  const BitmapCounts after = box.Counts();
  CHECK(after.total - after.free <= before.total - before.free + 1);  // one page, once it was large
}

TEST_CASE("a file without a password of its own has the container's default one") {
  const uint8_t other[] = {'?'};
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  REQUIRE(Put(handle, u"own", "own", {.encryption = 6, .password = kPassword}) == 0);
  REQUIRE(VaultSetFileEncryptionDefaults(handle, 2, other, other) == 0);
  REQUIRE(Put(handle, u"default", "default") == 0);
  CHECK(Get(handle, u"own") == "error -16");
  CHECK(Get(handle, u"own", kPassword) == "own");
  CHECK(Get(handle, u"default") == "default");
  box.Reopen();
  CHECK(Get(*box.handle, u"default") == "error -16");
  CHECK(Get(*box.handle, u"default", other) == "default");
}

TEST_CASE("an encrypted file that somebody has open opens for others with its password only") {
  const uint8_t other[] = {'?'};
  FileBox box(4096);
  VaultHandle& handle = *box.handle;
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(handle, u"own", {.encryption = 2, .password = kPassword}, &stream) == 0);
  REQUIRE(Write(*stream, "own") == 0);
  CHECK(Get(handle, u"own", other) == "error -16");
  CHECK(Get(handle, u"own", kPassword) == "own");
  REQUIRE(VaultStreamSetEncryption(*stream, 2, other) == 0);
  CHECK(Get(handle, u"own", kPassword) == "error -16");
  CHECK(Get(handle, u"own", other) == "own");
}

TEST_CASE("the application is asked for a file's password until it knows it, or says that it doesn't") {
  struct Answers {
    std::vector<std::pair<int, Bytes>> list;  // result, and the password or the size that it takes
    uint32_t seconds = 0;
    std::vector<uint32_t> sizes = {};  // of the buffers
  };
  const Bytes right(std::begin(kPassword), std::end(kPassword)), wrong{'?'};
  struct {
    Answers answers;
    std::string text;
    std::vector<uint32_t> sizes;
    std::string again;  // what the file gives without any answer afterwards
  } cases[] = {
      {{{{0, right}}}, "own", {512}, "error -16"},
      {{{{0, wrong}, {0, {}}, {0, right}}, 30}, "own", {512, 512, 512}, "own"},
      {{{{-22, Bytes(100)}, {-22, Bytes(2000)}, {0, right}}}, "own", {512, 1024, 2000}, "error -16"},
      {{{{-16, {}}}}, "error -16", {512}, "error -16"},
      {{{{-19, {}}}}, "error -19", {512}, "error -16"},
  };
  for (auto& row : cases) {
    CAPTURE(row.text);
    FileBox box(512);
    VaultHandle& handle = *box.handle;
    REQUIRE(Put(handle, u"own", "own", {.encryption = 2, .password = kPassword}) == 0);
    handle.crypt.context = &row.answers;
    handle.crypt.file_password = [](void* context, const char16_t* name, void* password, uint32_t* size,
                                    uint32_t* seconds) {
      Answers& answers = *static_cast<Answers*>(context);
      answers.sizes.push_back(*size);
      if (answers.sizes.size() > answers.list.size() || std::u16string_view(name) != u"own")
        return int{VaultError::kInvalidPassword};
      const auto& [result, bytes] = answers.list[answers.sizes.size() - 1];
      *size = static_cast<uint32_t>(bytes.size());
      *seconds = answers.seconds;
      if (result == 0) std::copy(bytes.begin(), bytes.end(), static_cast<uint8_t*>(password));
      return result;
    };
    CHECK(Get(handle, u"own") == row.text);
    CHECK(row.answers.sizes == row.sizes);
    handle.crypt.file_password = nullptr;
    CHECK(Get(handle, u"own") == row.again);
    REQUIRE(VaultCacheFileKey(handle, u"own", kPassword, 0) == 0);
    CHECK(Get(handle, u"own") == "own");
    VaultForgetAllFileKeys(handle);
    CHECK(Get(handle, u"own") == "error -16");
    CHECK(VaultCacheFileKey(handle, u"own", wrong, 0) == VaultError::kInvalidPassword);
  }
}

}  // namespace tarn::vault::test
