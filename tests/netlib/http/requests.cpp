// What servers are asked, and what makes the client ask again.

#include <doctest/doctest.h>
#include <sys/stat.h>

#include <fstream>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using namespace std::string_literals;
using test::ScriptedServer;
using Then = ScriptedServer::Then;

namespace {

// Runs an HttpClient against a ScriptedServer on the loopback address and compares the bytes the
// server wrote down with what the client's settings call for. A test scripts an answer for each
// request it expects, so an extra or lacking request shows as a wrong count, a failed call or a
// shifted index in Requests(). The helpers build those answers, and settings go in through
// ConfigText before the request they are for. Order matters within a test, because logins, cookies
// and open connections pass from one request to the next.
void Set(HttpClient& client, const std::string& setting) {
  const char* result = nullptr;
  REQUIRE(client.ConfigText(setting.c_str(), &result) == 0);
}

// The length is counted from the body, so Ok() announces 2 bytes. The client can then tell where
// the answer ends although the server leaves the connection open.
std::string Ok(const std::string& body = "ok") {
  return "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
}

std::string Redirect(int status, const std::string& location) {
  return "HTTP/1.1 " + std::to_string(status) + " There\r\nLocation: " + location +
         "\r\nContent-Length: 0\r\n\r\n";
}

std::string Challenge(const std::string& value) {
  return "HTTP/1.1 401 Unauthorized\r\nWWW-Authenticate: " + value + "\r\nContent-Length: 0\r\n\r\n";
}

bool Has(const std::string& text, const std::string& part) {
  return text.find(part) != text.npos;
}

}  // namespace

TEST_CASE("a plain request has these lines in this order") {
  ScriptedServer server({{Ok()}});
  HttpClient client;
  // The URL checks two things at once: the fragment #d stays out of the request line, and the
  // blank in the path goes out as it is, not escaped.
  REQUIRE(client.SetRequestUrlAndGet(server.Url("/a b?c#d")) == 0);
  CHECK(server.Requests()[0] == "GET /a b?c HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.Port()) +
                                    "\r\nAccept-Encoding: gzip, deflate\r\nUser-Agent: Netforge HTTP "
                                    "Component\r\nConnection: close\r\n\r\n");
}

TEST_CASE("a body is sent as its settings say") {
  // Both cases send the same 25 letters with a chunk size of 10. The size alone changes nothing
  // about the first, which goes out with a length; the second is cut into 10, 10 and 5 bytes, with
  // the sizes written in hexadecimal as a, a and 5.
  struct {
    const char* setting;
    const char* head;
    std::string body;
  } cases[] = {
      {"ChunkSize=10", "\r\nContent-Length: 25\r\n\r\n", "abcdefghijklmnopqrstuvwxy"},
      {"UseChunkedEncoding=True", "\r\nTransfer-Encoding: chunked\r\n\r\n",
       "a\r\nabcdefghij\r\na\r\nklmnopqrst\r\n5\r\nuvwxy\r\n0\r\n\r\n"},
  };
  for (auto& c : cases) {
    CAPTURE(c.setting);
    ScriptedServer server({{Ok()}});
    HttpClient client;
    Set(client, "ChunkSize=10");
    Set(client, c.setting);
    client.Body().data = "abcdefghijklmnopqrstuvwxy";
    REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
    const std::string request = server.Requests()[0];
    CHECK(Has(request, c.head));
    CHECK(request.substr(request.find("\r\n\r\n") + 4) == c.body);
  }
}

