// Protected connections as applications see them: their events and results, over both ways to protect them.
#include "connections.h"

#include <chrono>
#include <thread>

#include "netlib/sockets/peer.h"
#include "platform/clock/times.h"

using namespace tarn;
using namespace tarn::tls;
using platform::SocketError;
using test::Peer;
using test::PeerListener;

TEST_CASE("both sides learn of a connection when it is protected, and how it ends") {
  for (bool client_on_platform : {false, true})
    for (bool server_on_platform : {false, true}) {
      CAPTURE(client_on_platform);
      CAPTURE(server_on_platform);
      Server server(server_on_platform);
      Client client(client_on_platform);
      REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
      CHECK_FALSE(client.IsConnected());
      RunBoth(client, server, [&] { return client.IsConnected() && server.IsConnected(1); });
      client.SetSslLineMode(false);  // is for the next one
      CHECK(client.Send(BytesOf("hello")) == 0);
      CHECK(client.BytesSent() == 5);
      RunBoth(client, server, [&] { return client.pieces == "hello|"; });
      CHECK(client.GetTlsState()->ChannelBinding().starts_with("tls-server-end-point:"));
      const std::string version = Ask(client, "SSLNegotiatedVersion");
      CHECK(version == "TLS1.2");
      CHECK(Ask(server, "SSLNegotiatedVersion[1]") == version);
      CHECK(Ask(server, "SSLNegotiatedVersion") == (server_on_platform ? version : ""));

      CHECK(server.Disconnect(1) == 0);
      RunBoth(client, server, [&] { return !client.IsOpen(); });
      CHECK(client.GetTlsState()->IsEndSigned());
      CHECK(client.Send(BytesOf("late")) == SocketError::kNotConnected);
      CHECK(client.log == "connected 0 OK\ndisconnected 0 OK\n");
      CHECK(server.log == client.log);
    }
}

TEST_CASE("a handshake that fails is an error and a connection that never was, on both sides") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    Server server(on_platform);
    Client client(on_platform);
    Set(client, "CACerts=");  // nobody is trusted
    REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
    RunBoth(client, server, [&] { return !server.log.empty() && server.ConnectionCount() == 0; });
    CHECK_FALSE(client.IsOpen());
    CHECK(
        client.log.ends_with("connected 276 Server certificate verification failed. Connection aborted.\n"));
    CHECK(client.log.find("disconnected") == std::string::npos);
    const std::string text =
        "[cid 1] error during handshake[1]: " +
        std::string(on_platform ? "0x80090326" : "Received fatal alert: CERTIFICATE_UNKNOWN");
    CHECK(server.log ==
          (on_platform ? Line("error", 276, "Error handshaking with connection #1 (code 0x80090326).") : "") +
              Line("error", 276, text.c_str()) + Line("connected", -1, text.c_str()));
  }
}

TEST_CASE("a server's certificate can be chosen instead of an authority") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    Server server(on_platform);
    Client client(on_platform);
    Set(client, "CACerts=");
    CHECK(client.SelectCertificate("CN=nobody") != 0);
    REQUIRE(client.AcceptCertificate(OwnCertificate()) == 0);
    REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
    RunBoth(client, server, [&] { return client.IsConnected(); });
  }
}

TEST_CASE("a server may take another certificate, by what a client offers") {
  Server server(false);
  server.chosen = OwnCertificate("CN=127.0.0.1");
  Client client(false);
  REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
  RunBoth(client, server, [&] { return !client.log.empty() && !client.IsOpen(); });
  CHECK(server.requested.find("TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256") != std::string::npos);
  CHECK(client.log.find("Server name does not match server certificate") != std::string::npos);
}

