#include "platform/sockets/socket_set.h"

#include <sys/epoll.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <span>

#include "platform/files/kept_descriptor.h"
#include "platform/sockets/system_sockets.h"

namespace tarn::platform {

epoll_event EpollEvent(unsigned wanted, uint64_t tag) {
  epoll_event event{};
  if (wanted & Readiness::kReadable) event.events |= EPOLLIN;
  if (wanted & Readiness::kWritable) event.events |= EPOLLOUT;
  event.data.u64 = tag;
  return event;
}

int ChangeEpoll(int epoll, SocketHandle socket, epoll_event* event) {
  if (epoll_ctl(epoll, EPOLL_CTL_MOD, Descriptor(socket), event) == 0) return 0;
  if (errno != ENOENT) return SocketErrorFromErrno(errno);
  return epoll_ctl(epoll, EPOLL_CTL_ADD, Descriptor(socket), event) == 0 ? 0 : SocketErrorFromErrno(errno);
}

SocketSet::SocketSet() = default;

SocketSet::~SocketSet() {
  if (descriptor_ >= 0) close(descriptor_);
}

int SocketSet::Open() {
  if (descriptor_ < 0) descriptor_ = KeptDescriptor(epoll_create1(EPOLL_CLOEXEC));
  return descriptor_ < 0 ? SocketErrorFromErrno(errno) : 0;
}

int SocketSet::Watch(SocketHandle socket, unsigned wanted, uint64_t tag) {
  if (int error = Open()) return error;
  epoll_event event = EpollEvent(wanted, tag);
  return ChangeEpoll(descriptor_, socket, &event);
}

void SocketSet::Remove(SocketHandle socket) {
  if (descriptor_ >= 0) epoll_ctl(descriptor_, EPOLL_CTL_DEL, Descriptor(socket), nullptr);
}

int SocketSet::Wait(int milliseconds, std::vector<ReadySocket>* ready) {
  if (int error = Open()) return error;
  constexpr int kMostAtOnce = 1024;
  events_.resize(kMostAtOnce);
  int count = epoll_wait(descriptor_, events_.data(), kMostAtOnce, std::max(milliseconds, 0));
  if (count < 0) return SocketErrorFromErrno(errno);
  ready->clear();
  for (const epoll_event& event : std::span(events_).first(static_cast<size_t>(count)))
    ready->push_back({event.data.u64, ReadinessOf(static_cast<short>(event.events))});
  return 0;
}

}  // namespace tarn::platform
