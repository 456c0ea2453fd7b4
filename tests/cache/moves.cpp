// A drive on a remote renames its files here.
#include "remote_drive/moves.h"

#include <sys/resource.h>

#include <cerrno>
#include <csignal>
#include <fstream>
#include <functional>

#include "cache/program.h"
#include "remote_drive/drive.h"

using namespace tarn::test;

namespace {

// Answers each event with 0, whatever its parameters, for tests that need nothing from a backend.
constexpr auto kNoEvents = [](auto...) { return 0; };

// Files can't grow meanwhile.
class FullDisk {
 public:
  FullDisk() {
    // Growing a file beyond the limit raises this signal, which would end the process. Ignored, it
    // leaves the write to fail with an error that the code has to handle.
    std::signal(SIGXFSZ, SIG_IGN);
    REQUIRE(getrlimit(RLIMIT_FSIZE, &old_) == 0);
    // Only the soft limit drops to zero. The hard one stays, as without it an ordinary process
    // couldn't raise the limit again in the destructor.
    const rlimit none{0, old_.rlim_max};
    REQUIRE(setrlimit(RLIMIT_FSIZE, &none) == 0);
  }
  ~FullDisk() { setrlimit(RLIMIT_FSIZE, &old_); }

 private:
  rlimit old_ = {};
};

// Overwrites from the start and doesn't shorten the file, which must exist already. Each
// successful Open has its Close.
void Write(LocalFiles& files, const std::string& path, const std::string& text) {
  REQUIRE(files.Open(path) == 0);
  REQUIRE(files.cache().WriteFile(path, 0, text.data(), static_cast<int32_t>(text.size())) == "");
  files.Close(path);
}

// The length comes from Look and the bytes from the cache, so a disagreement between the two shows
// up here.
std::string ReadAll(LocalFiles& files, const std::string& path) {
  struct stat status = {};
  REQUIRE(files.Look(path, &status) == 0);
  REQUIRE(files.Open(path) == 0);
  std::string text(static_cast<size_t>(status.st_size), '?');
  CHECK(files.cache().ReadFile(path, 0, text.data(), static_cast<int32_t>(text.size())) == "");
  files.Close(path);
  return text;
}

// A drive from its start to its end.
void RunDrive(
    const tarn::platform::TempFolder& remote_folder, const tarn::platform::TempFolder& place,
    const std::function<void()>& meanwhile = [] {}) {
  Remote remote(remote_folder.Host().c_str(), place.Host(), false, 0);
  RemoteDrive drive(remote, place.Host(), "");
  REQUIRE(drive.Open() == "");
  // Runs after the drive has started and before it looks at the remote again, so a test can change
  // the remote in between.
  meanwhile();
  drive.KeepInTouch();
  REQUIRE(drive.Close() == "");
}

}  // namespace

TEST_CASE("a file that takes a folder's name has its own size") {
  tarn::platform::TempFolder place;
  std::filesystem::create_directories(place.Host("names/letter"));
  LocalFiles files(place.Host(), kNoEvents, 0);
  REQUIRE(files.Start(false) == "");
  // The refused open must leave nothing behind under this name, or the file that takes it next
  // would get a wrong size instead of 4.
  CHECK(files.Open("/letter") == EISDIR);  // who had a file of that name in hand
  std::filesystem::remove(place.Host("names/letter"));
  std::ofstream(place.Host("names/letter")) << "text";
  int64_t size = 0;
  REQUIRE(files.Open("/letter") == 0);
  CHECK(files.cache().GetSize("/letter", &size) == "");
  CHECK(size == 4);
  files.Close("/letter");
  CHECK(files.cache().Close() == "");
}

