// The road to a KDC that answers too late, in bits, or not at all, and others who answer in its place.

#include <doctest/doctest.h>

#include <thread>

#include "netlib/base/bytes/endian.h"
#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/test_kdc.h"
#include "netlib/sockets/errors.h"
#include "netlib/sockets/peer.h"
#include "platform/clock/times.h"

using namespace tarn;
using platform::ManualClock;
using test::Peer;
using test::PeerListener;
using test::TestKdc;

namespace {

constexpr int kTimeout = 60;

struct Client : KerberosClient {
  Client(int port, bool uses_tcp) {
    const char* result = "";
    REQUIRE(SetRemoteHost("127.0.0.1") == 0);
    REQUIRE(SetRemotePort(port) == 0);
    REQUIRE(SetUseTcp(uses_tcp) == 0);
    REQUIRE(SetPassword(TestKdc::kPassword) == 0);
    REQUIRE(ConfigText("EncryptionTypes=rc4-hmac,aes256-cts-hmac-sha1-96", &result) == 0);
    SetUser("ann@TEST");
    SetSpn("HTTP/localhost");
  }
};

std::string Framed(const std::string& message) {
  char length[4];
  StoreBig(length, static_cast<uint32_t>(message.size()));
  return std::string(length, sizeof length) + message;
}

std::string ReceiveRequest(const Peer& peer) {
  constexpr size_t kLength = 4;
  std::string received;
  while (received.size() < kLength || received.size() < kLength + LoadBig<uint32_t>(received.data()))
    received += peer.Receive();
  return received.substr(kLength);
}

}  // namespace

TEST_CASE("answers over TCP that never become one") {
  const struct {
    const char* what;
    void (*serve)(const PeerListener&, ManualClock&);
    int code;
    const char* text;
  } cases[] = {
      {"silence",
       [](const PeerListener& listener, ManualClock& clock) {
         const Peer peer = listener.Accept();
         ReceiveRequest(peer);
         clock.Advance((kTimeout + 1) * 1000);
         peer.Receive();  // until the client has gone
       },
       SocketResult::kWaitInterrupted, "Timeout."},
      {"a byte now and then",
       [](const PeerListener& listener, ManualClock& clock) {
         const Peer peer = listener.Accept();
         ReceiveRequest(peer);
         for (char byte : Framed(std::string(100, 'x')).substr(0, 14)) {
           send(peer.Descriptor(), &byte, 1, MSG_NOSIGNAL);  // the client leaves in between
           clock.Advance(kTimeout * 1000 / 10);
           usleep(1000);
         }
         peer.Receive();  // or now, if it was slow
       },
       SocketResult::kWaitInterrupted, "Timeout."},
      {"a connection that ends again and again",
       [](const PeerListener& listener, ManualClock&) {
         for (int i = 0; i < 2; ++i) ReceiveRequest(listener.Accept());
       },
       SocketResult::kWaitInterrupted, "Peer disconnected"},
      {"a length of 4 GiB",
       [](const PeerListener& listener, ManualClock&) {
         const Peer peer = listener.Accept();
         ReceiveRequest(peer);
         peer.Send("\xFF\xFF\xFF\xFF....");
         peer.Receive();
       },
       KerberosError::kBadReply, "Error response"},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.what));
    ManualClock clock(platform::GetSystemTimeAsFileTime(), 1'000'000);
    PeerListener listener;
    std::thread kdc([&] { c.serve(listener, clock); });
    {
      Client client(listener.Port(), true);
      CHECK(client.Authenticate() == c.code);
      CHECK(client.LastErrorText() == std::string(c.text));
    }
    kdc.join();
  }
}

TEST_CASE("a login ends when nobody waits for it any more") {
  const PeerListener silent;
  Client client(silent.Port(), true);
  int rounds = 3;
  client.SetGoesOn([&] { return rounds-- > 0; });
  client.SetMaxAuthRetryCount(100);
  CHECK(client.AuthenticateWithRetries() == SocketResult::kWaitInterrupted);
  CHECK(rounds > -10);  // nor does another one begin
  CHECK(client.LastErrorText() == std::string("Interrupted."));
}

