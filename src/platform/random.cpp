#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>

namespace tarn::platform {

bool RandomBytes(void* out, size_t count) {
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

}  // namespace tarn::platform
