// Two engines wired back to back in memory, and certificates with keys of every kind.
//
//   Pair pair;                                        // a client that trusts the server's issuer
//   pair.server.engine.settings.own_certificate = Identity("ECDSA_P256");
//   pair.Connect();
//   CHECK(pair.Talk());
#pragma once

#include <doctest/doctest.h>

#include <functional>
#include <map>

#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pki/x509/extensions.h"
#include "netlib/pubkey/keys.h"
#include "netlib/tls/engine.h"
#include "platform/sockets/sockets.h"

namespace tarn::tls {

// The host that a client expects; the subject in Identity repeats it and has to change with it.
constexpr char kHost[] = "server.example";

inline pubkey::KeyContainer NewKey(const char* algorithm, int bits = 0) {
  pubkey::KeyContainer key;
  REQUIRE(pubkey::CreateKeyByAlgorithmName(algorithm, bits, key) == 0);
  return key;
}

// One key for the whole process: IssuerText signs itself with it and Identity signs the servers'
// certificates with it, so a chain holds across separate calls.
inline const pubkey::KeyContainer& IssuerKey() {
  static const pubkey::KeyContainer key = NewKey("ECDSA_P256");
  return key;
}

// Refers to a name and a key without owning them, so both must outlive it.
struct Issuer {
  const char* name;
  const pubkey::KeyContainer& key;
};
// Without an issuer the name stays empty and the key null; IssuerText makes its self-signed
// certificate that way. With is_issuer set, the basic constraints are added behind the extensions
// that the caller gave.
inline pki::X509Certificate NewCertificate(const pubkey::KeyContainer& key, const char* subject,
                                           bool is_issuer = false, const Issuer* issuer = nullptr,
                                           std::vector<pki::X509Extension> extensions = {}) {
  if (is_issuer) {
    pki::X509Extension extension{String(pki::ExtensionOid::kBasicConstraints), true, {}};
    const uint8_t kIsIssuer[] = {0x04, 0x05, 0x30, 0x03, 0x01, 0x01, 0xFF};
    REQUIRE(extension.value.Assign(ByteView(kIsIssuer)) == 0);
    extensions.push_back(std::move(extension));
  }
  pki::X509Certificate certificate;
  REQUIRE(pki::CertificateCreate({.subject_key = &key,
                                  .subject = subject,
                                  .serial = "01",
                                  .end_day = 100,
                                  .issuer = issuer != nullptr ? issuer->name : "",
                                  .issuer_key = issuer != nullptr ? &issuer->key : nullptr,
                                  .extensions = extensions},
                                 certificate) == 0);
  return certificate;
}

// The certificate that issued all others, as a setting takes it.
inline const std::string& IssuerText() {
  // Made at the first call. Its subject must stay the same text as the issuer's name in Identity,
  // or no chain leads here.
  static const std::string text = [] {
    String pem;
    REQUIRE(pki::PemEncode(NewCertificate(IssuerKey(), "CN=Issuer", true).der, pki::PemLabel::kCertificate,
                           pem) == 0);
    return std::string(pem.View());
  }();
  return text;
}

using CertificatePtr = std::shared_ptr<pki::CertificateOwnerBase>;

// A certificate for kHost, with a key of "RSA", "DSA", "ECDSA_P256", "ED25519" and so on; each is made once.
inline CertificatePtr Identity(const std::string& algorithm) {
  // There is no lock: the first call for an algorithm inserts into the map and must not overlap
  // another call. Tests with threads ask for their keys beforehand.
  static std::map<std::string, CertificatePtr> made;
  // An unknown name gets a null pointer here, and the reference lets the new holder be stored in
  // its place.
  CertificatePtr& holder = made[algorithm];
  if (holder == nullptr) {
    holder = std::make_shared<pki::CertificateOwnerBase>();
    pki::KeyWithCertificate item;
    item.key = NewKey(algorithm.c_str(), algorithm == "DSA" ? 1024 : 2048);
    const Issuer issuer{"CN=Issuer", IssuerKey()};
    // The certificate needs the key, so it is made before the item is moved into the list.
    item.certificate = NewCertificate(item.key, "CN=server.example", false, &issuer);
    holder->list.entries.emplace_back(std::move(item));
    holder->list.current = 0;
  }
  return holder;
}

// The same version in two forms: the number that the protocol uses, and the bit that SetVersion
// takes.
struct TestVersion {
  int version;
  uint32_t mask;
};
constexpr TestVersion kVersions[] = {{TlsVersion::kSsl30, TlsProtocolMask::kSsl30},
                                     {TlsVersion::kTls10, TlsProtocolMask::kTls10},
                                     {TlsVersion::kTls11, TlsProtocolMask::kTls11},
                                     {TlsVersion::kTls12, TlsProtocolMask::kTls12},
                                     {TlsVersion::kTls13, TlsProtocolMask::kTls13}};

// Whose certificate a suite needs.
inline const char* KeyFor(int kind) {
  using Kind = TlsKeyExchangeKind;
  // Static ECDH uses the certificate's own key for the exchange, so kEcdhRsa needs an
  // elliptic-curve key as well. Whatever isn't listed gets RSA.
  switch (kind) {
    case Kind::kDheDss:
      return "DSA";
    case Kind::kEcdheEcdsa:
    case Kind::kEcdhEcdsa:
    case Kind::kEcdhRsa:
      return "ECDSA_P256";
    default:
      return "RSA";
  }
}

// Settings and sessions of another connection, as a client's next one has them.
inline void TakeOver(TlsEngine& engine, const TlsEngine& other) {
  // What belongs to the running connection, such as output that waits, stays with the other
  // engine.
  engine.settings = other.settings;
  engine.session = other.session;
  engine.session_cache = other.session_cache;
}

// One end: an engine, or the platform's channel, and the owner that it needs.
template <typename Engine>
class SideOf : public TlsOwner {
 public:
  // The engine gets its owner while the members below aren't constructed yet, so a callback from
  // the engine's constructor would come too early.
  explicit SideOf(TlsEngine::Role role) : engine(*this, role) {}

