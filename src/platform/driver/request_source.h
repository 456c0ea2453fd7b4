// Where requests come from that a worker fetches by itself, such as the kernel. A worker that read one goes on with what
// becomes of it, so that no second thread has to wake up in between.
#pragma once

namespace tarn::platform::driver {

class RequestSource {
 public:
  virtual ~RequestSource() = default;

  // Waits for a request and starts its task. False when no more will come.
  virtual bool ServeOne() = 0;

  // Becomes readable when there is a request.
  virtual int descriptor() const = 0;
};

}  // namespace tarn::platform::driver
