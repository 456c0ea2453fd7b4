// The other side of a connection, played by a test with plain system calls, and programs that nobody here wrote.
#pragma once

#include <arpa/inet.h>
#include <doctest/doctest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <functional>
#include <string>
#include <string_view>
#include <utility>

namespace tarn::test {

// A blocking socket. What it does not get within a few seconds fails the test.
class Peer {
 public:
  Peer() = default;
  explicit Peer(int descriptor) : descriptor_(descriptor) {}
  Peer(Peer&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
  Peer& operator=(Peer&& other) noexcept {
    std::swap(descriptor_, other.descriptor_);
    return *this;
  }
  ~Peer() { Close(); }

  static Peer ConnectTo(int port) {
    Peer peer(socket(AF_INET, SOCK_STREAM, 0));
    sockaddr_in address = Loopback(port);
    REQUIRE(connect(peer.descriptor_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
    return peer;
  }

  void Send(std::string_view text) const {
    REQUIRE(send(descriptor_, text.data(), text.size(), MSG_NOSIGNAL) == static_cast<ssize_t>(text.size()));
  }

  bool HasData() const {
    pollfd request{descriptor_, POLLIN, 0};
    return poll(&request, 1, 0) > 0;
  }

  // What has arrived, up to a size; empty once the other side has closed.
  std::string Receive(size_t size = 65536) const {
    pollfd request{descriptor_, POLLIN, 0};
    REQUIRE(poll(&request, 1, 10'000) == 1);
    std::string text(size, 0);
    ssize_t received = recv(descriptor_, text.data(), size, 0);
    text.resize(received > 0 ? static_cast<size_t>(received) : 0);
    return text;
  }

  void EndData() const { shutdown(descriptor_, SHUT_WR); }
  void Reset() {
    linger at_once{1, 0};
    setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    Close();
  }
  void Close() {
    if (descriptor_ >= 0) close(std::exchange(descriptor_, -1));
  }
  int Descriptor() const { return descriptor_; }

  // At a port that was free, which is the answer.
  int BindToLoopback() const {
    sockaddr_in address = Loopback(0);
    REQUIRE(bind(descriptor_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
    socklen_t size = sizeof address;
    getsockname(descriptor_, reinterpret_cast<sockaddr*>(&address), &size);
    return ntohs(address.sin_port);
  }

  static sockaddr_in Loopback(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
  }

 private:
  int descriptor_ = -1;
};

// Listens at a port of its own.
class PeerListener {
 public:
  PeerListener() : listener_(socket(AF_INET, SOCK_STREAM, 0)) {
    port_ = listener_.BindToLoopback();
    REQUIRE(listen(listener_.Descriptor(), 16) == 0);
  }
  int Port() const { return port_; }
  int Descriptor() const { return listener_.Descriptor(); }
  Peer Accept() const {
    pollfd request{listener_.Descriptor(), POLLIN, 0};
    REQUIRE(poll(&request, 1, 10'000) == 1);
    return Peer(accept(listener_.Descriptor(), nullptr, nullptr));
  }

 private:
  Peer listener_;
  int port_ = 0;
};

// A port at which nobody listens but a program that is told of it: nobody else is given it as long as the object lives.
class KeptPort {
 public:
  KeptPort() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const int on = 1;  // the program shares it only if both say so
    setsockopt(socket_.Descriptor(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    number_ = socket_.BindToLoopback();
  }
  int Number() const { return number_; }

 private:
  Peer socket_;
  int number_ = 0;
};

// Lets events happen until something is so. It ends by itself only when that never comes.
template <typename Component>
void RunUntil(Component& component, const std::function<bool()>& done) {
  constexpr int kMostRounds = 100'000;
  for (int i = 0; i < kMostRounds && !done(); ++i)
    if constexpr (requires { component.DoEvents(); })
      component.DoEvents();
    else
      component.WaitEvents(component.WaitSlice());
  REQUIRE(done());
}

}  // namespace tarn::test
