// The system keeps the size that a file had, also when others have saved another one, until a program asks for that: and sendfile() and
// copy_file_range() copy no more. So who opens it first is sent back once ("Stale file handle"), and the system looks at it anew before it
// lets him open it. Any thread may call.
//
//   sizes.Note(path);                                    // others have saved it
//   if (sizes.SendBack(path, program)) return -ESTALE;   // for who opens it
#pragma once

#include <sys/types.h>

#include <map>
#include <mutex>
#include <set>
#include <string>

class OlderSizes {
 public:
  void Note(const std::string& path) {
    constexpr size_t kMost = 100'000;
    const std::lock_guard lock(mutex_);
    if (sent_back_.size() >= kMost) sent_back_.clear();
    sent_back_[path].clear();
  }
  // False for who comes back from that, and for all after him.
  bool SendBack(const std::string& path, pid_t program) {
    const std::lock_guard lock(mutex_);
    const auto found = sent_back_.find(path);
    if (found == sent_back_.end()) return false;
    const bool is_back = !found->second.insert(program).second;
    if (is_back) sent_back_.erase(found);
    return !is_back;
  }

 private:
  std::mutex mutex_;
  std::map<std::string, std::set<pid_t>> sent_back_;  // who was, by path
};
