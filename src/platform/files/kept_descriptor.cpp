#include "platform/files/kept_descriptor.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

namespace tarn::platform {

int KeptDescriptor(int descriptor) {
  if (descriptor < 0 || descriptor > STDERR_FILENO) return descriptor;
  const int kept = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  const int error = errno;
  close(descriptor);
  errno = error;
  return kept;
}

}  // namespace tarn::platform
