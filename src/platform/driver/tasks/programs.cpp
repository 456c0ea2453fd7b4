#include "platform/driver/tasks/programs.h"

#include <limits.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fstream>
#include <iterator>
#include <optional>
#include <sstream>
#include <string_view>

#include "platform/errors.h"
#include "platform/files/paths.h"

namespace tarn::platform::driver {

// A program goes on under its name when its file is deleted, or replaced by a newer one. The system adds a word to that.
static void RemoveMark(const std::string& link, std::string* path) {
  constexpr std::string_view kMark = " (deleted)";
  if (!path->ends_with(kMark)) return;
  struct stat file, named;
  const bool is_its_name = stat(link.c_str(), &file) == 0 && stat(path->c_str(), &named) == 0 &&
                           file.st_dev == named.st_dev && file.st_ino == named.st_ino;
  if (!is_its_name) path->resize(path->size() - kMark.size());
}

int ProgramOf(uint32_t process, std::u16string* path) {
  std::string link = "/proc/" + std::to_string(process) + "/exe";
  std::string target(PATH_MAX, '\0');
  ssize_t length = readlink(link.c_str(), target.data(), target.size());
  if (length < 0) return errno == ENOENT ? SystemError::kInvalidParameter : ErrorFromErrno(errno);
  target.resize(length);
  RemoveMark(link, &target);
  return WideFromHost(target, path);
}

bool MayBeProgram(uint32_t process, std::u16string_view file_name) {
  constexpr size_t kMostBytes = 15;
  std::ifstream file("/proc/" + std::to_string(process) + "/comm");
  std::string told;
  std::getline(file, told);
  const bool is_cut = told.size() == kMostBytes;
  std::u16string name;
  while (!told.empty() && WideFromHost(told, &name) != 0) told.pop_back();  // it may end within a letter
  return !told.empty() && (is_cut ? file_name.starts_with(name) : file_name == name);
}

// What the system tells of a thread by that name.
static std::optional<std::string> StatusOf(uint32_t thread, const std::string& name) {
  std::ifstream status("/proc/" + std::to_string(thread) + "/status");
  for (std::string line; std::getline(status, line);)
    if (line.starts_with(name + ":")) return line.substr(name.size() + 1);
  return std::nullopt;
}

// In a container with users of its own only those count that it has: everybody can make himself root of one that has him alone.
static bool HasUser(uint32_t thread, uint32_t user) {
  std::ifstream known("/proc/self/uid_map"), users("/proc/" + std::to_string(thread) + "/uid_map");
  const std::string own(std::istreambuf_iterator<char>(known), {}),
      all(std::istreambuf_iterator<char>(users), {});
  if (own == all) return true;
  std::istringstream ranges(all);
  for (uint64_t inside, first, count; ranges >> inside >> first >> count;)
    if (user >= first && user - first < count) return true;
  return false;
}

bool HasPowerOver(uint32_t user, uint32_t thread, unsigned capability) {
  const auto capabilities = StatusOf(thread, "CapEff");
  return capabilities && (std::stoull(*capabilities, nullptr, 16) >> capability & 1) && HasUser(thread, user);
}

// A number that the system tells of a process or thread, `before` others and its name; 0 for one that is gone.
static uint64_t NumberOf(uint32_t process, int before) {
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  const std::string all(std::istreambuf_iterator<char>(file), {});
  std::istringstream values(all.substr(std::min(all.rfind(')') + 1, all.size())));
  std::string value;
  for (int i = 0; i < before; ++i) values >> value;
  uint64_t number = 0;
  return values >> number ? number : 0;
}

bool IsDying(uint32_t thread) {
  constexpr uint64_t kKill = uint64_t{1} << (SIGKILL - 1);  // what any deadly signal becomes
  constexpr int kBeforeFlags = 6;
  constexpr uint64_t kIsExiting = 4;
  if ((NumberOf(thread, kBeforeFlags) & kIsExiting) != 0) return true;
  if (const auto pending = StatusOf(thread, "SigPnd")) return std::stoull(*pending, nullptr, 16) & kKill;
  // Those of other users may be hidden, and those of other containers have no number here: they live.
  return syscall(SYS_tkill, static_cast<pid_t>(thread), 0) != 0 && errno == ESRCH;
}

uint64_t StartOfProcess(uint32_t process) {
  constexpr int kBefore = 19;
  return NumberOf(process, kBefore);
}

uint32_t ProcessOfThread(uint32_t thread) {
  const auto id = static_cast<pid_t>(thread);
  const bool is_first = syscall(SYS_tgkill, id, id, 0) == 0 || errno == EPERM;
  if (is_first) return thread;  // as of most programs, without a look into files
  const auto process = StatusOf(thread, "Tgid");
  return process ? static_cast<uint32_t>(std::stoul(*process)) : 0;
}

}  // namespace tarn::platform::driver
