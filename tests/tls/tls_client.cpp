// A TLS client to try other programs with. It shows what was negotiated and how the connection ended, sends what it is told
// to, and writes what comes to the standard output.
//
//   tls_client host.example 443 --ca ca.pem --get /
//   echo hello | tls_client localhost 4433 --accept-anybody
//
// With --platform the platform's secure channel protects the connection, else the library's own engine. Everything but the
// data goes to the standard error, a line each. It ends with 0 when the connection was up and has ended well.
#include <unistd.h>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/sockets/tcp/transfer_client.h"
#include "options.h"

using namespace tarn;

namespace {

class Client : public TransferClient {
 public:
  explicit Client(const Options& options)
      : is_verbose_(options.Has("--verbose")), accepts_anybody_(options.Has("--accept-anybody")) {}

  int Run(const Options& options) {
    if (int error = ConnectAndWait()) return Say("not connected", error, LastErrorText());
    for (const char* name :
         {"SSLNegotiatedVersion", "SSLNegotiatedCipherSuite", "SSLNegotiatedCipher", "SSLNegotiatedKeySize",
          "SSLNegotiatedKeyExchange", "SSLNegotiatedKeyExchangeSize"})
      std::cerr << name << ": " << Ask(name) << "\n";
    std::cerr << "ALPN: " << GetTlsState()->AlpnProtocol() << "\n";
    if (int error = SendInput(options)) return Say("not sent", error, LastErrorText());
    while (IsOpen() && (expected_ == 0 || received_count_ < expected_))
      if (!WaitEvents(WaitSlice())) return Say("stopped", 301, LastErrorText());
    std::cerr << "received: " << received_count_ << "\n";
    if (IsOpen()) {
      if (int error = TransferClient::Disconnect()) return Say("not closed", error, LastErrorText());
      return 0;
    }
    std::cerr << "end signed: " << (GetTlsState()->IsEndSigned() ? "yes" : "no") << "\n";
    return end_code_;
  }

 private:
  int SendInput(const Options& options) {
    if (options.Has("--get"))
      return SendText(
          ("GET " + options.Get("--get") + " HTTP/1.0\r\nHost: " + GetRemoteHost() + "\r\n\r\n").c_str());
    std::string input(1 << 16, 0);
    for (ssize_t size; (size = read(STDIN_FILENO, input.data(), input.size())) > 0;) {
      expected_ += size;  // it comes back
      if (int error = SendAll(BytesOf(input).first(static_cast<size_t>(size)))) return error;
    }
    if (options.Has("--wait")) expected_ = 0;
    return 0;
  }

  int OnDataIn(ByteView data, bool) override {
    received_count_ += static_cast<int64_t>(data.size());
    std::cout << TextOf(data) << std::flush;
    return 0;
  }
  int FireDisconnected(int code, const char* text) override {
    end_code_ = code;
    return Say("disconnected", code, text), 0;
  }
  int FireConnected(int code, const char* text) override { return Say("connected", code, text), 0; }
  int FireError(int code, const char* text) override { return Say("error", code, text), 0; }
  int FireSslStatus(const char* text) override {
    if (is_verbose_) std::cerr << text << "\n";
    return 0;
  }
  int FireServerAuthentication(const PeerCertificate& server, bool* accept) override {
    std::cerr << "certificate: " << server.subject << " by " << server.issuer << ", " << server.status
              << "\n";
    *accept |= accepts_anybody_;
    return 0;
  }

  static int Say(const char* event, int code, const char* text) {
    std::cerr << event << ": " << code << " " << text << "\n";
    return code;
  }
  std::string Ask(const char* name) {
    const char* answer = "";
    return ConfigText(name, &answer) == 0 ? answer : "";
  }

  bool is_verbose_, accepts_anybody_;
  int64_t received_count_ = 0, expected_ = 0;
  int end_code_ = 0;
};

}  // namespace

int main(int count, char** words) {
  const Options options(count, words, {"--platform", "--accept-anybody", "--verbose", "--wait"});
  if (options.others.size() != 2) {
    std::cerr
        << "tls_client HOST PORT [--get PATH | --wait] [--ca FILES] [--accept-anybody] [--certificate FILE]\n"
           "  [--key FILE] [--password TEXT] [--subject TEXT] [--platform] [--times N] [--verbose]\n"
           "  [--set NAME=VALUE]...\n";
    return 2;
  }
  Client client(options);
  client.SetTimeout(std::stoi(options.Get("--timeout", "20")));
  client.SetCertificate(options.Certificate());
  if (!options.ApplyTo(client)) return 1;
  client.SetSslLineMode(true);
  if (int error = client.SetRemoteHost(options.others[0].c_str())) return error;
  client.SetRemotePort(std::stoi(options.others[1]));
  int result = 0;
  for (int times = std::stoi(options.Get("--times", "1")); times > 0 && result == 0; --times)
    result = client.Run(options);
  return result == 0 ? 0 : 1;
}
