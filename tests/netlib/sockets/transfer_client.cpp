#include "netlib/sockets/tcp/transfer_client.h"

#include <doctest/doctest.h>

#include <thread>

#include "netlib/sockets/peer.h"
#include "platform/clock/times.h"

using namespace tarn;
using test::KeptPort;
using test::Peer;
using test::PeerListener;

namespace {

struct TestTransfer : TransferClient {
  explicit TestTransfer(int port) {
    REQUIRE(SetRemoteHost("127.0.0.1") == 0);
    REQUIRE(SetRemotePort(port) == 0);
    SetTimeout(10);
  }
  int OnSendProgress(int64_t sent) override { return progress = sent, 0; }
  int WriteChunkPrefix(int length) override { return SendText((std::to_string(length) + "<").c_str()); }
  int WriteChunkSuffix() override { return SendText(">"); }
  int64_t progress = 0;
};

}  // namespace

TEST_CASE("a request and its answer are one call each") {
  PeerListener listener;
  TestTransfer client(listener.Port());
  client.SetEol("\r\n");
  std::thread server([&] {
    Peer peer = listener.Accept();
    peer.Send("welcome\r\n");
    CHECK(peer.Receive() == "question");
    peer.Send("ans");
    peer.Send("wer\r\n");
    CHECK(peer.Receive() == "bye");
  });
  REQUIRE(client.ConnectAndWait() == 0);
  CHECK(client.ConnectAndWait() == 0);  // it is connected
  REQUIRE(client.WaitForTransferEnd() == 0);
  CHECK(client.Received() == "welcome");
  REQUIRE(client.SendText("question") == 0);
  REQUIRE(client.WaitForTransferEnd() == 0);
  CHECK(client.Received() == "answer");
  REQUIRE(client.SendText("bye") == 0);
  CHECK(client.WaitForTransferEnd() == SocketResult::kWaitInterrupted);  // the server has gone
  server.join();
  CHECK_FALSE(client.IsOpen());
}

TEST_CASE("an answer that comes while the request is still being sent is not lost") {
  PeerListener listener;
  TestTransfer client(listener.Port());
  client.SetEol("\r\n");
  REQUIRE(client.ConnectAndWait() == 0);
  Peer peer = listener.Accept();
  peer.Send("early\r\n");
  std::string request(8'000'000, 'x');
  std::thread reader([&] {
    for (size_t got = 0; got < request.size();) got += peer.Receive().size();
  });
  REQUIRE(client.SendAll(BytesOf(request), true) == 0);
  reader.join();
  CHECK(client.progress > 0);
  REQUIRE(client.WaitForTransferEnd() == 0);
  CHECK(client.Received() == "early");
}

TEST_CASE("a connect that fails leaves its reason and the timeout") {
  const KeptPort free_port;
  TestTransfer client(free_port.Number());
  const char* result;
  REQUIRE(client.ConfigText("ConnectionTimeout=5", &result) == 0);
  CHECK(client.ConnectAndWait() == platform::SocketError::kNotConnected);
  CHECK(client.LastErrorText() == std::string("[10057] Socket is not connected"));
  CHECK(client.GetTimeout() == 10);
  CHECK_FALSE(client.IsOpen());
}

TEST_CASE("nothing is sent faster than the limit") {
  PeerListener listener;
  TestTransfer client(listener.Port());
  const char* result;
  REQUIRE(client.ConfigText("MaxTransferRate=1000000", &result) == 0);
  REQUIRE(client.ConnectAndWait() == 0);
  Peer peer = listener.Accept();
  std::string data(400'000, 'x');
  uint64_t start = platform::GetTickCount64();
  REQUIRE(client.SendAll(BytesOf(data)) == 0);
  CHECK(platform::GetTickCount64() - start >= 250);  // all but the last part's tenth of a second
}

TEST_CASE("data in pieces stand between what the protocol puts around each") {
  PeerListener listener;
  TestTransfer client(listener.Port());
  REQUIRE(client.SetConnected(true) == 0);
  Peer peer = listener.Accept();
  CHECK(client.SendInPieces({}, 2, true) == 0);
  REQUIRE(client.SendInPieces(BytesOf("abcde"), 2, true) == 0);
  CHECK(client.progress == 5);
  CHECK(client.SetRemotePort(listener.Port()) == 0);
  CHECK(client.IsConnected());
  CHECK(client.Disconnect() == 0);
  std::string received;
  while (received.size() < 14) received += peer.Receive();
  CHECK(received == "2<ab>2<cd>1<e>");
}
