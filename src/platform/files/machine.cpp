/*
 * Maps drive letters to folders of the host and says where a machine keeps its own state. The
 * Machine objects form a stack: the public constructor puts the new one on top, its destructor
 * brings the former one back, and with none there Current gives the process's own. HostPath goes
 * through Current to DriveFolder for a letter. VolumeFolder stands apart from the stack: it asks
 * one function for the whole process, and gives an empty string until that is set.
 */
#include "platform/files/machine.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <mutex>
#include <utility>

#include "platform/files/paths.h"

namespace tarn::platform {

std::string HomeFolder() {
  const char* home = secure_getenv("HOME");  // none in a program that has another user's rights
  if (home != nullptr && *home == '/') return home;
  const passwd* user = getpwuid(geteuid());
  return user ? user->pw_dir : "/var/lib";
}

namespace {

std::atomic<Machine*> current{nullptr};
std::atomic<Machine::VolumeFinder> volume_finder{nullptr};

int DriveIndex(char letter) {
  // Bit 0x20 makes a capital small: 'C' (0x43) becomes 'c' (0x63), which gives 2.
  int index = (letter | 0x20) - 'a';
  return index >= 0 && index < 26 ? index : -1;
}

// The user's own, as the XDG base directories have it, unless its name is no text: the library's paths don't lead there.
std::string OwnStateFolder() {
  const char* state = secure_getenv("XDG_STATE_HOME");
  std::string folder = state != nullptr && *state == '/' ? state : HomeFolder() + "/.local/state";
  std::u16string wide;
  if (WideFromHost(folder, &wide) != 0) folder = "/var/lib";
  return folder + "/tarnconnect";
}

}  // namespace

Machine::Machine() : state_folder_(OwnStateFolder()), previous_(nullptr) {
  drive_folders_[DriveIndex('C')] = "/";
}

Machine::Machine(std::string folder_of_c) : state_folder_(folder_of_c), previous_(current) {
  drive_folders_[DriveIndex('C')] = std::move(folder_of_c);
  current = this;
}

Machine::~Machine() {
  current = previous_;
}

Machine& Machine::Current() {
  // The environment is read once, when this is first built; the state folder is const from then
  // on.
  static Machine& own = *new Machine;  // never destroyed: threads may run until the process is gone
  Machine* machine = current;
  return machine ? *machine : own;
}

std::string Machine::StateFolder() const {
  return state_folder_;
}

std::string Machine::MakeStateFolder() const {
  // Each round makes one more level, /home, then /home/u, up to the full length. For a level that
  // exists mkdir fails, which is ignored.
  for (size_t end = 1; end != state_folder_.npos; ++end) {
    end = std::min(state_folder_.find('/', end), state_folder_.size());
    (void)!mkdir(state_folder_.substr(0, end).c_str(), S_IRWXU);
    if (end == state_folder_.size()) break;
  }
  return state_folder_;
}

std::u16string Machine::WindowsDirectory() const {
  const std::string c = DriveFolder('C');
  // With C: at / a state folder /home/u/s leaves home/u/s, which needs a separator in front; a
  // test's machine leaves nothing and gets C:\Windows.
  std::string inside = state_folder_.substr(state_folder_.starts_with(c) ? c.size() : 0);
  std::ranges::replace(inside, '/', '\\');
  const bool is_separated = inside.empty() || inside.starts_with('\\');
  return u"C:" + std::filesystem::path((is_separated ? "" : "\\") + inside + "\\Windows").u16string();
}

std::string Machine::DriveFolder(char letter) const {
  int index = DriveIndex(letter);
  if (index < 0) return {};
  std::shared_lock lock(mutex_);
  return drive_folders_[index];
}

void Machine::SetDriveFolder(char letter, std::string folder) {
  int index = DriveIndex(letter);
  if (index < 0) return;
  std::unique_lock lock(mutex_);
  drive_folders_[index] = std::move(folder);
}

void Machine::SetVolumeFinder(VolumeFinder find) {
  volume_finder = find;
}

std::string Machine::VolumeFolder(char letter) {
  const VolumeFinder find = volume_finder;
  return find ? find(letter) : std::string();
}

}  // namespace tarn::platform
