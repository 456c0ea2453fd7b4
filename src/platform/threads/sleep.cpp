#include "platform/threads/sleep.h"

#include <atomic>
#include <chrono>
#include <thread>

namespace tarn::platform {

namespace {

std::atomic<int> shorteners{0};

}  // namespace

void Sleep(uint32_t milliseconds) {
  std::chrono::microseconds pause(uint64_t{milliseconds} * 1000);
  std::this_thread::sleep_for(shorteners > 0 ? pause / 100 : pause);
}

ShortPauses::ShortPauses() {
  ++shorteners;
}
ShortPauses::~ShortPauses() {
  --shorteners;
}

}  // namespace tarn::platform