  Engine engine;
  std::string sent;      // waits for the other end
  std::string received;  // by the application
  int times_done = 0;
  int error = 0;  // the first one that SetTlsError told
  std::string error_text, status;
  int certificates_seen = 0;
  bool accepts_all = false, refuses_all = false;
  size_t room = SIZE_MAX;  // the connection takes no more
  // Stands still unless a test moves it.
  int64_t now = 1'700'000'000'000;
  // Lets a test act in the middle of a handshake; the empty default spares OnTlsStatus a check.
  std::function<void(std::string_view)> on_status = [](std::string_view) {};

  // Takes as much as room allows and reports the rest as blocked. With room 30'000, a first write
  // of 20'000 bytes succeeds and leaves 10'000; a second one of 20'000 gets half of it through and
  // returns kWouldBlock. SIZE_MAX means no limit and isn't counted down.
  int SendTlsBytes(ByteView bytes, size_t* taken) override {
    *taken = std::min(bytes.size(), room);
    if (room != SIZE_MAX) room -= *taken;
    sent += TextOf(bytes.first(*taken));
    return *taken == bytes.size() ? 0 : static_cast<int>(platform::SocketError::kWouldBlock);
  }
  void OnTlsPlaintext(ByteView data) override { received += TextOf(data); }
  void OnTlsHandshakeDone() override { ++times_done; }
  // The engine's own verdict comes in through accept. accepts_all turns a no into a yes, and
  // refuses_all outweighs both.
  void OnTlsPeerCertificate(pki::CertificateOwnerBase&, const char*, bool* accept) override {
    ++certificates_seen;
    *accept = (*accept || accepts_all) && !refuses_all;
  }
  void OnTlsStatus(const char* text) override {
    status += std::string(text) + "\n";
    on_status(text);
  }
  void SetTlsError(int code, const char* text) override {
    // Code and text are taken together, so later errors that merely follow from the first can't
    // hide the cause.
    if (error == 0) error = code, error_text = text;
  }
  int64_t Now() override { return now; }

  int Receive(std::string_view bytes) { return engine.ReceiveData(BytesOf(bytes)); }
};

using Side = SideOf<TlsEngine>;

// Both ends with their settings. Nothing runs until Connect, so a test changes settings between
// construction and that call.
template <typename Client, typename Server>
struct PairOf {
  SideOf<Client> client{TlsEngine::kClient};
  SideOf<Server> server{TlsEngine::kServer};

  // The server trusts the issuer too, which matters once it authenticates clients; the client has
  // no certificate of its own unless a test sets one.
  explicit PairOf(const std::string& algorithm = "ECDSA_P256") {
    client.engine.settings.server_name = kHost;
    client.engine.settings.ca_certificates = IssuerText();
    server.engine.settings.ca_certificates = IssuerText();
    server.engine.settings.own_certificate = Identity(algorithm);
  }

  void SetVersion(uint32_t protocols) {
    client.engine.settings.enabled_protocols = server.engine.settings.enabled_protocols = protocols;
  }

  void SetSuites(std::string_view names) {
    client.engine.settings.enabled_cipher_suites = server.engine.settings.enabled_cipher_suites = names;
  }

  // Carries bytes until neither side has any.
  void Pump() {
    // Each buffer is emptied before its bytes are delivered, and answers gather in the other one
    // for the next step. Results are dropped here because failures show in error and error_text.
    while (!client.sent.empty() || !server.sent.empty()) {
      (void)server.Receive(std::exchange(client.sent, {}));
      (void)client.Receive(std::exchange(server.sent, {}));
    }
  }
  void Connect() {
    (void)server.engine.Start();
    (void)client.engine.Start();
    // Carries the whole handshake, however many flights it takes; whether it succeeded is for Talk
    // or the counters to tell.
    Pump();
  }

  // Whether both are up, and data arrives both ways.
  bool Talk() {
    // Exactly one handshake each: a second one on the same connection fails this as well.
    if (client.times_done != 1 || server.times_done != 1) return false;
    size_t sent = 0;
    // Earlier data would spoil the comparison below, so a test that wants it must look before it
    // calls Talk.
    client.received.clear(), server.received.clear();
    if (client.engine.Send(BytesOf("question"), &sent) != 0 ||
        server.engine.Send(BytesOf("answer"), &sent) != 0)
      return false;
    Pump();
    return client.received == "answer" && server.received == "question";
  }
};
using Pair = PairOf<TlsEngine, TlsEngine>;

}  // namespace tarn::tls
