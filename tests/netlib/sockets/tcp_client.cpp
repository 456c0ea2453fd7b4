/*
 * Drives a TCP client against plain sockets on the loopback interface and compares the events it
 * reports with exact texts. Calls such as ConnectTo only begin something; the outcome arrives
 * while RunUntil or WaitEvents lets events happen on the same thread, so each check follows a wait
 * for its condition. The client gathers its events in text logs, which a test clears before a step
 * whose log it wants to compare alone. Settings go in as "Name=value" and are asked for by the
 * name alone.
 */
#include "netlib/sockets/tcp/tcp_client.h"

#include <doctest/doctest.h>

#include <cstring>
#include <fstream>
#include <sstream>
#include <thread>
#include <vector>

#include "netlib/sockets/peer.h"
#include "netlib/sockets/test_client.h"
#include "platform/clock/times.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using test::KeptPort;
using test::Peer;
using test::PeerListener;
using test::RunUntil;
using test::TestClient;

// In the expected texts "|" follows a piece that counts as a whole line and "~" one that was
// handed over without its line end. With no line end set, each arriving piece counts as whole.
TEST_CASE("a client's lines are cut as its settings say, however they arrive") {
  struct {
    const char* eol;  // null: any line end
    std::vector<const char*> parts;
    const char* received;
  } cases[] = {
      {"\r\n", {"ab\r", "\ncd\r\n"}, "ab|cd|"},
      {"\r\n", {"ab\r\n\r\nrest"}, "ab||rest~"},
      {"\r\n", {"0123456789abcdefghi\r\n"}, "0123456789abcdef~ghi|"},   // longer than the 16 bytes allowed
      {"\r\n", {"0123456789abcde\r\nfg\r\n"}, "0123456789abcde~|fg|"},  // its end begins in the last byte
      {"", {"ab\r\n", "cd"}, "ab\r\n|cd|"},
      {nullptr, {"a\r", "\nb\n"}, "a|b|"},
      {nullptr, {"a\r\rb\n"}, "a||b|"},
      {nullptr, {"a\r", "b\n", "\n"}, "a|b||"},
  };
  for (auto& c : cases) {
    CAPTURE(c.received);
    PeerListener listener;
    TestClient client;
    REQUIRE(client.SetMaxLineLength(16) == 0);
    if (c.eol)
      REQUIRE(client.SetEol(c.eol) == 0);
    else
      client.Set("SplitCRLF=True");
    REQUIRE(client.ConnectTo(listener.Port()) == 0);
    Peer peer = listener.Accept();
    RunUntil(client, [&] { return client.IsConnected(); });
    size_t sent = 0;
    for (const char* part : c.parts) {
      peer.Send(part);
      sent += strlen(part);
      // Lets the client take this part before the next is sent. Otherwise TCP could join the two,
      // and a line end split between them would not be tested.
      client.WaitEvents(1000);
    }
    // The end of the connection also brings out a rest that has no line end, such as "rest~", so
    // the texts are compared only after it.
    peer.Close();
    RunUntil(client, [&] { return !client.IsOpen(); });
    CHECK(client.received == c.received);
    CHECK(client.log == "connected 0\ndisconnected 0\n");
  }
}

