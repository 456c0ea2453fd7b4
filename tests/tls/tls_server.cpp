// A TLS server to try other programs with. It answers GET with a short page, or with as many bytes as the path says, and
// sends back everything else. It runs until it is killed.
//
//   tls_server 4433 --certificate host.pem --key host.key
//   tls_server 4433 --certificate host.pfx --password secret --authenticate --ca ca.pem --set LogSSLPackets=True --verbose
//
// With --platform the platform's secure channel protects the connections, else the library's own engine. --plain protects
// none. Events go to the standard output, a line each.
#include <algorithm>
#include <charconv>
#include <csignal>
#include <map>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/sockets/server/tcp_server.h"
#include "options.h"

using namespace tarn;

namespace {

volatile std::sig_atomic_t is_stopped = 0;

class Server : public TcpServer {
 public:
  explicit Server(const Options& options) : is_verbose_(options.Has("--verbose")) {
    uses_tls_ = !options.Has("--plain");
    authenticates_clients_ = options.Has("--authenticate");
    accepts_anybody_ = options.Has("--accept-anybody");
  }

 private:
  // What a connection still has to be sent.
  struct Peer {
    std::string request, output;
    int64_t filler = 0;  // bytes that follow the output
    bool ends = false;   // when all is sent
  };

  int FireConnected(int id, int code, const char* text) override {
    Say(id, "connected", code, text);
    if (code != 0) return 0;
    peers_[id] = {};
    if (!uses_tls_) return 0;
    for (const char* name : {"SSLNegotiatedVersion", "SSLNegotiatedCipherSuite", "SSLNegotiatedKeyExchange"})
      std::cout << "#" << id << " " << name << ": " << Ask(name, id) << "\n";
    std::cout.flush();
    return 0;
  }

  int FireDataIn(int id, ByteView data, bool) override {
    Peer& peer = peers_[id];
    peer.request += TextOf(data);
    constexpr std::string_view kGet = "GET ";
    const bool may_be_get = kGet.starts_with(peer.request.substr(0, kGet.size()));
    if (!may_be_get) {
      peer.output += std::exchange(peer.request, {});
    } else if (peer.request.find("\r\n\r\n") != std::string::npos) {
      Answer(peer, peer.request.substr(kGet.size()));
    }
    return SendMore(id);
  }

  static void Answer(Peer& peer, std::string_view rest) {
    const std::string_view digits = rest.substr(1, rest.find(' ') - 1);
    const bool has_size =
        std::from_chars(digits.data(), digits.data() + digits.size(), peer.filler).ec == std::errc();
    const std::string page = has_size ? "" : "A page.\n";
    peer.output = "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " +
                  std::to_string(page.size() + static_cast<size_t>(peer.filler)) + "\r\n\r\n" + page;
    peer.request.clear();
    peer.ends = true;
  }

  // What a slow peer doesn't take waits, and with it the reading.
  int SendMore(int id) {
    constexpr int64_t kPiece = 1 << 16;
    for (;;) {
      const auto found = peers_.find(id);
      if (found == peers_.end()) return 0;
      Peer& peer = found->second;
      if (peer.output.empty() && peer.filler > 0) {
        peer.output.assign(static_cast<size_t>(std::min(peer.filler, kPiece)), 'x');
        peer.filler -= static_cast<int64_t>(peer.output.size());
      }
      if (peer.output.empty()) {
        SetConnectionAcceptData(id, true);
        return peer.ends ? Disconnect(id) : 0;
      }
      const int error = SendOnce(id, BytesOf(std::string(peer.output)));
      if (!peers_.contains(id)) return 0;
      peer.output.erase(0, static_cast<size_t>(BytesSent(id)));
      if (error == platform::SocketError::kWouldBlock) return SetConnectionAcceptData(id, false);
      if (error != 0) return SetConnectionConnected(id, false);  // nobody is left to read
    }
  }

  int FireReadyToSend(int id) override {
    const auto found = peers_.find(id);
    const bool waits = found != peers_.end() &&
                       (!found->second.output.empty() || found->second.filler > 0 || found->second.ends);
    return waits ? SendMore(id) : 0;
  }

  int FireDisconnected(int id, int code, const char* text) override {
    peers_.erase(id);
    Say(id, "disconnected", code, text);
    return 0;
  }
  int FireError(int id, int code, const char* text) override {
    Say(id, "error", code, text);
    return 0;
  }
  int FireSecurityStatus(int id, const char* text) override {
    if (is_verbose_) std::cout << "#" << id << " " << text << std::endl;
    return 0;
  }
  int FireClientCertificate(int id, const PeerCertificate& client, bool* accept) override {
    std::cout << "#" << id << " certificate: " << client.subject << " by " << client.issuer << ", "
              << client.status << std::endl;
    *accept |= accepts_anybody_;
    return 0;
  }

  static void Say(int id, const char* event, int code, const char* text) {
    std::cout << "#" << id << " " << event << ": " << code << " " << text << std::endl;
  }
  std::string Ask(const std::string& name, int id) {
    const char* answer = "";
    return ConfigText((name + "[" + std::to_string(id) + "]").c_str(), &answer) == 0 ? answer : "";
  }

  std::map<int, Peer> peers_;
  bool is_verbose_, accepts_anybody_ = false;
};

}  // namespace

int main(int count, char** words) {
  const Options options(count, words,
                        {"--platform", "--plain", "--authenticate", "--accept-anybody", "--verbose"});
  if (options.others.size() != 1) {
    std::cerr
        << "tls_server PORT --certificate FILE [--key FILE] [--password TEXT] [--subject TEXT] [--ca FILES]\n"
           "  [--authenticate [--accept-anybody]] [--platform | --plain] [--verbose] [--set NAME=VALUE]...\n";
    return 2;
  }
  for (int number : {SIGINT, SIGTERM}) std::signal(number, [](int) { is_stopped = 1; });
  Server server(options);
  server.SetLocalPort(std::stoi(options.others[0]));
  server.SetCertificate(options.Certificate());
  if (!options.ApplyTo(server)) return 1;
  if (int error = server.SetListening(true)) {
    std::cerr << error << " " << server.LastErrorText() << "\n";
    return 1;
  }
  std::cout << "listening at " << server.GetLocalPort() << std::endl;
  while (!is_stopped) server.DoEvents();
  return server.Shutdown();
}
