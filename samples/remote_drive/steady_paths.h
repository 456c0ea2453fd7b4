// Who opens or closes a file here does that in several steps, and what others have saved mustn't take its place in between: neither
// waits for long.
//
//   const SteadyPaths::Hold hold(steady, path);           // waits while the file is exchanged
//
//   const SteadyPaths::Exchange exchange(steady, path);   // one at a time for each path
//   if (!exchange.MayBegin()) return EAGAIN;
//
//   const SteadyPaths::Opening opening(steady, path);     // from before the system hears the file's size
//   …
//   if (opening.IsExchanged()) return ESTALE;             // with a Hold, at the end: that size is another version's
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

  class Opening {
   public:
    Opening(SteadyPaths& steady, std::string path) : steady_(steady), path_(std::move(path)) {
      const std::lock_guard lock(steady_.mutex_);
      steady_.opening_.insert(this);
    }
    ~Opening() {
      const std::lock_guard lock(steady_.mutex_);
      steady_.opening_.erase(this);
    }
    Opening(const Opening&) = delete;
    Opening& operator=(const Opening&) = delete;
    bool IsExchanged() const {
      const std::lock_guard lock(steady_.mutex_);
      return is_exchanged_;
    }

   private:
    friend SteadyPaths;
    SteadyPaths& steady_;
    const std::string path_;
    bool is_exchanged_ = false;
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
      for (Opening* opening : steady_.opening_) opening->is_exchanged_ |= opening->path_ == path_;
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
  std::set<Opening*> opening_;
};