TEST_CASE("a connection that fails says why, and leaves the client ready for another") {
  TestClient client;
  // A bad address or port is refused by the return value of the call itself; no events have to
  // run.
  CHECK(client.ConnectTo(7, "") == SocketResult::kRemoteHostInvalid);
  CHECK(client.LastErrorText() == std::string("The RemoteHost address is invalid (0.0.0.0)."));
  CHECK(client.ConnectTo(0) == SocketResult::kRemotePortInvalid);

  // A connection that was in use before, so that the failures below meet a client with a past.
  PeerListener earlier;
  REQUIRE(client.ConnectTo(earlier.Port()) == 0);
  RunUntil(client, [&] { return client.IsConnected(); });
  client.SetAcceptData(true);  // and so owes a read, which ends with the connection
  client.ConnectSocket(false);
  client.log.clear();

  // The port is bound but nobody listens at it, so the system refuses the connection. The call
  // still succeeds; the failure is a connected event with a code, and no disconnected event
  // follows.
  const KeptPort free_port;
  REQUIRE(client.ConnectTo(free_port.Number()) == 0);
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log == "connected 10057\n");

  // The firewall's port is checked by the call, before the unknown type matters. Once the port is
  // valid the call returns 0, and the type is reported through an error event and then a connected
  // event, both with code 118.
  client.Set("FirewallType=7");
  client.Set("FirewallHost=127.0.0.1");
  client.Set("FirewallPort=0");
  CHECK(client.ConnectSocket(true) == SocketResult::kRemotePortInvalid);
  PeerListener firewall;
  client.Set(("FirewallPort=" + std::to_string(firewall.Port())).c_str());
  client.log.clear();
  REQUIRE(client.ConnectSocket(true) == 0);
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log.find("error 118 unknown firewall type\nconnected 118\n") != std::string::npos);

  // Back to a direct connection. A second connect and a change of the port are refused already
  // while the connection is still being made.
  client.Set("FirewallType=0");
  client.log.clear();
  PeerListener listener;
  REQUIRE(client.ConnectTo(listener.Port()) == 0);
  CHECK(client.ConnectSocket(true) == SocketResult::kAlreadyOpen);
  CHECK(client.SetRemotePort(1) == SocketResult::kRemotePortInUse);
  RunUntil(client, [&] { return client.IsConnected(); });
  Peer peer = listener.Accept();
  peer.Send("last");
  // The reset follows the data closely and may overtake them, so the code of the disconnected
  // event is left open.
  peer.Reset();
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log.starts_with("connected 0\ndisconnected "));
}

TEST_CASE("an IPv6 connection needs an address of that family") {
  TestClient client;
  client.Set("UseIPv6=True");
  // Both setters accept their values. The error comes from ConnectSocket at once, and the client
  // must not count as open afterwards.
  REQUIRE(client.SetRemoteHost("") == 0);
  REQUIRE(client.SetRemotePort(7) == 0);
  CHECK(client.ConnectSocket(true) ==
        platform::SocketError::kAddressNotAvailable);  // else it is this machine
  CHECK_FALSE(client.IsOpen());
}

// "localhost" may give ::1 first, where nobody listens. The failed attempt must leave no connected
// event, only a note, and must not use up or change the timeout that was set.
TEST_CASE("a name with addresses of both families is reached by the one that answers") {
  PeerListener listener;  // at IPv4 alone
  TestClient client;
  client.Set("UseIPv6=3");
  client.SetTimeout(7);
  REQUIRE(client.ConnectTo(listener.Port(), "localhost") == 0);
  RunUntil(client, [&] { return client.IsConnected(); });
  CHECK(client.log == "connected 0\n");
  CHECK(client.GetTimeout() == 7);
  CHECK(client.notes.find("Try to connect with IPv4 addresses") != std::string::npos);
}

TEST_CASE("an address is tried in its own family alone, whichever a client may use") {
  TestClient client;
  client.Set("UseIPv6=3");
  // The order makes one client change family in both directions. Nobody needs to listen at port 1:
  // no events run before Close, so only the start of each attempt is looked at.
  for (const char* address : {"::1", "127.0.0.1", "::1"}) {
    CAPTURE(address);
    CHECK(client.SetLocalHost(address) == 0);
    CHECK(client.ConnectTo(1, address) == 0);
    CHECK(client.GetRemoteAddress() == address);
    client.Close();
  }
}

TEST_CASE("the own address decides which family a name is reached by") {
  PeerListener listener;  // at IPv4 alone
  for (const char* own : {"::1", "127.0.0.2"}) {
    CAPTURE(own);
    TestClient client;
    client.Set("UseIPv6=3");
    CHECK(client.SetLocalHost(own) == 0);
    (void)client.ConnectTo(listener.Port(), "localhost");
    // An attempt may fail in the call or later, so its result is ignored and the wait ends on
    // either outcome.
    RunUntil(client, [&] { return client.IsConnected() || !client.IsOpen(); });
    CHECK(client.IsConnected() == (std::string_view(own) == "127.0.0.2"));
    if (client.IsConnected()) CHECK(client.GetLocalAddress() == std::string_view(own));
  }
}

TEST_CASE("a disconnect inside a data event comes after it") {
  PeerListener listener;
  TestClient client;
  // The handler goes on after asking for the disconnect. The "!" shows that it ran to its end, and
  // exactly once.
  client.on_data = [&] {
    client.ConnectSocket(false);
    client.received += "!";
  };
  REQUIRE(client.ConnectTo(listener.Port()) == 0);
  Peer peer = listener.Accept();
  peer.Send("data");
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.received == "data|!");
  CHECK(client.log == "connected 0\ndisconnected 0\n");
  CHECK(peer.Receive() == "");
}

