// Keeps what is read and written of a file on the remote apart from its renaming and deleting, and these from each other. Who
// comes first goes first: a folder that is never at rest can be renamed, too.
//
//   const NameGate::Pass pass(gate, NameGate::kTransfer, {path});       // waits while the name changes
//
//   const NameGate::Pass pass(gate, NameGate::kChange, {from, to});     // waits until nothing at or below them is on its way
#pragma once

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

class NameGate {
 public:
  enum Purpose { kTransfer, kChange };

  class Pass {
   public:
    Pass(NameGate& gate, Purpose purpose, std::vector<std::string> paths)
        : gate_(gate), purpose_(purpose), paths_(std::move(paths)) {
      gate_.Enter(this);
    }
    ~Pass() { gate_.Leave(this); }
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

   private:
    friend NameGate;

    bool Excludes(const Pass& other) const {
      if (purpose_ == kTransfer && other.purpose_ == kTransfer) return false;
      return std::ranges::any_of(paths_, [&](const std::string& a) {
        return std::ranges::any_of(
            other.paths_, [&](const std::string& b) { return IsAtOrBelow(a, b) || IsAtOrBelow(b, a); });
      });
    }

    NameGate& gate_;
    const Purpose purpose_;
    const std::vector<std::string> paths_;
  };

 private:
  static bool IsAtOrBelow(const std::string& path, const std::string& top) {
    return path.starts_with(top) && (path.size() == top.size() || path[top.size()] == '/');
  }

  void Enter(const Pass* pass) {
    std::unique_lock lock(mutex_);
    passes_.push_back(pass);
    left_.wait(lock, [&] {
      return std::ranges::none_of(passes_.begin(), std::ranges::find(passes_, pass),
                                  [&](const Pass* earlier) { return earlier->Excludes(*pass); });
    });
  }
  void Leave(const Pass* pass) {
    const std::lock_guard lock(mutex_);
    passes_.erase(std::ranges::find(passes_, pass));
    left_.notify_all();
  }

  std::mutex mutex_;  // guards all below
  std::condition_variable left_;
  std::vector<const Pass*> passes_;  // also of those who wait; in the order in which they came
};
