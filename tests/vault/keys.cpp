// Encrypted containers: what lies on the disk, who gets in, and what a change of the key leaves when it fails.

#include <doctest/doctest.h>
#include <openssl/evp.h>
#include <sys/stat.h>

#include <filesystem>

#include "platform/files/temp_folder.h"
#include "vault/crash_folder.h"
#include "vault/file_box.h"
#include "vault/io/file_io.h"
#include "vault/paths/paths.h"
#include "vault/whole_container.h"

namespace tarn::vault::test {

namespace {

constexpr uint8_t kOther[] = {'n', 'e', 'w'};

Bytes Text(size_t length) {
  Bytes text(length);
  for (size_t i = 0; i < length; ++i) text[i] = "confidential "[i % 13];
  return text;
}

bool Contains(const DiskBytes& disk, std::string_view text) {
  return std::search(disk.begin(), disk.end(), text.begin(), text.end()) != disk.end();
}

int WriteFile(VaultHandle& handle, uint32_t* entry, const Bytes& bytes) {
  StreamRequest request{.settings = DataSettings(handle), .rights = {.writes = true}};
  if (int error = VaultChangeTree(*handle.entries, [&](VaultTx& tx) {
        int made = VaultDirCreateEntry(*handle.entries, tx, RootPage(handle), u"secret name",
                                       {.attributes = 1}, entry);
        if (made == 0) request.entry = VaultEntryOpenNode(*handle.entries, *entry);
        return made;
      }))
    return error;
  StreamOwner stream;
  size_t count = 0;
  if (int error = VaultStreamCreate(std::move(request), &stream)) return error;
  if (int error = VaultStreamWrite(*stream, bytes.data(), bytes.size(), &count)) return error;
  return VaultStreamClose(std::move(stream));
}

int ReadFile(VaultHandle& handle, uint32_t entry, Bytes* bytes) {
  StreamRequest request{.settings = DataSettings(handle)};
  if (int error = VaultReadTree(*handle.entries, [&](VaultTx&) {
        request.entry = VaultEntryOpenNode(*handle.entries, entry);
        return 0;
      }))
    return error;
  StreamOwner stream;
  if (int error = VaultStreamCreate(std::move(request), &stream)) return error;
  return ReadAll(*stream, bytes);
}

}  // namespace

TEST_CASE("keys and pages are what the standards make of a password") {
  VaultCryptHooks hooks;
  for (uint8_t i = 0; i < 16; ++i) hooks.identifier[i] = i;
  uint8_t salt[32] = {4, 3, 2, 1};
  std::copy_n(hooks.identifier.begin(), 16, salt + 4);
  std::copy_n("kelmorivatun", 12, salt + 20);
  VaultHash expected, hash;
  PKCS5_PBKDF2_HMAC("pw", 2, salt, 32, 4096, EVP_sha256(), 32, expected.data());
  REQUIRE(VaultPasswordHash(hooks, 2, kPassword, 0x01020304, false, &hash) == 0);
  CHECK(hash == expected);

  std::copy_n(hooks.identifier.begin(), 16, salt);
  const uint8_t random[] = {4, 3, 2, 1};
  std::copy_n(random, 4, salt + 16);
  std::copy_n("tolvane_rix_", 12, salt + 20);
  uint8_t key[64];
  PKCS5_PBKDF2_HMAC("pw", 2, salt, 32, 4096, EVP_sha256(), 64, key);
  VaultCipherKey made;
  REQUIRE(VaultCipherKey::Make(hooks, 2, kPassword, 0x01020304, false, &made) == 0);
  Bytes page = Text(4064), cipher(4064);
  const uint8_t unit[16] = {77};
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  int length = 0;
  EVP_EncryptInit_ex(context, EVP_aes_256_xts(), nullptr, key, unit);
  EVP_EncryptUpdate(context, cipher.data(), &length, page.data(), 4064);
  EVP_CIPHER_CTX_free(context);
  const Bytes plain = page;
  REQUIRE(made.Encrypt(hooks, page, 77, 0) == 0);
  CHECK((page == cipher));
  REQUIRE(made.Decrypt(hooks, page, 77, 0) == 0);
  CHECK((page == plain));
}

TEST_CASE("only modes that can be used are accepted") {
  VaultCryptHooks none, all;
  all.hash = all.key = [](void*, const void*, uint32_t, const void*, uint32_t, void*, uint32_t) { return 0; };
  all.encrypt = all.decrypt = [](void*, const void*, uint32_t, const void*, uint32_t, const void*, uint32_t,
                                 void*, uint32_t) { return 0; };
  struct {
    uint8_t mode;
    int without;
    int with;
  } cases[] = {{0, 0, 0},        {1, -24, -24}, {2, 0, 0},      {6, 0, 0},        {0x22, -18, 0},
               {0x42, -24, -24}, {3, -18, 0},   {0x43, -18, 0}, {0x63, -18, -24}, {7, -24, -24}};
  for (const auto& row : cases) {
    CAPTURE(int{row.mode});
    CHECK(VaultCheckEncryptionMode(none, row.mode) == row.without);
    CHECK(VaultCheckEncryptionMode(all, row.mode) == row.with);
  }
}

TEST_CASE("an encrypted container tells nothing without its password") {
  for (uint8_t cipher : {1, 6}) {
    CAPTURE(int{cipher});
    FileBox box(4096, std::make_shared<CrashDisk>(), {}, cipher);
    REQUIRE(box.error == 0);
    const Bytes text = Text(100000);
    uint32_t entry = 0;
    REQUIRE(WriteFile(*box.handle, &entry, text) == 0);
    REQUIRE(VaultCloseAndFree(std::move(box.handle)) == 0);
    CHECK_FALSE(Contains(box.disk->now(), "confidential"));
    CHECK_FALSE(Contains(box.disk->now(), std::string_view("s\0e\0c\0r\0e\0t", 11)));

    HandleOwner handle = VaultCreateHandle({});
    VaultUseIo(*handle, std::make_unique<CrashStore>(box.disk));
    REQUIRE(VaultOpenHandle(*handle, {}) == 0);
    Bytes found;
    CHECK(ReadFile(*handle, entry, &found) == VaultError::kInvalidPassword);
    CHECK(VaultChangePassword(*handle, kOther) == VaultError::kInvalidPassword);
    bool is_valid = true;
    uint8_t mode = 0;
    REQUIRE(VaultCheckPassword(*handle, kOther, &is_valid, &mode) == 0);
    CHECK_FALSE(is_valid);
    CHECK(mode == (cipher == 1 ? 2 : 6));
    REQUIRE(VaultChangePassword(*handle, kPassword) == 0);
    REQUIRE(ReadFile(*handle, entry, &found) == 0);
    CHECK((found == text));

    REQUIRE(VaultSetEncryption(*handle, 0, {}) == 0);
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    CHECK(Contains(box.disk->now(), "confidential"));
  }
}

TEST_CASE("a change of the password that ends anywhere leaves one that fits, and everything behind it") {
  CrashFolder folder;
  auto open = [](CrashFolder& in, HandleOwner* handle) {
    *handle = VaultCreateHandle({});
    VaultUseIo(**handle, std::make_unique<FileIo>(in));
    (*handle)->io_mode = IoMode::kDiskFile;
    return VaultOpenHandle(**handle, {.name = u"box"});
  };
  HandleOwner handle = VaultCreateHandle({});
  VaultUseIo(*handle, std::make_unique<FileIo>(folder));
  handle->io_mode = IoMode::kDiskFile;
  REQUIRE(VaultFormat(*handle, {.name = u"box", .page_size = 512}) == 0);
  REQUIRE(VaultCreateDirectory(*handle, u"nobody waits for it", {}, {}, Safe::kLater) == 0);
  REQUIRE(VaultSetEncryption(*handle, 2, kPassword) == 0);
  const Bytes text = Text(5000);
  uint32_t entry = 0;
  REQUIRE(WriteFile(*handle, &entry, text) == 0);
  REQUIRE(VaultTxManagerFinishCommits(*handle->mount->transactions) == 0);
  folder.StartLog();
  REQUIRE(VaultSetEncryption(*handle, 6, kOther) == 0);
  const size_t changed = folder.EventCount();
  Bytes found;
  REQUIRE(ReadFile(*handle, entry, &found) == 0);
  CHECK((found == text));
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  for (size_t events = 0; events <= folder.EventCount(); ++events) {
    CAPTURE(events);
    CrashFolder left(folder.Image(events, events));
    HandleOwner opened;
    REQUIRE(open(left, &opened) == 0);
    const bool is_new = VaultChangePassword(*opened, kOther) == 0;
    if (events >= changed) CHECK(is_new);
    if (!is_new) REQUIRE(VaultChangePassword(*opened, kPassword) == 0);
    REQUIRE(ReadFile(*opened, entry, &found) == 0);
    CHECK((found == text));
  }
}

TEST_CASE("a change of the password that is cancelled changes nothing") {
  FileBox box(512, std::make_shared<CrashDisk>(), {}, 2);
  uint32_t entry = 0;
  const Bytes text = Text(20000);
  REQUIRE(WriteFile(*box.handle, &entry, text) == 0);
  VaultProgress progress;
  progress.report = [](uint32_t, uint32_t done, uint32_t, bool* cancel) { *cancel = done > 30; };
  CHECK(VaultSetEncryption(*box.handle, 2, kOther, progress) == VaultError::kInterrupted);
  box.Reopen();
  Bytes found;
  REQUIRE(ReadFile(*box.handle, entry, &found) == 0);
  CHECK((found == text));
}

TEST_CASE("large pages are whole when they have been encrypted, and changed after that") {
  for (uint8_t cipher : {uint8_t{CipherMode::kAes}, uint8_t{CipherMode::kApplication32}}) {
    CAPTURE(int{cipher});
    const auto disk = std::make_shared<CrashDisk>();
    const auto make_handle = [&disk] {
      HandleOwner handle = VaultCreateHandle({});
      VaultUseIo(*handle, std::make_unique<CrashStore>(disk));
      handle->crypt.encrypt =
          handle->crypt.decrypt = [](void*, const void*, uint32_t, const void* iv, uint32_t iv_length,
                                     const void*, uint32_t, void* bytes, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i)
              static_cast<uint8_t*>(bytes)[i] ^= static_cast<const uint8_t*>(iv)[i % iv_length];
            return 0;
          };
      return handle;
    };
    HandleOwner handle = make_handle();
    REQUIRE(VaultFormat(*handle, {.page_size = 65536}) == 0);
    for (char16_t name = u'a'; name < u'k'; ++name) {
      if (name == u'f') REQUIRE(VaultSetEncryption(*handle, cipher, kPassword) == 0);
      REQUIRE(VaultCreateDirectory(*handle, std::u16string(300, name), {}) == 0);
    }
    REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
    handle = make_handle();
    REQUIRE(VaultOpenHandle(*handle, {}) == 0);
    REQUIRE(VaultChangePassword(*handle, kPassword) == 0);
    Listing listing;
    CHECK(ListContainer(*handle, &listing) == 0);
    CHECK(listing.size() == 10);
    CHECK(FindPageFault(*handle) == "");
  }
}

