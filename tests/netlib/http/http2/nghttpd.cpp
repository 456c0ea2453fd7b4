// Requests over HTTP/2 to a server that nobody here wrote, with all that it can ask of a client.

#include <doctest/doctest.h>

#include <optional>

#include "netlib/http/errors.h"
#include "netlib/http/http2/clients.h"
#include "netlib/pki/tests_pki.h"
#include "netlib/sockets/program.h"

using namespace tarn;
using test::Http2Client;
using test::KeptPort;
using test::PlainHttp2Client;
using test::Program;

namespace {

const std::string& LongText() {
  static const std::string text = [] {
    std::string numbers;
    while (numbers.size() < 3'000'000) numbers += std::to_string(numbers.size()) + "\n";
    return numbers;
  }();
  return text;
}

// With two files in its folder.
class Nghttpd {
 public:
  explicit Nghttpd(const pki::WorkFolder& folder, const std::vector<std::string>& options = {},
                   const std::vector<std::string>& key_and_certificate = {})
      : is_secure_(!key_and_certificate.empty()) {
    folder.Write("a.txt", LongText());
    folder.Write("small", "small");
    std::vector<std::string> command = {"nghttpd", "-a", "127.0.0.1", "-d", folder.Path("")};
    if (!is_secure_) command.push_back("--no-tls");
    command.insert(command.end(), options.begin(), options.end());
    command.push_back(std::to_string(port_.Number()));
    command.insert(command.end(), key_and_certificate.begin(), key_and_certificate.end());
    program_.emplace(command);
    program_->AwaitPort(port_.Number());
  }
  std::string Url(const std::string& path) const {
    return (is_secure_ ? "https" : "http") + std::string("://127.0.0.1:") + std::to_string(port_.Number()) +
           path;
  }

 private:
  const KeptPort port_;
  const bool is_secure_;
  std::optional<Program> program_;
};

}  // namespace

TEST_CASE("files and posts go to nghttpd and come back, whatever it wants") {
  const std::vector<std::string> cases[] = {
      {},
      {"-w", "10", "-W", "12"},  // windows of a kilobyte
      {"-c", "0", "--encoder-header-table-size", "100"},
      {"-c", "100", "-b", "200"},
      {"--trailer", "after: all", "--trailer", "content-length: 1"},
      {"--no-content-length", "-p", "/small=/a.txt"},
      {"--early-response"},
  };
  for (std::vector<std::string> options : cases) {
    CAPTURE(options);
    options.push_back("--echo-upload");
    const pki::WorkFolder folder;
    const Nghttpd server(folder, options);
    for (const char* window : {"HTTP2LocalWindowSize=2097152", "HTTP2LocalWindowSize=1000"}) {
      PlainHttp2Client client({"KeepAlive=True", window});
      for (int i = 0; i < 2; ++i) {
        REQUIRE(client.SetRequestUrlAndGet(server.Url("/small")) == 0);
        CHECK(client.Sink().text == "small");
        REQUIRE(client.SetRequestUrlAndGet(server.Url("/a.txt")) == 0);
        CHECK(client.Sink().text == LongText());
        client.Body().data = LongText().substr(0, 300'000);
        REQUIRE(client.SetRequestUrlAndPost(server.Url("/any")) == 0);
        CHECK(client.Sink().text == client.Body().data);
      }
      CHECK(client.SetRequestUrlAndGet(server.Url("/none")) == HttpError::kFailed);
      CHECK(client.LastErrorText() == std::string("HTTP protocol error. 404 Not Found."));
    }
  }
}

TEST_CASE("an answer that needs no more of the body ends the upload") {
  class Client : public PlainHttp2Client {
   public:
    using PlainHttp2Client::PlainHttp2Client;
    int64_t sent = 0;

   protected:
    void FireTransfer(Direction direction, int64_t bytes, int, ByteView) override {
      if (direction == Direction::kSending) sent = bytes;
    }
  };
  const pki::WorkFolder folder;
  const Nghttpd server(folder, {"--early-response"});
  Client client({"KeepAlive=True"});
  client.Body().data = std::string(64 << 20, 'x');
  for (int i = 0; i < 2; ++i) {
    REQUIRE(client.SetRequestUrlAndPost(server.Url("/small")) == 0);
    CHECK(client.Sink().text == "small");
    CHECK(client.sent < 32 << 20);
  }
}

TEST_CASE("over TLS both sides agree on HTTP/2, or on HTTP/1.1") {
  const pki::WorkFolder folder;
  folder.Output(
      "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout key.pem "
      "-out cert.pem -subj /CN=server -addext subjectAltName=IP:127.0.0.1");
  const std::string key = folder.Path("key.pem"), certificate = folder.Path("cert.pem");
  const Nghttpd server(folder, {}, {key, certificate});
  const KeptPort kept_port;
  const int old_port = kept_port.Number();
  const Program old_server({"openssl", "s_server", "-accept", std::to_string(old_port), "-key", key, "-cert",
                            certificate, "-alpn", "http/1.1", "-www"});
  old_server.AwaitPort(old_port);
  const std::string old_url = "https://127.0.0.1:" + std::to_string(old_port);

  Http2Client client;
  client.Set("SSLCACerts=" + std::string(folder.Read("cert.pem").View()));
  CHECK(client.Ask("ALPNExtension") == "h2");
  client.Set("HTTP2KeepaliveInterval=9");
  for (int i = 0; i < 2; ++i) {
    REQUIRE(client.SetRequestUrlAndGet(server.Url("/small")) == 0);
    CHECK(client.Ask("NegotiatedHTTPVersion") == "2.0");
    CHECK(client.Sink().text == "small");
    REQUIRE(client.SetRequestUrlAndGet(old_url) == 0);
    CHECK(client.Ask("NegotiatedHTTPVersion") == "1.1");
  }
  CHECK(client.Ask("HTTP2KeepaliveInterval") == "0");  // it ends with a connection that isn't kept
  client.Set("AllowHTTPFallback=False");
  CHECK(client.SetRequestUrlAndGet(old_url) != 0);
  CHECK(client.SetRequestUrlAndGet(server.Url("/small")) == 0);
  client.Set("HTTPVersion=1.1");
  CHECK(client.Ask("ALPNExtension") == "");
  CHECK(client.SetRequestUrlAndGet(old_url) == 0);
}

TEST_CASE("a plain URL has no HTTP/2") {
  const pki::WorkFolder folder;
  const Nghttpd server(folder);
  for (const auto& [fallback, text] :
       {std::pair("AllowHTTPFallback=True", "Plaintext URLs are not supported over HTTP/2."),
        std::pair("AllowHTTPFallback=False",
                  "Server does not support HTTP/2 and AllowHTTPFallback is False.")}) {
    Http2Client client({fallback});
    CHECK(client.SetRequestUrlAndGet(server.Url("/small")) == HttpError::kNoHttp2);
    CHECK(client.LastErrorText() == std::string(text));
  }
}