TEST_CASE("a file whose id finds no room to follow its name is nobody else's until it does") {
  const std::string old_path = "/old", path = "/new", text = "text";
  tarn::platform::TempFolder place;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(place.Host("names/old")) << text;
  LocalFiles files(place.Host(), kNoEvents, 0);
  REQUIRE(files.Start(false) == "");
  Write(files, old_path, text);
  // A move has three steps: Begin notes what is planned, the names are renamed, and End completes
  // it for the cache. The tests below stop in between to imitate a kill.
  Move move(files, old_path, path);
  REQUIRE(move.Begin() == 0);
  REQUIRE(files.names().Rename(old_path, path) == 0);
  {
    // No file can grow now, so the move can't be completed on disk. The changes must be found
    // under the new name nevertheless.
    const FullDisk full;
    move.End(true);
    CHECK(files.HasChanges(path));
    CHECK(files.Open(path) == 0);  // as the system does before it deletes one
    files.Close(path);
    struct stat other = {};
    other.st_mode = S_IFREG;
    // The old name still belongs to the moved file's id. A new file there would share its bytes,
    // so it is refused until there is room.
    CHECK(files.Add(old_path, other) == ENOSPC);
  }
  // The limit is lifted, and the file must have kept its text through the failed attempt.
  CHECK(ReadAll(files, path) == text);
  CHECK(files.HasChanges(path));
  REQUIRE(Move(files, path, old_path).Begin() == 0);
  files.NoteLate({"//" + path + "//" + old_path, path, old_path});
  CHECK(files.NoteReplaced(path, "name") == 0);
  CHECK(files.ReplacedName(path) == "name");  // or it would be deleted, not get that back
  files.Delete(path);
  // The failed move and the one begun afterwards must not leave a second entry in the cache under
  // either name.
  std::vector<std::string> left;
  CHECK(files.cache().ListFiles(0, &left) == "");
  CHECK(left.empty());
  CHECK(files.cache().Close() == "");
}

TEST_CASE("a file that was killed on its way to a hidden name has its own again once the remote is back") {
  const std::string path = "/letter", hidden = "/.tarn-replaced-0123456789abcdef";
  tarn::platform::TempFolder place, folder;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(folder.Host("letter")) << "text";
  // A first complete run, so that the file is known here before the move is interrupted.
  RunDrive(folder, place);
  {
    LocalFiles files(place.Host(), kNoEvents, 0);
    REQUIRE(files.Start(false) == "");
    REQUIRE(files.Open(path) == 0);
    files.Close(path);
    // Begun but neither renamed here nor ended: this is the state that a kill leaves behind.
    REQUIRE(Move(files, path, hidden).Begin() == 0);
    REQUIRE(files.cache().Close() == "");
  }
  // On the remote the rename did take place, so the two sides now disagree about the name.
  std::filesystem::rename(folder.Host("letter"), folder.Host(hidden.substr(1)));
  // While this file exists the remote counts as away. The first run below is entirely without it,
  // the second sees it come back, and the third starts with it.
  std::ofstream(folder.Host(".offline"));
  RunDrive(folder, place);
  RunDrive(folder, place, [&] { std::filesystem::remove(folder.Host(".offline")); });
  RunDrive(folder, place);
  // The hidden name must have been undone on both sides, not just on one.
  for (const std::string& side : {folder.Host("letter"), place.Host("names/letter")}) {
    CAPTURE(side);
    CHECK(std::filesystem::exists(side));
  }
}

TEST_CASE("a file that was killed on its way to the name of another one has only that") {
  tarn::platform::TempFolder place, folder;
  std::filesystem::create_directory(place.Host("names"));
  for (const char* name : {"letter", "other"}) std::ofstream(folder.Host(name)) << name;
  RunDrive(folder, place);
  {
    LocalFiles files(place.Host(), kNoEvents, 0);
    REQUIRE(files.Start(false) == "");
    REQUIRE(files.Open("/letter") == 0);
    files.Close("/letter");
    REQUIRE(Move(files, "/letter", "/other").Begin() == 0);
    REQUIRE(files.cache().Close() == "");
  }
  // Puts one file under both names on the remote, as if the kill came after the target was
  // replaced but before the old name was gone.
  std::filesystem::remove(folder.Host("other"));
  std::filesystem::create_hard_link(folder.Host("letter"), folder.Host("other"));
  RunDrive(folder, place);
  for (const std::string& side : {folder.Host(), place.Host("names")}) {
    CAPTURE(side);
    // The old name must not survive as a second copy, neither on the remote nor here.
    CHECK_FALSE(std::filesystem::exists(side + "/letter"));
    CHECK(std::filesystem::exists(side + "/other"));
  }
}