TEST_CASE("a connection serves until it ends, and answers come in any pieces") {
  PeerListener listener;
  int connections = 0;
  std::thread server([&] {
    TestKdc kdc;
    for (int logins : {2, 1}) {
      const Peer peer = listener.Accept();
      ++connections;
      for (int i = 0; i < 2 * logins; ++i) {
        const std::string reply = Framed(kdc.Answer(BytesOf(ReceiveRequest(peer))));
        const std::string_view pieces[] = {
            {reply.data(), 1}, {&reply[1], 10}, std::string_view(reply).substr(11)};
        for (std::string_view piece : pieces) {
          peer.Send(piece);
          usleep(1000);
        }
      }
    }
  });
  Client client(listener.Port(), true);
  for (int i = 0; i < 3; ++i) CHECK(client.Authenticate() == 0);
  server.join();
  CHECK(connections == 2);
}

TEST_CASE("a late answer doesn't pass for the next one") {
  ManualClock clock(platform::GetSystemTimeAsFileTime(), 1'000'000);
  PeerListener listener;
  std::thread server([&] {
    TestKdc kdc;
    const Peer first = listener.Accept();
    const std::string late = Framed(kdc.Answer(BytesOf(ReceiveRequest(first))));
    clock.Advance((kTimeout + 1) * 1000);
    const Peer second = listener.Accept();
    send(first.Descriptor(), late.data(), late.size(), MSG_NOSIGNAL);
    for (int i = 0; i < 2; ++i) second.Send(Framed(kdc.Answer(BytesOf(ReceiveRequest(second)))));
  });
  Client client(listener.Port(), true);
  CHECK(client.Authenticate() == SocketResult::kWaitInterrupted);
  CHECK(client.Authenticate() == 0);
  server.join();
}

TEST_CASE("datagrams: only the KDC's count, and only in time") {
  ManualClock clock(platform::GetSystemTimeAsFileTime(), 1'000'000);
  sockaddr_in address = Peer::Loopback(0), client_address{}, intruder_address = Peer::Loopback(0);
  socklen_t size = sizeof address;
  const Peer kdc_socket(socket(AF_INET, SOCK_DGRAM, 0)), intruder(socket(AF_INET, SOCK_DGRAM, 0));
  REQUIRE(bind(kdc_socket.Descriptor(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0);
  REQUIRE(bind(intruder.Descriptor(), reinterpret_cast<sockaddr*>(&intruder_address), sizeof address) == 0);
  getsockname(kdc_socket.Descriptor(), reinterpret_cast<sockaddr*>(&address), &size);
  std::thread server([&] {
    TestKdc kdc;
    char request[4096];
    for (int i = 0; i < 4; ++i) {
      socklen_t length = sizeof client_address;
      auto* peer = reinterpret_cast<sockaddr*>(&client_address);
      const ssize_t received = recvfrom(kdc_socket.Descriptor(), request, sizeof request, 0, peer, &length);
      const std::string reply = kdc.Answer(BytesOf({request, static_cast<size_t>(received)}));
      sendto(intruder.Descriptor(), "forged", 6, 0, peer, length);
      if (i < 3)
        sendto(kdc_socket.Descriptor(), reply.data(), reply.size(), 0, peer, length);
      else
        clock.Advance((kTimeout + 1) * 1000);
    }
  });
  struct SlowClient : Client {
    using Client::Client;
    ManualClock* clock = nullptr;
    int LogPacket(Direction direction, const std::string&) override {
      if (direction == kReceived && clock != nullptr) clock->Advance((kTimeout + 1) * 1000);
      return 0;
    }
  } client(ntohs(address.sin_port), false);
  CHECK(client.Authenticate() == 0);
  REQUIRE(client.SetPassword("wrong") == 0);
  client.clock = &clock;
  CHECK(client.Authenticate() == KerberosError::kWrongKey);
  CHECK(client.LastErrorText() == std::string("Integrity check error."));
  client.clock = nullptr;
  CHECK(client.Authenticate() == SocketResult::kWaitInterrupted);
  CHECK(client.LastErrorText() == std::string("Timeout."));
  server.join();
}
