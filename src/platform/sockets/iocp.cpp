#include "platform/sockets/iocp.h"

#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files/kept_descriptor.h"
#include "platform/sockets/system_sockets.h"

namespace tarn::platform {

namespace {

constexpr uint64_t kClosedTag = ~uint64_t{0};

}  // namespace

CompletionPort::CompletionPort()
    : port_(KeptDescriptor(epoll_create1(EPOLL_CLOEXEC))), closed_(KeptDescriptor(eventfd(0, EFD_CLOEXEC))) {
  epoll_event event{EPOLLIN, {.u64 = kClosedTag}};
  epoll_ctl(port_, EPOLL_CTL_ADD, closed_, &event);
}

CompletionPort::~CompletionPort() {
  close(port_);
  close(closed_);
}

int CompletionPort::Arm(SocketHandle socket, unsigned wanted, uint64_t tag) {
  epoll_event event = EpollEvent(wanted, tag);
  event.events |= EPOLLONESHOT;
  return ChangeEpoll(port_, socket, &event);
}

void CompletionPort::Remove(SocketHandle socket) {
  epoll_ctl(port_, EPOLL_CTL_DEL, Descriptor(socket), nullptr);
}

bool CompletionPort::Wait(std::vector<ReadySocket>* ready) {
  constexpr int kMostAtOnce = 16;
  epoll_event events[kMostAtOnce];
  int count;
  do {
    count = epoll_wait(port_, events, kMostAtOnce, -1);
  } while (count < 0 && errno == EINTR);
  ready->clear();
  for (int i = 0; i < count; ++i) {
    if (events[i].data.u64 == kClosedTag) return false;
    ready->push_back({events[i].data.u64, ReadinessOf(static_cast<short>(events[i].events))});
  }
  return count > 0;
}

void CompletionPort::Close() {
  if (process_ == GetCurrentProcessId()) (void)eventfd_write(closed_, 1);
}

}  // namespace tarn::platform
