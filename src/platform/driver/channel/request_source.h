// Where requests come from that a worker fetches by itself, such as the kernel. A worker that read one goes on with what
// becomes of it, so that no second thread has to wake up in between.
#pragma once

namespace tarn::platform::driver {

class RequestSource {
 public:
  virtual ~RequestSource() = default;

  virtual bool Receive() = 0;  // waits for a request; false when no more will come
  virtual void Serve() = 0;    // starts the task of the one that this thread received last
  virtual void Recall() = 0;   // somebody who waits for a request comes back. Never waits itself

  // Becomes readable when there is a request.
  virtual int descriptor() const = 0;
};

}  // namespace tarn::platform::driver
