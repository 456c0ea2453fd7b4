// The mode in which the application's own thread serves the volume's requests. What may have to wait for an answer to one
// of them then runs beside that thread, which goes on serving until it is done.
#pragma once

#include <atomic>
#include <cstdint>

#include "netlib/base/function_ref.h"
#include "urqlib/pool.h"

namespace tarn {

class OwnerThread {
 public:
  bool IsOn() const { return id_ != 0; }
  uint32_t id() const { return id_; }
  void Set(bool on);  // the calling thread becomes the owner
  void SetPool(UrqWorkerPool* pool) { pool_ = pool; }

  // The operation's result. Without the mode it runs right here.
  int Run(FunctionRef<int()> operation);
  // Serves what is pending, for a short while. False when there is nothing that this thread could serve.
  bool Dispatch();

 private:
  std::atomic<uint32_t> id_{0};
  // Until a dispatch finds it ended. Only the owner may use it: it is there until he has seen its end.
  std::atomic<UrqWorkerPool*> pool_{nullptr};
};

}  // namespace tarn
