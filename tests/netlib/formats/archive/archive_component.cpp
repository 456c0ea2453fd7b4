/*
 * Tests what archive formats have in common: settings given as text, file lists, walking a folder,
 * checks before reading, and making folders. The base class is driven through a small subclass
 * that records each entry the walk hands to AddEntry, so no archive is written. Files live in a
 * TempFolder, which paths on drive C: also lead to.
 */
#include "netlib/formats/archive/archive_component.h"

#include <doctest/doctest.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "netlib/base/errors.h"
#include "netlib/formats/errors.h"
#include "platform/files/temp_folder.h"
#include "programs.h"

using namespace tarn;
using namespace tarn::formats;
using platform::FileAttribute;
using platform::TempFolder;

namespace {

// Writes down what is added.
struct Archive : ArchiveComponent {
  // Relative names in the order in which the walk delivers them; Walk empties the list first, but
  // a direct call of WalkDirectoryStep needs that done by hand.
  std::vector<std::string> entries;

  using ArchiveComponent::MakeDirectories;
  void ReleaseInput() override {}
  int AddEntry(bool is_directory, const char*, const char* relative_name, const FileInfo& info) override {
    // The flag and the attributes describe the same entry and must agree.
    CHECK(is_directory == ((info.attributes.attributes & FileAttribute::kDirectory) != 0));
    entries.push_back(relative_name);
    return 0;
  }
  std::string Walk(const char* mask, const std::string& folder, const PackedStringList& exclude = {}) {
    entries.clear();
    CHECK(WalkDirectory(mask, folder, "", exclude) == 0);
    // The file system promises no order, so the names are sorted before they are compared.
    std::sort(entries.begin(), entries.end());
    std::string all;
    for (const std::string& entry : entries) all += entry + " ";
    return all;
  }
};

}  // namespace

TEST_CASE("settings are set and answered") {
  struct {
    const char* set;
    const char* ask;
    const char* answer;
    // The answer of a fresh object, that is, the default.
    const char* before;
  } cases[] = {
      {"overwritereadonlyfiles=yes", "OverwriteReadOnlyFiles", "1", "0"},
      {"WriteToProgressEvent=1", "WriteToProgressEvent", "1", "0"},
      {"DeleteOnAbort=false", "DeleteOnAbort", "0", "1"},
      {"PreserveModifiedTime=0", "PreserveModifiedTime", "0", "1"},
      {"WriteToFile=0", "WriteToFile", "0", "1"},
      {"WriteToProperties=true", "WriteToProperties", "1", "0"},
      {"CheckForFileLocks=true", "CheckForFileLocks", "1", "0"},
      {"CloseStreamAfterCompress=0", "CloseStreamAfterCompress", "False", "True"},
      {"CloseStreamAfterExtract=0", "CloseStreamAfterExtract", "False", "True"},
      {"Encoding=ASCII", "Encoding", "ASCII", "UTF-8"},
      {"ExcludedAttributes=RH", "ExcludedAttributes", "RH", ""},
      {"fileHashAlgorithm=sha256", "fileHashAlgorithm", "sha256", ""},
      {"FilenamesCaseSensitive=1", "FilenamesCaseSensitive", "1", "2"},
      {"LogLevel=2", "LogLevel", "2", "1"},
  };
  Archive archive;
  const char* answer = nullptr;
  // A name alone asks and "name=value" sets, whatever the case of the name. Each row asks, sets
  // and asks again. Setting answers with an empty text, and yes, true and 1 all come back as "1",
  // except for the two stream settings, which answer in words.
  for (auto& c : cases) {
    CAPTURE(c.ask);
    CHECK(archive.ConfigText(c.ask, &answer) == 0);
    // Making one side a std::string compares the characters and not the pointers.
    CHECK(answer == std::string(c.before));
    CHECK(archive.ConfigText(c.set, &answer) == 0);
    CHECK(answer == std::string());
    CHECK(archive.ConfigText(c.ask, &answer) == 0);
    CHECK(answer == std::string(c.answer));
  }
  // The text "RH" set in the loop is still in force and becomes two attribute bits.
  CHECK(archive.ExcludedAttributeMask() == (FileAttribute::kReadOnly | FileAttribute::kHidden));
  CHECK(archive.ResetDefaults() == 0);
  CHECK(archive.ConfigText("Encoding", &answer) == 0);
  CHECK(answer == std::string("UTF-8"));
  CHECK(archive.ConfigText("ExtractFilesOnly", &answer) == Error::kRefused);
}