// A size of 0 from the file system doesn't prove that a file is empty: files in /proc and pipes
// report none and still yield data. These must go out chunked, while the file that really is empty
// gets a plain length of 0.
TEST_CASE("a file whose size says nothing is sent until it ends") {
  const platform::TempFolder folder;
  const std::string pipe = folder.Host("pipe"), empty = folder.Host("empty");
  REQUIRE(mkfifo(pipe.c_str(), 0600) == 0);
  std::ofstream(empty).flush();
  const struct {
    std::string file, end;
  } cases[] = {
      {"/proc/sys/kernel/ostype", "\r\n\r\n6\r\nLinux\n\r\n0\r\n\r\n"},
      {pipe, "\r\n\r\n6\r\npiped!\r\n0\r\n\r\n"},
      {empty, "\r\nContent-Length: 0\r\n\r\n"},
  };
  for (const auto& c : cases) {
    CAPTURE(c.file);
    // Opening a pipe for writing blocks until someone opens it for reading, which the client does
    // only during the request, so the writer needs a thread of its own. For the other files the
    // thread ends at once.
    std::thread writer([&] {
      if (c.file == pipe) std::ofstream(pipe) << "piped!";
    });
    ScriptedServer server({{Ok()}});
    HttpClient client;
    client.Body().file_name = c.file;
    // A CHECK and not a REQUIRE, because a failed REQUIRE throws, and leaving the scope with the
    // writer not yet joined would terminate the whole program.
    CHECK(client.SetRequestUrlAndPost(server.Url()) == 0);
    writer.join();
    REQUIRE(server.Requests().size() == 1);
    CHECK(server.Requests()[0].ends_with(c.end));
  }
}

// Even empty input gives a compressed stream of some bytes, so compressing without looking would
// turn no body into a body.
TEST_CASE("no body stays none when bodies are to be compressed") {
  ScriptedServer server({{Ok()}});
  HttpClient client;
  Set(client, "CompressHTTPRequest=1");
  REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
  CHECK(server.Requests()[0].ends_with("\r\nContent-Length: 0\r\n\r\n"));
}

TEST_CASE("redirects repeat a request, or ask for the page about it") {
  struct {
    int status, method;
    const char* setting;
    // The method expected in the second request. It also decides the rest of the case: null means
    // one request and kFailed, and GET means that the body is not sent again.
    const char* second;  // null: not followed
  } cases[] = {
      {302, HttpClient::kGet, "FollowRedirects=1", "GET"},
      {302, HttpClient::kPost, "FollowRedirects=1", "POST"},
      {302, HttpClient::kPost, "GetOn302Redirect=True", "GET"},
      {303, HttpClient::kPost, "FollowRedirects=1", "GET"},
      {303, HttpClient::kDelete, "FollowRedirects=1", "GET"},
      {307, HttpClient::kPut, "FollowRedirects=1", "PUT"},
      {307, HttpClient::kPut, "FollowRedirects=2", nullptr},
      {304, HttpClient::kGet, "FollowRedirects=1", nullptr},
      {302, HttpClient::kGet, "FollowRedirects=0", nullptr},
  };
  for (auto& c : cases) {
    CAPTURE(c.status);
    CAPTURE(c.method);
    CAPTURE(c.setting);
    // The location is relative, so it replaces the last part of /dir/here and gives /dir/there?x.
    // The second answer stays unused where the redirect isn't followed.
    ScriptedServer server({{Redirect(c.status, "there?x")}, {Ok()}});
    HttpClient client;
    // Following is switched on first, so that GetOn302Redirect is tested with it on. A case with
    // its own FollowRedirects value overrides this one.
    Set(client, "FollowRedirects=1");
    Set(client, c.setting);
    client.Body().data = "a body";
    REQUIRE(client.SetUrl(server.Url("/dir/here")) == 0);
    CHECK(client.DoRequest(c.method) == (c.second ? 0 : +HttpError::kFailed));
    REQUIRE(server.Requests().size() == (c.second ? 2 : 1));
    if (c.second == nullptr) continue;
    CHECK(server.Requests()[1].starts_with(std::string(c.second) + " /dir/there?x HTTP/1.1"));
    CHECK(server.Requests()[1].ends_with("a body") == (std::string(c.second) != "GET"));
  }
}

