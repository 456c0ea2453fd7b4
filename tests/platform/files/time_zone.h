// The process's time zone for one test, in the form of POSIX: "CET-1CEST,M3.5.0,M10.5.0/3".
#pragma once

#include <stdlib.h>
#include <time.h>

namespace tarn::platform {

class TimeZone {
 public:
  explicit TimeZone(const char* rules) {
    setenv("TZ", rules, 1);
    tzset();
  }
  ~TimeZone() {
    unsetenv("TZ");
    tzset();
  }
  TimeZone(const TimeZone&) = delete;
  TimeZone& operator=(const TimeZone&) = delete;
};

}  // namespace tarn::platform
