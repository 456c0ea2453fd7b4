// The memory drive's volume in a folder of the machine, for what its programs meet there.
#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <initializer_list>
#include <thread>

#include "mounted.h"
#include "platform/files/temp_folder.h"

// The kernel hears of changes a little later.
inline bool IsSoon(const std::function<bool()>& is_so) {
  for (int i = 0; i < 5000; ++i, usleep(1000))
    if (is_so()) return true;
  return false;
}

struct MountingPoint {
  tarn::platform::TempFolder folder;
  std::string at = folder.Host("at");
};

struct AtFolder : MountingPoint, Mounted {
  // False where the machine lets nobody mount.
  bool Mount(std::initializer_list<int> features = {}) {
    for (int feature : features) TarnConnect_TARN_Set(volume.Object(), feature, 0, 1, 0);
    std::filesystem::create_directory(at);
    std::filesystem::permissions(folder.Host(""), std::filesystem::perms::all);  // others look in, too
    const int error = volume.Mount(kProduct, at.c_str());
    if (error != 0) MESSAGE("no mount here: " << error);
    return error == 0;
  }

  // At another folder, too.
  bool MountAgain(const std::string& other) {
    std::filesystem::create_directory(other);
    constexpr int64_t kSymbolicLink = 0x10000;
    int64_t session = 0;
    return volume.Call(TARN_Method_AddMountingPoint,
                       {Address(other.c_str()), kSymbolicLink, Address(&session)}) == 0;
  }

  bool TakeAway(const std::string& folder_at) {
    int64_t session = 0;
    return volume.Call(TARN_Method_RemoveMountingPoint,
                       {-1, Address(folder_at.c_str()), 0, Address(&session)}) == 0;
  }

  // The last program's close comes a little later, and who opens the file before that gets what that one had.
  void AwaitClosed() const {
    CHECK(IsSoon([&] { return open_files == 0; }));
  }

  std::string operator/(const char* name) const { return at + "/" + name; }
};

inline std::string ReadAll(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

// What open() comes to: 0, or errno.
inline int TryOpen(const std::string& path, int flags, mode_t mode = 0) {
  const int file = open(path.c_str(), flags | O_CLOEXEC, mode);
  const int error = file < 0 ? errno : 0;
  if (file >= 0) close(file);
  return error;
}

// Runs as another user of the machine, which takes root.
template <typename Work>
void AsUser(unsigned user, Work work) {
  std::thread([&] {
    syscall(SYS_setgroups, 0, nullptr);  // of this thread alone, as libc's functions are not
    syscall(SYS_setresgid, user, user, user);
    syscall(SYS_setresuid, user, user, user);
    work();
  }).join();
}
