// A volume whose application doesn't tell names apart by their case.
#include <sys/mman.h>

#include "at_folder.h"

namespace fs = std::filesystem;

namespace {

// With `all` also "Ä", as Windows disks do, but not all USB sticks.
void Lower(const char* name, bool all) {
  // Both letters take two bytes in UTF-8, so one can be put over the other in place. "\Ärger.LOG"
  // becomes "\ärger.log" with `all`, and "\Ärger.log" without it.
  constexpr std::string_view kUpper = "Ä", kLower = "ä";
  for (char* c = const_cast<char*>(name); *c != 0; ++c) {
    if (all && std::string_view(c).starts_with(kUpper)) kLower.copy(c, kLower.size());
    *c = static_cast<char>(std::tolower(*c));
  }
}

// What the application tells of a file's name when it is asked for one.
enum class Told { kOwnName, kAskedName, kNothing };
constexpr Told kAllWays[] = {Told::kOwnName, Told::kAskedName, Told::kNothing};

// Keeps all names in small letters.
struct AnyCase : AtFolder {
  // Tests set these to 0 and look afterwards how much the kernel had to ask for, and so what it
  // answered by itself.
  std::atomic<int> reads{0}, questions{0};
  std::atomic<bool> knows_all_letters{true};

  explicit AnyCase(Told told) {
    // The names are changed within the event. Where this returns false, the usual handler goes on
    // with the small letters, so the files have just those names on the host.
    on_event = [this, told](int32_t event_id, Event& event) {
      reads += event_id == TARN_Event_ReadFile;
      questions += event_id == TARN_Event_GetFileInfo;
      // Kept before the name is lowered below, since Told::kAskedName has to repeat the spelling
      // of who asked.
      const std::string asked = event_id == TARN_Event_GetFileInfo ? event.Text(0) : "";
      switch (event_id) {
        // A move has two names: the new one is lowered here, the old one with those of the other
        // events.
        case TARN_Event_RenameOrMoveFile:
          Lower(event.Text(TARN_RenameOrMoveFile_NewFileName), knows_all_letters);
          [[fallthrough]];
        case TARN_Event_GetFileInfo:
        case TARN_Event_EnumerateDirectory:
        case TARN_Event_IsDirectoryEmpty:
        case TARN_Event_DeleteFile:
        case TARN_Event_CreateFile:
        case TARN_Event_OpenFile:
          Lower(event.Text(0), knows_all_letters);
          break;
      }
      if (told == Told::kOwnName || event_id != TARN_Event_GetFileInfo) return false;
      // An answer has to be there before it can be changed, so the event is handled here, and
      // returning true keeps it from being handled twice.
      files.Handle(event_id, event);
      // Asked for "\Folder\FILE", kAskedName answers "FILE" although the file is called "file",
      // and kNothing leaves the name empty.
      event.SetText(TARN_GetFileInfo_RealFileName,
                    told == Told::kNothing ? "" : asked.substr(asked.rfind('\\') + 1));
      return true;
    };
  }
};

// Tells whether the kernel grants a shared mapping that can be written to. If the file can't be
// opened, mmap() fails as well and the answer is false.
bool CanBeMapped(const std::string& path) {
  const int file = open(path.c_str(), O_RDWR | O_CLOEXEC);
  void* const mapped = mmap(nullptr, 4, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  close(file);
  return mapped != MAP_FAILED && munmap(mapped, 4) == 0;
}

}  // namespace

TEST_CASE("a file is found, moved and deleted however its name is written") {
  for (Told told : kAllWays) {
    CAPTURE(static_cast<int>(told));
    AnyCase volume(told);
    if (!volume.Mount()) return;
    fs::create_directory(volume / "Folder");
    std::ofstream(volume / "folder/File") << "one";
    std::ofstream(volume / "FOLDER/file", std::ios::app) << " two";
    CHECK(ReadAll(volume / "Folder/FILE") == "one two");
    std::ofstream(volume / "Folder/file", std::ios::app) << " three";
    CHECK(ReadAll(volume / "Folder/FILE") == "one two three");
    // "one two three" has 13 bytes. A size kept for another spelling from before the last append
    // would be 7.
    CHECK(fs::file_size(volume / "FOLDER/FILE") == 13);
    std::ofstream(volume / "Folder/file") << "one two";
    CHECK(ReadAll(volume / "Folder/FILE") == "one two");
    fs::rename(volume / "folder/FILE", volume / "FOLDER/Other");
    CHECK(ReadAll(volume / "folder/other") == "one two");

    std::ifstream open_file(volume / "folder/other");
    std::error_code error;
    CHECK(fs::remove(volume / "Folder/OTHER", error));
    CHECK(error.value() == 0);
    CHECK_FALSE(fs::exists(volume / "folder/other"));
    std::string word;
    open_file >> word;
    CHECK(word == "one");
    fs::rename(volume / "FOLDER", volume / "Moved");
    open_file >> word;
    CHECK(word == "two");
    // A file that was deleted while open may still take up its folder until it is closed, and
    // remove() below takes an empty folder only.
    open_file.close();
    CHECK(fs::remove(volume / "MOVED", error));
    CHECK(fs::is_empty(volume.at));
  }
}

TEST_CASE("the kernel keeps data also where a file was found in another case") {
  for (Told told : kAllWays) {
    CAPTURE(static_cast<int>(told));
    AnyCase volume(told);
    if (!volume.Mount()) return;
    // Asked first so that the kernel may keep that the name is missing. Making the file in another
    // spelling has to undo that.
    CHECK_FALSE(fs::exists(volume / "Makefile"));
    std::ofstream(volume / "makefile") << "all:";
    CHECK(fs::exists(volume / "Makefile"));
    CHECK_FALSE(fs::exists(volume / "readme"));
    std::ofstream(volume / "README") << "text";
    CHECK(ReadAll(volume / "readme") == "text");
    CHECK(IsSoon([&] {  // with the first other spelling the kernel forgets once what it has
      // Counted anew in each try, so this passes once a whole round over three spellings costs one
      // read at most, as they then share what the kernel has.
      volume.reads = 0;
      for (const char* name : {"Makefile", "makefile", "MAKEFILE"}) {
        CHECK(ReadAll(volume / name) == "all:");
        CHECK(CanBeMapped(volume / name));
      }
      return volume.reads <= 1;
    }));
    volume.questions = 0;
    CHECK(fs::exists(volume / "makefile"));
    CHECK(volume.questions > 0);  // somebody may just have replaced it by another spelling
    CHECK(fs::remove(volume / "MAKEFILE"));
    CHECK_FALSE(fs::exists(volume / "makefile"));
    fs::rename(volume / "readme", volume / "MAKEFILE");
    CHECK(ReadAll(volume / "makefile") == "text");
    CHECK_FALSE(fs::exists(volume / "README"));
  }
}

TEST_CASE("appends through two folders all stay, also by names in different case") {
  for (Told told : kAllWays) {
    CAPTURE(static_cast<int>(told));
    AnyCase volume(told);
    const std::string other = volume.folder.Host("other");
    if (!volume.Mount()) return;
    REQUIRE(volume.MountAgain(other));
    std::ofstream first(volume / "Log", std::ios::app), second(other + "/LOG", std::ios::app);
    first << "a1 " << std::flush;
    second << "b1 " << std::flush;
    // The first program knew of 3 bytes when it last wrote. This has to go behind "b1 ", which
    // came through another folder and another spelling.
    first << "a2" << std::flush;
    for (const std::string& file : {volume / "log", other + "/Log"}) CHECK(ReadAll(file) == "a1 b1 a2");
  }
}

TEST_CASE("a file that comes beside one of the same name in another case is another") {
  AtFolder volume;
  std::atomic<bool> has_own_file{false};
  volume.on_event = [&](int32_t event_id, Event& event) {  // until it has one, "Name" leads to "name"
    const bool is_question = event_id == TARN_Event_GetFileInfo;
    if ((!is_question && event_id != TARN_Event_OpenFile) || std::string_view(event.Text(0)) != "\\Name")
      return false;
    // The three names have the same length, so they can be exchanged within the event's own text.
    std::strcpy(const_cast<char*>(event.Text(0)), has_own_file ? "\\next" : "\\name");
    volume.files.Handle(event_id, event);
    // The answer is "Name" whichever file is behind it, so the name alone doesn't tell the volume
    // that it is another file after has_own_file is set.
    if (is_question) event.SetText(TARN_GetFileInfo_RealFileName, "Name");
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "name") << "old";
  std::ofstream(volume / "next") << "another";
  for (int i = 0; i < 2; ++i) CHECK(ReadAll(volume / "Name") == "old");
  has_own_file = true;
  CHECK(ReadAll(volume / "Name") == "another");
  CHECK(ReadAll(volume / "name") == "old");
}

// Whether what one program writes another one reads that has the file open by another spelling.
static bool AreOneFile(const std::string& one, const std::string& other) {
  const int reader = open(one.c_str(), O_RDONLY | O_CLOEXEC),
            writer = open(other.c_str(), O_WRONLY | O_CLOEXEC);
  char seen = 0;
  bool is_right = true;
  // The first round leaves 'a' in memory, and the second shows whether the reader still sees a
  // change then. With is_right at the end of the condition both rounds write and read, also after
  // a failure.
  for (const char byte : {'a', 'b'})  // the system keeps what it has read
    is_right =
        pwrite(writer, &byte, 1, 0) == 1 && pread(reader, &seen, 1, 0) == 1 && seen == byte && is_right;
  for (const int file : {reader, writer}) close(file);
  return is_right;
}

TEST_CASE("who looks for a file by another spelling while it is replaced waits for the new version") {
  AnyCase volume(Told::kNothing);
  std::atomic<bool> is_moving{false}, is_early{false};
  std::thread looks;
  // Setting on_event replaces what the constructor put there, so that is taken out first and
  // called at the end of the new handler, which needs the names in small letters too.
  const auto in_any_case = volume.on_event.Get();
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id == TARN_Event_GetFileInfo && std::string_view(event.Text(0)) == "\\doc" && is_moving)
      is_early = true;
    if (event_id == TARN_Event_RenameOrMoveFile) {
      is_moving = true;
      looks = std::thread([&] { CHECK(fs::exists(volume / "doc")); });
      // Gives the look up to 100 ms to ask for \doc while the rename is under way. A question in
      // that time is the early one that mustn't come.
      for (int i = 0; i < 100 && !is_early; ++i) usleep(1000);
      is_moving = false;
    }
    return in_any_case(event_id, event);
  };
  if (!volume.Mount()) return;
  for (const char* name : {"Doc", "next"}) std::ofstream(volume / name) << name;
  CHECK(fs::exists(volume / "doc"));  // or the system lets nobody look meanwhile
  fs::rename(volume / "next", volume / "Doc");
  if (looks.joinable()) looks.join();
  CHECK_FALSE(is_early);
}