TEST_CASE("a change of the password tells its end") {
  FileBox box(512);
  bool has_ended = false;
  const VaultProgress progress{
      .report = [&](uint32_t, uint32_t done, uint32_t total, bool*) { has_ended = done == total; }};
  REQUIRE(VaultSetEncryption(*box.handle, 2, kOther, progress) == 0);
  CHECK(has_ended);
}

TEST_CASE("a container on the disk keeps its place and its rights when its password changes") {
  platform::TempFolder folder;
  REQUIRE(mkdir(folder.Host("real").c_str(), 0777) == 0);
  HandleOwner handle;
  REQUIRE(VaultCreate({.name = folder.Wide("real/box"), .page_size = 512}, {}, &handle) == 0);
  uint32_t entry = 0;
  REQUIRE(WriteFile(*handle, &entry, Text(3000)) == 0);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  REQUIRE(chmod(folder.Host("real/box").c_str(), 0640) == 0);
  std::filesystem::create_symlink("real/box", folder.Host("link"));
  REQUIRE(VaultOpen({.name = folder.Wide("link")}, {}, &handle) == 0);
  REQUIRE(VaultSetEncryption(*handle, 2, kPassword) == 0);
  HandleOwner other;
  CHECK(VaultOpen({.name = folder.Wide("link")}, {}, &other) == platform::SystemError::kLockViolation);
  REQUIRE(VaultCloseAndFree(std::move(handle)) == 0);
  struct stat status;
  REQUIRE(stat(folder.Host("real/box").c_str(), &status) == 0);
  CHECK((status.st_mode & 0777) == 0640);
  CHECK(std::filesystem::is_symlink(folder.Host("link")));
  CHECK(std::distance(std::filesystem::directory_iterator(folder.Host("real")), {}) == 1);
  REQUIRE(VaultOpen({.name = folder.Wide("link")}, {}, &handle) == 0);
  REQUIRE(VaultChangePassword(*handle, kPassword) == 0);
  Bytes found;
  REQUIRE(ReadFile(*handle, entry, &found) == 0);
  CHECK((found == Text(3000)));
}

}  // namespace tarn::vault::test
