/*
 * Finds out from /proc which processes have a file open or mapped, and whether they may change it.
 * UseOf first collects the names that the file has through other mounts, then compares them with
 * the descriptors of each process, and looks at the mappings only if no descriptor has settled the
 * matter. That last look runs in a thread of its own, for which MappedBy waits a limited time.
 * Processes that end meanwhile or can't be read are passed over, so kUnseen doesn't prove that
 * nobody uses the file.
 */
#include "programs.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <future>
#include <memory>
#include <semaphore>
#include <set>
#include <sstream>
#include <thread>

#include "../shared/mounts.h"
#include "../shared/now.h"
#include "try_now.h"

namespace fs = std::filesystem;

namespace {

using Names = std::set<std::string>;

// Its folder, or one below that, may be mounted elsewhere, too.
Names NamesOf(const std::string& folder, const std::string& file) {
  Names names = {file};
  const std::vector<Mount> mounts = ReadMounts();
  const auto own = std::ranges::find(mounts.rbegin(), mounts.rend(), folder + "/", &Mount::point);
  if (own == mounts.rend()) return names;
  // With the root of a device at /mnt/ and its folder /a/ also at /srv/, the file /mnt/a/b has the
  // path /a/b on the device, and so the second name /srv/b.
  const std::string path = own->tree.path + file.substr(folder.size() + 1);
  for (const Mount& mount : mounts)
    if (mount.tree.device == own->tree.device && path.starts_with(mount.tree.path))
      names.insert(mount.point + path.substr(mount.tree.path.size()));
  return names;
}

void AddOpened(const fs::path& process, const std::string& descriptor, const std::string& opened, Use* use) {
  std::ifstream info(process / "fdinfo" / descriptor);
  // Stays so if the descriptor's details can't be read, and the check below then skips it like a
  // real O_PATH one, which can neither read nor write.
  int flags = O_PATH;
  bool is_locked = false;
  int64_t position = 0;
  for (std::string name; info >> name; std::getline(info, name)) {
    if (name == "pos:") info >> position;
    if (name == "flags:") info >> std::oct >> flags;
    is_locked = is_locked || name == "lock:";
  }
  if ((flags & O_PATH) != 0) return;
  const bool writes = (flags & O_ACCMODE) != O_RDONLY, adds = (flags & O_APPEND) != 0;
  // The constants of Access are in rising order, so the maximum keeps the strongest use found so
  // far, whichever process comes first.
  use->access = std::max(use->access, !writes ? Use::kReads : adds ? Use::kAdds : Use::kChanges);
  use->is_locked = use->is_locked || is_locked;
  use->read_to = std::min(use->read_to, position);
  if (!writes) return;
  use->process = std::stoi(process.filename());
  use->descriptor = std::stoi(descriptor);
  use->name = opened;
}

void AddMapped(const fs::path& process, const Names& names, Use::Access* access) {
  std::ifstream maps(process / "maps");
  std::string addresses, allowed, offset, device, number, name;
  while (maps >> addresses >> allowed >> offset >> device >> number && std::getline(maps, name)) {
    name.erase(0, name.find_first_not_of(' '));
    // Only a shared mapping that is writable carries changes into the file. What is written to a
    // private one, rw-p, stays with its process, so that counts as reading.
    if (names.contains(WithoutMark(name)))
      *access = std::max(*access, allowed.starts_with("rw-s") ? Use::kChanges : Use::kReads);
  }
}

void ForEachProcess(const std::function<void(const fs::path& process)>& call) {
  std::error_code failed;
  for (fs::directory_iterator at("/proc", failed), end; !failed && at != end; at.increment(failed))
    if (std::isdigit(at->path().filename().c_str()[0]) != 0) call(at->path());
}

// Many programs close a file once they have mapped it. The system makes who asks for that wait for a program that hangs, perhaps for
// ever: so a thread of its own asks, and no second one meanwhile. On a busy machine it may only take long: as long as nobody can tell,
// the file may be changed so, and would lose that to a newer version.
Use::Access MappedBy(const Names& names, std::chrono::milliseconds longest) {
  constexpr std::chrono::seconds kHangs{10};
  static std::binary_semaphore asking{1};
  static std::atomic<std::chrono::nanoseconds> asked{};
  // Somebody else's question is still running. For its first ten seconds the file counts as
  // changed; after that the thread is taken to hang, and waiting for it would block the callers
  // for good.
  if (!asking.try_acquire_for(longest)) return Now() > asked.load() + kHangs ? Use::kUnseen : Use::kChanges;
  asked = Now();
  // Shared with the thread, which may answer long after the caller has given up and returned.
  auto answer = std::make_shared<std::promise<Use::Access>>();
  std::future<Use::Access> access = answer->get_future();
  const bool is_asked = TryNow([&] {
    std::thread([names, answer] {
      Use::Access found = Use::kUnseen;
      (void)TryNow(
          [&] { ForEachProcess([&](const fs::path& process) { AddMapped(process, names, &found); }); });
      answer->set_value(found);
      asking.release();
    }).detach();
  });
  // Without a thread nobody else gives it back, and later calls would find it taken.
  if (!is_asked) asking.release();
  return is_asked && access.wait_for(longest) == std::future_status::ready ? access.get() : Use::kChanges;
}

}  // namespace

