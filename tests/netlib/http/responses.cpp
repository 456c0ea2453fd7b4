// What becomes of a server's answer, above all of one that is cut, false or endless.

#include <doctest/doctest.h>

#include <fstream>
#include <sstream>

#include "netlib/formats/archive/zlib_codec.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/http/scripted_server.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using test::ScriptedServer;
using Then = ScriptedServer::Then;

namespace {

// Feeds an HttpClient scripted answers, byte for byte, and checks the result code, the error text
// and where the body ended up, in memory or in a file. Get sets the URL and sends the request, and
// the Sink or LocalFile is looked at afterwards. Most tests are tables whose cases share one
// sequence of steps. The way the server behaves after its bytes is part of a case, since closing,
// resetting and falling silent can make the same bytes whole or cut.
int Get(HttpClient& client, const ScriptedServer& server, const char* path = "/") {
  REQUIRE(client.SetUrl(server.Url(path)) == 0);
  return client.DoRequest(HttpClient::kGet);
}

void Set(HttpClient& client, const std::string& setting) {
  const char* result = nullptr;
  REQUIRE(client.ConfigText(setting.c_str(), &result) == 0);
}

// The texts are compared in full, so a change of wording in the client has to be made here as
// well.
constexpr const char* kCut =
    "Connection was closed before all data was received. Http response data is incomplete.";
constexpr const char* kChunksCut =
    "Connection was closed before all chunked data was received. Chunked data is incomplete.";
constexpr const char* kBadSize = "Illegal or missing hexadecimal sequence in chunked-encoding.";
constexpr const char* kBadChunk = "Malformed encoding found in chunked-encoding.";

// Ends after the status line, so a case adds its headers and the blank line itself. kChunked has
// the blank line already and goes on with the first chunk size; it is built from kOk and must stay
// below it.
const std::string kOk = "HTTP/1.1 200 OK\r\n";
const std::string kChunked = kOk + "Transfer-Encoding: chunked\r\n\r\n";

}  // namespace