TEST_CASE("lists name files, folders and masks") {
  // Entries are split at '|' and lose the blanks around them: "b| *.TXT " holds "b" and "*.TXT". A
  // closing backslash names a folder with everything below it, so "C:\data\" covers C:\data\a.txt
  // but not C:\database.
  struct {
    const char* path;
    const char* list;
    bool matches;
  } cases[] = {
      {"C:\\data\\a.txt", "b| *.TXT ", true},
      {"C:\\data\\a.txt", "a.txt", false},  // a name alone is a path
      {"a.txt", "a.txt", true},
      {"C:\\data", "C:\\data\\", true},
      {"C:/data/deep/b", "c:\\Data\\", true},
      {"C:\\database", "C:\\data\\", false},
      {"C:\\data\\deep\\b.txt", "C:\\data\\*.txt", true},
      {"C:\\data\\deep\\b.txt", "C:\\data\\b.txt", false},
      {"C:\\other\\b.txt", "C:\\data\\*.txt", false},
      {"C:\\data\\..\\data\\b.txt", "C:\\data\\b.txt", true},
      {"C:\\data\\b.txt", "", false},
  };
  TempFolder folder;
  Archive archive;
  for (auto& c : cases) {
    CAPTURE(c.path);
    CAPTURE(c.list);
    CHECK(archive.MatchesFileList(c.path, c.list) == c.matches);
  }
  // The same path and list matched in the table, where a mask also reached into subfolders.
  archive.options.include_subdirectories = false;
  CHECK_FALSE(archive.MatchesFileList("C:\\data\\deep\\b.txt", "C:\\data\\*.txt"));
  // 1 makes case count; the default is 2.
  archive.options.filenames_case_sensitive = 1;
  CHECK_FALSE(archive.MatchesFileList("C:\\data\\a.txt", "*.TXT"));
  CHECK(archive.CheckEntryPathStaysInside("sub/x") == 0);
  // One step down and two up ends above the starting folder.
  CHECK(archive.CheckEntryPathStaysInside("sub/../../x") == ArchiveError::kLeavesFolder);
}

TEST_CASE("a folder's files are collected, but neither the archive nor what a link leads to") {
  TempFolder folder;
  // A folder whose name fits the mask, to show that folders are matched by name as well.
  std::filesystem::create_directories(folder.Host("docs/deep.txt"));
  for (const char* name : {"a.txt", "b.bin", "docs/c.txt", "docs/deep.txt/d.TXT", "all.txt"})
    WriteHostFile(folder.Host(name), "text");
  // Leads back to the top, so a walk that followed it would go round in circles. The link itself
  // is listed, with nothing below it.
  std::filesystem::create_directory_symlink(folder.Host(), folder.Host("docs/loop.txt"));
  // Another name for the archive, which has to be recognised through the link: neither again.txt
  // nor all.txt is expected.
  std::filesystem::create_symlink(folder.Host("all.txt"), folder.Host("again.txt"));

  Archive archive;
  REQUIRE(archive.SetArchiveFile(folder.Host("all.txt").c_str()) == 0);
  CHECK(archive.Walk("*.txt", folder.Host()) ==
        "a.txt docs/c.txt docs/deep.txt/ docs/deep.txt/d.TXT docs/loop.txt/ ");
  // Names are relative to the folder given, so "docs/" is gone from them.
  CHECK(archive.Walk("*.txt", "C:\\docs") == "c.txt deep.txt/ deep.txt/d.TXT loop.txt/ ");
  PackedStringList exclude;
  REQUIRE(exclude.Append(folder.Host("a.txt")) == 0);
  archive.options.include_subdirectories = false;
  // a.txt is excluded, all.txt and again.txt are the archive, and docs is passed over without
  // subfolders, which leaves one file.
  CHECK(archive.Walk("*", folder.Host(), exclude) == "b.bin ");

  archive.entries.clear();
  std::string docs = folder.Host("docs");
  // Called directly, the step puts the given prefix before the names and lists the folder itself
  // first.
  REQUIRE(archive.WalkDirectoryStep(docs, "d/", {}, true, FileInfo(docs.c_str(), 0)) == 0);
  CHECK(archive.entries ==
        std::vector<std::string>{"d/", "d/c.txt", "d/deep.txt", "d/deep.txt\\d.TXT", "d/loop.txt"});
}

TEST_CASE("files that can't be read or are being written are passed over or end the work") {
  TempFolder folder;
  Archive archive;
  bool skip = false;
  const std::string name = folder.Host("a");
  CHECK(archive.CheckFileReadable(name.c_str(), 0, &skip) == ArchiveError::kReadFailed);
  CHECK(archive.LastErrorText() == std::string("Could not open file for read."));
  // Creates the file and keeps it open for writing until close() below.
  std::ofstream writer(name);
  // An open writer doesn't matter until the check for locks is switched on.
  CHECK(archive.CheckFileReadable(name.c_str(), 0, &skip) == 0);
  CHECK_FALSE(skip);
  archive.options.check_for_file_locks = true;
  archive.options.continue_after_errors = true;
  // With continue_after_errors a locked file is no error: the call returns 0 and asks the caller
  // to skip it.
  CHECK(archive.CheckFileReadable(name.c_str(), 0, &skip) == 0);
  CHECK(skip);
  writer.close();
  CHECK(archive.CheckFileReadable(name.c_str(), 0, &skip) == 0);
  // Was true from the call before, so the check must also set it back.
  CHECK_FALSE(skip);
}

TEST_CASE("the folders above a file are made") {
  TempFolder folder;
  Archive archive;
  // What follows the last separator counts as a file name and isn't made; the path below ends in a
  // separator, so all its parts are folders.
  CHECK(archive.MakeDirectories("C:\\a\\b\\file.gz") == 0);
  CHECK(archive.MakeDirectories(folder.Host("c/d/")) == 0);
  CHECK(std::filesystem::is_directory(folder.Host("a/b")));
  CHECK_FALSE(std::filesystem::exists(folder.Host("a/b/file.gz")));
  CHECK(std::filesystem::is_directory(folder.Host("c/d")));
  WriteHostFile(folder.Host("file"), "");
  // A file is in the way of a folder. The message names the part that failed, not the whole path.
  CHECK(archive.MakeDirectories(folder.Host("file/x/")) == ArchiveError::kCannotCreateFolder);
  CHECK(archive.LastErrorText() == "Could not create directory \"" + folder.Host("file") + "\".");
}
