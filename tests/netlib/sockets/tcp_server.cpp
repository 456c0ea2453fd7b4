/*
 * Runs a TCP server inside the test and plays its clients with plain sockets. Both sides share one
 * thread, so the server acts only while RunUntil or DoEvents lets it, and the kernel's queue
 * completes a client's connect before the server has noticed it. A derived server writes its
 * events into strings and then calls a handler that the test may have set, which can call back
 * into the server. Connections are known by small ids that are used again, and by UIDs that go on
 * counting.
 */
#include "netlib/sockets/server/tcp_server.h"

#include <doctest/doctest.h>
#include <sys/wait.h>

#include <fstream>
#include <functional>
#include <vector>

#include "netlib/sockets/peer.h"
#include "netlib/sockets/test_client.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using test::Peer;
using test::RunUntil;

namespace {

std::string TextOf(ByteView data) {
  return {data.begin(), data.end()};
}

// Each override notes its event first and calls the handler second, so a handler that causes
// another event finds its own already in the log. Handlers that aren't set are skipped.
struct TestServer : TcpServer {
  TestServer() { REQUIRE(SetLocalHost("127.0.0.1") == 0); }
  // No port is chosen beforehand, so it can be asked for only once the server listens.
  int Start() {
    REQUIRE(SetListening(true) == 0);
    return GetLocalPort();
  }
  // Sets with "Name=value" and asks with "Name". A failure comes back as text, such as "error 5",
  // so that one comparison covers both outcomes.
  std::string Set(const char* text) {
    const char* result = "";
    int error = ConfigText(text, &result);
    return error ? "error " + std::to_string(error) : result;
  }

  int FireConnected(int id, int, const char* text) override {
    log += "connected " + std::to_string(id) + " " + text + "\n";
    if (on_connected) on_connected(id);
    return 0;
  }
  // The flag comes in with the decision that the server's lists led to. It is noted before the
  // handler gets a chance to change it.
  int FireConnectionRequest(const char* address, int, bool* accept) override {
    requests += std::string(address) + (*accept ? " allowed\n" : " refused\n");
    if (on_request) on_request(accept);
    return 0;
  }
  int FireDataIn(int id, ByteView data, bool ends_line) override {
    received += TextOf(data) + (ends_line ? "|" : "");
    if (on_data) on_data(id, data);
    return 0;
  }
  int FireDisconnected(int id, int code, const char* text) override {
    log += "disconnected " + std::to_string(id) + " " + std::to_string(code) + " " + text + "\n";
    if (on_end) on_end(id);
    return 0;
  }
  int FireError(int id, int code, const char* text) override {
    log += "error " + std::to_string(id) + " " + std::to_string(code) + " " + text + "\n";
    return 0;
  }
  // Not logged, because the logs are compared exactly. A test that cares adds its own entry.
  int FireReadyToSend(int id) override {
    if (on_ready) on_ready(id);
    return 0;
  }

  std::string log, requests, received;
  std::function<void(bool*)> on_request;
  std::function<void(int, ByteView)> on_data;
  std::function<void(int)> on_connected, on_end, on_ready;
};

}  // namespace

TEST_CASE("a server answers its clients and tells how they come and go, however its events reach it") {
  TestServer server;
  SUBCASE("by polling") {}
  SUBCASE("as messages") {
    server.Set("UseWindowsMessages=True");
  }
  // An echo, so a test can follow data both ways.
  server.on_data = [&](int id, ByteView data) { CHECK(server.SendToConnection(id, data) == 0); };
  int port = server.Start();
  Peer a = Peer::ConnectTo(port), b = Peer::ConnectTo(port);
  a.Send("first");
  // The wait is for the peer: its data are there only after the server has accepted, read and
  // answered.
  RunUntil(server, [&] { return a.HasData(); });
  CHECK(a.Receive() == "first");
  CHECK(server.ConnectionCount() == 2);
  CHECK(server.GetConnectionUid(1) == 0x1000000);
  CHECK(server.Set("ConnectionList") == "1 2");

  b.Send("rest");
  // Closes one direction only. The server must still deliver the echo before it closes its side,
  // so b reads "rest" first and then the end.
  b.EndData();  // and waits for the server's own end
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  CHECK(b.Receive() == "rest");
  CHECK(b.Receive() == "");
  // A reset instead of an orderly close, which the server must report as 10054 and not as 0.
  a.Reset();
  RunUntil(server, [&] { return server.ConnectionCount() == 0; });
  CHECK(server.log ==
        "connected 1 OK\nconnected 2 OK\ndisconnected 2 0 OK\n"
        "disconnected 1 10054 [10054] Connection reset by peer\n");

  Peer c = Peer::ConnectTo(port);
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  // The id 1 is free and is given out again, but the UID goes on: the first two connections had
  // 0x1000000 and 0x1000001.
  CHECK(server.GetConnectionUid(1) == 0x1000002);
  CHECK(server.Shutdown() == 0);
  CHECK(c.Receive() == "");
  CHECK_FALSE(server.IsListening());
}

