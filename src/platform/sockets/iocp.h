// A completion port: many threads wait at it for many sockets. The one that is told of a socket reads, writes or accepts
// there, and nobody else is told of it before it is armed again.
#pragma once

#include <cstdint>
#include <vector>

#include "platform/sockets/socket_set.h"
#include "platform/system/process.h"

namespace tarn::platform {

class CompletionPort {
 public:
  CompletionPort();
  ~CompletionPort();
  CompletionPort(const CompletionPort&) = delete;
  CompletionPort& operator=(const CompletionPort&) = delete;

  [[nodiscard]] int Arm(SocketHandle socket, unsigned wanted, uint64_t tag);
  void Remove(SocketHandle socket);

  // Several that are ready at the same time go to one thread. False once the port is closed, which ends every wait.
  [[nodiscard]] bool Wait(std::vector<ReadySocket>* ready);
  void Close();  // does nothing in a forked child: its parent's threads wait here

 private:
  const uint32_t process_ = GetCurrentProcessId();
  int port_;
  int closed_;  // becomes readable for everybody
};

}  // namespace tarn::platform