TEST_CASE("an answer counts when it is whole") {
  // The body is checked for failures too: what arrived before the fault stays in the Sink. In the
  // case "chunks", 0A means 10 bytes, which are CR LF, 45678, CR LF and 0, so a line that looks
  // like the last chunk is still data.
  struct {
    const char* name;
    std::string answer;
    // With kWaits the server sends no more and keeps the connection open, so the client has to see
    // the fault in the bytes it has. With kCloses the end of the connection is itself the sign, be
    // it of a whole body without length or of a cut one.
    Then then;
    // A chunk size of 80000000 is 2 GiB and is accepted, so that case fails only as the data ends
    // early. 1000000000000000 is 2 to the power of 60 and is refused as a size before any data.
    int result;
    std::string body;
    const char* text = "";
  } cases[] = {
      {"a length", kOk + "Content-Length: 3\r\n\r\nabc", Then::kGoesOn, 0, "abc"},
      {"no body", "HTTP/1.1 204 No Content\r\nContent-Length: 3\r\n\r\n", Then::kGoesOn, 0, ""},
      {"up to the end", kOk + "\r\nabc", Then::kCloses, 0, "abc"},
      {"bare line feeds", "HTTP/1.0 200 OK\nContent-Length: 3\n\nabc", Then::kGoesOn, 0, "abc"},
      {"chunks", kChunked + "3\r\nabc\r\n0A;x=1\r\n\r\n45678\r\n0\r\n0\r\nTrailer: 1\r\n\r\n", Then::kGoesOn,
       0, "abc\r\n45678\r\n0"},
      {"blanks around a value", kOk + "Transfer-Encoding:\tchunked \r\n\r\n1\r\na\r\n0\r\n\r\n",
       Then::kGoesOn, 0, "a"},
      {"interim answers",
       "HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 103 Early Hints\r\nHint: x\r\n\r\n" + kOk +
           "Content-Length: 1\r\n\r\na",
       Then::kGoesOn, 0, "a"},
      {"two lengths that differ count as none", kOk + "Content-Length: 1\r\nContent-Length: 2\r\n\r\nabc",
       Then::kCloses, 0, "abc"},
      {"a length that is none", kOk + "Content-Length: 0x1\r\n\r\nabc", Then::kCloses, 0, "abc"},

      {"nothing", "", Then::kCloses, 10057, "", "Connection closed."},
      {"no HTTP", "nonsense", Then::kCloses, 10057, "nonsense", "Connection closed."},
      {"half a status line", "HTTP/1.1 20", Then::kCloses, HttpError::kCutShort, "", kCut},
      {"half a head", kOk + "Content-Le", Then::kCloses, HttpError::kCutShort, "", kCut},
      {"half an interim head", "HTTP/1.1 100 Continue\r\nA: b\r\n", Then::kCloses, HttpError::kCutShort, "",
       kCut},
      {"below the length", kOk + "Content-Length: 4\r\n\r\nabc", Then::kCloses, HttpError::kCutShort, "abc",
       kCut},
      {"a reset in a body without length", kOk + "\r\nabc", Then::kResets, HttpError::kCutShort, "abc", kCut},
      {"inside a chunk", kChunked + "4\r\nabc", Then::kCloses, HttpError::kBadChunks, "abc", kChunksCut},
      {"between chunks", kChunked + "3\r\nabc\r\n", Then::kCloses, HttpError::kBadChunks, "abc", kChunksCut},
      {"no chunk size", kChunked + "x\r\n", Then::kWaits, HttpError::kBadChunks, "", kBadSize},
      {"a chunk size that isn't 0", kChunked + "0x3\r\nabc\r\n0\r\n\r\n", Then::kWaits, HttpError::kBadChunks,
       "", kBadSize},
      {"a huge chunk size", kChunked + "1000000000000000\r\n", Then::kWaits, HttpError::kBadChunks, "",
       kBadSize},
      {"a chunk of 2 GiB", kChunked + "80000000\r\nabc", Then::kCloses, HttpError::kBadChunks, "abc",
       kChunksCut},
      {"more than the chunk", kChunked + "3\r\nabcd", Then::kWaits, HttpError::kBadChunks, "abc", kBadChunk},
      {"another coding", kOk + "Transfer-Encoding: gzip, chunked\r\n\r\n0\r\n\r\n", Then::kWaits,
       HttpError::kBadChunks, "", "The response has a Transfer-Encoding that is not supported."},
      {"an endless head", kOk + "A: " + std::string(1 << 20, 'x'), Then::kWaits, HttpError::kFailed, "",
       "Response header is too large."},
      {"endless headers",
       kOk +
           [] {
             // Each line has 1005 bytes, so 1044 of them pass the 1 MiB mark. No single line is
             // long, which shows that the limit is on the head as a whole and not just on a line,
             // as the case before could suggest.
             std::string lines;
             while (lines.size() < (1 << 20)) lines += "A: " + std::string(1000, 'x') + "\r\n";
             return lines;
           }(),
       Then::kWaits, HttpError::kFailed, "", "Response header is too large."},
      {"a part that nobody asked for", "HTTP/1.1 206 Part\r\nContent-Range: bytes 0-2/6\r\n\r\nabc",
       Then::kGoesOn, HttpError::kCutShort, "abc", kCut},
      {"a failure's text", "HTTP/1.1 404 Not Found\r\nContent-Length: 3\r\n\r\nabc", Then::kGoesOn,
       HttpError::kFailed, "abc", "HTTP protocol error. 404 Not Found."},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    // The second answer is for the second Get. It also shows up a wrong retry: if the client asked
    // again after an empty answer on a new connection, it would get "ok" and a result of 0 in
    // place of the error.
    ScriptedServer server({{c.answer, c.then}, {kOk + "Content-Length: 2\r\n\r\nok", Then::kCloses}});
    HttpClient client;
    // Keeping connections is what makes the second request a test: bytes left over from the first
    // answer, or a connection in the middle of one, could otherwise not do harm.
    Set(client, "KeepAlive=True");
    CHECK(Get(client, server) == c.result);
    CHECK(client.LastErrorText() == std::string(c.text));
    CHECK(client.Sink().text == c.body);
    // Nothing of it reaches the next request.
    CHECK(Get(client, server) == 0);
    CHECK(client.Sink().text == "ok");
  }
}