// Doctest runs the case anew for each subcase, so every one has a fresh connection. The text is so
// large that sending it has to wait for the peer to read.
TEST_CASE("sending everything waits for a slow peer, until the time is over") {
  PeerListener listener;
  TestClient client;
  std::string sent(5'000'000, 'x');
  REQUIRE(client.ConnectTo(listener.Port()) == 0);
  Peer peer = listener.Accept();
  RunUntil(client, [&] { return client.IsConnected(); });
  SUBCASE("which reads") {
    // SendAll blocks this thread until everything is taken, so the reading has to happen on
    // another.
    std::thread reader([&] {
      for (size_t got = 0; got < sent.size();) got += peer.Receive().size();
    });
    CHECK(client.SendAll(BytesOf(sent)) == 0);
    reader.join();
  }
  SUBCASE("which doesn't") {
    // Makes the 30 below milliseconds instead of seconds.
    client.Set("TimeoutInMilliseconds=True");
    client.SetTimeout(30);
    CHECK(client.SendAll(BytesOf(sent)) == SocketResult::kWaitInterrupted);
    CHECK(client.LastErrorText() == std::string("Timeout."));
  }
  SUBCASE("unless somebody has interrupted it before") {
    // An interruption is remembered until the next wait, so SendAll gives up before a single byte
    // is sent.
    client.Interrupt();
    CHECK(client.SendAll(BytesOf(sent)) == SocketResult::kWaitInterrupted);
    CHECK(client.BytesSent() == 0);
  }
  SUBCASE("which goes away") {
    // The reset can come before or during the sending, so the exact error isn't fixed. It only
    // must not look like a timeout or an interruption.
    std::thread end([&] { peer.Reset(); });
    int error = client.SendAll(BytesOf(sent));
    end.join();
    CHECK(error != 0);
    CHECK(error != SocketResult::kWaitInterrupted);
  }
}

TEST_CASE("settings of a client") {
  TestClient client;
  struct {
    const char* set;
    const char* ask;
    const char* answer;
  } cases[] = {
      {"UseIPv6=2", "UseIPv6", "True"},
      {"UseIPv6=3", "UseIPv6", "False"},
      {"QOSTrafficType=voice", "QOSTrafficType", "4"},
      {"FirewallType=2", "FirewallPort", "1080"},
      {"FirewallType=0", "FirewallPort", "0"},
      {"FirewallTunnelAuthScheme=1", "FirewallType", "6"},
      {"FirewallTunnelAuthScheme=3", "FirewallType", "0"},
      {"FirewallTunnelAuthScheme=0", "FirewallTunnelAuthScheme", "3"},
      {"KeepAliveTime=1000", "TCPKeepAlive", "True"},
      {"MaxTransferRate=0x100000000", "MaxTransferRate", "4294967296"},
      {"SSLEnabledProtocols=0x3000", "UseInternalSecurityAPI", "True"},
      {"UseInternalSecurityAPI=False", "SSLEnabledProtocols", "12288"},
      {"CACerts=text", "SSLCACerts", "text"},
      {"TLS12SupportedGroups=ecdhe_x25519", "TLS12SupportedGroups",
       "ecdhe_secp256r1,ecdhe_secp384r1,ecdhe_secp521r1"},
      {"TLS13SupportedGroups= ecdhe_x25519 ,ffdhe_2048 ", "TLS13SupportedGroups", "ecdhe_x25519 ,ffdhe_2048"},
      {"TLS12SignatureAlgorithms=sha256-rsa,x-y", "TLS12SignatureAlgorithms",
       "sha512-ecdsa,sha512-rsa,sha512-dsa,sha384-ecdsa,sha384-rsa,sha384-dsa,sha256-ecdsa,sha256-rsa,"
       "sha256-dsa,sha224-ecdsa,sha224-rsa,sha224-dsa,sha1-ecdsa,sha1-rsa,sha1-dsa"},
      {"TLS13SignatureAlgorithms=", "TLS13SignatureAlgorithms", ""},
      {"", "SSLProvider", "Microsoft Unified Security Protocol Provider"},
      {"", "SSLEnableRenegotiation", "True"},
      {"WinsockStatus=5", "WinsockStatus", "0"},
      {"LogLevel=3", "LogLevel", "3"},
      {"RemoteHostName=x", "RemoteHostName", ""},
      {"FirewallHost=[::1]", "FirewallHost", "::1"},
      {"MaxLineLength=0", "MaxLineLength", "2048"},
  };
  for (auto& c : cases) {
    CAPTURE(c.set);
    client.Set(c.set);
    CHECK(client.Set(c.ask) == c.answer);
  }
  client.SetTimeout(5);
  client.Set("TimeoutInMilliseconds=True");  // the number stays
  CHECK(client.GetTimeout() == 5);
  client.Set("TimeoutInMilliseconds=False");
  // The timeout is capped where its milliseconds still fit a signed 32-bit number: 2'147'483
  // seconds are 2'147'483'000, and one more would pass 2'147'483'647.
  client.SetTimeout(3'000'000);
  CHECK(client.GetTimeout() == 2'147'483);
}