TEST_CASE("a forked child ends its copy of a server without the threads, and the parent's goes on") {
  TestServer server;
  server.Set("UseIOCP=True");
  server.on_data = [&](int id, ByteView data) { CHECK(server.SendToConnection(id, data) == 0); };
  int port = server.Start();
  // Only the calling thread exists in the child, so ending its copy must not wait for the others.
  const pid_t child = fork();
  if (child == 0) {
    (void)server.SetListening(false);
    // Leaves without running destructors or the rest of the tests in the child. The status is 0
    // only if the setting was accepted.
    _exit(server.Set("UseIOCP=False") == "" ? 0 : 1);
  }
  int status = -1;
  REQUIRE(waitpid(child, &status, 0) == child);
  CHECK(status == 0);
  // The child has closed its copy of the listening socket; the parent's must still take clients.
  Peer peer = Peer::ConnectTo(port);
  peer.Send("still there?");
  RunUntil(server, [&] { return peer.HasData(); });
}

TEST_CASE("a connection may end inside any of its events") {
  TestServer server;
  int port = server.Start();
  SUBCASE("while its data are handled, at once") {
    // Disconnect fires its event before it returns, so the log has the entry while the data event
    // is still running.
    server.on_data = [&](int id, ByteView) {
      server.Disconnect(id);
      CHECK(server.log.ends_with("disconnected 1 0 OK\n"));
    };
  }
  SUBCASE("together with the listening") {
    server.on_data = [&](int, ByteView) { server.Shutdown(); };
  }
  SUBCASE("while events go on inside the event") {
    // The connection is gone while the code that called the handler is still on the stack, and
    // further events must not disturb that.
    server.on_data = [&](int id, ByteView) {
      server.Disconnect(id);
      for (int i = 0; i < 3; ++i) server.DoEvents();
    };
  }
  Peer peer = Peer::ConnectTo(port);
  peer.Send("one");
  RunUntil(server, [&] { return !server.received.empty() && server.ConnectionCount() == 0; });
  // One more round, to bring out an event left over for the ended connection. The exact log then
  // shows that it was disconnected once.
  server.DoEvents();
  CHECK(peer.Receive() == "");
  CHECK(server.log == "connected 1 OK\ndisconnected 1 0 OK\n");
  CHECK(server.CheckConnectionId(1) == SocketResult::kInvalidConnectionId);
}

TEST_CASE("a connection's other events wait until it is connected, though events go on inside its request") {
  TestServer server;
  // Lets events run while the connection isn't decided yet. "x" may already have arrived and the
  // socket can be written to, but neither may be reported before "connected".
  server.on_request = [&](bool*) { server.DoEvents(); };
  server.on_ready = [&](int) { server.log += "ready\n"; };
  Peer peer = Peer::ConnectTo(server.Start());
  peer.Send("x");
  RunUntil(server, [&] { return !server.received.empty() && server.log.ends_with("ready\n"); });
  CHECK(server.log == "connected 1 OK\nready\n");
}

TEST_CASE("who is let in") {
  struct {
    const char* allowed;
    const char* denied;
    bool is_allowed;
  } cases[] = {
      {"*", "", true},
      {"", "", true},
      {"10.1.1.1, 127.0.0.?", "", true},
      {"10.1.1.1", "", false},
      {"localhost", "", true},
      {"*", "10.*,127.0.0.[0-9]", false},
      {"127.0.0.1", "localhost", false},
  };
  for (auto& c : cases) {
    CAPTURE(c.allowed);
    CAPTURE(c.denied);
    TestServer server;
    server.Set(("AllowedClients=" + std::string(c.allowed)).c_str());
    server.Set(("DeniedClients=" + std::string(c.denied)).c_str());
    Peer peer = Peer::ConnectTo(server.Start());
    // The peer is connected as far as the kernel goes even if it is refused, so the decision shows
    // in the request event and not in the connect.
    RunUntil(server, [&] { return !server.requests.empty(); });
    CHECK(server.requests == (c.is_allowed ? "127.0.0.1 allowed\n" : "127.0.0.1 refused\n"));
    // The flag counts as 1 or 0, which is the number of connections expected.
    CHECK(server.ConnectionCount() == c.is_allowed);
    if (!c.is_allowed) CHECK(peer.Receive() == "");
  }
}

