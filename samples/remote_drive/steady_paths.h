// Who opens or closes a file here does that in several steps, and what others have saved mustn't take its place in between: neither
// waits for long.
//
//   const SteadyPaths::Hold hold(steady, path);           // waits while the file is exchanged
//
//   const SteadyPaths::Exchange exchange(steady, path);   // one at a time for each path
//   if (!exchange.MayBegin()) return EAGAIN;
#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <string>
#include <utility>

class SteadyPaths {
 public:
  class Hold {
   public:
    Hold(SteadyPaths& steady, std::string path) : steady_(steady), path_(std::move(path)) {
      std::unique_lock lock(steady_.mutex_);
      steady_.changed_.wait(lock, [this] { return !steady_.exchanged_.contains(path_); });
      steady_.held_.insert(path_);
    }
    ~Hold() {
      const std::lock_guard lock(steady_.mutex_);
      steady_.held_.erase(steady_.held_.find(path_));
    }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;

   private:
    SteadyPaths& steady_;
    const std::string path_;
  };

  class Exchange {
   public:
    Exchange(SteadyPaths& steady, std::string path) : steady_(steady), path_(std::move(path)) {
      const std::lock_guard lock(steady_.mutex_);
      may_begin_ = !steady_.held_.contains(path_) && steady_.exchanged_.insert(path_).second;
    }
    ~Exchange() {
      if (!may_begin_) return;
      const std::lock_guard lock(steady_.mutex_);
      steady_.exchanged_.erase(path_);
      steady_.changed_.notify_all();
    }
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;
    bool MayBegin() const { return may_begin_; }

   private:
    SteadyPaths& steady_;
    const std::string path_;
    bool may_begin_ = false;
  };

 private:
  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  std::multiset<std::string> held_;
  std::set<std::string> exchanged_;
};
