#include "platform/driver/kernel/mounted_folder.h"

#include <dirent.h>
#include <fcntl.h>
#include <poll.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstddef>
#include <cstring>
#include <fstream>
#include <locale>
#include <sstream>
#include <thread>

#include "platform/driver/kernel/helper.h"
#include "platform/error_words.h"
#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"

namespace tarn::platform::driver {

namespace {

constexpr const char* kType = "fuse.tarn";

// Only the superuser may do it without help.
bool UnmountByItself(const std::string& folder) {
  return umount2(folder.c_str(), MNT_DETACH | UMOUNT_NOFOLLOW) == 0 || errno != EPERM;
}

// Whether a volume is mounted there, of this process or another.
bool HasVolume(const std::string& folder) {
  std::ifstream mounts("/proc/self/mountinfo");
  for (std::string line; std::getline(mounts, line);) {
    std::istringstream fields(line);
    std::string skipped, place;
    fields >> skipped >> skipped >> skipped >> skipped >> place;
    for (size_t at; (at = place.find("\\040")) != place.npos;) place.replace(at, 4, " ");
    size_t type = line.find(" - ");
    if (place == folder && type != line.npos && line.compare(type + 3, std::strlen(kType), kType) == 0)
      return true;
  }
  return false;
}

// Who mounts at a folder does it alone, among all processes: of several that start at once, each would find it empty, and
// they would lie one above the other. The kernel gives the name back when its holder is gone.
class FolderTurn {
 public:
  explicit FolderTurn(const std::string& folder) {
    constexpr int kMostWaits = 500;  // somebody else may hold the name, to annoy
    struct stat status = {};
    stat(folder.c_str(), &status);
    const std::string name =
        "tarnconnect " + std::to_string(status.st_dev) + " " + std::to_string(status.st_ino);
    sockaddr_un address = {AF_UNIX, {}};
    name.copy(address.sun_path + 1, sizeof address.sun_path - 1);  // behind a zero it is no file's
    const auto length = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + name.size());
    for (int i = 0; bind(socket_, reinterpret_cast<sockaddr*>(&address), length) != 0 && i < kMostWaits; ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  ~FolderTurn() {
    if (socket_ >= 0) close(socket_);
  }
  FolderTurn(const FolderTurn&) = delete;
  FolderTurn& operator=(const FolderTurn&) = delete;

 private:
  const int socket_ = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
};

// What is mounted there, without a question to it. 0 for a folder that can't be reached: the helper may.
dev_t NumberAt(const std::string& folder) {
  struct statx status;
  if (statx(AT_FDCWD, folder.c_str(), AT_STATX_DONT_SYNC, 0, &status) != 0) return 0;
  return makedev(status.stx_dev_major, status.stx_dev_minor);
}

int CheckFolder(const std::string& folder) {
  constexpr int kMostWaits = 500;
  DIR* names = opendir(folder.c_str());
  // Its process was killed, and that one's helper frees the folder, on a busy machine after a second or two. Whoever is faster
  // has his own volume unmounted by it.
  for (int i = 0; names == nullptr && errno == ENOTCONN && i < kMostWaits; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    names = opendir(folder.c_str());
  }
  if (names == nullptr && errno == ENOTCONN) {  // it had no helper
    if (!UnmountByItself(folder)) UnmountByHelper(folder);
    names = opendir(folder.c_str());
  }
  if (names == nullptr) return errno == ENOTCONN ? int{SystemError::kBusy} : ErrorFromErrno(errno);
  int count = 0;
  while (readdir(names) != nullptr) ++count;
  closedir(names);
  constexpr int kItselfAndParent = 2;
  if (HasVolume(folder)) return SystemError::kAlreadyExists;
  return count > kItselfAndParent ? SystemError::kDirectoryNotEmpty : 0;
}

// Every user but the superuser needs the machine's permission to show others a file system of his own. A line may have
// blanks around it and a comment behind it, as fusermount3 takes it.
bool MayLetOthersIn() {
  if (geteuid() == 0) return true;
  std::ifstream settings("/etc/fuse.conf");
  for (std::string line, word, more; std::getline(settings, line);) {
    std::istringstream words(line.substr(0, line.find('#')));
    if (words >> word && word == "user_allow_other" && !(words >> more)) return true;
  }
  return false;
}

}  // namespace

int MountedFolder::Mount(const std::string& folder, Visitors visitors) {
  const FolderTurn turn(folder);
  if (int error = CheckFolder(folder)) return FailWithWords(error, folder);
  folder_ = folder;
  std::string options = "default_permissions";
  if (visitors == Visitors::kEverybody && MayLetOthersIn()) options += ",allow_other";
  int error = guard_.Start(folder);
  if (error == 0) error = MountByHelper(folder, options + ",fsname=tarnconnect,subtype=tarn", &device_);
  if (error != 0) guard_.Dismiss();
  if (error != 0 && geteuid() == 0) device_ = MountByItself(options);
  if (device_ < 0) folder_.clear();
  if (device_ >= 0) number_ = NumberAt(folder);
  if (number_ != 0) guard_.Watch(minor(number_));
  return device_ < 0 ? error : 0;
}

int MountedFolder::MountByItself(const std::string& options) {
  int device = KeptDescriptor(open("/dev/fuse", O_RDWR | O_CLOEXEC));
  struct stat status;
  if (device < 0 || stat(folder_.c_str(), &status) != 0) return -1;
  std::ostringstream all;
  all.imbue(std::locale::classic());  // the application's may group digits
  all << "fd=" << device << ",rootmode=" << std::oct << (status.st_mode & S_IFMT) << std::dec
      << ",user_id=" << getuid() << ",group_id=" << getgid() << "," << options;
  if (mount("tarnconnect", folder_.c_str(), kType, MS_NOSUID | MS_NODEV, all.str().c_str()) == 0)
    return device;
  close(device);
  return -1;
}

// Something else may be mounted there by now, while programs still use what they had open.
bool MountedFolder::IsThere() const {
  pollfd device = {device_, 0, 0};
  const bool has_gone = folder_.empty() || (poll(&device, 1, 0) == 1 && (device.revents & POLLERR));
  const dev_t there = has_gone ? 0 : NumberAt(folder_);
  return !has_gone && (there == number_ || there == 0);
}

int MountedFolder::Open() const {
  return IsThere() ? open(folder_.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC) : -1;
}

void MountedFolder::Unmount() {
  if (folder_.empty()) return;
  const bool is_done = !IsThere() || UnmountByItself(folder_);
  if (is_done)
    guard_.ForgetFolder();  // by now it could be somebody else's
  else if (!guard_.Unmount())
    UnmountByHelper(folder_);
  folder_.clear();
}

}  // namespace tarn::platform::driver