TEST_CASE("an IPv6 client is the one that is listed, however that is spelt") {
  struct {
    const char* denied;
    bool is_allowed;
  } cases[] = {{"0:0:0:0:0:0:0:1", false}, {"0::0001", false}, {"::2", true}, {"::1%7", true}};
  for (auto& c : cases) {
    CAPTURE(c.denied);
    TestServer server;
    server.Set("UseIPv6=True");
    REQUIRE(server.SetLocalHost("::1") == 0);
    server.Set(("DeniedClients=" + std::string(c.denied)).c_str());
    test::TestClient client;
    client.Set("UseIPv6=True");
    // Only the server's events are run. The client's handshake is completed by the kernel, which
    // is enough for a request.
    REQUIRE(client.ConnectTo(server.Start(), "::1") == 0);
    RunUntil(server, [&] { return !server.requests.empty(); });
    CHECK(server.requests == (c.is_allowed ? "::1 allowed\n" : "::1 refused\n"));
  }
}

TEST_CASE("an IPv4 client of a server for both families is known by its IPv4 address") {
  TestServer server;
  server.Set("UseIPv6=2");
  REQUIRE(server.SetLocalHost("") == 0);
  server.Set("AllowedClients=127.0.0.1");
  Peer peer = Peer::ConnectTo(server.Start());
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  CHECK(server.requests == "127.0.0.1 allowed\n");
}

TEST_CASE("a server that is full turns a client away, and has room again") {
  TestServer server;
  // Possible only before the server listens; afterwards the number is fixed.
  REQUIRE(server.SetMaxConnections(1) == 0);
  int port = server.Start();
  CHECK(server.SetMaxConnections(5) == SocketResult::kMaxConnectionsFixed);
  Peer first = Peer::ConnectTo(port);
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  Peer second = Peer::ConnectTo(port);
  // A closed connection counts as readable, too, so this ends when the server turns the client
  // away, and the empty read confirms it.
  RunUntil(server, [&] { return second.HasData(); });
  CHECK(second.Receive() == "");
  CHECK(server.log == "connected 1 OK\nerror 0 200 Out of connection slots.\n");
  first.Close();
  RunUntil(server, [&] { return server.ConnectionCount() == 0; });
  Peer third = Peer::ConnectTo(port);
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  // The client turned away used up no UID: the first had 0x1000000, and this is the next one.
  CHECK(server.GetConnectionUid(1) == 0x1000001);
}

TEST_CASE("data that are not wanted yet wait in the network") {
  TestServer server;
  // Switched off inside the connected event, before the server can have read anything.
  server.on_connected = [&](int id) { CHECK(server.SetConnectionAcceptData(id, false) == 0); };
  int port = server.Start();
  Peer peer = Peer::ConnectTo(port);
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  peer.Send("later");
  peer.Reset();
  // Without this each of the 20 rounds could wait for events that mustn't come.
  server.SetWaitSlice(0);
  for (int i = 0; i < 20; ++i) server.DoEvents();
  CHECK(server.received == "");
  // The id is still valid although the peer has gone, because the server hasn't looked. Only now
  // may it notice the end. Whether "later" survived the reset is left open.
  REQUIRE(server.SetConnectionAcceptData(1, true) == 0);
  RunUntil(server, [&] { return server.ConnectionCount() == 0; });
}

TEST_CASE("a connection that broke isn't ready to send again and again") {
  TestServer server;
  int times = 0;
  server.on_connected = [&](int id) { CHECK(server.SetConnectionAcceptData(id, false) == 0); };
  // Sends into the broken connection again. If each failure led to another ready event, the count
  // would grow with every round.
  server.on_ready = [&](int id) {
    ++times;
    (void)server.SendOnce(id, BytesOf("x"));
  };
  Peer peer = Peer::ConnectTo(server.Start());
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  peer.Reset();
  server.SetWaitSlice(0);
  while (server.SendOnce(1, BytesOf("x")) == 0) server.DoEvents();
  for (int i = 0; i < 50; ++i) server.DoEvents();
  CHECK(times < 10);
}

