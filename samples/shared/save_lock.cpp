#include "save_lock.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <map>
#include <mutex>
#include <thread>

#include "arriving_names.h"
#include "beneath.h"
#include "file_systems.h"
#include "now.h"

// Others wait longer than one has it: they may have seen it later than it was made, and count whole seconds.
static constexpr std::chrono::seconds kLongest{8}, kLeftAfter{11};

namespace {

std::mutex mutex;  // guards the next one
std::map<std::string, std::chrono::nanoseconds> freed;

}  // namespace

void SaveLock::NoteFreed(const std::string& name) {
  const std::lock_guard lock(mutex);
  std::erase_if(freed, [now = Now()](const auto& each) { return each.second + kLeftAfter < now; });
  freed[name] = Now();
}

bool SaveLock::IsNeededFor(const std::string& name) {
  const std::lock_guard lock(mutex);
  const auto found = freed.find(name);
  return found != freed.end() && Now() < found->second + kLeftAfter;
}

SaveLock::SaveLock(int folder, const std::string& name) : folder_(folder), lock_(ArrivingNameFor(name, 0)) {}

bool SaveLock::IsOver() const {
  return Now() >= end_;
}

int SaveLock::Take() {
  constexpr int kMostPeriods = 6;
  Release();
  int error = TakeWithin({});
  for (int i = 0; error == EEXIST && i < kMostPeriods; ++i) {
    const Version there = Look();
    error = TakeWithin(kLeftAfter);
    if (error != EEXIST) break;
    if (there != Version())
      Break(there);
    else if (Look() == Version())
      return EPERM;  // nobody has it
  }
  return error == EEXIST ? EBUSY : error;
}

int SaveLock::TakeWithin(std::chrono::nanoseconds time) {
  const auto last = Now() + time;
  while (true) {
    const auto start = Now();
    const Descriptor lock(openat(folder_, lock_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    struct stat status;
    if (lock.IsOpen()) {
      end_ = start + kLongest;
      own_ = fstat(lock.Get(), &status) == 0 ? VersionOf(status) : Version();
      return 0;
    }
    const bool is_taken = errno == EEXIST || errno == EPERM;  // SFTP has no word for it
    if (!is_taken) return errno;
    if (start >= last) return EEXIST;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

Version SaveLock::Look() const {
  struct stat status;
  return GetStatusByNewName(folder_, lock_.c_str(), &status) == 0 ? VersionOf(status) : Version();
}

// Of several who have waited for that only one moves it away, and puts back what another one has by then.
void SaveLock::Break(const Version& left) const {
  if (Look() != left) return;
  const std::string moved = RandomArrivingName();
  if (renameat(folder_, lock_.c_str(), folder_, moved.c_str()) != 0) return;
  struct stat now;
  const bool is_left =
      fstatat(folder_, moved.c_str(), &now, AT_SYMLINK_NOFOLLOW) != 0 || VersionOf(now) == left;
  if (is_left || renameat(folder_, moved.c_str(), folder_, lock_.c_str()) != 0)
    unlinkat(folder_, moved.c_str(), 0);
}

void SaveLock::Release() {
  if (end_ == std::chrono::nanoseconds()) return;
  if (!IsOver())
    unlinkat(folder_, lock_.c_str(), 0);
  else
    Break(own_);
  end_ = {};
}

int GetStatusByNewName(int folder, const char* name, struct stat* status) {
  if (HasChangeTimes(folder)) return GetStatusNow(folder, name, status);  // a link would change that
  const std::string link = RandomArrivingName();
  const bool is_linked = linkat(folder, name, folder, link.c_str(), 0) == 0;
  if (!is_linked && errno == ENOENT) return -1;
  const bool is_told = is_linked && fstatat(folder, link.c_str(), status, AT_SYMLINK_NOFOLLOW) == 0;
  if (is_linked) unlinkat(folder, link.c_str(), 0);
  return is_told ? 0 : GetStatusNow(folder, name, status);
}
