// Bodies that come from an application's stream, and answers that go into one.

#include <doctest/doctest.h>

#include <algorithm>
#include <cstring>

#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"

using namespace tarn;
using test::ScriptedServer;

namespace {

// Plays an application's stream in memory. text is both the source of reads and the target of
// writes, and the other fields let a case state a false length, refuse to seek or break each
// transfer.
struct TextStream : CallerStream {
  std::string text;
  int64_t length = 0;  // as it says itself
  // Reads go on from here. Writes ignore it and append to the end of text.
  size_t place = 0;
  bool can_seek = true;
  bool fails = false;
  int releases = 0;

  int Read(void* buffer, int count) override {
    if (fails) return -1;
    // The difference is unsigned, so place must not be beyond the text. At the end it is 0, and
    // Read then returns 0.
    const size_t size = std::min(static_cast<size_t>(count), text.size() - place);
    memcpy(buffer, text.data() + place, size);
    place += size;
    return static_cast<int>(size);
  }
  int Write(const void* bytes, int count) override {
    if (fails) return -1;
    text.append(static_cast<const char*>(bytes), static_cast<size_t>(count));
    return count;
  }
  void Release() override { ++releases; }
  int64_t Length() override { return length; }
  int64_t Seek(int64_t offset, int origin) override {
    if (!can_seek) return -1;
    // Origin 0 counts from the start. With another origin the call moves nothing and just tells
    // where the stream stands.
    if (origin == 0) place = static_cast<size_t>(offset);
    return static_cast<int64_t>(place);
  }
};

void Set(HttpClient& client, const std::string& setting) {
  const char* result = nullptr;
  REQUIRE(client.ConfigText(setting.c_str(), &result) == 0);
}

const std::string kOk = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";
// A 307 keeps the method and the body, so following it means sending the stream a second time.
const std::string kElsewhere = "HTTP/1.1 307 There\r\nLocation: /there\r\nContent-Length: 0\r\n\r\n";

}  // namespace

TEST_CASE("a stream is sent from where it stands, as long as it says") {
  const struct {
    const char* name;
    // What Length() will claim. Less the starting place it gives the Content-Length: 6 with place
    // 2 announces 4 bytes. With -1 the body goes out in chunks, which HTTP/1.0 doesn't have.
    int64_t length;
    size_t place;
    bool can_seek, fails;
    const char* setting;
    std::string first_answer;
    int result;
    std::string end;  // of the last request
  } cases[] = {
      {"whole", 6, 0, true, false, "", kOk, 0, "Content-Length: 6\r\n\r\nstream"},
      {"the rest", 6, 2, true, false, "", kOk, 0, "Content-Length: 4\r\n\r\nream"},
      {"longer than it says", 3, 0, true, false, "", kOk, 0, "Content-Length: 3\r\n\r\nstr"},
      {"of unknown length", -1, 0, false, false, "", kOk, 0, "chunked\r\n\r\n6\r\nstream\r\n0\r\n\r\n"},
      {"… which HTTP/1.0 can't send", -1, 0, true, false, "HTTPVersion=1.0", kOk, HttpError::kFileFailed, ""},
      {"twice", 6, 2, true, false, "", kElsewhere, 0, "Content-Length: 4\r\n\r\nream"},
      {"… which it can't", 6, 0, false, false, "", kElsewhere, HttpError::kFailed, "6\r\n\r\nstream"},
      {"broken", 6, 0, true, true, "", kOk, FileError::kTooShort, ""},
  };
  for (const auto& c : cases) {
    for (const bool closes : {true, false}) {
      CAPTURE(std::string(c.name));
      CAPTURE(closes);
      ScriptedServer server({{c.first_answer}, {kOk}});
      TextStream stream;
      stream.text = "stream";
      stream.length = c.length, stream.place = c.place;
      stream.can_seek = c.can_seek, stream.fails = c.fails;
      HttpClient client;
      Set(client, "FollowRedirects=1");
      if (*c.setting != 0) Set(client, c.setting);
      if (!closes) Set(client, "CloseStreamAfterTransfer=False");
      // The client gets a bare pointer. stream is declared before client and so is destroyed after
      // it.
      client.Body().stream = &stream;
      CHECK(client.SetRequestUrlAndPost(server.Url()) == c.result);
      // A count against a bool: one release if the client is to close the stream, none otherwise.
      // This holds for the rows that fail, too.
      CHECK(stream.releases == closes);
      if (c.end.empty()) continue;
      REQUIRE_FALSE(server.Requests().empty());
      // After a redirect the last request is the repeated one. It has to end with "ream" again, so
      // the stream went back to place 2, where it stood, and not to 0.
      CHECK(server.Requests().back().ends_with(c.end));
    }
  }
}

TEST_CASE("an answer goes into a stream, an error's text doesn't") {
  ScriptedServer server({{"HTTP/1.1 404 No\r\nContent-Length: 2\r\n\r\nno"}, {kOk}, {kOk}});
  TextStream stream;
  HttpClient client;
  client.Sink().stream = &stream;
  CHECK(client.SetRequestUrlAndGet(server.Url()) == HttpError::kFailed);
  CHECK(client.Sink().text == "no");
  CHECK(stream.releases == 0);
  // The stream is not set again here: the failed request neither wrote to it nor released it, so
  // it still waits for an answer.
  CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
  CHECK(stream.text == "ok");
  CHECK(stream.releases == 1);
  stream.fails = true;
  // The transfer before released the stream, so it has to be set anew.
  client.Sink().stream = &stream;
  CHECK(client.SetRequestUrlAndGet(server.Url()) == FileError::kWriteFailed);
}
