// Files of a mounted volume, from the driver to the application and back.
#include <algorithm>
#include <map>
#include <random>

#include "mounted.h"
#include "platform/errors.h"

using namespace tarn::platform;
using namespace tarn::platform::driver;
using Names = std::vector<std::u16string>;

namespace {

// Drives a mounted volume through its client and compares the outcome with what was written or
// noted beside it. List and Make open through a VolumeFile of their own and hand no handle to the
// caller. The tests go from single calls to a random run, where a map goes through the same steps
// as the volume and is compared with it at the end. List takes a mask that finds nothing as an
// empty result and keeps the order in which the entries came.
Names List(Mounted& mounted, std::u16string folder, std::u16string mask = u"*") {
  VolumeFile file;
  DirectoryEntries entries;
  REQUIRE(mounted.client.Open(At(std::move(folder), CreateDisposition::kOpen, CreateOption::kDirectory),
                              &file) == 0);
  int error = file.List(std::move(mask), &entries);
  if (error != SystemError::kFileNotFound) CHECK(error == 0);
  Names names;
  for (const DirectoryEntry& entry : entries) names.push_back(entry.name);
  return names;
}

int Make(Mounted& mounted, std::u16string path, uint32_t options = 0) {
  VolumeFile file;
  return mounted.client.Open(At(std::move(path), CreateDisposition::kCreate, options), &file);
}

}  // namespace

TEST_CASE("what is written is read back, with its size and times") {
  Mounted mounted;
  mounted.Mount();
  VolumeFile file;
  const std::vector<uint8_t> text = {'t', 'e', 'x', 't'};
  uint32_t count = 0;
  REQUIRE(mounted.client.Open(At(u"\\a.txt", CreateDisposition::kCreate), &file) == 0);
  CHECK(file.Write(2, text, &count) == 0);
  CHECK(count == 4);
  std::vector<uint8_t> read(10);
  CHECK(file.Read(0, read, &count) == 0);
  // Four bytes written at 2 make a file of six, so a read with room for ten gets six, and one that
  // starts at 6 is at the end already.
  CHECK(count == 6);
  CHECK(std::equal(text.begin(), text.end(), read.begin() + 2));
  CHECK(file.Read(6, read, &count) == SystemError::kEndOfFile);
  CHECK(file.SetSize(3) == 0);
  constexpr uint64_t kSomeTime = 131500000000000000;
  CHECK(file.SetAttributes({.last_write = kSomeTime}, 0x1) == 0);
  CHECK(file.Close() == 0);
  NamedInformation found;
  REQUIRE(mounted.client.GetInformation(u"\\a.txt", &found) == 0);
  CHECK(found.information.size == 3);
  CHECK(found.information.last_write_time == kSomeTime);
  CHECK(found.information.attributes == 0x1);
}

TEST_CASE("files and folders are listed, moved and deleted") {
  Mounted mounted;
  mounted.Mount();
  REQUIRE(Make(mounted, u"\\folder", CreateOption::kDirectory) == 0);
  Names expected;
  for (int i = 0; i < 300; ++i) {  // more than one answer of the driver's has room for
    // Numbers from 1000 to 1299 all have four digits, so the order of creation is also the order
    // of names and the lists compare without sorting.
    std::string number = std::to_string(1000 + i);
    expected.push_back(u"a rather long name for a file " + std::u16string(number.begin(), number.end()));
    REQUIRE(Make(mounted, u"\\folder\\" + expected.back()) == 0);
  }
  CHECK(List(mounted, u"\\folder") == expected);
  CHECK(List(mounted, u"\\folder", u"*1007") == Names{expected[7]});
  CHECK(List(mounted, u"\\folder", u"none").empty());

  VolumeFile file;
  REQUIRE(mounted.client.Open(At(u"\\folder\\" + expected[0], CreateDisposition::kOpen), &file) == 0);
  // The handle has to survive the rename: the write below goes through it to the file that is now
  // called moved.
  CHECK(file.Rename(u"\\moved", false) == 0);
  uint32_t count = 0;
  CHECK(file.Write(0, expected[0].size() ? std::vector<uint8_t>(5) : std::vector<uint8_t>(), &count) == 0);
  file.Close();
  CHECK(List(mounted, u"\\") == Names{u"folder", u"moved"});

  REQUIRE(mounted.client.Open(At(u"\\folder", CreateDisposition::kOpen, CreateOption::kDirectory), &file) ==
          0);
  // The other 299 files are still in the folder, so it has to stay.
  CHECK(file.Delete() == SystemError::kDirectoryNotEmpty);
  REQUIRE(mounted.client.Open(At(u"\\moved", CreateDisposition::kOpen), &file) == 0);
  CHECK(file.Delete() == 0);
  file.Close();
  CHECK(List(mounted, u"\\") == Names{u"folder"});
}

