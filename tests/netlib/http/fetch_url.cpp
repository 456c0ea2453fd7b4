#include "netlib/http/fetch_url.h"

#include <doctest/doctest.h>

#include <string>
#include <thread>

#include "platform/sockets/sockets.h"

using namespace tarn;
using namespace tarn::platform;

namespace {

// Answers one connection with the given bytes and keeps what it was asked.
class OneAnswer {
 public:
  explicit OneAnswer(std::string answer) {
    SocketAddress address;
    REQUIRE(ParseIPv4("127.0.0.1", &address.ipv4));
    REQUIRE(OpenSocket(AddressFamily::kIPv4, SocketKind::kStream, &listener_) == 0);
    REQUIRE(Bind(listener_, address) == 0);
    REQUIRE(Listen(listener_, 1) == 0);
    REQUIRE(GetSocketName(listener_, &address) == 0);
    url = "http://127.0.0.1:" + std::to_string(address.port) + "/a?b#c";
    thread_ = std::thread([this, answer = std::move(answer)] { Serve(answer); });
  }
  ~OneAnswer() { Wait(); }

  void Wait() {
    if (!thread_.joinable()) return;
    thread_.join();
    CloseSocket(listener_);
  }

  std::string url, question;

 private:
  void Serve(const std::string& answer) {
    SocketHandle socket = kNoSocket;
    if (Accept(listener_, &socket) != 0) return;
    char buffer[1000];
    int count = 0;
    while (question.find("\r\n\r\n") == question.npos ||
           (question.starts_with("POST") && !question.ends_with("body")))
      if (Receive(socket, buffer, sizeof buffer, &count) == 0)
        question.append(buffer, static_cast<size_t>(count));
    (void)Send(socket, answer.data(), static_cast<int>(answer.size()), &count);
    CloseSocket(socket);
  }

  SocketHandle listener_ = kNoSocket;
  std::thread thread_;
};

}  // namespace

TEST_CASE("an answer counts when it is whole") {
  struct {
    std::string_view answer, body;
    int error;
  } cases[] = {
      {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nabc", "abc", 0},
      {"HTTP/1.0 200 OK\r\n\r\nabc", "abc", 0},
      {"HTTP/1.1 200 OK\r\ncontent-length: 4\r\n\r\nabc", "", HttpError::kBadAnswer},
      {"HTTP/1.1 404 Not Found\r\n\r\nabc", "", HttpError::kRefused},
      {"nonsense", "", HttpError::kBadAnswer},
  };
  for (auto& c : cases) {
    CAPTURE(c.answer);
    OneAnswer server{std::string(c.answer)};
    String body;
    CHECK(HttpFetchUrl(server.url.c_str(), nullptr, {}, body) == c.error);
    CHECK(body == c.body);
    server.Wait();
    CHECK(server.question.starts_with("GET /a?b HTTP/1.0\r\nHost: 127.0.0.1:"));
  }
}

TEST_CASE("a body is posted with its type") {
  OneAnswer server("HTTP/1.1 200 OK\r\n\r\nx");
  String body;
  REQUIRE(HttpFetchUrl(server.url.c_str(), "text/x", BytesOf("a body"), body) == 0);
  server.Wait();
  CHECK(server.question.find("\r\nContent-Type: text/x\r\nContent-Length: 6\r\n\r\na body") !=
        std::string::npos);
}

TEST_CASE("other addresses fail like a server that isn't there") {
  String body;
  for (const char* url : {"https://127.0.0.1/", "ldap://x/", "http://", "http://a b/", "http://a/\r\nX: y"})
    CHECK(HttpFetchUrl(url, nullptr, {}, body) == HttpError::kBadUrl);
}
