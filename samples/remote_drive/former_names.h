// The names that the last renamed and deleted files had before. Any thread may call.
#pragma once

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>

class FormerNames {
 public:
  // `from` is "" for a file that the remote doesn't have.
  void Note(const std::string& path, const std::string& from) {
    const std::lock_guard lock(mutex_);
    std::erase_if(names_, [&](const Renamed& renamed) { return renamed.path == path; });
    if (!from.empty()) names_.push_back({path, from});
    if (names_.size() > kMost) names_.pop_front();
  }
  void NoteDeleted(const std::string& path) {
    const std::lock_guard lock(mutex_);
    names_.push_back({"", path});
    if (names_.size() > kMost) names_.pop_front();
  }
  // Whether the remote has just lost the name.
  bool Has(const std::string& name) const {
    const std::lock_guard lock(mutex_);
    return std::ranges::find(names_, name, &Renamed::from) != names_.end();
  }
  std::string Find(const std::string& path) const {  // "" for none
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(names_, path, &Renamed::path);
    return found != names_.end() ? found->from : "";
  }

 private:
  static constexpr size_t kMost = 256;  // who replaces a file deletes the old one soon, or the next time

  struct Renamed {
    std::string path, from;
  };
  mutable std::mutex mutex_;
  std::deque<Renamed> names_;
};