TEST_CASE("a file is one in any case also where its creation time is that of its last change") {
  AnyCase volume(Told::kNothing);
  std::atomic<int64_t> changes{0};
  const auto in_any_case = volume.on_event.Get();
  volume.on_event = [&](int32_t event_id, Event& event) {
    const bool is_done = in_any_case(event_id, event);
    // Each answer adds a higher count, so the creation time differs from one question to the next
    // and can't serve to recognize the file.
    if (event_id == TARN_Event_GetFileInfo) event.Int64(TARN_GetFileInfo_CreationTime) += ++changes;
    return is_done;
  };
  if (!volume.Mount()) return;
  const std::pair<const char*, const char*> spellings[] = {
      {"log", "LOG"}, {"ärger.log", "Ärger.log"}, {"ä", "Ä"}};
  for (const auto& [one, other] : spellings) {
    std::ofstream(volume / one) << "text";
    CHECK_MESSAGE(AreOneFile(volume / one, volume / other), std::string(one));
  }
}

TEST_CASE("of names that some would take for one each leads to its own file") {
  AnyCase volume(Told::kNothing);
  volume.knows_all_letters = false;
  if (!volume.Mount()) return;
  std::ofstream(volume / "ärger") << "one";
  // Here the application tells the two letters apart, so it takes a link to make them one file.
  // After that is removed and the name made anew, they have to be two.
  fs::create_hard_link(volume / "ärger", volume / "Ärger");
  CHECK(AreOneFile(volume / "ärger", volume / "Ärger"));
  CHECK(fs::remove(volume / "Ärger"));
  std::ofstream(volume / "Ärger") << "two";
  CHECK_FALSE(AreOneFile(volume / "ärger", volume / "Ärger"));
  for (const auto& [one, other] : {std::pair("ärger", "äRGER"), std::pair("Ärger", "ÄRGER")})
    CHECK_MESSAGE(AreOneFile(volume / one, volume / other), std::string(one));
}