TEST_CASE("who leaves or keeps silent during the handshake has failed") {
  constexpr char kLeft[] = "Server disconnected before handshake completion [-1].";
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    PeerListener listener;
    Client client(on_platform);
    REQUIRE(client.ConnectTo(listener.Port()) == 0);
    listener.Accept().Close();
    test::RunUntil(client, [&] { return !client.log.empty(); });
    CHECK(client.log == Line("error", 276, kLeft) + Line("connected", 276, kLeft));

    client.log.clear();
    REQUIRE(client.ConnectTo(listener.Port()) == 0);
    const Peer waiting = listener.Accept();
    test::RunUntil(client, [&] { return waiting.HasData(); });
    CHECK(client.Connect(false, SocketError::kTimedOut) == 0);
    CHECK(client.log == Line("connected", 10060, "[10060] Connection timed out"));

    platform::ManualClock clock(platform::GetSystemTimeAsFileTime());
    Server server(on_platform, "DefaultConnectionTimeout=5");
    const Peer silent = Peer::ConnectTo(server.GetLocalPort());
    Client quick(on_platform);
    REQUIRE(quick.ConnectTo(server.GetLocalPort()) == 0);
    RunBoth(quick, server, [&] { return quick.IsConnected() && server.ConnectionCount() == 2; });
    server.log.clear();
    clock.Advance(4'900);
    server.DoEvents();
    CHECK(server.log.empty());
    clock.Advance(200);
    test::RunUntil(server, [&] { return server.ConnectionCount() == 1; });
    CHECK(server.IsConnected(2));
    const char* text = "[cid 1] error during handshake[1]: Timeout.";
    CHECK(server.log == Line("error", 276, text) + Line("connected", 301, text));
    CHECK(silent.Receive(1).size() <= 1);  // its end, perhaps behind an alert
  }
}

TEST_CASE("a handshake that gets nowhere ends, whatever the other side says meanwhile") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    platform::ManualClock clock(platform::GetSystemTimeAsFileTime());
    PeerListener listener;
    Client client(on_platform);
    client.SetTimeout(5);
    REQUIRE(client.ConnectTo(listener.Port()) == 0);
    const Peer peer = listener.Accept();
    test::RunUntil(client, [&] { return client.GetTlsState() != nullptr; });
    int seconds = 0;
    for (; seconds < 10 && client.WaitEvents(1); ++seconds) {
      peer.Send(std::string_view("\x16\3\3\0\4\0\0\0\0", 9));  // HelloRequest
      clock.Advance(1'000);
    }
    CHECK(seconds == 6);
    CHECK(client.log.empty());
  }
}

TEST_CASE("lines come out of records as they come out of a plain connection, while somebody wants them") {
  Server server(false);
  Client client(false);
  Set(client, "MaxLineLength=1000");
  client.SetEol("\r\n");
  REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
  RunBoth(client, server, [&] { return client.IsConnected(); });
  client.SetAcceptData(false);
  const std::string longest(2500, 'x');
  REQUIRE(server.SendToConnection(1, BytesOf("one\r\ntwo\r\n" + longest + "\r\nla")) == 0);
  for (int i = 0; i < 20; ++i) client.WaitEvents(1);
  CHECK(client.pieces.empty());
  client.SetAcceptData(true);
  test::RunUntil(client, [&] { return client.pieces.size() > longest.size(); });
  CHECK(client.pieces.starts_with("one|two|xxx"));
  std::string joined = client.pieces;
  std::erase(joined, '~');
  CHECK(joined == "one|two|" + longest + "|");
  REQUIRE(server.SendToConnection(1, BytesOf("st\r\n")) == 0);
  test::RunUntil(client, [&] { return client.pieces.ends_with("|last|"); });
}