TEST_CASE("a chunked answer may be cut at every byte") {
  // The answer has 98 bytes, with an interim head, a chunk that is nothing but CR LF, and a
  // trailer, so that the cuts fall inside each kind of line end.
  const std::string answer =
      "HTTP/1.1 100 Continue\r\n\r\n" + kChunked + "3\r\nabc\r\n2\r\n\r\n\r\n0\r\nA: b\r\n\r\n";
  std::vector<ScriptedServer::Answer> answers;
  // Starts at 1, because a cut_at of 0 means no cut. That gives 97 answers, one for each place
  // between two bytes.
  for (size_t cut = 1; cut < answer.size(); ++cut) answers.push_back({answer, Then::kGoesOn, cut});
  ScriptedServer server(answers);
  HttpClient client;
  Set(client, "KeepAlive=True");
  for (size_t cut = 1; cut < answer.size(); ++cut) {
    CAPTURE(cut);
    REQUIRE(Get(client, server) == 0);
    REQUIRE(client.Sink().text == "abc\r\n");
  }
  // One connection for all of them proves that each answer was read to its last byte; a forgotten
  // rest would have spoiled the next.
  CHECK(server.Connections() == 1);
}

TEST_CASE("a compressed body is whole, or an error") {
  const std::string text = "a text, a text, a text, and so on; a text";
  // Makes a complete stream in a single call, with a new codec each time, so that no state passes
  // from one framing to the next.
  const auto encode = [&](formats::ArchiveZlibCodec::Framing framing) {
    formats::ArchiveZlibCodec codec;
    codec.framing = framing;
    String encoded;
    REQUIRE(codec.CompressChunk(BytesOf(text), true, encoded) == 0);
    return std::string(encoded.View());
  };
  using Framing = formats::ArchiveZlibCodec::Framing;
  const std::string gzip = encode(Framing::kGzip), zlib = encode(Framing::kZlib), raw = encode(Framing::kRaw);
  struct {
    const char* name;
    const char* coding;
    std::string data;
    // Compared only when is_whole is true; in the other cases the result and the error text are
    // what counts. After a whole gzip member, bytes that don't form a second header are ignored,
    // but a second member that has begun must also end: the 12 bytes are its 10-byte header and 2
    // bytes of data.
    std::string body;
    bool is_whole = true;
  } cases[] = {
      {"gzip", "gzip", gzip, text},
      {"two members and a rest", "GZIP", gzip + gzip + "\x1F\x8Brest", text + text},
      {"deflate, as it is registered", "deflate", zlib, text},
      {"deflate without its header", "deflate", raw, text},
      {"nothing", "gzip", "", ""},
      {"gzip by its old name", "x-gzip", gzip, text},
      {"two codings", "br, gzip", gzip, "", false},
      {"an unknown coding", "br", raw, raw},
      {"half of it", "gzip", gzip.substr(0, gzip.size() / 2), "", false},
      {"half of a second member", "gzip", gzip + gzip.substr(0, 12), text, false},
      {"no gzip", "gzip", text, "", false},
      {"no deflate", "deflate", text, "", false},
      {"one byte", "deflate", "x", "", false},
  };
  for (auto& c : cases) {
    CAPTURE(c.name);
    const std::string answer = kOk + "Content-Encoding: " + c.coding +
                               "\r\nContent-Length: " + std::to_string(c.data.size()) + "\r\n\r\n" + c.data;
    std::vector<ScriptedServer::Answer> answers;
    const size_t head = answer.size() - c.data.size();
    // Cuts the body at each byte, beginning right after the head. The second condition is for the
    // empty body, where head is already the full size and the loop would otherwise give no answer
    // at all; it lets exactly one through.
    for (size_t cut = head; cut < answer.size() || cut == head; ++cut)
      answers.push_back({answer, Then::kCloses, cut});
    ScriptedServer server(answers);
    for (size_t i = 0; i < answers.size(); ++i) {
      CAPTURE(i);
      // A new client for each cut, so that no decoder state or connection from the answer before
      // can help or harm.
      HttpClient client;
      REQUIRE(Get(client, server) == (c.is_whole ? 0 : +HttpError::kFailed));
      if (c.is_whole) REQUIRE(client.Sink().text == c.body);
      if (!c.is_whole) REQUIRE(client.LastErrorText() == std::string("Could not decompress content."));
    }
  }
}

