// Files that are replaced and deleted while they are in use, and what the next restart does with them.
#include "drvsuplib/install/files.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <fstream>
#include <sstream>

#include "drvsuplib/install/pending.h"
#include "platform/errors.h"
#include "platform/files/in_use.h"
#include "platform/files/machine.h"
#include "platform/files/temp_folder.h"
#include "platform/system/pending_renames.h"
#include "platform/system/registry.h"

using namespace tarn;
using platform::FileUse;
using platform::SystemError;

namespace {

constexpr std::u16string_view kSessionManager = u"SYSTEM\\CurrentControlSet\\Control\\Session Manager";
constexpr std::u16string_view kList = u"PendingFileRenameOperations";

class Folder : public platform::TempFolder {
 public:
  std::u16string Write(const std::string& name, const std::string& contents) const {
    std::ofstream(Host(name)) << contents;
    return u"C:\\" + std::u16string(name.begin(), name.end());
  }
  // Empty for a file that isn't there.
  std::string Read(const std::string& name) const {
    std::stringstream contents;
    contents << std::ifstream(Host(name)).rdbuf();
    return contents.str();
  }
  size_t FileCount() const {
    return std::distance(std::filesystem::directory_iterator(Host()), std::filesystem::directory_iterator());
  }
};

using Pairs = std::vector<std::pair<std::u16string, std::u16string>>;

Pairs PendingPairs() {
  platform::PendingRenames list;
  REQUIRE(list.Read() == 0);
  Pairs pairs;
  for (const platform::PendingRename& pair : list.pairs) pairs.emplace_back(pair.source, pair.target);
  return pairs;
}

void SetPendingPairs(const Pairs& pairs) {
  platform::PendingRenames list;
  for (const auto& [source, target] : pairs) list.pairs.push_back({source, target});
  REQUIRE(list.Write() == 0);
}

}  // namespace

