// Files as their users reach them, by path.

#include <doctest/doctest.h>

#include "vault/file_box.h"
#include "vault/paths/entry_settings.h"
#include "vault/paths/files.h"
#include "vault/paths/tags.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

// Exercises the vault through paths as a caller would, on containers of 512-byte pages in a
// FileBox. Put writes a whole file and hands back the first error, the one from closing included,
// while Get returns either the contents or the error as text, so that one string comparison covers
// both outcomes. The tests change entries by path and read them back, partly after Reopen or from
// a copy of the disk, to show that the change was stored.
int Put(VaultHandle& handle, std::u16string_view path, std::string_view text, const FileRequest& file = {}) {
  StreamOwner stream;
  if (int error = VaultOpenFileByPath(handle, path, file, &stream)) return error;
  size_t count = 0;
  if (int error = VaultStreamWrite(*stream, text.data(), text.size(), &count)) return error;
  return VaultStreamClose(std::move(stream));
}

std::string Get(VaultHandle& handle, std::u16string_view path, Password password = {}) {
  StreamOwner stream;
  if (int error = VaultOpenFileEx(handle, path, {}, password, &stream))
    return "error " + std::to_string(error);
  Bytes bytes;
  if (int error = ReadAll(*stream, &bytes)) return "error " + std::to_string(error);
  return {bytes.begin(), bytes.end()};
}

constexpr uint8_t kKey[] = {1, 2, 3, 4};

}  // namespace

TEST_CASE("files and streams are made, opened, replaced and exchanged by their paths") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  const std::string long_text(3000, 'l');
  REQUIRE(VaultCreateDirectory(handle, u"folder", {}) == 0);
  REQUIRE(Put(handle, u"folder/a", "short") == 0);
  REQUIRE(Put(handle, u"folder/a:stream", long_text) == 0);
  REQUIRE(Put(handle, u"secret", long_text + "!",
              {.encryption = 2, .password = kKey, .compression = {3, 0, 0}}) == 0);
  REQUIRE(VaultCreateLink(handle, u"link", u"folder/a", {}) == 0);
  // The calls run while this table is being filled, in the order of the rows, as a braced list
  // demands; the loop below only compares. The reads after it show that a refused call changed
  // nothing: folder/a still says "short" after a row that tried to take its name.
  struct {
    const char* what;
    int result;
    int expected;
  } cases[] = {
      {"taken", Put(handle, u"folder/a", ""), VaultError::kNameExists},
      {"over a folder", Put(handle, u"folder", "", {.overwrite = true}), VaultError::kNameExists},
      {"in a file", Put(handle, u"secret/x", ""), VaultError::kPathNotFound},
      {"a stream of a folder", Put(handle, u"folder:x", ""), VaultError::kInvalidName},
      {"encrypted without a mode", Put(handle, u"x", "", {.entry = {.attributes = 0x10}}),
       VaultError::kInvalidParameter},
      {"exchanged with itself", VaultExchangeFileData(handle, u"link", {}, u"folder/a", {}),
       VaultError::kInvalidParameter},
      {"exchanged with a stream", VaultExchangeFileData(handle, u"secret", {}, u"folder/a:stream", {}),
       VaultError::kInvalidParameter},
  };
  for (const auto& row : cases) {
    CAPTURE(row.what);
    CHECK(row.result == row.expected);
  }
  CHECK(Get(handle, u"link") == "short");
  CHECK(Get(handle, u"link:stream") == long_text);
  CHECK(Get(handle, u"folder") == "error -8");
  CHECK(Get(handle, u"secret") == "error -16");
  // Each path comes with its own password, none for folder/a and kKey for secret. Contents and
  // encryption change places together, so secret now opens without a key, but the named stream
  // stays with folder/a.
  CHECK(VaultExchangeFileData(handle, u"folder/a", {}, u"secret", kKey) == 0);
  CHECK(Get(handle, u"secret") == "short");
  CHECK(Get(handle, u"folder/a", kKey) == long_text + "!");
  CHECK(Get(handle, u"folder/a:stream") == long_text);
  CHECK(FindPageFault(handle) == "");
  box.Reopen();
  CHECK(Get(*box.handle, u"folder/a", kKey) == long_text + "!");
  // Overwriting starts the entry afresh: the key is no longer needed and the old named stream is
  // gone.
  CHECK(Put(*box.handle, u"folder/a", "new", {.overwrite = true}) == 0);
  CHECK(Get(*box.handle, u"folder/a") == "new");
  CHECK(Get(*box.handle, u"folder/a:stream") == "error -8");
  CHECK(VaultDeleteFile(*box.handle, u"folder/a") == 0);
  CHECK(FindPageFault(*box.handle) == "");
}

