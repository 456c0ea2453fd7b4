// Requests over HTTP/2 to a server that nobody here wrote, with all that it can ask of a client.

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

#include "netlib/http/errors.h"
#include "netlib/http/http2/plain_client.h"
#include "netlib/sockets/program.h"

using namespace tarn;
using test::PeerListener;
using test::PlainHttp2Client;
using test::Program;

namespace {

class Nghttpd {
 public:
  explicit Nghttpd(std::vector<std::string> options) : port_(PeerListener().Port()) {
    char name[] = "/tmp/nghttpd-test-XXXXXX";
    REQUIRE(mkdtemp(name) != nullptr);
    folder_ = name;
    std::ofstream(folder_ + "/a.txt") << Text();
    std::ofstream(folder_ + "/small") << "small";
    std::vector<std::string> command = {"nghttpd",   "--no-tls", "--echo-upload", "-a",
                                        "127.0.0.1", "-d",       folder_};
    command.insert(command.end(), options.begin(), options.end());
    command.push_back(std::to_string(port_));
    program_.emplace(command);
    program_->AwaitPort(port_);
  }
  ~Nghttpd() { std::filesystem::remove_all(folder_); }

  std::string Url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
  }
  static const std::string& Text() {
    static const std::string text = [] {
      std::string numbers;
      while (numbers.size() < 3'000'000) numbers += std::to_string(numbers.size()) + "\n";
      return numbers;
    }();
    return text;
  }

 private:
  std::string folder_;
  const int port_;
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
  for (const std::vector<std::string>& options : cases) {
    CAPTURE(options);
    Nghttpd server(options);
    for (const char* window : {"HTTP2LocalWindowSize=2097152", "HTTP2LocalWindowSize=1000"}) {
      PlainHttp2Client client({"KeepAlive=True", window});
      for (int i = 0; i < 2; ++i) {
        REQUIRE(client.SetRequestUrlAndGet(server.Url("/small")) == 0);
        CHECK(client.Sink().text == "small");
        REQUIRE(client.SetRequestUrlAndGet(server.Url("/a.txt")) == 0);
        CHECK(client.Sink().text == Nghttpd::Text());
        client.Body().data = Nghttpd::Text().substr(0, 300'000);
        REQUIRE(client.SetRequestUrlAndPost(server.Url("/any")) == 0);
        CHECK(client.Sink().text == client.Body().data);
      }
      CHECK(client.SetRequestUrlAndGet(server.Url("/none")) == HttpError::kFailed);
      CHECK(client.LastErrorText() == std::string("HTTP protocol error. 404 Not Found."));
    }
  }
}