TEST_CASE("a folder that was killed on its way to another name has all its files, also one just opened") {
  // The remote has the new folder in both cases, but the old one only in the second. That decides
  // below where the files are expected.
  for (const bool knows_old_name : {false, true}) {
    CAPTURE(knows_old_name);
    tarn::platform::TempFolder place, folder;
    std::filesystem::create_directory(place.Host("names"));
    std::filesystem::create_directory(folder.Host("new"));
    if (knows_old_name) std::filesystem::create_directory(folder.Host("old"));
    RunDrive(folder, place);
    // Made here after the drive has ended, so the remote doesn't know these files and only this
    // side can supply them.
    std::filesystem::create_directory(place.Host("names/old"));
    for (const char* name : {"names/old/moving", "names/old/still"})
      std::ofstream(place.Host(name)) << "text";
    {
      LocalFiles files(place.Host(), kNoEvents, 0);
      REQUIRE(files.Start(false) == "");
      // This file has changes before the move begins and is opened and saved during it. The other
      // one is changed only after Begin, so the move can't have known of that.
      Write(files, "/old/moving", "mine");
      REQUIRE(Move(files, "/old", "/new").Begin() == 0);
      REQUIRE(files.Open("/old/moving") == 0);
      REQUIRE(files.Save("/old/moving") == 0);
      Write(files, "/old/still", "mine");
      REQUIRE(files.cache().Close() == "");
    }
    RunDrive(folder, place);
    LocalFiles files(place.Host(), kNoEvents, 0);
    REQUIRE(files.Start(false) == "");
    // If the remote still has the old folder, the files stay there, otherwise they follow to the
    // new one. Their changes must survive either way.
    const std::string name = knows_old_name ? "/old" : "/new";
    for (const char* file : {"/moving", "/still"}) CHECK(ReadAll(files, name + file) == "mine");
    CHECK(files.cache().Close() == "");
  }
}

TEST_CASE("a file keeps its bytes when another one takes its old name at once") {
  tarn::platform::TempFolder place;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(place.Host("names/old")) << "text";
  LocalFiles files(place.Host(), kNoEvents, 0);
  REQUIRE(files.Start(false) == "");
  Write(files, "/old", "mine");
  Move move(files, "/old", "/new");
  REQUIRE(move.Begin() == 0);
  REQUIRE(files.names().Rename("/old", "/new") == 0);
  // The old name is taken again before the move ends. End must still give the bytes to the new
  // name, and not leave them to this empty file.
  std::ofstream(place.Host("names/old"));
  move.End(true);
  CHECK(ReadAll(files, "/new") == "mine");
  CHECK(files.cache().Close() == "");
}

TEST_CASE("after a power cut a file that only the cache has still has a name") {
  const std::string path = "/folder/renamed";
  for (const bool was_cut : {true, false}) {
    CAPTURE(was_cut);
    tarn::platform::TempFolder place, folder;
    std::filesystem::create_directory(place.Host("names"));
    RunDrive(folder, place);
    std::filesystem::create_directory(place.Host("names/folder"));
    std::ofstream(place.Host("names") + path) << "text";
    {
      LocalFiles files(place.Host(), kNoEvents, 0);
      REQUIRE(files.Start(false) == "");
      Write(files, path, "mine");
      REQUIRE(files.cache().Close() == "");
    }
    // The cache still has the changed bytes, but their name is gone. Whether that was a deletion
    // or a loss can't be seen from the folder itself.
    std::filesystem::remove(place.Host("names") +
                            path);  // by the cut, or by who is just deleting it when the drive is killed
    // Different contents here make it look as if the machine had started anew since the last run,
    // so the missing name isn't taken for a deletion.
    if (was_cut) std::ofstream(place.Host("machine")) << "another start";
    RunDrive(folder, place);
    LocalFiles files(place.Host(), kNoEvents, 0);
    REQUIRE(files.Start(false) == "");
    // After a cut the name must be back, and the next line reads its bytes. Without one the file
    // was deleted, and must stay so.
    CHECK(files.Lacks(path) != was_cut);
    if (was_cut) CHECK(ReadAll(files, path) == "mine");
    CHECK(files.cache().Close() == "");
  }
}

TEST_CASE(
    "a file that was only changed lacks what the remote no longer has, and a new one in its place nothing") {
  tarn::platform::TempFolder place;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(place.Host("names/film")) << std::string(3 << 20, 'f');
  const auto has_none = [](int64_t, int32_t event_id, int32_t count, int64_t* values, int32_t* lengths) {
    // Each attempt to fetch bytes fails, so the cache can only have what was written here.
    if (event_id == TarnCache_Event_ReadData) Event(count, values, lengths).Answer(TarnCache_Result_Failed);
    return 0;
  };
  LocalFiles files(place.Host(), has_none, 0);
  REQUIRE(files.Start(false) == "");
  // Changes 7 of 3145728 bytes. The others can't be fetched, so the file is incomplete.
  Write(files, "/film", "changed");
  CHECK_FALSE(files.HasAll("/film"));
  // Now all bytes come from here, and nothing of the old file is needed any more.
  Write(files, "/film", std::string(3 << 20, 'n'));
  CHECK(files.HasAll("/film"));
  CHECK(files.cache().Close() == "");
}