TEST_CASE("a login is for the server that it was given for") {
  struct {
    const char* name;
    AuthScheme scheme;
    std::string authorization;
  } cases[] = {
      {"Basic", AuthScheme::kBasic, "Authorization: Basic YW5uOnNlY3JldA=="},
      {"Proprietary", AuthScheme::kProprietary, "Authorization: token secret"},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    std::vector<ScriptedServer::Answer> back;
    // The thief has to exist before the server, whose second answer needs the thief's port. The
    // path is: server, server again at /in, thief at /out, thief again at /again, and then port
    // 80, where the test runs nothing. That is why the call is expected to fail in the end.
    ScriptedServer thief({{Redirect(302, "/again")}, {Redirect(302, "http://x:y@127.0.0.1")}});
    ScriptedServer server({{Redirect(302, "/in")}, {Redirect(302, thief.Url("/out"))}});
    HttpClient client;
    Set(client, "FollowRedirects=1");
    // One setting carries two header lines, parted by a line feed. The password, the token, this
    // line and the cookie below share the word secret, so a single search in the thief's requests
    // covers them all.
    Set(client, "OtherHeaders=A: b\nCookie: secret");
    client.SetAuthScheme(c.scheme);
    if (c.scheme == AuthScheme::kBasic)
      client.SetUser("ann"), client.SetPassword("secret");
    else
      client.SetAuthorization("token secret");
    client.Cookies().Set(ParseSetCookie("a=secret", "127.0.0.2"));
    CHECK(client.SetRequestUrlAndGet(server.Url()) != 0);
    REQUIRE(server.Requests().size() == 2);
    for (const std::string& request : server.Requests()) CHECK(Has(request, c.authorization));
    REQUIRE(thief.Requests().size() == 2);
    for (const std::string& request : thief.Requests()) {
      CHECK_FALSE(Has(request, "secret"));
      // The search above can't find a Basic login, since its password travels encoded, so the
      // header's name is looked for too.
      CHECK_FALSE(Has(request, "Authorization"));
    }
  }
}

// The client doesn't repeat the request by itself after the 401, as the login went along the first
// time already. The call fails, the second answer is still there for DoRequest, and the login is
// sent again.
TEST_CASE("a refused login is tried again with the next request") {
  ScriptedServer server({{Challenge("Basic realm=\"r\"")}, {Ok()}});
  HttpClient client;
  client.SetUser("ann");
  CHECK(client.SetRequestUrlAndGet(server.Url()) == HttpError::kFailed);
  CHECK(client.DoRequest(HttpClient::kGet) == 0);
  for (const std::string& request : server.Requests()) CHECK(Has(request, "Authorization: Basic "));
}

TEST_CASE("a login in a URL is for its server") {
  ScriptedServer server({{Ok()}, {Ok()}}), other({{Ok()}});
  HttpClient client;
  REQUIRE(client.SetRequestUrlAndGet("http://ann:secret@" + server.Url().substr(7)) == 0);
  REQUIRE(client.SetRequestUrlAndGet(server.Url("/again")) == 0);
  REQUIRE(client.SetRequestUrlAndGet(other.Url()) == 0);
  for (const std::string& request : server.Requests()) CHECK(Has(request, "Authorization: Basic "));
  CHECK_FALSE(Has(other.Requests()[0], "Authorization"));
}

TEST_CASE("Digest answers a challenge, with the body once more") {
  // Five answers for three calls. The first call takes a challenge and a success, the second a
  // success straight away with the reused challenge, and the third a stale challenge with a new
  // nonce and then a success.
  ScriptedServer server({{Challenge("Digest realm=\"r\", nonce=\"n\", qop=\"auth\"")},
                         {Ok()},
                         {Ok()},
                         {Challenge("Digest realm=\"r\", nonce=\"m\", stale=true")},
                         {Ok()}});
  HttpClient client;
  Set(client, "KeepAlive=True");
  Set(client, "ReuseDigest=1");
  Set(client, "TransferredRequest=on");
  client.SetAuthScheme(AuthScheme::kDigest);
  client.SetUser("ann"), client.SetPassword("secret");
  client.Body().data = "a body";
  REQUIRE(client.SetRequestUrlAndPost(server.Url("/a?b")) == 0);
  // The first request goes out without its body, as a challenge is expected and the body would
  // have to be sent twice.
  CHECK(Has(server.Requests()[0], "\r\nContent-Length: 0\r\n"));
  CHECK(Has(server.Requests()[1], "uri=\"/a?b\""));
  CHECK(server.Requests()[1].ends_with("a body"));
  REQUIRE(client.SetRequestUrlAndPost(server.Url("/c")) == 0);
  CHECK(Has(server.Requests()[2], "uri=\"/c\""));
  // The count belongs to the nonce: request 1 used n for the first time, so request 2 must say 2
  // for the same n, although the path has changed.
  CHECK(Has(server.Requests()[2], "nc=00000002"));
  CHECK(server.Requests()[2].ends_with("a body"));
  REQUIRE(client.DoRequest(HttpClient::kPost) == 0);
  CHECK(server.Requests()[3].ends_with("a body"));
  CHECK(Has(server.Requests()[4], "nonce=\"m\""));
  CHECK(server.Requests()[4].ends_with("a body"));
  const char* sent = nullptr;
  // A name without a value reads a setting. It holds the body once, not one copy for each of the
  // requests that carried it.
  REQUIRE(client.ConfigText("TransferredRequest", &sent) == 0);
  CHECK(sent == std::string("a body"));
}