// As proc(5) numbers them; 0 without any.
static int64_t StatusOf(pid_t program, int number) {
  constexpr int kAfterName = 3;  // which is in brackets, and may hold anything
  std::ifstream file("/proc/" + std::to_string(program) + "/stat");
  std::string line, skipped;
  std::getline(file, line);
  // Behind the last bracket, since the name may hold some itself: of "7 (a) b) S 1" this leaves "S
  // 1", where S is number 3 and 1 is number 4. An empty line leaves nothing, and the value stays
  // 0.
  std::istringstream rest(line.substr(std::min(line.rfind(')') + 1, line.size())));
  for (int i = kAfterName; i < number; ++i) rest >> skipped;
  int64_t value = 0;
  rest >> value;
  return value;
}

std::chrono::nanoseconds StartOf(pid_t program) {
  constexpr int kStart = 22;
  // Multiplied before it is divided, to keep parts of a second: 250 ticks at 100 a second are 2.5
  // seconds, not 2.
  return std::chrono::nanoseconds(std::chrono::seconds(1)) * StatusOf(program, kStart) / sysconf(_SC_CLK_TCK);
}

std::vector<pid_t> WithStarters(pid_t program) {
  constexpr int kParent = 4;
  std::vector<pid_t> all;
  // Ends before process 1, and also at one that is gone, for which StatusOf gives 0.
  for (pid_t each = program; each > 1; each = static_cast<pid_t>(StatusOf(each, kParent)))
    all.push_back(each);
  return all;
}

std::string WithoutMark(std::string name) {
  constexpr std::string_view kMark = " (deleted)";
  if (name.ends_with(kMark)) name.resize(name.size() - kMark.size());
  return name;
}

Use UseOf(const std::string& folder, const std::string& file, std::chrono::milliseconds longest) {
  Use use;
  const Names names = NamesOf(folder, file);
  ForEachProcess([&](const fs::path& process) {
    std::error_code ended;  // or it is another user's
    for (fs::directory_iterator opened(process / "fd", ended), end; !ended && opened != end;
         opened.increment(ended)) {
      // It may be closed between the listing and this: then the name is empty and matches nothing.
      std::error_code closed;
      const std::string name = WithoutMark(fs::read_symlink(opened->path(), closed));
      if (names.contains(name)) AddOpened(process, opened->path().filename(), name, &use);
    }
  });
  // Nothing ranks higher, so the slower look at the mappings could add nothing to the access.
  if (use.access == Use::kChanges) return use;
  const Use::Access mapped = MappedBy(names, longest);
  // How far a program has read in a mapping can't be seen, so it counts as still at the beginning.
  // That also holds when MappedBy got no answer in time.
  if (mapped != Use::kUnseen) use.read_to = 0;
  use.access = std::max(use.access, mapped);
  return use;
}

bool HasOpen(pid_t program, const std::string& folder, const std::string& file) {
  const Names names = NamesOf(folder, file);
  std::error_code ended;
  fs::directory_iterator opened("/proc/" + std::to_string(program) + "/fd", ended);
  for (const fs::directory_iterator end; !ended && opened != end; opened.increment(ended)) {
    std::error_code closed;
    if (names.contains(WithoutMark(fs::read_symlink(opened->path(), closed)))) return true;
  }
  // Reached without a match: false if the whole list was read, true if it couldn't be opened or
  // broke off.
  return static_cast<bool>(ended);
}

bool MayChangeMapping(const std::string& folder, const std::string& file) {
  return MappedBy(NamesOf(folder, file), kLongestLook) == Use::kChanges;
}