TEST_CASE("a file is found by a name that differs from its own in more than the case of letters") {
  AtFolder volume;
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_GetFileInfo || std::string_view(event.Text(0)) != "\\LONGNA~1") return false;
    // Both names have nine characters with the backslash, so the longer-looking one fits in place.
    std::strcpy(const_cast<char*>(event.Text(0)), "\\longname");
    volume.files.Handle(event_id, event);
    event.SetText(TARN_GetFileInfo_RealFileName, "longname");
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "longname") << "text";
  CHECK(ReadAll(volume / "LONGNA~1") == "text");
}

TEST_CASE("whatever an application calls its root, that is found as the root") {
  AtFolder volume;
  volume.on_event = [&](int32_t event_id, Event& event) {
    if (event_id != TARN_Event_GetFileInfo || std::string_view(event.Text(0)) != "\\") return false;
    // The usual handler isn't asked, so the answer has no more than that the root exists, is a
    // folder and is called "root".
    event.Set(TARN_GetFileInfo_FileExists, 1);
    event.Int64(TARN_GetFileInfo_Attributes) = tarn::platform::driver::FileAttributeBit::kDirectory;
    event.SetText(TARN_GetFileInfo_RealFileName, "root");
    return true;
  };
  if (!volume.Mount()) return;
  std::ofstream(volume / "file") << "text";
  CHECK(std::distance(fs::directory_iterator(volume.at), {}) == 1);
  CHECK(ReadAll(volume / "file") == "text");
  CHECK(CanBeMapped(volume / "file"));  // as when files were found in several spellings
}
