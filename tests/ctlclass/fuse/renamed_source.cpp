// Somebody renames folders in a folder drive's SOURCE, between a program's look at a path and what it does there.
#include <doctest/doctest.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <fstream>

#include "folder_drive/served_folder.h"
#include "platform/files/temp_folder.h"

namespace fs = std::filesystem;

namespace {

// Two folders of the same shape, whose files hold their folder's name. The served folder takes its
// path from the temporary one, so the members have to stay in this order.
struct Drive {
  const tarn::platform::TempFolder folder;
  const fs::path source = folder.Host("");
  ServedFolder served{source};

  Drive() {
    served.ExpectRenames();
    for (const char* name : {"public", "private"}) {
      fs::create_directories(source / name / "inner/empty");
      for (const char* file : {"file", "inner/file"}) std::ofstream(source / name / file) << name;
    }
    std::ofstream(source / "own").close();
  }

  // `result` is the number of the event's last parameter.
  int Raise(int32_t event_id, int32_t result, const char* path, const char* new_path = nullptr) {
    // Each parameter starts as the address of a zeroed room of its own, so that a handler can
    // write through it. The arrays end at FUSE_GetAttr_Result, which `result` must not exceed.
    int64_t rooms[FUSE_GetAttr_Result + 1] = {}, values[FUSE_GetAttr_Result + 1];
    int32_t lengths[FUSE_GetAttr_Result + 1] = {};
    std::ranges::transform(rooms, values, [](const int64_t& room) { return Address(&room); });
    values[0] = Address(path);
    if (new_path != nullptr) {
      values[FUSE_Rename_NewPath] = Address(new_path);
      // Flags are a plain number; without this line the room's address would be taken for them.
      values[FUSE_Rename_Flags] = 0;
    }
    served.Handle(event_id, Event(result + 1, values, lengths));
    return static_cast<int>(values[result]);
  }
  int Look(const char* path) { return Raise(FUSE_Event_GetAttr, FUSE_GetAttr_Result, path); }
  int Open(const char* path) { return Raise(FUSE_Event_Open, FUSE_Open_Result, path); }

  // One text for the whole tree, to compare before and after. It holds paths only, not what is in
  // the files.
  std::string Names() const {
    std::string names;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(source))
      names += entry.path().string() + '\n';
    return names;
  }
};

}  // namespace

TEST_CASE("who was let in to a folder does nothing in the one that has its name by now") {
  Drive drive;
  // These looks tie the three paths to the folders that are there now, before the names change
  // hands.
  for (const char* path : {"/own", "/public", "/public/file"}) REQUIRE(drive.Look(path) == 0);
  fs::rename(drive.source / "public", drive.source / "old");
  fs::rename(drive.source / "private", drive.source / "public");
  for (const char* path : {"/public/inner", "/public/inner/file", "/public/inner/empty"})
    REQUIRE(drive.Look(path) == 0);  // told of, but in the wrong folder
  // Taken after the exchange, as the state that none of the refused changes may alter.
  const std::string names = drive.Names();
  const struct {
    std::string what;
    int32_t event_id, result;
    const char *path, *new_path;
  } cases[] = {
      {"open", FUSE_Event_Open, FUSE_Open_Result, "/public/file", nullptr},
      {"open below", FUSE_Event_Open, FUSE_Open_Result, "/public/inner/file", nullptr},
      {"create", FUSE_Event_Create, FUSE_Create_Result, "/public/new", nullptr},
      {"make a folder", FUSE_Event_MkDir, FUSE_MkDir_Result, "/public/inner/new", nullptr},
      {"list", FUSE_Event_ReadDir, FUSE_ReadDir_Result, "/public", nullptr},
      {"delete", FUSE_Event_Unlink, FUSE_Unlink_Result, "/public/file", nullptr},
      {"delete a folder", FUSE_Event_RmDir, FUSE_RmDir_Result, "/public/inner/empty", nullptr},
      {"move out", FUSE_Event_Rename, FUSE_Rename_Result, "/public/file", "/new"},
      {"move in", FUSE_Event_Rename, FUSE_Rename_Result, "/own", "/public/new"},
      {"set permissions", FUSE_Event_Chmod, FUSE_Chmod_Result, "/public", nullptr},
      {"set the owner", FUSE_Event_Chown, FUSE_Chown_Result, "/public/file", nullptr},
      {"set times", FUSE_Event_UTime, FUSE_UTime_Result, "/public/file", nullptr},
  };
  // The cases can share one drive because each must fail and leave the tree as it was. A move is
  // refused for its source's folder as well as for its target's.
  for (const auto& c : cases) {
    CAPTURE(c.what);
    CHECK(drive.Raise(c.event_id, c.result, c.path, c.new_path) == -ESTALE);
    CHECK(drive.Names() == names);
  }
  // Looking again ties the names to the present folders, after which the open that was refused
  // above succeeds.
  for (const char* path : {"/public", "/public/file"}) REQUIRE(drive.Look(path) == 0);
  CHECK(drive.Open("/public/file") == 0);
}

TEST_CASE("what programs rename or make anew themselves they go on using") {
  Drive drive;
  REQUIRE(drive.Look("/public/inner/empty") == 0);
  // The removal came through the drive, so what was known of this path ends with it, and a folder
  // made there in the source is taken as it is, without another look.
  REQUIRE(drive.Raise(FUSE_Event_RmDir, FUSE_RmDir_Result, "/public/inner/empty") == 0);
  fs::create_directory(drive.source / "public/inner/empty");
  std::ofstream(drive.source / "public/inner/empty/file").close();
  CHECK(drive.Open("/public/inner/empty/file") == 0);
  for (const char* path : {"/public", "/public/inner", "/private", "/private/inner"})
    REQUIRE(drive.Look(path) == 0);
  fs::remove_all(drive.source / "private");
  // What was known of "/public" has to move along to "/private" and take the place of what was
  // known of the removed folder. Otherwise the open below would be held against a folder that is
  // gone.
  REQUIRE(drive.Raise(FUSE_Event_Rename, FUSE_Rename_Result, "/public", "/private") == 0);
  CHECK(drive.Open("/private/inner/file") == 0);
}
