// The cache's log: one for the process, with one level and one receiver, who raises the event `Log`.
//
//   CacheLog(LogLevel::kWarnings, "'%s' has NOT been closed due to error %d", file_id, error);
//
// Any thread may log, also under locks: the line is formatted at once, and delivered when the thread holds none (locks.h).
// What the receiver does on its thread isn't logged, or one line would make the next, for ever.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <type_traits>

#include "cache/base/operation_count.h"

namespace tarn {

struct LogLevel {
  enum : int { kNothing = 0, kErrors = 1, kWarnings = 2, kProgress = 3, kDetails = 4 };
};

int CacheLogLevel();  // kNothing at first
void SetCacheLogLevel(int level);

class CacheLogReceiver {
 public:
  virtual void OnCacheLog(int level, const char16_t* line) = 0;

  // From now on all lines come here, until another one receives.
  void Receive();
  // No more come here when it returns. For the destructor of the class that has OnCacheLog.
  void StopReceiving();

 protected:
  ~CacheLogReceiver() = default;

 private:
  friend class LogDelivery;
  OperationCount deliveries_;
};

// An argument of a line: for %s a text in UTF-16, for %d, %x or %X with flags and width a number.
struct LogValue {
  LogValue(const char16_t* in) : text(in) {}
  LogValue(const std::u16string& in) : text(in.c_str()) {}
  template <typename Number>
  requires std::is_integral_v<Number> LogValue(Number in)
      : number(static_cast<int64_t>(in)), is_long(sizeof in > sizeof(int32_t)) {}

  const char16_t* text = nullptr;
  int64_t number = 0;
  bool is_long = false;
};

void CacheLogLine(int level, const char* format, std::initializer_list<LogValue> values);

// A line of at most 1023 characters; nothing is done when the level is too high.
template <typename... Values>
void CacheLog(int level, const char* format, const Values&... values) {
  if (level <= CacheLogLevel()) CacheLogLine(level, format, {LogValue(values)...});
}

// For locks.cpp: the lines that the calling thread logged under locks.
bool HasHeldBackLog();
void DeliverHeldBackLog();

}  // namespace tarn
