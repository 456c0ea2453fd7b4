// Leaves a document as it is for who has just opened it: what others have saved takes its place once he has read and closed it, or a
// second later. Whoever opens it meanwhile gets that.
//
//   readers.Open(path);                                // the last step of opening it
//   readers.Close(path);
//
//   const Readers::Exchange exchange(readers, path);   // one at a time
//
// Nobody waits for longer here: a program may have the file open all day, and an exchange wait for the remote.
#pragma once

#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>

class Readers {
 public:
  explicit Readers(std::chrono::seconds longest = std::chrono::seconds(1)) : longest_(longest) {}

  void Open(const std::string& path) {
    std::unique_lock lock(mutex_);
    changed_.wait_for(lock, longest_, [&] { return exchanged_ != path; });
    const auto now = Clock::now();
    std::erase_if(opened_, [&](const auto& opened) { return opened.second + longest_ < now; });
    opened_[path] = now;
  }
  void Close(const std::string& path) {
    const std::lock_guard lock(mutex_);
    if (opened_.erase(path) > 0) changed_.notify_all();
  }

  class Exchange {
   public:
    Exchange(Readers& readers, const std::string& path) : readers_(readers) {
      std::unique_lock lock(readers.mutex_);
      readers.exchanged_ = path;
      const auto opened = readers.opened_.find(path);
      if (opened == readers.opened_.end()) return;
      const auto end = opened->second + readers.longest_;
      readers.changed_.wait_until(lock, end, [&] { return !readers.opened_.contains(path); });
    }
    ~Exchange() {
      const std::lock_guard lock(readers_.mutex_);
      readers_.exchanged_.clear();
      readers_.changed_.notify_all();
    }
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;

   private:
    Readers& readers_;
  };

 private:
  using Clock = std::chrono::steady_clock;

  const std::chrono::seconds longest_;
  std::mutex mutex_;  // guards all below
  std::condition_variable changed_;
  std::map<std::string, Clock::time_point> opened_;  // just now, and not closed
  std::string exchanged_;
};