TEST_CASE("events as messages reach every object of the thread that waits for one") {
  PeerListener listener;
  TestClient clients[2];
  Peer peers[2];
  for (int i = 0; i < 2; ++i) {
    // Has to be chosen before connecting: the attempt to change it on an open client below gives
    // an error.
    clients[i].Set("UseWindowsMessages=True");
    REQUIRE(clients[i].ConnectTo(listener.Port()) == 0);
    peers[i] = listener.Accept();
  }
  CHECK(clients[0].Set("UseWindowsMessages=False") == "error 287");
  peers[1].Send("to the other");
  // Only the first client waits, yet the second gets its data, because the wait handles the
  // messages of the whole thread.
  RunUntil(clients[0], [&] { return !clients[1].received.empty(); });
  CHECK(clients[1].received == "to the other|");

  clients[0].Set("IgnoreOtherWindowEvents=True");
  // Sent before "mine", so the second client's data would normally be there first; its text must
  // still be unchanged when the first has its own.
  peers[1].Send("again");
  peers[0].Send("mine");
  RunUntil(clients[0], [&] { return !clients[0].received.empty(); });
  CHECK(clients[1].received == "to the other|");

  // A quit message makes the wait return false but stays in the queue. The loop below takes out
  // other messages until it meets it.
  platform::PostQuitMessage(0);
  CHECK_FALSE(clients[0].WaitEvents(0));
  platform::Message message;
  while (platform::PeekMessage(&message) && message.number != platform::MessageNumber::kQuit) {
  }
  CHECK(message.number == platform::MessageNumber::kQuit);  // still there for whoever runs the thread
}

TEST_CASE("what a connection exchanges is recorded as a script of its peer") {
  PeerListener listener;
  TestClient client;
  client.Set("RecordToString=on");
  platform::TempFolder folder;
  const std::string file = folder.Host("record");
  // Old content, which the recording must replace: the file is compared as a whole at the end.
  std::ofstream(file) << "of the last connection";
  client.Set(("RecordToFile=" + file).c_str());
  client.SetEol("\r\n");
  REQUIRE(client.ConnectTo(listener.Port()) == 0);
  Peer peer = listener.Accept();
  RunUntil(client, [&] { return client.IsConnected(); });
  REQUIRE(client.Send(BytesOf("say \"$x\"")) == 0);
  peer.Send("ok\r\n");
  RunUntil(client, [&] { return client.received == "ok|"; });
  peer.Send("\xE9\n\r\n");
  // "ok|" has three characters, so anything longer means that the second line has arrived.
  RunUntil(client, [&] { return client.received.size() > 3; });
  const std::string script = client.Set("RecordToString");
  // What the client sent becomes "expect", what it received "send". Quotes and dollar signs get a
  // backslash. The byte E9 makes the last piece binary, with each byte in octal: E9 0A 0D 0A
  // becomes 351 012 015 012.
  CHECK(script ==
        "\r\nexpect -exact \"say \\\"\\$x\\\"\"\r\n"
        "\r\nsend -nonewline \"ok\r\n\"\r\n"
        "\r\nsend -binary \"\\351\\012\\015\\012\"\r\n");
  // Read while the client is still open, so the recording has to be in the file by now, not only
  // once the connection ends.
  std::ostringstream written;
  written << std::ifstream(file).rdbuf();
  CHECK(written.str() == script);
}
