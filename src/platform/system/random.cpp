#include "platform/system/random.h"

#include <sys/random.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <mutex>
#include <vector>

namespace tarn::platform {

namespace {

std::atomic<bool> is_scripted = false;
std::mutex script_mutex;  // guards script
std::vector<uint8_t> script;

bool ScriptedBytes(void* out, size_t count) {
  std::lock_guard lock(script_mutex);
  if (count > script.size()) return false;
  std::memcpy(out, script.data(), count);
  script.erase(script.begin(), script.begin() + static_cast<ptrdiff_t>(count));
  return true;
}

}  // namespace

bool RandomBytes(void* out, size_t count) {
  if (is_scripted) return ScriptedBytes(out, count);
  char* at = static_cast<char*>(out);
  while (count > 0) {
    ssize_t got = getrandom(at, count, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    at += got;
    count -= static_cast<size_t>(got);
  }
  return true;
}

ScriptedRandom::ScriptedRandom(std::span<const uint8_t> bytes) {
  std::lock_guard lock(script_mutex);
  script.assign(bytes.begin(), bytes.end());
  is_scripted = true;
}

ScriptedRandom::~ScriptedRandom() {
  is_scripted = false;
}

}  // namespace tarn::platform
