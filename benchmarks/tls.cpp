// TLS between a client and a server in memory, beside libssl with the same certificate.
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <memory>
#include <string>

#include "netlib/asn1/pem.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/x509/creation.h"
#include "netlib/pubkey/keys.h"
#include "netlib/tls/engine.h"
#include "timing.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

constexpr char kHost[] = "server.example";

// A certificate with a key on P-256, which issued itself.
struct Identity {
  Identity() {
    pki::KeyWithCertificate item;
    String pem;
    if (pubkey::CreateKeyByAlgorithmName("ECDSA_P256", 0, item.key) != 0 ||
        pki::CertificateCreate(
            {.subject_key = &item.key, .subject = "CN=server.example", .serial = "01", .end_day = 100},
            item.certificate) != 0 ||
        pki::PemEncode(item.certificate.der, pki::PemLabel::kCertificate, pem) != 0)
      std::abort();
    certificate = pem.View();
    der = item.certificate.der;
    owner->list.entries.emplace_back(std::move(item));
    owner->list.current = 0;
  }

  std::shared_ptr<pki::CertificateOwnerBase> owner = std::make_shared<pki::CertificateOwnerBase>();
  std::string certificate;
  String der;
};

class Side : public TlsOwner {
 public:
  explicit Side(TlsEngine::Role role) : engine(*this, role) {}

  int SendTlsBytes(ByteView bytes, size_t* taken) override {
    *taken = bytes.size();
    sent.append(TextOf(bytes));
    return 0;
  }
  void OnTlsPlaintext(ByteView data) override { received += data.size(); }
  void OnTlsHandshakeDone() override { is_up = true; }
  void OnTlsStatus(const char* text) override { if (getenv("V")) std::printf("%d %s\n", engine.is_client, text); }
  void OnTlsError(int code, const char* text) override { std::printf("%d: %s\n", code, text); }

  TlsEngine engine;
  std::string sent;
  size_t received = 0;
  bool is_up = false;
};

struct Pair {
  Pair(const Identity& identity, const char* suite) {
    client.engine.settings.server_name = kHost;
    client.engine.settings.ca_certificates = identity.certificate;
    client.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
    client.engine.settings.SetEnabledCipherSuites(suite);
    server.engine.settings.own_certificate = identity.owner;
  }

  void Pump() {
    while (!client.sent.empty() || !server.sent.empty()) {
      std::string one, other;
      one.swap(client.sent);
      if (!one.empty() && server.engine.ReceiveData(BytesOf(one)) != 0) std::abort();
      other.swap(server.sent);
      if (!other.empty() && client.engine.ReceiveData(BytesOf(other)) != 0) std::abort();
    }
  }
  void Connect() {
    if (server.engine.Start() != 0 || client.engine.Start() != 0) std::abort();
    Pump();
    if (!client.is_up || !server.is_up) std::abort();
  }

  Side client{TlsEngine::kClient}, server{TlsEngine::kServer};
};

}  // namespace

int main() {
  const Identity identity;
  TlsSessionEntry session;
  PrintRow("full handshake", NanosecondsPer(50, [&] {
             Pair pair(identity, "TLS_AES_128_GCM_SHA256");
             pair.Connect();
             session = pair.client.engine.session;
           }));
  PrintRow("resumed", NanosecondsPer(50, [&] {
             Pair pair(identity, "TLS_AES_128_GCM_SHA256");
             pair.client.engine.session = session;
             pair.Connect();
           }));
  for (const char* suite : {"TLS_AES_128_GCM_SHA256", "TLS_CHACHA20_POLY1305_SHA256"}) {
    Pair pair(identity, suite);
    pair.Connect();
    const std::string data(16384, 'x');
    std::string wire;
    std::printf("%s\n", suite);
    PrintRow("  write 16 KiB", NanosecondsPer(200, [&] {
               size_t sent;
               pair.client.sent.clear();
               (void)pair.client.engine.Send(BytesOf(data), &sent);
             }));
    pair.client.sent.clear();
    Pair other(identity, suite);
    other.Connect();
    std::vector<std::string> records;
    for (int i = 0; i < 1400; ++i) {
      size_t sent;
      (void)other.client.engine.Send(BytesOf(data), &sent);
      records.push_back(std::move(other.client.sent));
      other.client.sent.clear();
    }
    size_t next = 0;
    PrintRow("  read 16 KiB", NanosecondsPer(200, [&] {
               if (other.server.engine.ReceiveData(BytesOf(records[next++])) != 0) std::abort();
             }));
  }
}
