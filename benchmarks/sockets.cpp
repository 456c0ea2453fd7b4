// Our server beside the same one on libevent: both answer what they get, to one client program on this machine.
#include <event2/event.h>
#include <event2/listener.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "netlib/sockets/server/tcp_server.h"

namespace {

using Clock = std::chrono::steady_clock;

double SecondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

void Require(bool holds, const char* what) {
  if (holds) return;
  std::perror(what);
  std::exit(1);
}

sockaddr_in Loopback(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// What the other side does not take at once is kept, as an application would.
class OurEcho : public tarn::TcpServer {
 public:
  explicit OurEcho(int wait) {
    SetWaitSlice(wait);
    SetLocalHost("127.0.0.1");
    const char* result;
    for (const char* setting : {"TcpNoDelay=True", "MaxLineLength=131072"})
      (void)ConfigText(setting, &result);
    Require(SetListening(true) == 0, "our server");
    // The connection's id is the index, and the extra place lets an id equal to MaxConnections()
    // be used too.
    rests_.resize(static_cast<size_t>(MaxConnections()) + 1);
  }
  // Answers at once if nothing older waits. Otherwise the data goes behind what is kept, since
  // sending it first would change the order of the bytes.
  int FireDataIn(int id, tarn::ByteView data, bool) override {
    std::string& rest = rests_[static_cast<size_t>(id)];
    if (rest.empty() && SendOnce(id, data) == 0) return 0;
    // After an incomplete send only the tail is kept: of 65536 bytes with 40000 sent, 25536
    // remain. If older bytes were waiting, nothing was sent here and the whole block is appended.
    data = data.subspan(rest.empty() ? static_cast<size_t>(BytesSent(id)) : 0);
    rest.append(data.begin(), data.end());
    return 0;
  }
  // Sends from the front of what is kept and erases as much as was taken. What still remains waits
  // for the next such event.
  int FireReadyToSend(int id) override {
    std::string& rest = rests_[static_cast<size_t>(id)];
    if (rest.empty()) return 0;
    (void)SendOnce(id, tarn::BytesOf(rest));
    rest.erase(0, static_cast<size_t>(BytesSent(id)));
    return 0;
  }

 private:
  std::vector<std::string> rests_;
};

// Runs in the thread of Running. Storing the port tells the constructor there that the server
// listens. The end flag is looked at between calls of DoEvents, so stopping waits for the current
// call to return.
void ServeOurs(int wait, std::atomic<int>* port, std::atomic<bool>* ends) {
  OurEcho server(wait);
  *port = server.GetLocalPort();
  while (!*ends) server.DoEvents();
}

// On its plain events: its buffers read 4 KiB at once, which costs large blocks much.
struct TheirConnection {
  TheirConnection(event_base* base, evutil_socket_t own_socket) : socket(own_socket) {
    // Lambdas without captures turn into the plain function pointers that libevent wants. The
    // object itself travels as the last argument of event_new.
    auto readable = [](evutil_socket_t, short, void* self) { static_cast<TheirConnection*>(self)->Read(); };
    auto writable = [](evutil_socket_t, short, void* self) { static_cast<TheirConnection*>(self)->Write(); };
    read = event_new(base, socket, EV_READ | EV_PERSIST, readable, this);
    // Without EV_PERSIST this event fires once for each event_add. A socket is writable nearly
    // always, so a lasting event would keep the loop spinning.
    write = event_new(base, socket, EV_WRITE, writable, this);
    event_add(read, nullptr);
  }
  ~TheirConnection() {
    // The events are freed, and so taken out of the loop, before their socket is closed. Otherwise
    // the loop would still watch a number that the system may give to a new connection.
    event_free(read);
    event_free(write);
    close(socket);
  }
  void Read() {
    // Shared by the connections: one thread runs the loop, and each call is done with the buffer
    // before it returns.
    static char buffer[65536];
    ssize_t got = recv(socket, buffer, sizeof buffer, 0);
    // Zero bytes mean that the client has closed. The object is gone after this, so the function
    // must return without touching a member.
    if (got == 0 || (got < 0 && errno != EAGAIN)) return delete this;
    if (got < 0) return;
    // A failed send counts as 0 bytes sent, so the whole block is kept. If older bytes wait,
    // nothing is sent directly, which keeps the order.
    ssize_t sent = rest.empty() ? std::max<ssize_t>(send(socket, buffer, got, MSG_NOSIGNAL), 0) : 0;
    if (sent == got) return;
    rest.append(buffer + sent, static_cast<size_t>(got - sent));
    event_add(write, nullptr);
  }
  void Write() {
    ssize_t sent = send(socket, rest.data(), rest.size(), MSG_NOSIGNAL);
    if (sent > 0) rest.erase(0, static_cast<size_t>(sent));
    // The event has fired and is no longer pending, so it is added again while bytes remain.
    if (!rest.empty()) event_add(write, nullptr);
  }

  evutil_socket_t socket;
  event* read;
  event* write;
  std::string rest;
};

void ServeLibevent(int, std::atomic<int>* port, std::atomic<bool>* ends) {
  event_base* base = event_base_new();
  // Port 0 lets the system choose a free one. The getsockname below reads which it was.
  sockaddr_in address = Loopback(0);
  auto accepted = [](evconnlistener* listener, evutil_socket_t socket, sockaddr*, int, void*) {
    int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    new TheirConnection(evconnlistener_get_base(listener), socket);  // deletes itself
  };
  // The listener makes accepted sockets non-blocking unless told otherwise. Read and Write rely on
  // that: a slow client gives a short send and doesn't stop the loop.
  evconnlistener* listener =
      evconnlistener_new_bind(base, accepted, nullptr, LEV_OPT_CLOSE_ON_FREE | LEV_OPT_REUSEABLE, -1,
                              reinterpret_cast<sockaddr*>(&address), sizeof address);
  Require(listener != nullptr, "libevent's server");
  socklen_t size = sizeof address;
  getsockname(evconnlistener_get_fd(listener), reinterpret_cast<sockaddr*>(&address), &size);
  *port = ntohs(address.sin_port);
  timeval wait{0, 10'000};
  while (!*ends) {
    // Ends the dispatch after 10 ms, so the loop looks at the end flag about a hundred times a
    // second.
    event_base_loopexit(base, &wait);
    event_base_dispatch(base);
  }
  evconnlistener_free(listener);
  event_base_free(base);
}

using Serve = void(int, std::atomic<int>*, std::atomic<bool>*);

class Running {
 public:
  // A port of 0 means that the server doesn't listen yet. The constructor returns only once
  // clients can connect.
  explicit Running(Serve* serve, int wait = 20) : thread_(serve, wait, &port_, &ends_) {
    while (port_ == 0) usleep(100);
  }
  ~Running() {
    ends_ = true;
    thread_.join();
  }
  int Port() const { return port_; }
  pthread_t Thread() { return thread_.native_handle(); }

 private:
  std::atomic<int> port_ = 0;
  std::atomic<bool> ends_ = false;
  // Declared last, since members are made in this order: the port and the flag must exist before
  // the thread starts to use them.
  std::thread thread_;
};

class Clients {
 public:
  // Opens the connections one by one with blocking sockets, and watches them all through one epoll
  // set.
  Clients(int port, int count) : set_(epoll_create1(0)) {
    sockaddr_in address = Loopback(port);
    for (int i = 0; i < count; ++i) {
      int socket = ::socket(AF_INET, SOCK_STREAM, 0), on = 1;
      Require(connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0, "connect");
      setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      // The event carries the index that this socket is about to get, which is also its index in
      // missing_.
      epoll_event event{EPOLLIN, {.u64 = static_cast<uint64_t>(sockets_.size())}};
      epoll_ctl(set_, EPOLL_CTL_ADD, socket, &event);
      sockets_.push_back(socket);
    }
    missing_.resize(sockets_.size());
  }
  ~Clients() {
    for (int socket : sockets_) close(socket);
    close(set_);
  }

  // Each sends a message, and the next as soon as the whole answer is there. Messages per second.
  double MessagesPerSecond(size_t size, double seconds) {
    std::string message(size, 'x'), answer(1 << 20, 0);
    auto send_one = [&](size_t i) {
      missing_[i] = size;
      // The socket blocks, so send returns once it has taken the whole message. Anything less ends
      // the program.
      Require(send(sockets_[i], message.data(), size, MSG_NOSIGNAL) == static_cast<ssize_t>(size), "send");
    };
    long answered = 0;
    size_t waiting = sockets_.size();
    Clock::time_point start = Clock::now();
    double passed = 0;
    for (size_t i = 0; i < sockets_.size(); ++i) send_one(i);
    std::vector<epoll_event> events(1024);
    while (waiting > 0) {
      // Ten seconds without an answer count as a failure.
      int count = epoll_wait(set_, events.data(), static_cast<int>(events.size()), 10'000);
      Require(count > 0, "an answer");
      passed = SecondsSince(start);
      for (int e = 0; e < count; ++e) {
        size_t i = events[static_cast<size_t>(e)].data.u64;
        ssize_t got = recv(sockets_[i], answer.data(), answer.size(), 0);
        Require(got > 0, "recv");
        // A large answer comes in pieces: after 40000 of 65536 bytes, 25536 are missing and the
        // connection goes on waiting.
        missing_[i] -= static_cast<size_t>(got);
        if (missing_[i] > 0) continue;
        ++answered;
        // Once the time is over, a connection that has its answer gets no new message. The loop
        // ends when the last answer is complete, so no bytes are left over for the next call. With
        // seconds at 0 each connection sends exactly one message.
        passed < seconds ? send_one(i) : void(--waiting);
      }
    }
    // The time runs to the last batch of events, so answers that came after the limit are counted
    // together with the time they took.
    return static_cast<double>(answered) / passed;
  }

 private:
  int set_;
  std::vector<int> sockets_;
  std::vector<size_t> missing_;
};

// By turns, since other work on the machine comes and goes; the best of each counts.
void Compare(int connections, size_t size) {
  constexpr int kTurns = 5;
  double best[2] = {};
  Serve* servers[2] = {ServeOurs, ServeLibevent};
  for (int turn = 0; turn < kTurns; ++turn)
    for (int i = 0; i < 2; ++i) {
      // Each turn has a new server. The clients are declared after it and are therefore closed
      // before it is stopped.
      Running server(servers[i]);
      Clients clients(server.Port(), connections);
      clients.MessagesPerSecond(size, 0.1);  // until the server has accepted them all
      best[i] = std::max(best[i], clients.MessagesPerSecond(size, 0.3));
    }
  std::printf("%5d connections, %5zu bytes %12.0f /s  beside %12.0f /s  x%.2f\n", connections, size, best[0],
              best[1], best[0] / best[1]);
}

// Shows whether the server's wait slice delays an answer: the times should be read against the 1,
// 20 and 200 ms it waits.
void ShowLatency() {
  for (int wait : {1, 20, 200}) {
    Running server(ServeOurs, wait);
    Clients client(server.Port(), 1);
    std::vector<double> times;
    for (int i = 0; i < 50; ++i) {
      usleep(3000);  // the server is idle by then
      // One connection and no time limit make one exchange, so the rate turns into its duration:
      // 25000 messages per second are 40 us.
      times.push_back(1e6 / client.MessagesPerSecond(64, 0));
    }
    std::ranges::sort(times);
    // Of the 50 sorted times this is the one at index 25, a median that single outliers don't
    // move.
    std::printf("an idle server that waits %3d ms answers in %6.1f us\n", wait, times[times.size() / 2]);
  }
}

void ShowIdleCost() {
  Running server(ServeOurs, 200);
  Clients clients(server.Port(), 1000);
  // Leaves the server time to accept the connections, so that this work isn't measured.
  sleep(2);
  clockid_t clock;
  // This clock counts the processor time of the server's thread alone, so the clients in the same
  // process don't add to it.
  pthread_getcpuclockid(server.Thread(), &clock);
  timespec before, after;
  clock_gettime(clock, &before);
  sleep(2);
  clock_gettime(clock, &after);
  // The nanoseconds may go down between the readings: from 5.9 s to 6.1 s is 1000 ms - 800 ms =
  // 200 ms.
  double used = static_cast<double>(after.tv_sec - before.tv_sec) * 1e3 +
                static_cast<double>(after.tv_nsec - before.tv_nsec) / 1e6;
  // The readings are two seconds apart, so half of the difference is the cost of one second.
  std::printf("1000 silent connections cost %.2f ms of a processor's second\n", used / 2);
}

}  // namespace

int main() {
  // Both ends are in this process, so 1000 connections need more than 2000 descriptors, above the
  // usual soft limit of 1024.
  rlimit files{8192, 8192};
  setrlimit(RLIMIT_NOFILE, &files);
  for (int connections : {1, 100, 1000}) Compare(connections, 64);
  for (int connections : {1, 8}) Compare(connections, 65536);
  ShowLatency();
  ShowIdleCost();
}
