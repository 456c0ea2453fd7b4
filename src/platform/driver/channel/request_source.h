// Where requests come from that a worker fetches by itself, such as the kernel. A worker that read one goes on with what
// becomes of it, so that no second thread has to wake up in between.
#pragma once

namespace tarn::platform::driver {

class RequestSource {
 public:
  virtual ~RequestSource() = default;

  enum class Came { kRequest, kNothing, kEnd };
  virtual Came Receive() = 0;  // never waits; after kEnd no more will come
  virtual void Serve() = 0;    // starts the task of the one that this thread received last

  // Becomes readable when there is a request, as /dev/fuse does: one more wakes one more of those who wait for it.
  virtual int descriptor() const = 0;
};

}  // namespace tarn::platform::driver
