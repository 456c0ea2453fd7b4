// Many sockets watched with one question. Each has a tag, by which an answer names it.
//
//   SocketSet set;
//   if (int error = set.Watch(socket, Readiness::kReadable, tag)) return error;
//   if (int error = set.Wait(200, &ready)) return error;        // ends as soon as one is ready
//
// One thread at a time. A socket has to leave the set before it is closed.
#pragma once

#include <vector>

#include "platform/sockets/sockets.h"

struct epoll_event;

namespace tarn::platform {

struct ReadySocket {
  uint64_t tag;
  unsigned ready;  // Readiness
};

class SocketSet {
 public:
  SocketSet();
  ~SocketSet();
  SocketSet(const SocketSet&) = delete;
  SocketSet& operator=(const SocketSet&) = delete;

  // What the socket is watched for from now on. A failed socket is told of as long as it is in the set.
  [[nodiscard]] int Watch(SocketHandle socket, unsigned wanted, uint64_t tag);
  void Remove(SocketHandle socket);

  // Replaces the list; an empty one when the time is over. kInterrupted when a signal came first.
  [[nodiscard]] int Wait(int milliseconds, std::vector<ReadySocket>* ready);

 private:
  int Open();

  int descriptor_ = -1;
  std::vector<epoll_event> events_;
};

}  // namespace tarn::platform
