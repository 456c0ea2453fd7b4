// The names that the last renamed files had before. Any thread may call.
#pragma once

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>

class FormerNames {
 public:
  // `from` is "" for a file that the remote doesn't have.
  void Note(const std::string& path, const std::string& from) {
    constexpr size_t kMost = 64;  // who replaces a file deletes the old one soon
    const std::lock_guard lock(mutex_);
    std::erase_if(names_, [&](const Renamed& renamed) { return renamed.path == path; });
    if (!from.empty()) names_.push_back({path, from});
    if (names_.size() > kMost) names_.pop_front();
  }
  std::string Find(const std::string& path) const {  // "" for none
    const std::lock_guard lock(mutex_);
    const auto found = std::ranges::find(names_, path, &Renamed::path);
    return found != names_.end() ? found->from : "";
  }

 private:
  struct Renamed {
    std::string path, from;
  };
  mutable std::mutex mutex_;
  std::deque<Renamed> names_;
};
