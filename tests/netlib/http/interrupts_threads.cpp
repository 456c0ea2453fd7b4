// Requests that somebody ends, and requests that nobody waits for.

#include <doctest/doctest.h>

#include <thread>

#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"

using namespace tarn;
using test::ScriptedServer;
using Then = ScriptedServer::Then;

namespace {

const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\n";

struct Watched : HttpClient {
  void FireEndTransfer(Direction direction) override { has_ended = direction == Direction::kReceiving; }
  bool has_ended = false;
};

}  // namespace

TEST_CASE("any thread can end a request, and the next one is as good as ever") {
  ScriptedServer server({{kOk + "a", Then::kWaits}, {kOk + "ok"}});
  HttpClient client;
  REQUIRE(client.SetUrl(server.Url()) == 0);
  std::thread other([&] {
    while (server.Requests().empty()) std::this_thread::yield();
    CHECK(client.DoRequest(HttpClient::kInterrupt) == 0);
  });
  CHECK(client.DoRequest(HttpClient::kGet) == SocketResult::kWaitInterrupted);
  CHECK(client.LastErrorText() == std::string("Interrupted."));
  other.join();
  CHECK(client.DoRequest(HttpClient::kInterrupt) == 0);  // there is none
  CHECK(client.DoRequest(HttpClient::kGet) == 0);
  CHECK(client.Sink().text == "ok");
}

TEST_CASE("a request that runs refuses another one") {
  struct Eager : HttpClient {
    void FireStartTransfer(Direction) override { result = DoRequest(kGet); }
    int result = 0;
  } client;
  ScriptedServer server({{kOk + "ok"}});
  REQUIRE(client.SetRequestUrlAndGet(server.Url()) == 0);
  CHECK(client.result == HttpError::kBusy);
}

TEST_CASE("without a timeout to wait for, the answer comes with the events") {
  ScriptedServer server({{kOk + "ok"}});
  Watched client;
  client.SetTimeout(-1);
  client.Body().data = "a body";
  REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
  CHECK(client.Response().status == 0);
  test::RunUntil(client, [&] { return client.has_ended; });
  CHECK(client.Sink().text == "ok");
  CHECK(server.Requests()[0].ends_with("a body"));
  CHECK_FALSE(client.IsConnected());
}

TEST_CASE("a request that nobody waits for goes out once, also when a connection was kept") {
  ScriptedServer server({{kOk + "ok"}, {kOk + "in", Then::kWaits}, {kOk + "no"}});
  Watched client;
  const char* result = nullptr;
  REQUIRE(client.ConfigText("KeepAlive=True", &result) == 0);
  REQUIRE(client.SetRequestUrlAndGet(server.Url()) == 0);
  client.SetTimeout(-1);
  client.has_ended = false;
  REQUIRE(client.DoRequest(HttpClient::kGet) == 0);
  test::RunUntil(client, [&] { return client.has_ended; });
  CHECK(client.Sink().text == "in");
  CHECK(server.Requests().size() == 2);
}
