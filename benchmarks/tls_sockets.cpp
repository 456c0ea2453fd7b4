// Data over TLS 1.3 on this machine's own network: our client, on either path, beside a plain program on libssl. The other end
// is always such a program.
#include <netinet/in.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/sockets/tcp/transfer_client.h"

using namespace tarn;

namespace {

// 2 GiB are 131072 pieces of 16384 bytes. The size_t matters, since the shift would overflow an
// int.
constexpr size_t kTotal = size_t{2} << 30, kPiece = 16384;

void Require(bool holds, const char* what) {
  if (holds) return;
  std::perror(what);
  std::exit(1);
}

// Takes connections one after the other. Each first says whether it will send everything, 's', or wants to receive it.
class Peer {
 public:
  // Makes a new key and a certificate that signs itself and is valid for a day, then listens on a
  // port that the system chooses. The number is read back for the clients.
  Peer() {
    EVP_PKEY* key = EVP_EC_gen("P-256");
    X509* certificate = X509_new();
    X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 86400);
    X509_set_pubkey(certificate, key);
    X509_sign(certificate, key, EVP_sha256());
    SSL_CTX_use_certificate(settings_, certificate);
    SSL_CTX_use_PrivateKey(settings_, key);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    socklen_t length = sizeof address;
    Require(bind(listener_, reinterpret_cast<sockaddr*>(&address), length) == 0 &&
                listen(listener_, 1) == 0 &&
                getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &length) == 0,
            "listen");
    port = ntohs(address.sin_port);
    // The thread uses this object and never ends, so the object has to live as long as the
    // program, as the one in main does.
    std::thread([this] {
      for (;;) Serve(accept(listener_, nullptr, nullptr));
    }).detach();
  }

  int port = 0;

 private:
  // Serves one connection to its end. The first byte decides the direction, and after that exactly
  // kTotal bytes are expected or sent.
  void Serve(int socket) {
    SSL* connection = SSL_new(settings_);
    SSL_set_fd(connection, socket);
    std::string room(kPiece, 'x');
    // The clients send the first byte on its own, so reading one byte leaves nothing of the data
    // behind.
    Require(SSL_accept(connection) == 1 && SSL_read(connection, room.data(), 1) == 1, "accept");
    const bool receives = room[0] == 's';
    for (size_t passed = 0; passed < kTotal;) {
      const int count =
          receives ? SSL_read(connection, room.data(), kPiece) : SSL_write(connection, room.data(), kPiece);
      Require(count > 0, "peer");
      passed += static_cast<size_t>(count);
    }
    // Tells the sender that all of it has arrived. Without this answer the clock would stop when
    // the last bytes are merely in the socket's buffers.
    if (receives) SSL_write(connection, "x", 1);
    SSL_free(connection);
    close(socket);
  }

  // These initializers run before the constructor's body, which already uses both.
  SSL_CTX* settings_ = SSL_CTX_new(TLS_server_method());
  int listener_ = socket(AF_INET, SOCK_STREAM, 0);
};

class Client : public TransferClient {
 public:
  size_t received = 0;

 private:
  // Runs from within WaitEvents. The count is what RunOurs compares to know when it is done.
  int OnDataIn(ByteView data, bool) override {
    received += data.size();
    return 0;
  }
  // The peer's certificate is made at each start and nobody vouches for it, so it is accepted here
  // as it is.
  int FireServerAuthentication(const PeerCertificate&, bool* accept) override {
    *accept = true;
    return 0;
  }
};

// Does with our client what RunPlain does with libssl: it names the direction, moves kTotal bytes
// and waits for the end. When sending, the end is the peer's single byte; when reading, it is the
// last of the data.
void RunOurs(int port, bool sends, bool is_platform) {
  Client client;
  const char* answer;
  for (const char* setting : {"SSLEnabledProtocols=12288",
                              is_platform ? "UseInternalSecurityAPI=False" : "UseInternalSecurityAPI=True"})
    Require(client.ConfigText(setting, &answer) == 0, setting);
  if (is_platform) Require(client.SetSslProvider(SecurityProvider::kPlatform) == 0, "provider");
  client.SetTimeout(60);
  client.SetRemoteHost("127.0.0.1");
  client.SetRemotePort(port);
  client.SetSslLineMode(true);
  Require(client.ConnectAndWait() == 0, client.LastErrorText());
  Require(client.SendAll(BytesOf(sends ? "s" : "r")) == 0, "send");
  const std::string piece(kPiece, 'x');
  if (sends)
    for (size_t sent = 0; sent < kTotal; sent += kPiece) Require(client.SendAll(BytesOf(piece)) == 0, "send");
  while (client.received < (sends ? 1 : kTotal)) client.WaitEvents(client.WaitSlice());
}

void RunPlain(int port, bool sends) {
  // Kept between the rounds, so its setup falls into the first one only, and the best round
  // doesn't contain it.
  static SSL_CTX* settings = SSL_CTX_new(TLS_client_method());
  const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
  const sockaddr_in address{.sin_family = AF_INET,
                            .sin_port = htons(static_cast<uint16_t>(port)),
                            .sin_addr = {htonl(INADDR_LOOPBACK)},
                            .sin_zero = {}};
  Require(connect(socket, reinterpret_cast<const sockaddr*>(&address), sizeof address) == 0, "connect");
  SSL* connection = SSL_new(settings);
  SSL_set_fd(connection, socket);
  std::string room(kPiece, 'x');
  // The direction goes out as a record of its own, before the data.
  Require(SSL_connect(connection) == 1 && SSL_write(connection, sends ? "s" : "r", 1) == 1, "connect");
  if (sends)
    for (size_t sent = 0; sent < kTotal; sent += kPiece) SSL_write(connection, room.data(), kPiece);
  // Waits for the peer's one byte after sending, or for all of the data. A read may return less
  // than a piece, so the bytes are counted and not the calls.
  for (size_t received = 0; received < (sends ? 1 : kTotal);) {
    const int count = SSL_read(connection, room.data(), kPiece);
    Require(count > 0, "read");
    received += static_cast<size_t>(count);
  }
  SSL_free(connection);
  close(socket);
}

// The best of several rounds.
template <typename Code>
double MegabytesPerSecond(Code code) {
  double best = 0;
  for (int round = 0; round < 5; ++round) {
    const auto start = std::chrono::steady_clock::now();
    code();
    const std::chrono::duration<double> passed = std::chrono::steady_clock::now() - start;
    // The amount is fixed at about 2147 million bytes, so a round of 2 s gives 1074 MB/s.
    // Connecting and the handshake are part of the time.
    best = std::max(best, static_cast<double>(kTotal) / 1e6 / passed.count());
  }
  return best;
}

}  // namespace

int main() {
  const Peer peer;
  // The plain program is measured once for each direction, and both of our paths are set against
  // that same number.
  for (const bool sends : {true, false}) {
    const double plain = MegabytesPerSecond([&] { RunPlain(peer.port, sends); });
    for (const bool is_platform : {true, false}) {
      const double ours = MegabytesPerSecond([&] { RunOurs(peer.port, sends, is_platform); });
      std::printf("%-8s %-16s %6.0f MB/s  beside %6.0f MB/s  x%.2f\n", sends ? "sending" : "reading",
                  is_platform ? "secure channel" : "own engine", ours, plain, ours / plain);
    }
  }
}
