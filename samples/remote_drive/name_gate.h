// Keeps what is read and written of a file on the remote apart from its renaming and deleting, and these from each other.
//
//   const NameGate::Transfer transfer(gate, path);       // waits while the name changes
//
//   const NameGate::Change change(gate, {from, to});     // waits until nothing at or below the paths is on its way
#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

class NameGate {
 public:
  class Transfer {
   public:
    Transfer(NameGate& gate, std::string path) : gate_(gate), path_(std::move(path)) {
      gate_.Enter(gate_.transfers_, {path_}, [this] { return Meet({path_}, gate_.changes_); });
    }
    ~Transfer() { gate_.Leave(gate_.transfers_, {path_}); }

   private:
    NameGate& gate_;
    const std::string path_;
  };

  class Change {
   public:
    Change(NameGate& gate, std::vector<std::string> paths) : gate_(gate), paths_(std::move(paths)) {
      gate_.Enter(gate_.changes_, paths_,
                  [this] { return Meet(paths_, gate_.transfers_) || Meet(paths_, gate_.changes_); });
    }
    ~Change() { gate_.Leave(gate_.changes_, paths_); }

   private:
    NameGate& gate_;
    const std::vector<std::string> paths_;
  };

 private:
  using Paths = std::vector<std::string>;

  static bool IsAtOrBelow(const std::string& path, const std::string& top) {
    return path == top || path.starts_with(top + "/");
  }
  static bool Meet(const Paths& some, const Paths& others) {
    return std::ranges::any_of(some, [&](const std::string& a) {
      return std::ranges::any_of(
          others, [&](const std::string& b) { return IsAtOrBelow(a, b) || IsAtOrBelow(b, a); });
    });
  }
  template <typename Condition>
  void Enter(Paths& own, const Paths& paths, Condition has_to_wait) {
    std::unique_lock lock(mutex_);
    left_.wait(lock, [&] { return !has_to_wait(); });
    own.insert(own.end(), paths.begin(), paths.end());
  }
  void Leave(Paths& own, const Paths& paths) {
    const std::lock_guard lock(mutex_);
    for (const std::string& path : paths) own.erase(std::ranges::find(own, path));
    left_.notify_all();
  }

  std::mutex mutex_;  // guards all below
  std::condition_variable left_;
  Paths transfers_, changes_;
};
