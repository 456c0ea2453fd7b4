// What is in a container is read back by a program that shares nothing with the engine but the format's description.

#include <doctest/doctest.h>
#include <zlib.h>

#include <fstream>
#include <map>
#include <random>
#include <set>
#include <sstream>

#include "platform/files/temp_folder.h"
#include "vault/storage/vault_storage.h"

using namespace tarn;
using namespace tarn::vault;

namespace {

std::u16string Wide(const std::string& text) {
  return std::filesystem::path(text).u16string();
}

std::string Line(const std::string& kind, const std::string& bytes, const std::string& path) {
  const auto sum = crc32(0, reinterpret_cast<const Bytef*>(bytes.data()), static_cast<uInt>(bytes.size()));
  char text[64];
  snprintf(text, sizeof text, "%s %zu %08lx ", kind.c_str(), bytes.size(), sum);
  return text + path;
}

std::string BytesAsText(const std::u16string& text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}

std::string Noise(size_t size, unsigned seed) {
  std::minstd_rand random(seed);
  std::string bytes(size, 0);
  for (char& byte : bytes) byte = static_cast<char>(random() >> 8);
  return bytes;
}

// Runs, words, and stretches that no compression makes shorter.
std::string Mixed(size_t size, unsigned seed) {
  std::string bytes = Noise(size, seed);
  for (size_t at = 0; at < size; ++at)
    if (at / 50'000 % 3 != 2) bytes[at] = at / 1000 % 2 == 0 ? '\xFF' : "some words "[at % 11];
  return bytes;
}

// Writes a container, and keeps the lines that its listing should have.
class Written {
 public:
  Written(const std::u16string& file, uint32_t page_size, uint8_t encryption, Journaling journaling) {
    storage_.Set<&StorageSettings::file>(file);
    storage_.Set<&StorageSettings::separator>(u'/');
    storage_.Set<&StorageSettings::page_size>(page_size);
    storage_.Set<&StorageSettings::encryption_mode>(encryption);
    if (encryption != 0) storage_.SetPassword(u"secret");
    REQUIRE(storage_.Open(StorageMode::kCreateNew, journaling) == 0);
    lines_["/"] = Line("folder", "", "/");
  }

  void Reopen() {
    REQUIRE(storage_.Close() == 0);
    REQUIRE(storage_.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
  }

  void Folder(const std::string& path) {
    REQUIRE(storage_.CreateDirectory(Wide(path), false) == 0);
    lines_[path] = Line("folder", "", path);
  }

  void Link(const std::string& path, const std::string& target) {
    REQUIRE(storage_.CreateLink(Wide(path), Wide(target)) == 0);
    lines_[path] = Line("link", BytesAsText(Wide(target)), path);
  }

  void File(const std::string& path, const std::string& bytes, const FileOpening& opening = {}) {
    Write(path, 0, bytes, bytes.size(), opening);
    Expect(path, bytes);
  }

  // Changes part of a file's data, or its length.
  void Write(const std::string& path, int64_t offset, const std::string& bytes, uint64_t length,
             const FileOpening& opening = {}) {
    CAPTURE(path);
    std::unique_ptr<VaultStream> stream;
    REQUIRE(storage_.OpenFile(Wide(path), opening, &stream) == 0);
    int64_t position = 0;
    REQUIRE(stream->Seek(offset, SeekOrigin::kBegin, &position) == 0);
    for (size_t at = 0; at < bytes.size();) {
      int32_t written = 0;
      const auto part = static_cast<int32_t>(std::min<size_t>(bytes.size() - at, 70'000));
      REQUIRE(stream->Write(bytes.data() + at, part, &written) == 0);
      at += static_cast<size_t>(written);
    }
    REQUIRE(stream->SetLength(static_cast<int64_t>(length)) == 0);
    REQUIRE(stream->Flush() == 0);
    stream->Close();
    REQUIRE(stream->GetLastErrorCode() == 0);
  }

  void Expect(const std::string& path, const std::string& bytes) {
    lines_[path] = Line(path.find(':') == path.npos ? "file" : "stream", bytes, path);
  }

  void Tag(const std::string& path, uint16_t tag, const std::string& value) {
    REQUIRE(storage_.SetFileTag(Wide(path), tag,
                                {reinterpret_cast<const uint8_t*>(value.data()), value.size()}) == 0);
    char kind[16];
    snprintf(kind, sizeof kind, "tag-%04x", tag);
    lines_[path + kind] = Line(kind, value, path);
  }

  void Delete(const std::string& path) {
    REQUIRE(storage_.DeleteFile(Wide(path)) == 0);
    lines_.erase(path);
  }

  void Move(const std::string& path, const std::string& new_path, const std::string& bytes) {
    REQUIRE(storage_.MoveFile(Wide(path), Wide(new_path), false) == 0);
    lines_.erase(path);
    Expect(new_path, bytes);
  }

  std::multiset<std::string> Close() {
    REQUIRE(storage_.Close() == 0);
    std::multiset<std::string> lines;
    for (const auto& [path, line] : lines_) lines.insert(line);
    return lines;
  }

 private:
  VaultStorage storage_;
  std::map<std::string, std::string> lines_;
};

std::multiset<std::string> List(const platform::TempFolder& folder) {
  const std::string command = "/usr/bin/python3 " + std::string(getenv("TARN_SOURCE_DIR")) +
                              "/tests/vault/format_reader.py " + folder.Host("box") +
                              " --password secret --file-password own > " + folder.Host("listing");
  REQUIRE(std::system(command.c_str()) == 0);
  std::ifstream listing(folder.Host("listing"));
  std::multiset<std::string> lines;
  for (std::string line; std::getline(listing, line);) lines.insert(line);
  return lines;
}

void CheckSame(const std::multiset<std::string>& expected, const std::multiset<std::string>& found) {
  for (const std::string& line : expected)
    if (found.count(line) != 1) FAIL_CHECK("missing: ", line);
  for (const std::string& line : found)
    if (expected.count(line) != 1) FAIL_CHECK("too much: ", line);
}

// More than a page holds; every third stays.
void WriteNames(Written& box, uint32_t page_size) {
  const int count = page_size > 4096 ? 480 : 120;
  box.Folder("/names");
  auto name = [](int i) {
    return "/names/" + std::to_string(i * 7919 % 1000) + std::string(i % 5 == 0 ? i % 400 : 1, 'n');
  };
  for (int i = 0; i < count; ++i) box.File(name(i), i % 3 == 0 ? name(i) : "");
  for (int i = 0; i < count; ++i)
    if (i % 3 != 0) box.Delete(name(i));
}

void WriteFiles(Written& box, uint32_t page_size, const FileOpening& opening) {
  box.Folder("/files");
  const size_t payload = page_size - 32;
  for (size_t size : {size_t{1}, size_t{100}, payload - 200, payload, payload + 1, size_t{200'001}})
    box.File("/files/" + std::to_string(size), Mixed(size, 7), opening);

  std::string bytes = Mixed(200'000, 9);
  box.File("/files/changed", bytes, opening);
  const std::string change = Noise(60'000, 10);
  bytes.replace(70'000, change.size(), change).resize(170'000);
  box.Write("/files/changed", 70'000, change, bytes.size(), opening);
  box.Expect("/files/changed", bytes);

  bytes = std::string(300'000, 0) + "end";
  box.Write("/files/sparse", 300'000, "end", bytes.size(), opening);
  box.Expect("/files/sparse", bytes);
  box.File("/files/short again", Mixed(90'000, 11), opening);
  box.Write("/files/short again", 0, "", 10, opening);
  box.Write("/files/short again", 0, "", 5000, opening);
  box.Expect("/files/short again", Mixed(10, 11) + std::string(4990, 0));
}

void WriteTheRest(Written& box) {
  box.Folder("/rest");
  box.File("/rest/file", "data");
  box.File("/rest/file:small", "a stream");
  box.File("/rest/file:large", Noise(100'000, 3));
  box.Tag("/rest/file", 0x10, "a tag");
  box.Tag("/rest/file", 0x11, Noise(9000, 4));
  box.Tag("/rest", 0x10, "");
  box.Link("/rest/link", "/rest/file");
  box.Link("/rest/long link", "/" + std::string(30'000, 'l'));
  box.File("/rest/\u00C4nderung", "a name");
  box.File("/rest/here", "moved");
  box.Move("/rest/here", "/" + std::string(300, 't'), "moved");
}

// The line that the engine would give for what another line shows.
std::string LineOfEngine(VaultStorage& storage, const std::string& kind, const std::string& path) {
  const std::u16string wide = Wide(path);
  std::string bytes;
  if (kind == "folder") {
    bool is_empty = false;
    REQUIRE(storage.CheckDirectoryEntries(wide, &is_empty) == 0);
  } else if (kind == "link") {
    std::u16string target;
    REQUIRE(storage.GetLinkTarget(wide, false, &target) == 0);
    bytes = BytesAsText(target);
  } else if (kind.starts_with("tag-")) {
    std::vector<uint8_t> value;
    REQUIRE(storage.GetFileTag(wide, static_cast<uint16_t>(std::stoi(kind.substr(4), nullptr, 16)), &value) ==
            0);
    bytes.assign(value.begin(), value.end());
  } else {
    std::unique_ptr<VaultStream> stream;
    const FileOpening opening{.mode = StorageMode::kOpenExisting, .writes = false, .password = u"own"};
    REQUIRE(storage.OpenFile(wide, opening, &stream) == 0);
    bytes.resize(static_cast<size_t>(stream->GetLength()));
    int32_t read = 0;
    REQUIRE(stream->Read(bytes.data(), static_cast<int32_t>(bytes.size()), &read) == 0);
    CHECK(read == static_cast<int32_t>(bytes.size()));
  }
  return Line(kind, bytes, path);
}

}  // namespace

TEST_CASE("another program reads what the engine wrote") {
  const FileOpening plain, zlib{.compression = {3, 6, 16}}, runs{.compression = {4, 1, 4}},
      both{.encryption = 6, .password = u"own", .compression = {3, 1, 2}};
  struct {
    const char* what;
    uint32_t page_size;
    uint8_t encryption;
    FileOpening opening;
  } cases[] = {
      {"small pages", 512, 0, plain}, {"large pages", 65536, 0, plain},     {"compressed", 4096, 0, zlib},
      {"encrypted", 4096, 2, runs},   {"everything at once", 512, 6, both},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    platform::TempFolder folder;
    Written box(folder.Wide("box"), c.page_size, c.encryption, Journaling::kOff);
    if (c.encryption == 0 && c.opening.encryption == 0) WriteNames(box, c.page_size);
    WriteFiles(box, c.page_size, c.opening);
    box.Reopen();
    WriteTheRest(box);
    const std::multiset<std::string> written = box.Close();
    CheckSame(written, List(folder));
  }
}

TEST_CASE("containers that were written once stay readable") {
  for (const char* name : {"plain", "encrypted"}) {
    CAPTURE(name);
    platform::TempFolder folder;
    std::filesystem::copy(std::string(getenv("TARN_SOURCE_DIR")) + "/tests/vault/fixtures/" + name + ".box",
                          folder.Host("box"));
    const std::multiset<std::string> lines = List(folder);
    CHECK(lines.size() > 10);
    VaultStorage storage;
    storage.Set<&StorageSettings::file>(folder.Wide("box"));
    storage.Set<&StorageSettings::separator>(u'/');
    storage.SetPassword(u"secret");
    REQUIRE(storage.Open(StorageMode::kOpenExisting, Journaling::kOn) == 0);
    for (const std::string& line : lines) {
      std::istringstream fields(line);
      std::string kind, size, sum, path;
      fields >> kind >> size >> sum >> std::ws;
      std::getline(fields, path);
      CHECK(LineOfEngine(storage, kind, path) == line);
    }
    CHECK(storage.Close() == 0);
  }
}
