// For tests: what the library sends to the driver's devices, and codes that fail. One at a time; without it nothing is
// kept and nothing fails.
//
//   ControlLog log;
//   log.FailNext(0x242008, 1237);
//   … mount …
//   CHECK(log.Count(0x242004) == 2);
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <span>
#include <vector>

namespace tarn::platform::driver {

struct LoggedControl {
  uint32_t code;
  std::vector<uint8_t> input;
};

class ControlLog {
 public:
  ControlLog();
  ~ControlLog();
  ControlLog(const ControlLog&) = delete;
  ControlLog& operator=(const ControlLog&) = delete;

  void FailNext(uint32_t code, int error, int times = 1);
  int Count(uint32_t code) const;

 private:
  friend int LogControl(uint32_t code, std::span<const uint8_t> input);

  struct Failure {
    int error;
    int times;
  };

  mutable std::mutex mutex_;  // guards all below
  std::vector<LoggedControl> controls_;
  std::map<uint32_t, Failure> failures_;
};

int LogControl(uint32_t code, std::span<const uint8_t> input);  // the error that the code has to answer

}  // namespace tarn::platform::driver