TEST_CASE("a file is replaced at once, or at the restart when it is in use") {
  using Replace = bool (*)(const std::u16string&, const std::u16string&, bool*);
  struct {
    const char* name;
    Replace replace;
    FileUse use;
    bool is_new_at_once;
  } cases[] = {
      {"free, renamed aside", &DsReplaceFileInUse, FileUse::kNone, true},
      {"loaded, renamed aside", &DsReplaceFileInUse, FileUse::kLoaded, true},
      {"fixed, renamed aside", &DsReplaceFileInUse, FileUse::kFixed, false},
      {"free", &DsReplaceOrDeleteFile, FileUse::kNone, true},
      {"loaded", &DsReplaceOrDeleteFile, FileUse::kLoaded, false},
      {"fixed", &DsReplaceOrDeleteFile, FileUse::kFixed, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    platform::TestRegistry registry;
    Folder folder;
    const std::u16string installed = folder.Write("driver.sys", "old"), next = folder.Write("new.sys", "new");
    platform::MarkFile(installed.c_str(), c.use);
    bool restart = false;
    REQUIRE(c.replace(next, installed, &restart));
    CHECK(restart == (c.use != FileUse::kNone));
    CHECK(folder.Read("driver.sys") == (c.is_new_at_once ? "new" : "old"));
    PendingReplacement pending;
    REQUIRE(DsFindPendingReplacement(installed, &pending));
    CHECK(pending.is_pending == !c.is_new_at_once);

    platform::ClearFileMarks();
    platform::RunPendingRenames();
    CHECK(folder.Read("driver.sys") == "new");
    CHECK(folder.FileCount() == 2);  // nothing is left over
    CHECK(PendingPairs().empty());
  }
}

TEST_CASE("a file in use is deleted at the restart, a missing one needs none") {
  platform::TestRegistry registry;
  Folder folder;
  const std::u16string installed = folder.Write("driver.sys", "old");
  bool restart = false;
  REQUIRE(DsReplaceOrDeleteFile(u"C:\\missing\\driver.sys", {}, &restart));
  CHECK_FALSE(restart);
  platform::MarkFile(installed.c_str(), FileUse::kLoaded);
  REQUIRE(DsReplaceOrDeleteFile(installed, {}, &restart));
  CHECK(restart);
  CHECK(PendingPairs() == Pairs{{u"\\??\\C:\\driver.sys", u""}});
  platform::ClearFileMarks();
  platform::RunPendingRenames();
  CHECK(folder.FileCount() == 0);
}

TEST_CASE("an older order for the restart doesn't undo a new file") {
  platform::TestRegistry registry;
  Folder folder;
  const std::u16string installed = folder.Write("driver.sys", "1"), second = folder.Write("second", "2"),
                       third = folder.Write("third", "3");
  bool restart = false;
  platform::MarkFile(installed.c_str(), FileUse::kFixed);
  REQUIRE(DsReplaceFileInUse(second, installed, &restart));
  REQUIRE(restart);
  platform::ClearFileMarks();
  SUBCASE("replaced in either way") {
    REQUIRE(DsReplaceFileInUse(third, installed, &restart));
  }
  SUBCASE("the other way") {
    REQUIRE(DsReplaceOrDeleteFile(third, installed, &restart));
  }
  CHECK(folder.Read("driver.sys") == "3");
  platform::RunPendingRenames();
  CHECK(folder.Read("driver.sys") == "3");
  CHECK(folder.FileCount() == 3);
}

TEST_CASE("a source that can't be copied leaves the installed file and its orders alone") {
  platform::TestRegistry registry;
  Folder folder;
  const std::u16string installed = folder.Write("driver.sys", "1"), second = folder.Write("second", "2");
  bool restart = false;
  platform::MarkFile(installed.c_str(), FileUse::kFixed);
  REQUIRE(DsReplaceFileInUse(second, installed, &restart));
  const Pairs pending = PendingPairs();
  for (auto* replace : {&DsReplaceFileInUse, &DsReplaceOrDeleteFile}) {
    CHECK_FALSE(replace(u"C:\\missing", installed, &restart));
    CHECK(platform::GetLastError() == SystemError::kFileNotFound);
  }
  CHECK_FALSE(DsCopyFile(u"C:\\missing", second));
  CHECK(folder.Read("second") == "2");
  CHECK(PendingPairs() == pending);
  platform::ClearFileMarks();
}

TEST_CASE("a file is moved to another volume by a copy") {
  Folder folder;
  char other[] = "/dev/shm/tarn-XXXXXX";
  REQUIRE(mkdtemp(other) != nullptr);
  platform::Machine::Current().SetDriveFolder('X', other);
  const std::u16string source = folder.Write("a", "new");
  std::ofstream(std::string(other) + "/a") << "old";
  CHECK_FALSE(DsMoveFileEx(source, u"X:\\a", 0));  // nothing is replaced unasked
  CHECK(folder.Read("a") == "new");
  REQUIRE(DsMoveFileEx(source, u"X:\\a", MoveOption::kReplaceExisting));
  CHECK(platform::GetLastError() == SystemError::kNotSameDevice);
  CHECK(folder.FileCount() == 0);
  std::string moved;
  std::ifstream(std::string(other) + "/a") >> moved;
  CHECK(moved == "new");
  CHECK(std::filesystem::remove_all(other) == 2);  // the folder and the file
}

TEST_CASE("pending orders are found, taken away and made void by their paths, whatever the case") {
  platform::TestRegistry registry;
  Folder folder;
  folder.Write("next", "new");
  const Pairs others = {{u"\\??\\C:\\other", u""}, {u"\\??\\C:\\a", u"\\??\\C:\\driver.system"}};
  Pairs all = others;
  all.insert(all.begin() + 1, {u"\\??\\C:\\next", u"!\\??\\C:\\Driver.SYS"});
  SetPendingPairs(all);
  PendingReplacement pending;
  REQUIRE(DsFindPendingReplacement(u"C:\\driver.sys", &pending));
  CHECK(pending.source == u"C:\\next");
  SUBCASE("removed") {
    REQUIRE(DsRemovePendingMoveOperations(u"C:\\driver.sys"));
    CHECK(PendingPairs() == others);
    CHECK(folder.Read("next") == "new");
  }
  SUBCASE("cancelled") {
    REQUIRE(DsCancelPendingOperations(u"C:\\driver.sys"));
    CHECK(PendingPairs()[1].second == u"!\\??\\@:\\Driver.SYS");
    CHECK(folder.Read("next").empty());
    platform::RunPendingRenames();  // a void path is no relative one
    CHECK(folder.FileCount() == 0);
  }
}

TEST_CASE("lists that other programs left unfinished keep their rest") {
  struct {
    const char* name;
    std::u16string value;
    size_t pairs;
  } cases[] = {
      {"none", u"", 0},
      {"no end", {u"\\??\\C:\\a\0\0", 10}, 1},
      {"no target", {u"\\??\\C:\\a\0\0\\??\\C:\\b\0", 19}, 1},
      {"no terminator", {u"\\??\\C:\\a\0\0\\??\\C:\\b", 18}, 1},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    platform::TestRegistry registry;
    Folder folder;
    platform::RegistryValue value = platform::RegistryText(c.value, platform::RegistryType::kTexts);
    value.data.resize(c.value.size() * 2);
    REQUIRE(platform::RegistryWrite(kSessionManager, kList, value) == 0);
    CHECK(PendingPairs().size() == c.pairs);
    REQUIRE(platform::MoveFileEx(u"C:\\new", nullptr, MoveOption::kDelayUntilRestart) == 0);
    CHECK(PendingPairs().back().first == u"\\??\\C:\\new");
    REQUIRE(platform::RegistryRead(kSessionManager, kList, &value) == 0);
    const std::vector<uint8_t> rest = platform::RegistryText(u"\\??\\C:\\b").data;
    const bool has_rest =
        std::search(value.data.begin(), value.data.end(), rest.begin(), rest.end() - 2) != value.data.end();
    CHECK(has_rest == (c.value.find(u"C:\\b") != c.value.npos));
  }
}

TEST_CASE("a file's version is found wherever it lies") {
  Folder folder;
  const uint32_t record[] = {0xFEEF04BD, 0x00010000, 24 << 16, 9035 << 16};
  const std::string bytes(reinterpret_cast<const char*>(record), sizeof record);
  uint64_t version = 0;
  for (size_t before : {0, 7, (1 << 16) - 9, (1 << 16) - 16, 1 << 16}) {
    CAPTURE(before);
    REQUIRE(DsGetFileVersion(folder.Write("a", std::string(before, 'x') + bytes), &version));
    CHECK(version == 0x00180000'234B0000);
  }
  CHECK_FALSE(DsGetFileVersion(folder.Write("b", bytes.substr(0, 12)), &version));
}

TEST_CASE("a Windows module's version resource is read") {
  Folder folder;
  std::ofstream(folder.Host("v.rc"))
      << "1 VERSIONINFO FILEVERSION 24,1,2,3 PRODUCTVERSION 9,9,9,9 BEGIN END\n";
  const std::string build = "cd " + folder.Host() +
                            " && x86_64-w64-mingw32-windres --preprocessor=gcc --preprocessor-arg=-E "
                            "--preprocessor-arg=-xc v.rc v.o && x86_64-w64-mingw32-ld -shared -o v.dll v.o";
  REQUIRE(std::system(build.c_str()) == 0);
  uint64_t version = 0;
  REQUIRE(DsGetFileVersion(u"C:\\v.dll", &version));
  CHECK(version == 0x00180001'00020003);
}

TEST_CASE("which file takes an installed one's place") {
  platform::TestRegistry registry;
  Folder folder;
  auto module = [&](const std::string& name, uint32_t version) {
    const uint32_t record[] = {0xFEEF04BD, 0x00010000, 24 << 16, version};
    return folder.Write(name, {reinterpret_cast<const char*>(record), sizeof record});
  };
  const std::u16string old = module("old", 1), same = module("same", 1), newer = module("newer", 2),
                       nameless = folder.Write("nameless", "x");
  struct {
    std::u16string installed, file;
    bool overwrite, replaces;
  } cases[] = {{old, newer, false, true}, {old, same, false, false},      {old, same, true, true},
               {newer, old, true, false}, {newer, nameless, false, true}, {u"C:\\missing", old, false, true}};
  for (auto& c : cases) {
    CAPTURE(&c - cases);
    CHECK(DsIsReplacementFor(c.installed, c.file, c.overwrite) == c.replaces);
  }
  SetPendingPairs({{u"\\??\\C:\\newer", u"!\\??\\C:\\old"}, {u"\\??\\C:\\newer", u""}});
  CHECK_FALSE(DsIsReplacementFor(old, newer, false));  // it will lie there already
  CHECK(DsIsReplacementFor(newer, old, false));        // nothing will
}
