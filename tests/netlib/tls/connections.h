// A server and a client that write down what happens to them, on one thread.
#pragma once

#include <functional>

#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/sockets/server/tcp_server.h"
#include "netlib/sockets/tcp/transfer_client.h"
#include "pair.h"

namespace tarn::tls {

// With its key, as the bytes of a file.
inline CertificateChoice OwnCertificate(const char* subject = "CN=localhost") {
  // Keeps one text per subject for the whole process, with empty meaning not made yet, so key and
  // certificate are generated only on the first call. No lock guards the map; the threads test
  // makes its entry before any thread starts.
  static std::map<std::string, std::string> made;
  std::string& text = made[subject];
  if (text.empty()) {
    const pubkey::KeyContainer key = NewKey("ECDSA_P256");
    const Issuer issuer{"CN=Issuer", IssuerKey()};
    String certificate, private_key;
    REQUIRE(pki::PemEncode(NewCertificate(key, subject, false, &issuer).der, pki::PemLabel::kCertificate,
                           certificate) == 0);
    REQUIRE(pki::KeyToPkcs8(key, pki::KeyForm::kPem, private_key) == 0);
    // Certificate first, then its key, both as PEM in one text, which is the form that kPemBytes
    // announces below.
    text = std::string(certificate.View()) + "\n" + std::string(private_key.View());
  }
  return {.store_type = pki::StoreType::kPemBytes, .store = text, .password = {}, .subject = {}};
}

// Line("error", 276, "x") gives "error 276 x" and a line end, so a log can be compared as one
// string.
inline std::string Line(const char* event, int code, const char* text) {
  return std::string(event) + " " + std::to_string(code) + " " + text + "\n";
}

template <typename Component>
void Set(Component& component, const std::string& setting) {
  const char* ignored = nullptr;
  REQUIRE(component.ConfigText(setting.c_str(), &ignored) == 0);
}

// The setting is a bare name here, without "=value". The answer is copied into a string before it
// returns, so callers hold no pointer into the component.
template <typename Component>
std::string Ask(Component& component, const char* setting) {
  const char* answer = "";
  REQUIRE(component.ConfigText(setting, &answer) == 0);
  return answer;
}

struct Server : TcpServer {
  explicit Server(bool on_platform, const char* setting = "LogLevel=1") {
    uses_tls_ = true;
    // Everything is set before SetListening at the end, so the first connection already finds its
    // settings and certificate. No port is chosen here; tests ask for it with GetLocalPort.
    Set(*this, on_platform ? "UseInternalSecurityAPI=False" : "UseInternalSecurityAPI=True");
    Set(*this, setting);
    SetCertificate(OwnCertificate());
    SetWaitSlice(1);
    REQUIRE(SetLocalHost("127.0.0.1") == 0);
    REQUIRE(SetListening(true) == 0);
  }

  int FireConnected(int id, int code, const char* text) override {
    log += Line("connected", code, text);
    return Tell(id);
  }
  int FireDisconnected(int id, int code, const char* text) override {
    log += Line("disconnected", code, text);
    return Tell(id);
  }
  int FireError(int id, int code, const char* text) override {
    // This one code stays out of the log, but on_event still hears of it.
    if (code != TlsResult::kNoOwnChain) log += Line("error", code, text);
    return Tell(id);
  }
  int FireDataIn(int id, ByteView data, bool) override {
    received += TextOf(data);
    // The echo goes out before on_event runs. Clear answers for a server that only listens.
    if (answers) (void)SendToConnection(id, data);
    return Tell(id);
  }
  int FireReadyToSend(int id) override { return Tell(id); }
  int FireSecurityStatus(int id, const char*) override { return Tell(id); }
  bool FireSecureConnectionRequest(int, SecureConnectionRequest& request) override {
    requested = request.suites;
    // The offered suites are noted even when nothing is chosen; false then means that
    // request.certificate was left alone.
    if (chosen.store.empty()) return false;
    request.certificate = chosen;
    return true;
  }
  int Tell(int id) const {
    if (on_event) on_event(id);
    return 0;
  }

  std::string log, received, requested;
  bool answers = true;
  CertificateChoice chosen = {.store_type = 0, .store = {}, .password = {}, .subject = {}};  // on request
  std::function<void(int)> on_event;                                                         // any
};

struct Client : TransferClient {
  explicit Client(bool on_platform) {
    Set(*this, on_platform ? "UseInternalSecurityAPI=False" : "UseInternalSecurityAPI=True");
    // The issuer of OwnCertificate has to be known here. FireServerAuthentication leaves its flag
    // as it came, so the component's own verdict on the certificate stands.
    Set(*this, "CACerts=\"" + IssuerText() + "\"");
    SetSslLineMode(true);
    SetWaitSlice(1);
  }
  int ConnectTo(int port) {
    // The name agrees with the default subject of OwnCertificate, CN=localhost. The first error
    // ends the attempt and is returned.
    if (int error = SetRemoteHost("localhost")) return error;
    if (int error = SetRemotePort(port)) return error;
    return Connect(true);
  }

  int FireConnected(int code, const char* text) override { return Tell(Line("connected", code, text)); }
  int FireDisconnected(int code, const char* text) override { return Tell(Line("disconnected", code, text)); }
  int FireError(int code, const char* text) override { return Tell(Line("error", code, text)); }
  int FireReadyToSend() override { return Tell(""); }
  int FireSslStatus(const char*) override { return Tell(""); }
  int FireConnectionStatus(const char*, int, const char*) override { return Tell(""); }
  int FireServerAuthentication(const PeerCertificate&, bool*) override { return Tell(""); }
  int OnDataIn(ByteView data, bool ends_line) override {
    // Marks where each delivery ended: "ab" without a line end and then "c" with one leave
    // "ab~c|".
    pieces += std::string(TextOf(data)) + (ends_line ? "|" : "~");
    return Tell("");
  }
  // An empty line adds nothing to the log but still calls on_event.
  int Tell(const std::string& line) {
    log += line;
    if (on_event) on_event();
    return 0;
  }

  std::string log, pieces;
  std::function<void()> on_event;  // any
};

// Turns both sides by hand on the calling thread until done() holds. It is asked before each round
// and once more at the end, so it must bear being called repeatedly. The bound on rounds turns a
// standstill into a failure that shows both logs.
template <typename Done>
void RunBoth(Client& client, Server& server, Done done) {
  constexpr int kMostRounds = 20'000;
  for (int i = 0; i < kMostRounds && !done(); ++i) {
    server.DoEvents();
    client.WaitEvents(0);
  }
  CAPTURE(client.log);
  CAPTURE(server.log);
  REQUIRE(done());
}

}  // namespace tarn::tls