TEST_CASE("a flood of cookies is not kept") {
  // Of the 1000 cookies in the answer, the first 50 are taken, named 0 to 49. The jar was at 3000
  // and stays there, so the 50 oldest have to leave, old0 to old49, which puts old50 in front and
  // 49 at the back.
  std::string answer = kOk + "Content-Length: 0\r\n";
  for (int i = 0; i < 1000; ++i) answer += "Set-Cookie: " + std::to_string(i) + "=x\r\n";
  ScriptedServer server({{answer + "\r\n"}});
  HttpClient client;
  // Get sets a URL, and without this setting the 3000 cookies put in beforehand would not be sure
  // to survive that.
  Set(client, "DontClearCookiesOnUrlChange=True");
  for (int i = 0; i < 3000; ++i) client.Cookies().Set(ParseSetCookie("old" + std::to_string(i), "127.0.0.1"));
  CHECK(Get(client, server) == 0);
  const std::vector<Cookie>& cookies = client.Cookies().All();
  CHECK(cookies.size() == 3000);
  CHECK(cookies.front().name == "old50");
  CHECK(cookies.back().name == "49");
}

TEST_CASE("little data can't become too much") {
  formats::ArchiveZlibCodec codec;
  codec.framing = formats::ArchiveZlibCodec::Framing::kGzip;
  // 3 MiB of zeros, which shrink to a small fraction. The limit must therefore hold for the bytes
  // that come out of the decoder and not for those that arrive.
  String bomb;
  REQUIRE(codec.CompressChunk(BytesOf(std::string(3 << 20, 0)), true, bomb) == 0);
  const std::string answer = "Content-Encoding: gzip\r\n\r\n" + std::string(bomb.View());
  ScriptedServer server({{kOk + answer, Then::kCloses}, {"HTTP/1.1 404 No\r\n" + answer, Then::kCloses}});
  HttpClient client;
  // The limit is for the body once it is decoded. The text may hold a part of it after the
  // failure, but not more than the limit.
  client.SetMostBodyBytes(100'000);
  CHECK(Get(client, server) == HttpError::kFailed);
  CHECK(client.LastErrorText() == std::string("Response is too large."));
  CHECK(client.Sink().text.size() <= 100'000);
  HttpClient to_file;
  // This file can't be opened, yet the result is kFailed and not kFileFailed: the text of a 404
  // goes to the Sink and not to the file. There it is cut at 1 MiB of the 3, although this client
  // was given no limit.
  Set(to_file, "LocalFile=/nowhere/x");
  CHECK(Get(to_file, server) == HttpError::kFailed);
  CHECK(to_file.Sink().text.size() == 1 << 20);
}

TEST_CASE("a silent server ends the request") {
  // Two bytes are announced and one comes, so nothing but the time limit can end the wait.
  ScriptedServer server({{kOk + "Content-Length: 2\r\n\r\na", Then::kWaits}});
  HttpClient client;
  Set(client, "TimeoutInMilliseconds=True");
  client.SetTimeout(200);
  CHECK(Get(client, server) == SocketResult::kWaitInterrupted);
  CHECK(client.LastErrorText() == std::string("Timeout."));
  // The connection can't be used again: the missing byte might still come and would be read as the
  // start of the next answer.
  CHECK_FALSE(client.IsConnected());
}

TEST_CASE("a body goes into a file, and a full disk is an error") {
  ScriptedServer server({{kOk + "Content-Length: 3\r\n\r\nabc", Then::kCloses},
                         {kOk + "Content-Length: 3\r\n\r\nabc", Then::kCloses},
                         {kOk + "Content-Length: 3\r\n\r\nabc", Then::kCloses}});
  // An array and not a pointer to a literal, as mkstemp writes the name it has chosen over the
  // X's. The file exists from then on; its descriptor is closed at once, because only the name is
  // needed.
  char name[] = "/tmp/http-test-XXXXXX";
  close(mkstemp(name));
  HttpClient client;
  Set(client, std::string("LocalFile=") + name);
  CHECK(Get(client, server) == 0);
  String content;
  REQUIRE(ReadWholeFile(name, content) == 0);
  CHECK(content == "abc");
  CHECK(client.Sink().text.empty());
  unlink(name);
  // This device opens like any file and fails on writing with the error of a full disk. The path
  // below fails on opening, and the two must be told apart by code and text.
  Set(client, "LocalFile=/dev/full");
  CHECK(Get(client, server) == FileError::kWriteFailed);
  CHECK(client.LastErrorText() == std::string("Error writing to LocalFile."));
  Set(client, "LocalFile=/nowhere/x");
  CHECK(Get(client, server) == HttpError::kFileFailed);
  CHECK(client.LastErrorText() == std::string("Can't open local file for writing."));
}

TEST_CASE("an empty file takes the old one's place, and an answer without a body doesn't") {
  formats::ArchiveZlibCodec codec;
  codec.framing = formats::ArchiveZlibCodec::Framing::kGzip;
  String nothing;
  // Nothing, compressed, is still a stream with header and trailer. The answer thus has a body
  // that comes to 0 bytes only after decoding, and the file must be emptied all the same.
  REQUIRE(codec.CompressChunk({}, true, nothing) == 0);
  const struct {
    const char* name;
    std::string answer;
    // What the file holds afterwards. Empty means that the answer had a body of no bytes, which
    // replaces the old content; "old" means that there was no body to store, that it was a
    // failure, or that there was nothing to append.
    const char* file;
    int method = HttpClient::kGet;
    const char* setting = "";
  } cases[] = {
      {"a length of 0", kOk + "Content-Length: 0\r\n\r\n", ""},
      {"no chunks", kChunked + "0\r\n\r\n", ""},
      {"nothing until the end", kOk + "\r\n", ""},
      {"nothing, compressed", kOk + "Content-Encoding: gzip\r\n\r\n" + std::string(nothing.View()), ""},
      {"nothing to add", kOk + "Content-Length: 0\r\n\r\n", "old", HttpClient::kGet, "Append=True"},
      {"HEAD", kOk + "Content-Length: 0\r\n\r\n", "old", HttpClient::kHead},
      {"no content", "HTTP/1.1 204 No Content\r\n\r\n", "old"},
      {"not modified", "HTTP/1.1 304 Not Modified\r\n\r\n", "old"},
      {"not found", "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n", "old"},
      {"no answer", "", "old"},
  };
  const platform::TempFolder folder;
  for (const auto& c : cases) {
    CAPTURE(std::string(c.name));
    // The unnamed stream closes at the end of the statement, so "old" is on disk before the client
    // opens the file.
    std::ofstream(folder.Host("file")) << "old";
    ScriptedServer server({{c.answer, Then::kCloses}});
    HttpClient client;
    Set(client, "LocalFile=" + folder.Host("file"));
    if (*c.setting != 0) Set(client, c.setting);
    REQUIRE(client.SetUrl(server.Url()) == 0);
    (void)client.DoRequest(c.method);
    std::stringstream file;
    // Inserting an empty file sets the fail bit of the target stream, but str() still gives the
    // empty text that is compared.
    file << std::ifstream(folder.Host("file")).rdbuf();
    CHECK(file.str() == c.file);
  }
}

TEST_CASE("only the part that was asked for is added to a file") {
  constexpr const char* kOther = "The server has sent another part of the file than was asked for.";
  // The extra lines go before Content-Range and must bring their own line ends.
  const auto part = [](const std::string& range, const std::string& lines = "") {
    return "HTTP/1.1 206 Partial Content\r\n" + lines + "Content-Range: " + range + "\r\n\r\n";
  };
  const struct {
    const char* name;
    // As in a Range header, without the unit: "3-" is from byte 3 to the end, "3-4" is two bytes,
    // "-2" the last two. A server may stop early if the file ends there: 3-9 is met by 3-5/6, as 5
    // is the last byte of 6. For "3-", 3-4/6 leaves byte 5 out and counts as cut.
    std::string range;
    std::string answer;
    const char* text;
    // Starts as "abc", so the default says that nothing was added. A cut part is kept: 3-5
    // promises 3 bytes, "de" are 2, and the file ends as "abcde" with kCutShort. A plain 200 is
    // accepted only for a range from 0 that it doesn't exceed: 3 bytes fit 0-9, but 6 don't fit
    // 0-2.
    std::string file = "abc";  // in the end
    int code = HttpError::kFailed;
  } cases[] = {
      {"the rest", "3-", part("bytes 3-5/6", "Content-Length: 3\r\n") + "def", "", "abcdef", 0},
      {"of a growing file", "3-", part("bytes 3-5/*") + "def", "", "abcdef", 0},
      {"a piece", "3-4", part("bytes 3-4/6") + "de", "", "abcde", 0},
      {"the last bytes", "-2", part("bytes 4-5/6") + "ef", "", "abcef", 0},
      {"everything, as asked", "0-", kOk + "Content-Length: 3\r\n\r\ndef", "", "abcdef", 0},
      {"cut, which only the range tells", "3-", part("bytes 3-5/6") + "de", kCut, "abcde",
       HttpError::kCutShort},
      {"as much as the server likes", "3-", part("bytes 3-4/6") + "de", kCut, "abcde", HttpError::kCutShort},
      {"… of the last bytes", "-3", part("bytes 3-4/6") + "de", kCut, "abcde", HttpError::kCutShort},
      {"less than it says", "3-",
       part("bytes 3-5/6", "Transfer-Encoding: chunked\r\n") + "2\r\nde\r\n0\r\n\r\n", kCut, "abcde",
       HttpError::kCutShort},
      {"more than it says", "3-", part("bytes 3-5/6", "Content-Length: 6\r\n") + "abcdef", kOther},
      {"a piece that the file ends in", "3-9", part("bytes 3-5/6") + "def", "", "abcdef", 0},
      {"a file that ends in the beginning", "0-9", kOk + "Content-Length: 3\r\n\r\ndef", "", "abcdef", 0},
      {"everything instead of the beginning", "0-2", kOk + "Content-Length: 6\r\n\r\nabcdef", kOther},
      {"everything", "3-", kOk + "Content-Length: 6\r\n\r\nabcdef", kOther},
      {"everything instead of the end", "-2", kOk + "\r\nabcdef", kOther},
      {"a file that is empty now", "3-", kOk + "Content-Length: 0\r\n\r\n", kOther},
      {"another part", "3-", part("bytes 2-5/6") + "cdef", kOther},
      {"more", "3-4", part("bytes 3-5/6") + "def", kOther},
      {"some part", "3-", "HTTP/1.1 206 Partial Content\r\n\r\ndef", kOther},
      {"a compressed part", "3-", part("bytes 3-5/6", "Content-Encoding: deflate\r\n") + "def", kOther},
      {"nothing, as it is all there", "3-", "HTTP/1.1 416 No\r\nContent-Range: bytes */3\r\n\r\nno",
       "HTTP protocol error. 416 No."},
  };
  const platform::TempFolder folder;
  for (const auto& c : cases) {
    CAPTURE(std::string(c.name));
    // The range can be given by its own field or as a header line among others, here in lower case
    // and after If-Range, whose name contains it. Both ways must lead to the same checks.
    for (const bool is_own_line : {false, true}) {
      CAPTURE(is_own_line);
      std::ofstream(folder.Host("file")) << "abc";
      ScriptedServer server({{c.answer, Then::kCloses}});
      HttpClient client;
      Set(client, "LocalFile=" + folder.Host("file"));
      Set(client, "Append=True");
      if (is_own_line)
        Set(client, "OtherHeaders=If-Range: x\nrange: bytes=" + c.range);
      else
        client.Request().range = c.range;
      CHECK(Get(client, server) == c.code);
      CHECK(client.LastErrorText() == std::string(c.text));
      // Positions in a range count the bytes as they are sent, and a piece from the middle of a
      // compressed stream can't be decoded alone, so the client must not offer gzip or deflate
      // here.
      CHECK(server.Requests()[0].find("\r\nAccept-Encoding: identity\r\n") != std::string::npos);
      std::stringstream file;
      file << std::ifstream(folder.Host("file")).rdbuf();
      CHECK(file.str() == c.file);
    }
  }
}