TEST_CASE("a connection with unsent data stays until they have gone, or nobody waits for them") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    Server server(on_platform, "InBufferSize=65536");  // else the system's own grows
    Client client(on_platform);
    Set(client, "OutBufferSize=65536");
    REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
    RunBoth(client, server, [&] { return client.IsConnected(); });
    server.answers = false;
    const std::string piece(100'000, 'y');
    size_t sent = 0;
    int error = 0;
    for (int vain_rounds = 0; vain_rounds < 300;) {  // the server doesn't read; its system takes some
      error = client.Send(BytesOf(piece));
      const auto taken = static_cast<size_t>(client.BytesSent());
      vain_rounds = taken > 0 ? 0 : vain_rounds + 1;
      sent += taken;
      if (taken == 0) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    CHECK(error == SocketError::kWouldBlock);
    SUBCASE("waits") {
      CHECK(client.Connect(false) == SocketError::kWouldBlock);
      CHECK(client.IsConnected());
      CHECK(std::string_view(client.LastErrorText()).starts_with("Operation would block (to force"));
      RunBoth(client, server, [&] { return server.received.size() == sent; });
      CHECK(client.Connect(false) == 0);
    }
    SUBCASE("doesn't") {
      Set(client, "Linger=False");
      CHECK(client.Connect(false) == 0);
    }
    CHECK_FALSE(client.IsOpen());
  }
}