TEST_CASE("an answer arrives though the server has left a part of the request unread") {
  TestServer server;
  const std::string answer(200'000, 'a');
  server.on_data = [&](int id, ByteView) {
    // The request may come in several data events; only the first is answered.
    if (server.BytesSent(id) != 0) return;
    CHECK(server.SendAll(id, BytesOf(answer)) == 0);
    // Closing a socket with unread data can make the system send a reset, which would destroy the
    // answer on its way. The server has to prevent that here.
    server.Disconnect(id);
  };
  Peer peer = Peer::ConnectTo(server.Start());
  peer.Send(std::string(50'000, 'q'));
  // The count is 0 before the client is accepted as well, so waiting for 0 alone would end too
  // early.
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  RunUntil(server, [&] { return server.ConnectionCount() == 0; });
  std::string received;
  for (std::string part; !(part = peer.Receive(50'000)).empty();) received += part;
  CHECK(received.size() == answer.size());
}

TEST_CASE("no byte is lost when a client is slow") {
  TestServer server;
  SUBCASE("by polling") {}
  SUBCASE("as messages") {
    server.Set("UseWindowsMessages=True");
  }
  std::string sent(3'000'000, 0);
  // Multiples of 7 alone would repeat every 256 bytes, and a lost block of that size would go
  // unseen. The second term shifts them: byte 0 is 0, but byte 256 is 1792 + 1, which is 1 in its
  // low eight bits.
  for (size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<char>(i * 7 + i / 251);
  size_t position = 0;
  auto go_on = [&](int id) {
    while (position < sent.size()) {
      int error = server.SendOnce(id, BytesOf(sent).subspan(position));
      // Counted before the error is looked at, since a call that would block may have sent a part.
      // Skipping that would send those bytes twice.
      position += static_cast<size_t>(server.BytesSent(id));
      if (error != 0) {
        CHECK(error == platform::SocketError::kWouldBlock);
        return;
      }
    }
  };
  // The first ready event starts the sending, and each later one resumes it where it stopped.
  server.on_ready = go_on;
  Peer peer = Peer::ConnectTo(server.Start());
  std::string received;
  while (received.size() < sent.size()) {
    server.DoEvents();
    while (peer.HasData() && received.size() < sent.size()) received += peer.Receive(50'000);
  }
  CHECK(received == sent);
}

TEST_CASE("a client that stays silent too long is sent away") {
  TestServer server;
  server.Set("TimeoutInMilliseconds=True");
  server.Set("DefaultIdleTimeout=1");
  Peer peer = Peer::ConnectTo(server.Start());
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  // Starts at the present tick count, so the connection's last activity doesn't suddenly lie far
  // away. The idle timeout of 1 is a second even with TimeoutInMilliseconds: 900 ms are too short,
  // 1100 are enough.
  platform::ManualClock clock(platform::kUnixEpoch, platform::GetTickCount64());
  clock.Advance(900);
  server.DoEvents();
  CHECK(server.ConnectionCount() == 1);
  clock.Advance(200);
  server.DoEvents();
  CHECK(server.ConnectionCount() == 0);
  CHECK(peer.Receive() == "");
}

TEST_CASE("a file is sent to a client as it takes it") {
  platform::TempFolder folder;
  std::string content(300'000, 0);
  for (size_t i = 0; i < content.size(); ++i) content[i] = static_cast<char>(i % 251);
  std::ofstream(folder.Host("file"), std::ios::binary) << content;
  TestServer server;
  Peer peer = Peer::ConnectTo(server.Start());
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  LocalFile file;
  REQUIRE(file.OpenRead(folder.Wide("file").c_str(), 0) == 0);
  // The connection takes over the file and sends it during later events. Until it is done, other
  // data are refused, as they would land in the middle of it.
  server.FindConnection(1)->SendFile(std::move(file));
  CHECK(server.Send(1, BytesOf("x")) == SocketResult::kSendingFile);
  std::string received;
  // The condition reads as well: if the peer took nothing, the server would stall once the buffers
  // are full.
  RunUntil(server, [&] {
    while (peer.HasData() && received.size() < content.size()) received += peer.Receive();
    return received.size() >= content.size();
  });
  CHECK(received == content);
  // Lets the server notice that the file is finished, after which ordinary sending works again.
  server.DoEvents();
  CHECK(server.Send(1, BytesOf("x")) == 0);
}

TEST_CASE("settings of a server, and of its connections") {
  TestServer server;
  Peer peer = Peer::ConnectTo(server.Start());
  RunUntil(server, [&] { return server.ConnectionCount() == 1; });
  struct {
    const char* set;
    const char* ask;
    const char* answer;
  } cases[] = {
      {"", "ConnectionUID[1]", "16777216"},
      {"ConnectionUID[1]=5", "ConnectionUID[1]", "16777216"},
      {"", "ConnectionUID[2]", ""},
      {"IdleTimeout[1]=7", "IdleTimeout[1]", "7"},
      {"KeepAliveProbes=3", "KeepAlive", "1"},
      {"ShareLocalPort=True", "BindExclusively", "False"},
      {"MaxTransferRate=0x10", "MaxTransferRate", "16"},
      {"SSLEnabledCipherSuites[1]=a", "SSLEnabledCipherSuites", ""},
      {"OpenSSLCipherList=b", "SSLEnabledCipherSuites", "b"},
      {"", "SSLEnabledCipherSuites[1]", "a"},
      {"MaxConnections=5", "MaxConnections", "1000"},
      {"LocalHost=x", "SelectWaitMillis", "20"},
      {"UseIOCP=True", "UseIOCP", "0"},
  };
  for (auto& c : cases) {
    CAPTURE(c.set);
    CAPTURE(c.ask);
    // The result is ignored, because some rows are refused on purpose; what counts is the answer
    // afterwards.
    server.Set(c.set);
    CHECK(server.Set(c.ask) == c.answer);
  }
}
