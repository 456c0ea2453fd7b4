// A drive makes folders on its remote.
#include <doctest/doctest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <functional>

#include "platform/files/temp_folder.h"
#include "remote_drive/remote.h"

TEST_CASE("a folder that leads to something new on the remote is at no time more open than here") {
  namespace fs = std::filesystem;
  struct {
    const char* what;
    std::function<int(Remote&)> make;
  } cases[] = {
      {"a folder", [](Remote& remote) { return remote.MakeFolder("/private/new"); }},
      {"a file", [](Remote& remote) { return remote.Send("/private/new", 0, "text", 4); }},
      {"a moved file", [](Remote& remote) { return remote.Rename("/old", "/private/new", {}); }},
  };
  for (const auto& c : cases) {
    CAPTURE(c.what);
    tarn::platform::TempFolder place, folder;
    fs::create_directories(place.Host("names/private"));
    fs::permissions(place.Host("names/private"), fs::perms::owner_all);
    fs::create_directory(folder.Host("old"));
    Remote remote(folder.Host().c_str(), place.Host(), true, 0);
    remote.Find();
    const mode_t own = umask(0);  // as the drive has it
    CHECK(c.make(remote) == 0);
    umask(own);
    CHECK(fs::status(folder.Host("private")).permissions() == fs::perms::owner_all);
  }
}

TEST_CASE("a private file on the remote that has a new folder's name stays private") {
  tarn::platform::TempFolder place, folder;
  std::filesystem::create_directory(place.Host("names"));
  std::ofstream(folder.Host("plan")) << "secret";
  REQUIRE(chmod(folder.Host("plan").c_str(), 0600) == 0);
  Remote remote(folder.Host().c_str(), place.Host(), true, 0);
  remote.Find();
  struct stat status = {};
  status.st_mode = S_IFDIR | 0755;
  CHECK(remote.MakeFolder("/plan") == 0);
  CHECK(remote.SetAttributes("/plan", status, false) == 0);
  REQUIRE(stat(folder.Host("plan").c_str(), &status) == 0);
  CHECK((status.st_mode & ALLPERMS) == 0600);
}