TEST_CASE("a file is encrypted when the call returns, also while somebody has it open") {
  FileBox box(512);
  REQUIRE(Put(*box.handle, u"file", "text") == 0);
  StreamOwner stream;
  REQUIRE(VaultOpenFileEx(*box.handle, u"file", {}, {}, &stream) == 0);
  REQUIRE(VaultSetFileEncryption(*box.handle, u"file", {}, 2, kKey) == 0);
  // The second box gets what the disk holds at this moment, while the first is not closed and its
  // stream is still open. Encryption that waited in memory for that stream would leave readable
  // text here.
  FileBox after_kill(512, std::make_shared<CrashDisk>(box.disk->now()));
  CHECK(Get(*after_kill.handle, u"file") == "error -16");
  CHECK(Get(*after_kill.handle, u"file", kKey) == "text");
}

TEST_CASE("tags are kept with their entry, all or none, while its data is being written") {
  FileBox box(512);
  VaultHandle& handle = *box.handle;
  StreamOwner stream;
  REQUIRE(VaultOpenFileByPath(handle, u"file", {}, &stream) == 0);
  const Bytes data(5000, 7);
  size_t count = 0;
  REQUIRE(VaultStreamWrite(*stream, data.data(), data.size(), &count) == 0);
  const Bytes large(900, 8);  // moves the records that say where the data is
  const Bytes small(3, 9);
  CHECK(VaultSetFileTag(handle, u"file", 0x1000, large) == 0);
  const Bytes too_large(65525, 1);
  // The first tag is small enough, the second too long. That 0x1001 is not found below shows that
  // the good one was not kept either.
  const FileTag tags[] = {{0x1001, small}, {0x1002, too_large}};
  CHECK(VaultSetFileTags(handle, u"file", tags) == VaultError::kInvalidParameter);
  CHECK(VaultSetFileTag(handle, u"file", 0xF102, small) == VaultError::kInvalidParameter);
  CHECK(VaultDeleteFileTag(handle, u"file", 0xF102) == VaultError::kInvalidParameter);
  CHECK(VaultDeleteFileTag(handle, u"file", 0x1001) == VaultError::kTagNotFound);
  // Goes on with the stream that was open while the tags changed the entry, so a stale idea of
  // where its data is could show in the final size or the page check.
  REQUIRE(VaultStreamWrite(*stream, data.data(), data.size(), &count) == 0);
  REQUIRE(VaultStreamClose(std::move(stream)) == 0);
  box.Reopen();
  Bytes found(900);
  // Goes in as the room in the buffer and comes out as the size of the tag: 10 is refused and
  // becomes 900, which the second call then passes.
  uint32_t size = 10;
  CHECK(VaultGetFileTag(*box.handle, u"file", 0x1000, found.data(), &size) == VaultError::kBufferTooSmall);
  CHECK(size == 900);
  CHECK(VaultGetFileTag(*box.handle, u"file", 0x1000, found.data(), &size) == 0);
  CHECK(found == large);
  int visited = 0;
  CHECK(VaultTagIterate(*box.handle, u"file", 0, 0xEFFF, [&](uint16_t, TagBytes) {
          ++visited;
          return 0;
        }) == 0);
  CHECK(visited == 1);
  CHECK(Get(*box.handle, u"file").size() == 10000);
  CHECK(FindPageFault(*box.handle) == "");
}

}  // namespace tarn::vault::test