TEST_CASE("who says that nothing follows still gets all that was sent") {
  for (bool on_platform : {false, true})
    for (bool says_goodbye : {false, true}) {
      CAPTURE(on_platform);
      CAPTURE(says_goodbye);
      Server server(on_platform);
      Client client(on_platform);
      Set(client, "GracefullyShutDownSSL=True");
      REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
      RunBoth(client, server, [&] { return client.IsConnected() && server.IsConnected(1); });
      const std::string piece(100'000, 'y');
      size_t sent = 0;
      for (int vain_rounds = 0; vain_rounds < 20; server.DoEvents()) {  // until the system takes no more
        (void)server.SendOnce(1, BytesOf(piece));
        const auto taken = static_cast<size_t>(server.BytesSent(1));
        vain_rounds = taken > 0 ? 0 : vain_rounds + 1;
        sent += taken;
      }
      if (says_goodbye) REQUIRE(client.StopSsl() == 0);
      REQUIRE(shutdown(static_cast<int>(client.Handle()), SHUT_WR) == 0);
      for (int i = 0; i < 20; ++i) server.DoEvents();
      RunBoth(client, server, [&] { return !client.IsOpen() && server.ConnectionCount() == 0; });
      CHECK(static_cast<size_t>(std::ranges::count(client.pieces, 'y')) == sent);
      CHECK(client.GetTlsState()->IsEndSigned());
    }
}

TEST_CASE("what has come may be the last that somebody wants") {
  for (bool on_platform : {false, true})
    for (bool by_client : {false, true}) {
      CAPTURE(on_platform);
      CAPTURE(by_client);
      Server server(on_platform);
      Client client(on_platform);
      REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
      RunBoth(client, server, [&] { return client.IsConnected(); });
      std::optional<int> result;
      const auto ends = [&](bool has_data, const auto& end) {
        if (has_data && !result) result = 0, result = end();
      };
      if (by_client)
        client.on_event = [&] { ends(!client.pieces.empty(), [&] { return client.Connect(false); }); };
      else
        server.on_event = [&](int id) {
          ends(!server.received.empty(), [&] { return server.Disconnect(id); });
        };
      REQUIRE(client.Send(BytesOf("x")) == 0);
      RunBoth(client, server, [&] { return !client.IsOpen() && server.ConnectionCount() == 0; });
      CHECK(result == 0);
    }
}

TEST_CASE("who never reads can't hold a client that leaves, whatever he goes on saying") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    platform::ManualClock clock(platform::GetSystemTimeAsFileTime());
    Server server(false, "InBufferSize=65536");  // else the system's own grows
    Client client(on_platform);
    Set(client, "OutBufferSize=65536");
    client.SetTimeout(5);
    REQUIRE(client.ConnectTo(server.GetLocalPort()) == 0);
    RunBoth(client, server, [&] { return client.IsConnected() && server.IsConnected(1); });
    const std::string piece(100'000, 'y');
    for (int vain_rounds = 0; vain_rounds < 300; client.WaitEvents(1)) {  // until the system takes no more
      (void)client.Send(BytesOf(piece));
      vain_rounds = client.BytesSent() > 0 ? 0 : vain_rounds + 1;
    }
    int seconds = 0;
    client.on_event = [&] {
      if (++seconds > 20) return;
      clock.Advance(1'000);
      (void)server.SendOnce(1, BytesOf("x"));
    };
    REQUIRE(server.SendOnce(1, BytesOf("x")) == 0);
    (void)client.TransferClient::Disconnect();
    CHECK(seconds <= 6);
    client.on_event = nullptr;
  }
}

TEST_CASE("TLS begins and ends on a connection that stands") {
  for (bool on_platform : {false, true}) {
    CAPTURE(on_platform);
    PeerListener listener;
    // Says a plain word, speaks TLS when that is begun, and plainly again behind it.
    std::thread other([&] {
      const Peer peer = listener.Accept();
      Side side(TlsEngine::kServer);
      side.engine.settings.own_certificate = std::make_shared<pki::CertificateOwnerBase>();
      const CertificateChoice own = OwnCertificate();
      REQUIRE(side.engine.settings.own_certificate->SetStore(own.store_type, own.store, "", "*") == 0);
      peer.Send("plain");
      REQUIRE(side.engine.Start() == 0);
      while (!side.engine.IsClosedByPeer()) {
        REQUIRE(side.Receive(peer.Receive()) == 0);
        size_t taken = 0;
        if (!side.received.empty())
          REQUIRE(side.engine.Send(BytesOf(std::exchange(side.received, {})), &taken) == 0);
        if (!side.sent.empty()) peer.Send(std::exchange(side.sent, {}));
      }
      peer.Send("plain again");
      CHECK(peer.Receive() == "as you wish");
    });
    Client client(on_platform);
    client.SetSslLineMode(false);
    client.SetTimeout(10);
    Set(client, "GracefullyShutDownSSL=True");
    REQUIRE(client.SetRemoteHost("localhost") == 0);
    REQUIRE(client.SetRemotePort(listener.Port()) == 0);
    REQUIRE(client.ConnectAndWait() == 0);
    test::RunUntil(client, [&] { return client.pieces == "plain|"; });
    REQUIRE(client.StartTlsAndWait() == 0);
    CHECK(client.SendAll(BytesOf("secret")) == 0);
    test::RunUntil(client, [&] { return client.pieces == "plain|secret|"; });
    CHECK(client.StopSsl() == 0);
    test::RunUntil(client, [&] { return client.pieces == "plain|secret|plain again|"; });
    CHECK(client.SendAll(BytesOf("as you wish")) == 0);
    other.join();
    CHECK(client.log == "connected 0 OK\nconnected 0 OK\n");
  }
}

TEST_CASE("data that nobody takes wait in the network, also while a connection negotiates anew") {
  PeerListener listener;
  Client client(false);
  REQUIRE(client.ConnectTo(listener.Port()) == 0);
  const Peer peer = listener.Accept();
  Side side(TlsEngine::kServer);
  side.engine.settings.own_certificate = std::make_shared<pki::CertificateOwnerBase>();
  const CertificateChoice own = OwnCertificate();
  REQUIRE(side.engine.settings.own_certificate->SetStore(own.store_type, own.store, "", "*") == 0);
  REQUIRE(side.engine.Start() == 0);
  test::RunUntil(client, [&] {
    if (peer.HasData()) REQUIRE(side.Receive(peer.Receive()) == 0);
    if (!side.sent.empty()) peer.Send(std::exchange(side.sent, {}));
    return client.IsConnected();
  });
  REQUIRE(side.engine.SendMessageOutsideTranscript(TlsMessageType::kHelloRequest, {}) == 0);
  REQUIRE(side.engine.Flush() == 0);
  peer.Send(std::exchange(side.sent, {}));
  test::RunUntil(client, [&] { return peer.HasData(); });  // a hello, which nobody answers
  client.SetAcceptData(false);

  constexpr size_t kMuch = 64 << 20;  // far more than sockets hold
  const std::string piece(65'536, 'x');
  size_t sent = 0;
  for (int vain_rounds = 0; vain_rounds < 100 && sent < kMuch; client.WaitEvents(0)) {
    size_t taken = 0;
    if (side.sent.empty()) REQUIRE(side.engine.Send(BytesOf(piece), &taken) == 0);
    const ssize_t count =
        send(peer.Descriptor(), side.sent.data(), side.sent.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    vain_rounds = count > 0 ? 0 : vain_rounds + 1;
    if (count > 0) side.sent.erase(0, static_cast<size_t>(count)), sent += static_cast<size_t>(count);
  }
  CHECK(sent < kMuch);
}

TEST_CASE("a server needs a certificate with its key, and settings that make sense") {
  struct Bare : TcpServer {
    Bare() { uses_tls_ = true; }
  };
  CertificateChoice alone = OwnCertificate();
  alone.store.resize(alone.store.find("-----BEGIN PRIVATE KEY"));
  struct {
    CertificateChoice certificate;
    const char* setting;
    int error;
    const char* text;
  } cases[] = {
      {{}, "LogLevel=1", 282, "A valid certificate is required before the server can be activated."},
      {alone, "LogLevel=1", 202, "Private key is not available"},
      {OwnCertificate(), "SSLEnabledCipherSuites=x", 202, "Invalid SSLEnabledCipherSuites Value: x."},
      {OwnCertificate(), "SSLEnabledProtocols=0xC30", 278, "Unsupported SSL protocol enabled: SSL 3.0"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.text);
    Bare server;
    Set(server, "UseInternalSecurityAPI=True");
    Set(server, c.setting);
    server.SetCertificate(c.certificate);
    CHECK(server.SetListening(true) == c.error);
    CHECK(std::string_view(server.LastErrorText()) == c.text);
    CHECK_FALSE(server.IsListening());
  }
}

TEST_CASE("an application may end a protected connection inside any event, or begin the next") {
  enum class Act { kClientEnds, kClientStops, kClientBeginsAnew, kServerEnds };
  for (bool on_platform : {false, true})
    for (Act act : {Act::kClientEnds, Act::kClientStops, Act::kClientBeginsAnew, Act::kServerEnds}) {
      CAPTURE(on_platform);
      CAPTURE(static_cast<int>(act));
      Server server(on_platform);
      for (int chosen = 1, count = chosen; count >= chosen; ++chosen) {
        CAPTURE(chosen);
        Client client(on_platform);
        count = 0;
        client.on_event = [&] {
          if (act == Act::kServerEnds || ++count != chosen) return;
          if (act == Act::kClientStops) {
            client.StopSsl();
          } else {
            client.Connect(false);
            if (act == Act::kClientBeginsAnew) client.Connect(true);
          }
        };
        server.on_event = [&](int id) {
          if (act == Act::kServerEnds && ++count == chosen) server.SetConnectionConnected(id, false);
        };
        (void)client.ConnectTo(server.GetLocalPort());
        bool has_sent = false;
        for (int i = 0; i < 300 && client.IsOpen() && client.pieces.empty(); ++i) {
          server.DoEvents();
          client.WaitEvents(0);
          if (client.IsConnected() && !std::exchange(has_sent, true)) client.Send(BytesOf("x"));
        }
        client.Connect(false);
        for (int i = 0; i < 300 && server.ConnectionCount() > 0; ++i) server.DoEvents();
        CHECK(server.ConnectionCount() == 0);
        CHECK_FALSE(client.IsOpen());
      }
      server.on_event = nullptr;
      Client last(on_platform);
      REQUIRE(last.ConnectTo(server.GetLocalPort()) == 0);
      RunBoth(last, server, [&] { return last.IsConnected(); });
    }
}
