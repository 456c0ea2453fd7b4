// What lies beside a file while that is replaced has a name of ".arriving-" and 16 digits. Others who use the folder see that something is
// on its way, and whose it is.
#pragma once

#include <mutex>
#include <set>
#include <string>

bool IsArrivingName(const std::string& name);

// Of the names of one sender on this machine, told from the next by `place`, also after a kill.
std::string StartOfArriving(const std::string& place);

// One that is free. Others with such a start were left by a kill, or while the folder couldn't be reached.
class ArrivingName {
 public:
  explicit ArrivingName(const std::string& start);
  ~ArrivingName();
  ArrivingName(const ArrivingName&) = delete;
  ArrivingName& operator=(const ArrivingName&) = delete;

  const std::string& Text() const { return text_; }
  static bool IsUsed(const std::string& name);

 private:
  static inline std::mutex mutex_;  // guards the set
  static inline std::set<std::string> used_;
  const std::string text_;
};

std::string RandomArrivingName();  // two who use one disturb each other

// All who use the folder have the same for a file's name and one use of it.
std::string ArrivingNameFor(const std::string& name, size_t use);
