// The names that the last renamed and deleted files had before. Any thread may call.
#pragma once

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>

#include "../shared/whole_files.h"

class FormerNames {
 public:
  // `from` is "" for a file that the remote doesn't have. `seen` is the version that programs here know: others may have saved it just
  // before.
  void Note(const std::string& path, const std::string& from, const Version& seen = {}) {
    const std::lock_guard lock(mutex_);
    std::erase_if(names_, [&](const Renamed& renamed) { return renamed.path == path; });
    if (!from.empty()) names_.push_back({path, from, seen});
    if (names_.size() > kMost) names_.pop_front();
  }
  void NoteDeleted(const std::string& path) {
    const std::lock_guard lock(mutex_);
    names_.push_back({"", path, {}});
    if (names_.size() > kMost) names_.pop_front();
  }
  // Whether the remote has just lost the name.
  bool Has(const std::string& name) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::find(names_, name, &Renamed::from) != names_.end();
  }
  std::string Find(const std::string& path, Version* seen = nullptr) const {  // "" for none
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(names_, path, &Renamed::path);
    if (found == names_.end()) return "";
    if (seen != nullptr) *seen = found->seen;
    return found->from;
  }
  void NoteSeen(const std::string& path, const Version& seen) {
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(names_, path, &Renamed::path);
    if (found != names_.end()) found->seen = seen;
  }

 private:
  static constexpr size_t kMost = 256;  // who replaces a file deletes the old one soon, or the next time

  struct Renamed {
    std::string path, from;
    Version seen;
  };
  mutable std::mutex mutex_;
  std::deque<Renamed> names_;
};
