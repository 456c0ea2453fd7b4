// The names that the last renamed and deleted files had before. Any thread may call.
#pragma once

#include <sys/types.h>

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>

class FormerNames {
 public:
  // `from` is "" for a deleted file, `there` the number that it has on the remote, or kOnlyHere. Of such a one only FindBackup knows.
  static constexpr ino_t kOnlyHere = ~ino_t{0};
  void Note(const std::string& path, const std::string& from, ino_t there = 0, pid_t program = 0) {
    const std::lock_guard lock(mutex_);
    std::erase_if(names_, [&](const Renamed& renamed) { return renamed.path == path; });
    if (!from.empty()) names_.push_back({path, from, there, program});
    if (names_.size() > kMost) names_.pop_front();
  }
  void NoteDeleted(const std::string& path, pid_t program) {
    const std::lock_guard lock(mutex_);
    names_.push_back({"", path, 0, program});
    if (names_.size() > kMost) names_.pop_front();
  }
  // Others have changed the remote's file: another one that they have put there never had the former name.
  void NoteChanged(const std::string& path, ino_t there) {
    const std::lock_guard lock(mutex_);
    std::erase_if(names_,
                  [&](const Renamed& renamed) { return renamed.path == path && renamed.there != there; });
  }
  // Whether the remote has just lost the name.
  bool Has(const std::string& name) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::any_of(
        names_, [&](const Renamed& renamed) { return renamed.from == name && renamed.there != kOnlyHere; });
  }
  // The one that had it last; "" for none, as the next one.
  std::string FindNewName(const std::string& from) const { return FindLast(from, false).path; }
  // The same, if this program has renamed it: what it then makes by the old name is the next version, and that one its backup.
  std::string FindBackup(const std::string& document, pid_t program) const {
    const Renamed last = FindLast(document, true);
    return last.program == program ? last.path : "";
  }
  bool IsDeletedBy(const std::string& name, pid_t program) const {
    const Renamed last = FindLast(name, false);
    return last.path.empty() && last.from == name && last.program == program;
  }
  std::string Find(const std::string& path) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(names_, path, &Renamed::path);
    return found != names_.end() && found->there != kOnlyHere ? found->from : "";
  }

 private:
  static constexpr size_t kMost = 256;  // who replaces a file deletes the old one soon, or the next time

  struct Renamed {
    std::string path, from;
    ino_t there = 0;
    pid_t program = 0;
  };
  Renamed FindLast(const std::string& from, bool or_only_here) const {
    const std::lock_guard lock(mutex_);
    const auto found = std::find_if(names_.rbegin(), names_.rend(), [&](const Renamed& renamed) {
      return renamed.from == from && (or_only_here || renamed.there != kOnlyHere);
    });
    return found != names_.rend() ? *found : Renamed{};
  }

  mutable std::mutex mutex_;
  std::deque<Renamed> names_;
};