TEST_CASE("a random run leaves what the same steps leave in a table") {
  Mounted mounted;
  mounted.Mount();
  std::map<std::u16string, std::vector<uint8_t>> table;
  std::minstd_rand dice(7);
  auto name = [&] { return std::u16string(u"\\f") + static_cast<char16_t>(u'0' + dice() % 8); };
  for (int i = 0; i < 3000; ++i) {
    std::u16string path = name(), other = name();
    bool exists = table.contains(path);
    VolumeFile file;
    uint32_t count = 0;
    auto disposition = static_cast<uint16_t>(dice() % 6);
    int error = mounted.client.Open(At(path, disposition), &file);
    bool must_exist = disposition == CreateDisposition::kOpen || disposition == CreateDisposition::kOverwrite;
    // A file that exists refuses kCreate alone; one that is missing refuses kOpen and kOverwrite,
    // which don't create.
    bool fails = exists ? disposition == CreateDisposition::kCreate : must_exist;
    REQUIRE((error != 0) == fails);
    if (fails) continue;
    bool empties = disposition != CreateDisposition::kOpen && disposition != CreateDisposition::kOpenIf;
    // The look-up also adds a missing path to the table, so a new file starts as empty as a
    // replaced one.
    if (empties || !exists) table[path].clear();
    std::vector<uint8_t>& content = table[path];
    constexpr size_t kFar = 1'046'000;  // the application keeps files in pieces of 1 MiB
    // About one position in sixteen is moved out by kFar. From 1,047,000 a write of 2,000 bytes
    // ends at 1,049,000 and so crosses the border at 1,048,576.
    size_t position = dice() % 5000 + (dice() % 16 == 0) * kFar, length = dice() % 3000;
    std::vector<uint8_t> bytes(length, static_cast<uint8_t>(i));
    switch (dice() % 5) {
      case 0:
        REQUIRE(file.SetSize(position) == 0);
        content.resize(position);
        break;
      case 1:
        REQUIRE(file.Delete() == 0);
        table.erase(path);
        break;
      case 2:
        // Renamed to itself, the entry would be erased from the table below while the file stays.
        if (path == other) break;
        REQUIRE(file.Rename(other, true) == 0);
        table[other] = std::move(content);
        table.erase(path);
        break;
      default:
        // A write of nothing would still stretch the content in the table up to position.
        if (length == 0) break;
        REQUIRE(file.Write(position, bytes, &count) == 0);
        if (content.size() < position + length) content.resize(position + length);
        std::copy(bytes.begin(), bytes.end(), content.begin() + position);
    }
  }
  Names names;
  for (const auto& [path, content] : table) {
    names.push_back(path.substr(1));
    VolumeFile file;
    // The spare byte shows a file that is longer than the table says, and gives an empty file's
    // read some room to ask for.
    std::vector<uint8_t> read(content.size() + 1);
    uint32_t count = 0;
    REQUIRE(mounted.client.Open(At(path, CreateDisposition::kOpen), &file) == 0);
    int error = file.Read(0, read, &count);
    CHECK(error == (content.empty() ? int{SystemError::kEndOfFile} : 0));
    read.resize(count);
    CHECK(read == content);
  }
  // The map is sorted by path, so the root has to be listed by name too.
  CHECK(List(mounted, u"\\") == names);
}
