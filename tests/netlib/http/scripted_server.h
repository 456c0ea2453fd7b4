// A server that answers as it was told, and writes down what it was asked. It knows no HTTP but where a request ends, which
// may be another protocol's.
#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "netlib/sockets/peer.h"

namespace tarn::test {

// Listens on a port of its own and, in one thread, takes connections one after another and gives
// the next scripted answer to each whole request. The answers form a single queue across
// connections, so how an answer ends decides whether the next goes out on the same connection or a
// new one. The test thread reads requests and counts meanwhile, which is why those are locked or
// atomic.
class ScriptedServer {
 public:
  enum class Then { kCloses, kGoesOn, kResets, kWaits };
  struct Answer {
    std::string bytes;
    Then then = Then::kGoesOn;
    // 0 sends all at once.
    size_t cut_at = 0;      // the rest is sent a little later
    bool is_early = false;  // sent as soon as the head is there
  };

  explicit ScriptedServer(std::vector<Answer> answers, bool (*is_whole)(const std::string&) = IsWhole)
      : answers_(std::move(answers)), is_whole_(is_whole), thread_([this] { Serve(); }) {}
  // The thread looks at ends_ at least every 20 milliseconds while it waits, so the join returns
  // soon even if answers are left over.
  ~ScriptedServer() {
    ends_ = true;
    thread_.join();
  }

  std::string Url(const std::string& path = "/") const {
    return "http://127.0.0.1:" + std::to_string(listener_.Port()) + path;
  }
  int Port() const { return listener_.Port(); }
  std::vector<std::string> Requests() const {
    std::lock_guard lock(mutex_);
    return requests_;
  }
  int Connections() const { return connections_; }

 private:
  static constexpr int kPatience = 20;  // milliseconds between two looks

  static bool Await(int descriptor, const std::atomic<bool>& ends) {
    // The end of a connection also counts as input, so a closing client wakes the wait too.
    pollfd request{descriptor, POLLIN, 0};
    while (!ends)
      if (poll(&request, 1, kPatience) > 0) return true;
    return false;
  }

  void Serve() {
    while (next_ < answers_.size() && Await(listener_.Descriptor(), ends_)) {
      Peer peer = listener_.Accept();
      const int on = 1;
      // Without this, the system may hold back small pieces and join the two parts of a cut
      // answer.
      setsockopt(peer.Descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      ++connections_;
      while (next_ < answers_.size() && ServeOne(peer)) {
      }
    }
  }

  static size_t BodySize(const std::string& head) {
    const size_t length = head.find("Content-Length: ");
    return length == head.npos ? 0 : std::stoul(head.substr(length + 16));
  }

  static bool IsWhole(const std::string& request) {
    const size_t end = request.find("\r\n\r\n");
    if (end == request.npos) return false;
    // When nothing is found, find returns the largest size_t, which is not below end, so one
    // comparison covers both a missing header and one inside the body.
    if (request.find("Transfer-Encoding: chunked") < end) return request.ends_with("\r\n0\r\n\r\n");
    return request.size() >= end + 4 + BodySize(request.substr(0, end));
  }

  // False when this connection has ended.
  bool ServeOne(Peer& peer) {
    std::string request, block(65536, 0);
    const bool is_early = answers_[next_].is_early;
    while (is_early ? request.find("\r\n\r\n") == request.npos : !is_whole_(request)) {
      if (!Await(peer.Descriptor(), ends_)) return false;
      const ssize_t count = recv(peer.Descriptor(), block.data(), block.size(), 0);
      if (count <= 0) return false;
      request.append(block, 0, static_cast<size_t>(count));
    }
    const Answer& answer = answers_[next_++];
    {
      // Noted before the answer goes out, so a client that has its answer finds the request in the
      // list.
      std::lock_guard lock(mutex_);
      requests_.push_back(request);
    }
    const std::string_view bytes = answer.bytes;
    const size_t cut = answer.cut_at == 0 ? bytes.size() : answer.cut_at;
    Say(peer, bytes.substr(0, cut));
    if (cut < bytes.size()) {
      // Gives the client time to read the first part alone.
      usleep(1000);
      Say(peer, bytes.substr(cut));
    }
    if (answer.then == Then::kResets) peer.Reset();
    // Holds the connection open until the client sends, closes, or the server is destroyed.
    if (answer.then == Then::kWaits) Await(peer.Descriptor(), ends_);
    return answer.then == Then::kGoesOn;
  }

  static void Say(const Peer& peer, std::string_view bytes) {
    while (!bytes.empty()) {
      const ssize_t sent = send(peer.Descriptor(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (sent <= 0) return;  // the client has heard enough
      bytes.remove_prefix(static_cast<size_t>(sent));
    }
  }

  PeerListener listener_;
  const std::vector<Answer> answers_;
  bool (*const is_whole_)(const std::string&);
  size_t next_ = 0;
  mutable std::mutex mutex_;
  std::vector<std::string> requests_;
  std::atomic<int> connections_ = 0;
  std::atomic<bool> ends_ = false;
  // Must stay the last member: the thread starts during construction and uses the members above,
  // which are initialized in this order.
  std::thread thread_;
};

}  // namespace tarn::test