TEST_CASE("a server that wants no login gets the body all the same") {
  struct : HttpClient {
    void FireTransfer(Direction direction, int64_t, int, ByteView data) override {
      if (direction == Direction::kReceiving) received += TextOf(data);
    }
    std::string received;
  } client;
  Set(client, "FollowRedirects=1");
  client.SetAuthScheme(AuthScheme::kDigest);
  client.SetUser("ann");
  client.Body().data = "a body";
  // Each answer is for the first, empty request, so none of them may count as the result: the text
  // isn't reported, the redirect isn't followed and the 400 isn't an error. The second request
  // goes to /form again, now with the body. The suffix s makes the last item a std::string like
  // the others, which the braced list needs.
  for (const std::string& to_nothing : {Ok("nothing came"), Redirect(303, "/thanks"),
                                        "HTTP/1.1 400 Where is it?\r\nContent-Length: 2\r\n\r\nno"s}) {
    CAPTURE(to_nothing);
    ScriptedServer server({{to_nothing}, {Ok("thanks")}});
    // The client lives through all the cases, so what the case before has received must go first.
    client.received.clear();
    REQUIRE(client.SetRequestUrlAndPost(server.Url("/form")) == 0);
    REQUIRE(server.Requests().size() == 2);
    CHECK(server.Requests()[1].starts_with("POST /form "));
    CHECK(server.Requests()[1].ends_with("a body"));
    CHECK(client.received == "thanks");
  }
}

TEST_CASE("a server that refuses a long body may still wait for it") {
  const std::string refusal = "HTTP/1.1 403 No\r\nContent-Length: 0\r\n\r\n";
  ScriptedServer server({{refusal}, {refusal}, {Ok()}});
  HttpClient client;
  Set(client, "KeepAlive=True");
  for (size_t size : {100, 100'000}) {
    client.Body().data = std::string(size, 'x');
    CHECK(client.SetRequestUrlAndPost(server.Url()) == HttpError::kFailed);
  }
  CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
  // Three requests over two connections. A client that connected anew each time would make 3, and
  // one that kept its connection whatever happened would make 1.
  CHECK(server.Connections() == 2);
}

TEST_CASE("a connection that the server has ended is made anew") {
  // The first connection ends after "one". The second gives "two", stays open, and closes without
  // a word when the third request comes; the client repeats that request on a third connection and
  // gets "three". The last answer is for the request after the changed setting.
  ScriptedServer server(
      {{Ok("one"), Then::kCloses}, {Ok("two"), Then::kGoesOn}, {"", Then::kCloses}, {Ok("three")}, {Ok()}});
  struct Counting : HttpClient {
    void FireEndTransfer(Direction) override { ++ends; }
    int ends = 0;
  } client;
  Set(client, "KeepAlive=True");
  for (const char* body : {"one", "two", "three"}) {
    CAPTURE(body);
    REQUIRE(client.SetRequestUrlAndGet(server.Url()) == 0);
    CHECK(client.Sink().text == body);
  }
  // The attempt that got no answer doesn't count as a transfer: four requests were sent, but three
  // ended.
  CHECK(client.ends == 3);
  CHECK(server.Connections() == 3);
  Set(client, "SSLSecurityFlags=0");  // so is one that was made with other settings
  CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
  CHECK(server.Connections() == 4);
}
