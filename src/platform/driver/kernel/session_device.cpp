#include "platform/driver/kernel/session_device.h"

#include <linux/fuse.h>
#include <sys/uio.h>
#include <unistd.h>

#include <utility>

#include "platform/driver/kernel/calls.h"

namespace tarn::platform::driver {

namespace {

thread_local bool answers_greeting = false;  // the next thing that this thread writes does

ssize_t Read(int device, void* request, size_t size, void*) {
  return read(device, request, size);
}

// libfuse 3.14 believes that it tells the kernel this by itself, and leaves it out.
ssize_t Write(int device, iovec* parts, int count, void*) {
  if (std::exchange(answers_greeting, false) && count == 2 && parts[1].iov_len >= sizeof(fuse_init_out))
    static_cast<fuse_init_out*>(parts[1].iov_base)->flags |= FUSE_PARALLEL_DIROPS;
  return writev(device, parts, count);
}

}  // namespace

int UseDevice(fuse_session* session, int device) {
  fuse_custom_io io = {};
  io.read = Read;
  io.writev = Write;
  return fuse_session_custom_io(session, &io, device);
}

void ServeFoldersInParallel() {
  answers_greeting = true;
}

}  // namespace tarn::platform::driver
