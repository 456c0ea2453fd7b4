// Cabinets as other programs pack them, damaged ones, and those that would write elsewhere.
#include <doctest/doctest.h>

#include <fstream>
#include <random>

#include "drvsuplib/install/cabinet.h"
#include "drvsuplib/install/folders.h"
#include "install/maker.h"
#include "platform/errors.h"
#include "platform/files/temp_folder.h"
#include "platform/system/registry.h"

using namespace tarn;
using platform::SystemError;

namespace {

void Write(const std::string& path, const std::string& contents) {
  std::filesystem::create_directories(std::filesystem::path(path).parent_path());
  std::ofstream(path, std::ios::binary) << contents;
}
std::string Read(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

template <typename Integer>
void Append(std::string* bytes, Integer value) {
  bytes->append(reinterpret_cast<const char*>(&value), sizeof value);
}

// One stored file of one byte, under any name.
std::string CabinetWith(const std::string& name) {
  constexpr uint32_t kFolder = 36, kFile = kFolder + 8;
  const auto block = static_cast<uint32_t>(kFile + 16 + name.size() + 1), size = block + 9;
  std::string bytes = "MSCF";
  for (uint32_t field : {0u, size, 0u, kFile, 0u}) Append(&bytes, field);
  for (uint16_t field : {0x103, 1, 1, 0, 0, 0}) Append(&bytes, field);
  Append(&bytes, block);
  for (uint16_t field : {1, 0}) Append(&bytes, field);
  for (uint32_t field : {1u, 0u, 0u, 0u}) Append(&bytes, field);
  bytes.append(name.c_str(), name.size() + 1);
  Append(&bytes, uint32_t{0});
  for (uint16_t field : {1, 1}) Append(&bytes, field);
  return bytes + "x";
}

size_t FilesBelow(const std::string& folder) {
  size_t count = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    count += !entry.is_directory();
  return count;
}

}  // namespace

TEST_CASE("cabinets of another program come out as a third one unpacks them") {
  platform::TestRegistry registry;
  platform::TempFolder folder;
  const Maker maker(folder.Host("maker"));
  std::minstd_rand random(1);
  std::string noise, text;
  for (int i = 0; i < 100'000; ++i) noise += static_cast<char>(random() >> 8);
  while (text.size() < 200'000) text += "line " + std::to_string(text.size() * 7) + "\n";
  Write(maker.Host("in/x64/noise"), noise);
  Write(maker.Host("in/x64/text"), text);
  Write(maker.Host("in/empty"), "");
  Write(maker.Host("in/\u00FCmlaut.txt"), "x");
  for (const char* options : {"", "-z"}) {
    CAPTURE(options);
    maker.Pack("a.cab", "in", options);
    maker.Run("rm -rf theirs ours && mkdir ours && cabextract -q -d theirs a.cab");
    REQUIRE(DsExtractCab(u"C:\\maker\\a.cab", u"C:\\maker\\ours"));
    maker.Run("rm ours/a.cab && diff -r theirs ours && diff -r in ours");
  }
}

TEST_CASE("no member lands outside") {
  platform::TestRegistry registry;
  struct {
    const char* name;
    int error;
  } cases[] = {
      {"a", 0},
      {"a\\b/c", 0},
      {"a..b", 0},
      {"..\\x", SystemError::kBadPathName},
      {"a/../../x", SystemError::kBadPathName},
      {"a\\..", SystemError::kBadPathName},
      {"\\x", SystemError::kBadPathName},
      {"/x", SystemError::kBadPathName},
      {"C:\\x", SystemError::kBadPathName},
      {"a:b", SystemError::kBadPathName},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    platform::TempFolder folder;
    Write(folder.Host("evil.cab"), CabinetWith(c.name));
    std::filesystem::create_directories(folder.Host("in/out"));
    CHECK(DsExtractCab(u"C:\\evil.cab", u"C:\\in\\out") == (c.error == 0));
    if (c.error != 0) CHECK(platform::GetLastError() == c.error);
    CHECK(FilesBelow(folder.Host("in/out")) == (c.error == 0 ? 2 : 1));  // with the cabinet's copy
    CHECK(FilesBelow(folder.Host("in")) == FilesBelow(folder.Host("in/out")));
  }
}

TEST_CASE("a damaged cabinet gives an error or its files, and nothing outside") {
  platform::TestRegistry registry;
  platform::TempFolder folder;
  const Maker maker(folder.Host("maker"));
  Write(maker.Host("in/a"), std::string(40, 'a') + "b");
  Write(maker.Host("in/x64/c"), "c");
  for (const char* options : {"", "-z"}) {
    maker.Pack("a.cab", "in", options);
    const std::string whole = Read(maker.Host("a.cab"));
    auto extract = [&](const std::string& damaged) {
      std::filesystem::remove_all(folder.Host("o"));
      std::filesystem::create_directories(folder.Host("o/o"));
      Write(folder.Host("d.cab"), damaged);
      const bool done = DsExtractCab(u"C:\\d.cab", u"C:\\o\\o");
      CHECK(FilesBelow(folder.Host("o")) == FilesBelow(folder.Host("o/o")));
      return done;
    };
    REQUIRE(extract(whole));
    for (size_t length = 0; length < whole.size(); ++length) {
      CAPTURE(length);
      CHECK_FALSE(extract(whole.substr(0, length)));
    }
    const size_t headers = std::min<size_t>(whole.size(), 90);
    for (size_t i = 0; i < headers; ++i)
      for (int change : {0x01, 0xFF}) {
        std::string damaged = whole;
        damaged[i] = static_cast<char>(damaged[i] ^ change);
        (void)extract(damaged);
      }
    std::string damaged = whole;
    damaged.back() ^= 1;
    CHECK_FALSE(extract(damaged));  // its sum tells
  }
}

TEST_CASE("the folder for what is unpacked, and its copy of the cabinet") {
  platform::TestRegistry registry;
  platform::TempFolder folder;
  struct {
    const char *cabinet, *copy;
  } cases[] = {{"installation-package.cabinet", "installa.cab"}, {"a.cab", "a.cab"}, {"name", "name.cab"}};
  for (auto& c : cases) {
    CAPTURE(c.cabinet);
    Write(folder.Host(c.cabinet), CabinetWith("file"));
    std::filesystem::create_directories(folder.Host("out"));
    const std::string name = c.cabinet;
    REQUIRE(DsExtractCab(u"C:\\" + std::u16string(name.begin(), name.end()), u"C:\\out"));
    CHECK(std::filesystem::exists(folder.Host("out/" + std::string(c.copy))));
    std::filesystem::remove_all(folder.Host("out"));
  }
}

TEST_CASE("folders") {
  platform::TempFolder folder;
  CHECK(DsCreateDirectoryRecursively(u"C:\\a\\b\\c"));
  CHECK(DsCreateDirectoryRecursively(u"C:\\a\\b\\c"));
  Write(folder.Host("a/file"), "x");
  CHECK_FALSE(DsCreateDirectoryRecursively(u"C:\\a\\file\\c"));
  CHECK(DsCreateDirectoryWithLimitedAccess(u"C:\\private") == 0);
  CHECK((std::filesystem::status(folder.Host("private")).permissions() & std::filesystem::perms(077)) ==
        std::filesystem::perms::none);
  CHECK(DsCreateDirectoryWithLimitedAccess(u"C:\\private") == SystemError::kAlreadyExists);
  std::filesystem::create_symlink(folder.Host("a"), folder.Host("private/link"));
  CHECK(DsDeleteDirectoryRecursively(u"C:\\private\\"));
  CHECK_FALSE(std::filesystem::exists(folder.Host("private")));
  CHECK(std::filesystem::exists(folder.Host("a/file")));
  CHECK(IsInFolder(u"c:\\windows\\x", u"C:\\Windows"));
  CHECK(IsInFolder(u"C:\\Windows", u"C:\\Windows\\"));
  CHECK_FALSE(IsInFolder(u"C:\\WindowsApps\\X", u"C:\\Windows"));
}

TEST_CASE("the temporary folder is the first that exists") {
  platform::TempFolder folder;
  const std::string before = std::getenv("TMPDIR") ? std::getenv("TMPDIR") : "";
  setenv("TMPDIR", folder.Host("tmp").c_str(), 1);
  CHECK(DsGetTempDirectory().empty());
  CHECK(platform::GetLastError() == SystemError::kPathNotFound);
  std::filesystem::create_directories(folder.Host("Windows/Temp"));
  CHECK(DsGetTempDirectory(u"x") == u"C:\\Windows\\Temp\\x");
  std::filesystem::create_directories(folder.Host("tmp"));
  CHECK(DsGetTempDirectory(u"x") == u"C:\\tmp\\x");
  before.empty() ? unsetenv("TMPDIR") : setenv("TMPDIR", before.c_str(), 1);
}
