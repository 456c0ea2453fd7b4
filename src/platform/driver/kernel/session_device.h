// How libfuse reaches the kernel: by the device of a mounted folder.
#pragma once

struct fuse_session;

namespace tarn::platform::driver {

[[nodiscard]] int UseDevice(fuse_session* session, int device);  // the session's from then on. 0 for success

// To be called while the kernel's greeting is answered. It then asks for several names of a folder at once, and lists it
// meanwhile: an event's handler may look at its neighbours.
void ServeFoldersInParallel();

}  // namespace tarn::platform::driver
