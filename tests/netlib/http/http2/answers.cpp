// What becomes of an HTTP/2 server's answer, above all of one that breaks the rules.

#include <doctest/doctest.h>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"
#include "netlib/http/errors.h"
#include "netlib/http/http2/clients.h"
#include "netlib/http/scripted_server.h"
#include "platform/clock/times.h"

using namespace tarn;
using test::PlainHttp2Client;
using test::ScriptedServer;
using Then = ScriptedServer::Then;
using enum Http2Frame::Type;
using enum Http2Frame::Flag;

namespace {

constexpr std::string_view kPreface = "PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n";

// Takes any combination of type, flags and stream, so that frames which break the rules can be
// built too. The length in the frame's header follows from the payload.
std::string Frame(int type, int flags, uint32_t stream, const std::string& payload = "") {
  std::string frame;
  AppendHttp2Frame({static_cast<uint8_t>(type), static_cast<uint8_t>(flags), stream, BytesOf(payload)},
                   &frame);
  return frame;
}

// Big-endian, as HTTP/2 has its numbers: Number(8) is 00 00 00 08.
std::string Number(uint32_t value) {
  std::string bytes(4, 0);
  StoreBig(bytes.data(), value);
  return bytes;
}

// Six bytes, the identifier in two and the value in four: Setting(4, 5) is 00 04 00 00 00 05.
std::string Setting(uint16_t identifier, uint32_t value) {
  std::string bytes(2, 0);
  StoreBig(bytes.data(), identifier);
  return bytes + Number(value);
}

std::string Repeated(const std::string& text, int count) {
  std::string all;
  for (int i = 0; i < count; ++i) all += text;
  return all;
}

// As HPACK has them, without any compression.
std::string Header(const std::string& name, const std::string& value) {
  // A first byte of 0 means a literal field with a new name that doesn't enter the dynamic table.
  // The lengths have a 7-bit prefix whose top bit, the one for Huffman coding, stays clear.
  // Header("a", "b") is thus 00 01 61 01 62. Tests that want the field in the table replace the
  // first byte by 40.
  std::string field(1, 0);
  HpackEncodeInteger(static_cast<uint32_t>(name.size()), 7, 0, &field);
  field += name;
  HpackEncodeInteger(static_cast<uint32_t>(value.size()), 7, 0, &field);
  return field + value;
}

const std::string kOk = "\x88";  // ":status: 200"
// An empty SETTINGS frame, with which a server has to open its side of a connection.
const std::string kGreeting = Frame(kSettings, 0, 0);

// The smallest complete answer: status 200 in one header block, then the body in one frame that
// also ends the stream.
std::string Answer(uint32_t stream, const std::string& body) {
  return Frame(kHeaders, kEndHeaders, stream, kOk) + Frame(kData, kEndStream, stream, body);
}

// Whether the bytes, which begin with a frame or the preface, have the end of a request.
bool IsWholeHttp2(const std::string& bytes) {
  ByteView rest = BytesOf(bytes);
  // The preface comes once per connection, so later requests on a kept connection begin directly
  // with a frame.
  if (bytes.starts_with(kPreface)) rest = rest.subspan(kPreface.size());
  while (rest.size() >= Http2Frame::kHeaderSize) {
    size_t size = 0;
    const Http2Frame frame = ReadHttp2FrameHeader(rest, &size);
    // The frame's header is there but its payload isn't complete yet, so more has to arrive.
    if (rest.size() < Http2Frame::kHeaderSize + size) return false;
    // DATA is type 0 and HEADERS type 1, and these alone can end a stream. Without the test of the
    // type, an acknowledged SETTINGS or PING would pass for the end, as ACK is the same bit as
    // END_STREAM.
    if (frame.type <= kHeaders && frame.Has(kEndStream)) return true;
    rest = rest.subspan(Http2Frame::kHeaderSize + size);
  }
  return false;
}

// Type, flags, stream and payload of each, after the preface if there is one.
std::string FramesOf(const std::string& bytes) {
  // The text doubles as the mark of whether there was a preface to skip.
  std::string text = bytes.starts_with(kPreface) ? "preface " : "";
  ByteView rest = BytesOf(bytes).subspan(text.empty() ? 0 : kPreface.size());
  while (rest.size() >= Http2Frame::kHeaderSize) {
    size_t size = 0;
    const Http2Frame frame = ReadHttp2FrameHeader(rest, &size);
    // Needs whole frames: the payload is cut out without a look at how much is left.
    const ByteView payload = rest.subspan(Http2Frame::kHeaderSize, size);
    text += Http2FrameTypeName(frame.type) + ("(" + std::to_string(frame.flags)) + "," +
            std::to_string(frame.stream) + ")" + HexText(payload) + " ";
    rest = rest.subspan(Http2Frame::kHeaderSize + size);
  }
  return text;
}

// Sends a body on a connection that it keeps, and counts what it hears of errors.
struct KeepingClient : PlainHttp2Client {
  KeepingClient() {
    Set("KeepAlive=True");
    Body().data = "a body";
  }
  int OnError(int, const char*) override { return ++errors; }
  int errors = 0;
};

}  // namespace

// Each row is sent as the answer to a first request, after the greeting, and a second request then
// shows that nothing of it remains. The first rows succeed; the others are cut short, have wrong
// sizes, break the protocol or go on without end.
TEST_CASE("an answer over HTTP/2 counts when it is whole and follows the rules") {
  // A good beginning without an end, to which rows add the frames they are about.
  const std::string head = Frame(kHeaders, kEndHeaders, 1, kOk);
  constexpr const char* kBadBlock = "COMPRESSION_ERROR: Receive Headers Frame with an invalid header block.";
  // The numbers in the messages can be traced. A payload of 10 bytes has 9 left after the padding
  // length, and 9 less a padding of 10 is the -1 reported. A window starts at 65535, so adding
  // 0x7FFFFFFF gives 2147549182, beyond the largest allowed, 2147483647. The frame of 16385 bytes
  // is one above the default maximum.
  const struct {
    std::string name;
    // In the row of a block in pieces, the first frame holds the padding length 2, five bytes of
    // priority, the status and just the first byte of the next field, then the padding. An empty
    // CONTINUATION follows before the rest of the field arrives, so the pieces have to be joined
    // before decoding.
    std::string answer;
    // Lengths in interim answers and trailers must not count: both rows announce 9 bytes there,
    // yet the 3 of the body are a success. A 204 may likewise name a length without having a body.
    int result;
    // What had arrived when an answer is cut short is still handed over, as "abc" in the row
    // without an end. The body that exceeds its announced length is not.
    std::string body;
    // Empty for the answers that succeed, so their rows can leave it out.
    std::string text = "";
    // Going on is the default: the client then has to recognize the end or the failure from the
    // frames themselves, without the help of a closed connection.
    Then then = Then::kGoesOn;
  } cases[] = {
      {"a body", Answer(1, "abc"), 0, "abc"},
      {"no body", Frame(kHeaders, kEndHeaders | kEndStream, 1, "\x89" + Header("content-length", "3")), 0,
       ""},
      {"interim answers",
       Frame(kHeaders, kEndHeaders, 1, Header(":status", "103") + Header("content-length", "9")) +
           Answer(1, "abc"),
       0, "abc"},
      {"trailers",
       head + Frame(kData, 0, 1, "abc") +
           Frame(kHeaders, kEndHeaders | kEndStream, 1,
                 Header("content-length", "9") + Header("content-encoding", "gzip") +
                     Header("location", "/elsewhere")),
       0, "abc"},
      {"a block in pieces",
       Frame(kHeaders, kPadded | kPriorityFlag, 1,
             "\2" + Number(0) + "w" + kOk + Header("a", "b")[0] + "??") +
           Frame(kContinuation, 0, 1) + Frame(kContinuation, kEndHeaders, 1, Header("a", "b").substr(1)) +
           Frame(kData, kEndStream | kPadded, 1, "\3abcxyz"),
       0, "abc"},
      {"unknown frames and settings",
       Frame(12, 0xFF, 0, "?") + Frame(kSettings, 0, 0, Setting(99, 1) + Setting(3, 0)) +
           Frame(kPriority, 0, 7, Number(0) + "w") + Answer(1, "abc"),
       0, "abc"},
      {"a reset behind the end", Answer(1, "abc") + Frame(kRstStream, 0, 1, Number(0)), 0, "abc"},

      {"nothing", "", 10057, "", "Connection closed.", Then::kCloses},
      {"half a head", Frame(kHeaders, 0, 1, kOk), HttpError::kCutShort, "", ResponseReader::kCutShortText,
       Then::kCloses},
      {"no end", head + Frame(kData, 0, 1, "abc"), HttpError::kCutShort, "abc", ResponseReader::kCutShortText,
       Then::kCloses},
      {"a reset without an error", head + Frame(kRstStream, 0, 1, Number(0)), HttpError::kCutShort, "",
       ResponseReader::kCutShortText},
      {"below the length",
       Frame(kHeaders, kEndHeaders, 1, kOk + Header("content-length", "4")) +
           Frame(kData, kEndStream, 1, "abc"),
       HttpError::kCutShort, "abc", ResponseReader::kCutShortText},
      {"above the length",
       Frame(kHeaders, kEndHeaders, 1, kOk + Header("content-length", "2")) +
           Frame(kData, kEndStream, 1, "abc"),
       HttpError::kProtocol, "", "PROTOCOL_ERROR"},
      {"a reset", head + Frame(kRstStream, 0, 1, Number(8)), HttpError::kStreamReset, "",
       "HTTP/2 Protocol Error: Stream reset. The stream was no longer needed. Error code 0x8 (CANCEL)."},

      {"a long frame", head + Frame(kData, 0, 1, std::string(16385, 'x')), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Frame with payloadLen 16385."},
      {"a short reset", Frame(kRstStream, 0, 1, "123"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive RstStream Frame with payloadLen 3."},
      {"a short ping", Frame(kPing, 0, 0, "1234567"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Ping Frame with PadLen 7 differet from Ping Frame PadLen should be 8."},
      {"a short window", Frame(kWindowUpdate, 0, 0, "123"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive WindowUpdate Frame with PadLen 3 differet from PadLen should be 4."},
      {"half a setting", Frame(kSettings, 0, 0, "1234567"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Settings Frame with payloadLen 7."},
      {"settings that are accepted", Frame(kSettings, kAck, 0, "123456"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Settings Frame with Ack Flags but payloadLen is 6 not 0."},
      {"padding without a length", head + Frame(kData, kPadded, 1), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Data Frame with payloadLen 0."},
      {"half a priority", Frame(kHeaders, kPriorityFlag, 1, "1234"), HttpError::kBadFrameSize, "",
       "FRAME_SIZE_ERROR: Receive Headers Frame with payloadLen 4."},

      {"too much padding", head + Frame(kData, kPadded, 1, "\x0A" + std::string(9, 'x')),
       HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive Data Frame with PadLength 10 more than dataLen -1."},
      {"too much padding of headers", Frame(kHeaders, kPadded, 1, "\2x"), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive HeadersFrame have padLength more than dataLength"},
      {"a bad block", Frame(kHeaders, kEndHeaders, 1, "\xFF"), HttpError::kProtocol, "", kBadBlock},
      {"data of no stream", Frame(kData, 0, 0, "abc"), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive Data Frame with StreamIdentifier is 0."},
      {"data of nobody's stream", Frame(kData, 0, 2, "abc"), HttpError::kProtocol, "", "PROTOCOL_ERROR"},
      {"headers of a later stream", Frame(kHeaders, kEndHeaders, 3, kOk), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive Headers Frame with error state IDLE."},
      {"data without a head", Frame(kData, 0, 1, "abc") + Answer(1, "abc"), HttpError::kProtocol, "",
       "PROTOCOL_ERROR"},
      {"a push", Frame(kPushPromise, kEndHeaders, 1, Number(2) + kOk), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive PushPromise Frame, but enable accept PushPromise ia false."},
      {"a window that stays", Frame(kWindowUpdate, 0, 0, Number(0x80000000)), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive WindowUpdata Frame with WindowIncrement is 0."},
      {"too large a window", Frame(kWindowUpdate, 0, 0, Number(0x7FFFFFFF)), HttpError::kProtocol, "",
       "FLOW_CONTROL_ERROR: Receive a window of 2147549182."},
      {"too large a window of streams", Frame(kSettings, 0, 0, Setting(4, 0x80000000)), HttpError::kProtocol,
       "", "FLOW_CONTROL_ERROR: Receive a window of 2147483648."},
      {"too small frames", Frame(kSettings, 0, 0, Setting(5, 16383)), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive Settings Frame with MaxFrameSize 16383."},
      {"a ping inside a block", Frame(kHeaders, 0, 1, kOk) + Frame(kPing, 0, 0, "12345678"),
       HttpError::kProtocol, "", "PROTOCOL_ERROR: Receive another Frame inside a header block."},
      {"a piece of no block", Frame(kContinuation, kEndHeaders, 1, kOk), HttpError::kProtocol, "",
       "PROTOCOL_ERROR: Receive Continuation Frame without a header block."},

      {"an endless block",
       Frame(kHeaders, 0, 1) + Repeated(Frame(kContinuation, 0, 1, std::string(16384, 'x')), 64),
       HttpError::kFailed, "", ResponseReader::kHeadTooLargeText},
      {"an endless block of nothing", Frame(kHeaders, 0, 1) + Repeated(Frame(kContinuation, 0, 1), 120'000),
       HttpError::kFailed, "", ResponseReader::kHeadTooLargeText},
      {"little that becomes much",
       Frame(kHeaders, kEndHeaders, 1,
             "\x40" + Header("a", std::string(4000, 'a')).substr(1) + std::string(1000, '\xBE')),
       HttpError::kFailed, "", ResponseReader::kHeadTooLargeText},
      {"endless interim answers",
       Repeated(
           Frame(kHeaders, kEndHeaders, 1, Header(":status", "103") + Header("a", std::string(16000, 'x'))),
           66),
       HttpError::kFailed, "", ResponseReader::kHeadTooLargeText},
      {"endless pings", Repeated(Frame(kPing, 0, 0, "12345678"), 2'000'000), HttpError::kProtocol, "",
       "ENHANCE_YOUR_CALM: The answers to Frames are not taken."},
  };
  // The endless rows reach their limits differently. 64 pieces of 16384 bytes make 1 MiB, while
  // 120,000 empty pieces carry nothing but their frame headers of 9 bytes, 1,080,000 in all. In
  // the row where little becomes much, 1000 bytes BE each name the table's newest field with its
  // 4000 characters, about 4 MB when written out.
  for (auto& c : cases) {
    CAPTURE(c.name);
    // Decides what the second request looks like. After a success it goes over the same connection
    // as stream 3, since a client's streams have odd numbers; after a failure a new connection
    // starts again at stream 1.
    const bool stays = c.result == 0;
    ScriptedServer server(
        {{kGreeting + c.answer, c.then}, {kGreeting + Answer(stays ? 3 : 1, "ok"), Then::kGoesOn}},
        IsWholeHttp2);
    // Redirects are followed, so a Location in the trailers would lead to another request if it
    // were taken for a header.
    PlainHttp2Client client({"KeepAlive=True", "FollowRedirects=1"});
    CHECK(client.SetRequestUrlAndGet(server.Url()) == c.result);
    CHECK(std::string(client.LastErrorText()) == c.text);
    CHECK(client.Sink().text == c.body);
    // Nothing of it reaches the next request.
    CHECK(client.SetRequestUrlAndGet(server.Url()) == 0);
    CHECK(client.Sink().text == "ok");
    CHECK(server.Connections() == (stays ? 1 : 2));
  }
}

TEST_CASE("an answer over HTTP/2 may be cut at every byte") {
  // Has padding, a CONTINUATION and two DATA frames, so the cuts fall into frame headers, payloads
  // and the places between them.
  const auto answer = [](uint32_t stream) {
    return kGreeting + Frame(kHeaders, kPadded, stream, "\1" + kOk + "x") +
           Frame(kContinuation, kEndHeaders, stream, Header("a", "b")) + Frame(kData, 0, stream, "ab") +
           Frame(kData, kEndStream, stream, "c");
  };
  std::vector<ScriptedServer::Answer> answers;
  // The answer is 56 bytes long, whatever the stream, as its number takes up four bytes. That
  // gives the cuts 1 to 55, one request for each, on the streams 1, 3, 5 and so on up to 109.
  for (uint32_t cut = 1; cut < answer(1).size(); ++cut)
    answers.push_back({answer(2 * cut - 1), Then::kGoesOn, cut});
  const ScriptedServer server(answers, IsWholeHttp2);
  PlainHttp2Client client({"KeepAlive=True"});
  for (size_t cut = 1; cut < answer(1).size(); ++cut) {
    CAPTURE(cut);
    REQUIRE(client.SetRequestUrlAndGet(server.Url()) == 0);
    REQUIRE(client.Sink().text == "abc");
    // This field lies in the CONTINUATION, so it shows that the block was put together correctly.
    REQUIRE(client.Response().headers.Has("a", "b"));
  }
  // All requests used one connection, so an error in the bookkeeping after any cut would have
  // reached the requests behind it.
  CHECK(server.Connections() == 1);
}

TEST_CASE("requests share a connection, and late frames of one don't reach the next") {
  // The leading 40 makes it a literal that enters the dynamic table. Its stream is over when it
  // comes, but the block must still be decoded, because the table belongs to the connection: BE in
  // the answer on stream 3 refers to this very field.
  const std::string late_block =  // whose field enters the table
      "\x40" + Header("a", "from the first answer").substr(1);
  // Five scripted answers serve four calls. The third closes the connection without a word, so
  // that request is sent again on a second connection and gets the fourth answer. The GOAWAY in it
  // lets stream 1 finish but allows no further one, so the last call needs a third connection.
  ScriptedServer server(
      {{kGreeting + Frame(kPing, 0, 0, "12345678") + Frame(kHeaders, kEndHeaders, 1, kOk) +
        Repeated(Frame(kData, 0, 1, std::string(16384, 'x')), 68) + Frame(kData, kEndStream, 1, "1")},
       {Frame(kData, 0, 1, "late") + Frame(kHeaders, kEndHeaders, 1, late_block) +
        Frame(kRstStream, 0, 1, Number(8)) + Frame(kWindowUpdate, 0, 1, Number(1)) +
        Frame(kHeaders, kEndHeaders, 3, kOk + "\xBE") + Frame(kData, kEndStream, 3, "3")},
       {"", Then::kCloses},
       {kGreeting + Frame(kGoAway, 0, 0, Number(1) + Number(0)) + Answer(1, "again")},
       {kGreeting + Answer(1, "anew")}},
      IsWholeHttp2);
  // Counts the ends of transfers to show that the attempt which was silently repeated isn't
  // reported as a transfer of its own.
  struct Counting : PlainHttp2Client {
    using PlainHttp2Client::PlainHttp2Client;
    void FireEndTransfer(Direction) override { ++ends; }
    int ends = 0;
  } client({"KeepAlive=True", "AllowHTTPCompression=0", "UserAgent=", "OtherHeaders=TE: gzip"});
  for (const char* body : {"1", "3", "again", "anew"}) {
    REQUIRE(client.SetRequestUrlAndGet(server.Url()) == 0);
    // Just the end is compared, as the first body has over a million characters before its "1".
    CHECK(client.Sink().text.ends_with(body));
    if (*body == '3') CHECK(client.Response().headers.Has("a", "from the first answer"));
  }
  CHECK(client.ends == 4);  // not one for the connection that ended without an answer
  CHECK(server.Connections() == 3);
  const std::vector<std::string> requests = server.Requests();
  // The settings turn off push, allow 100 streams and give each a window of 0x200000 bytes. Flags
  // 5 are END_STREAM and END_HEADERS together. The authority after 41 contains the port, so the
  // comparison ends before it.
  CHECK(FramesOf(requests[0])
            .starts_with("preface SettingsFrame(0,0)000200000000000300000064000400200000 "
                         "WindowUpdateFrame(0,0)00200000 HeadersFrame(5,1)82868441"));
  // First come the acknowledgement of the settings and the ping's own payload sent back. The
  // stream's window then grows by 0x100000, as much as 64 of the 68 full frames hold. In the
  // header block, BE now stands for the authority, which the first request put into the table.
  CHECK(FramesOf(requests[1]) ==
        "SettingsFrame(1,0) PingFrame(1,0)3132333435363738 "
        "WindowUpdateFrame(0,1)00100000 WindowUpdateFrame(0,0)00100001 "
        "HeadersFrame(5,3)828684be ");
  // The TE: gzip of the settings is missing, as HTTP/2 allows no value but "trailers" there.
  CHECK(client.Ask("SentHeaders") == ":method: GET\r\n:scheme: http\r\n:path: /\r\n:authority: 127.0.0.1:" +
                                         std::to_string(server.Port()) + "\r\n");
}

TEST_CASE("what a server that goes away hasn't looked at goes to it once more") {
  // The GOAWAY names 1 as the last stream the server has looked at. The second request is stream
  // 3, so it surely wasn't processed, and even a POST can be repeated without being carried out
  // twice.
  ScriptedServer server({{kGreeting + Answer(1, "one")},
                         {Frame(kGoAway, 0, 0, Number(1) + Number(0)), Then::kCloses},
                         {kGreeting + Answer(1, "two")}},
                        IsWholeHttp2);
  KeepingClient client;
  for (const char* body : {"one", "two"}) {
    REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
    CHECK(client.Sink().text == body);
  }
  CHECK(client.errors == 0);  // nobody has to know
  // The repetition is a complete one: the whole body, then an empty DATA frame that ends stream 1
  // of the new connection.
  CHECK(server.Requests()[2].ends_with("a body" + Frame(kData, kEndStream, 1)));
}

TEST_CASE("what a server refuses to look at goes to it once more, also on a new connection") {
  // Error 7, REFUSED_STREAM, promises that the server did nothing with the request, which makes
  // repeating a POST harmless.
  const ScriptedServer::Answer refusal{kGreeting + Frame(kRstStream, 0, 1, Number(7))};
  // The first two answers serve one call, refused and then answered. The two refusals after them
  // serve the second call, which shows that a request is repeated once and not for as long as it
  // is refused.
  ScriptedServer server({refusal, {kGreeting + Answer(1, "one")}, refusal, refusal}, IsWholeHttp2);
  KeepingClient client;
  REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
  CHECK(server.Requests()[1].ends_with("a body" + Frame(kData, kEndStream, 1)));
  CHECK(client.errors == 0);
  client.Set("SSLSecurityFlags=0");  // which makes the next connection a new one
  CHECK(client.SetRequestUrlAndPost(server.Url()) == HttpError::kStreamReset);
  CHECK(client.LastErrorText() == std::string("HTTP/2 Protocol Error: Stream reset. The endpoint refues the "
                                              "stream. Error code 0x7 (REFUSED_STREAM)."));
  CHECK(client.errors == 1);
}

TEST_CASE("a failure that nobody repeats is told, also on a connection that was kept") {
  // Error 2 is an internal error, which leaves open whether the server has acted on the request.
  // So the POST isn't repeated, although the connection was a kept one.
  ScriptedServer server({{kGreeting + Answer(1, "one")}, {Frame(kRstStream, 0, 3, Number(2))}}, IsWholeHttp2);
  KeepingClient client;
  REQUIRE(client.SetRequestUrlAndPost(server.Url()) == 0);
  CHECK(client.SetRequestUrlAndPost(server.Url()) == HttpError::kStreamReset);
  CHECK(client.errors == 1);
}

TEST_CASE("a silent server ends the request, also one that takes no more") {
  // A GET is sent completely and waits for an answer that doesn't come. The POST gets stuck
  // earlier: the server's settings allow 5 bytes per stream, and no window update follows for the
  // rest of its 100,000.
  for (const auto method : {HttpClient::kGet, HttpClient::kPost}) {
    CAPTURE(method);
    // The POST's settings have to come early, because IsWholeHttp2 can't be true while the body is
    // held back.
    ScriptedServer server(
        {{.bytes = Frame(kSettings, 0, 0, Setting(4, 5)), .is_early = method == HttpClient::kPost},
         {"", Then::kGoesOn}},
        IsWholeHttp2);
    PlainHttp2Client client({"TimeoutInMilliseconds=True"});
    client.SetTimeout(200);
    client.Body().data = std::string(100'000, 'x');
    REQUIRE(client.SetUrl(server.Url()) == 0);
    CHECK(client.DoRequest(method) == SocketResult::kWaitInterrupted);
    CHECK(client.LastErrorText() == std::string("Timeout."));
  }
}

TEST_CASE("an idle connection is kept alive by pings") {
  // Accepts whatever the connection reports, as this test looks at nothing but the bytes it wants
  // to send.
  struct : Http2Connection::Events {
    int OnHeaderBlock(const std::vector<HeaderPair>&) override { return 0; }
    int OnStreamData(ByteView) override { return 0; }
    int OnStreamEnd() override { return 0; }
    int ShownLogLevel() const override { return 0; }
    void LogText(int, const std::string&, const char*) override {}
  } events;
  // Time moves only through Advance, so the limits can be tested to the millisecond without
  // waiting.
  platform::ManualClock clock;
  Http2Connection connection(events, 1000);
  const auto sent_after = [&](uint64_t milliseconds, int interval) {
    // Drops what was waiting to be sent, so the result shows this call's frames alone.
    connection.Output().clear();
    clock.Advance(milliseconds);
    connection.PingWhenIdle(interval);
    // 14 characters are exactly "PingFrame(0,0)", which leaves the ping's payload out of the
    // comparison.
    return FramesOf(connection.Output()).substr(0, 14);
  };
  // An interval of 5 seconds has to be exceeded: 5000 ms are not enough and 5001 are. The call in
  // between, with an interval of 0, sends nothing although the time is up.
  CHECK(sent_after(5000, 5) == "");
  CHECK(sent_after(1, 0) == "");
  CHECK(sent_after(0, 5) == "PingFrame(0,0)");
  // The ping just sent has started the interval anew.
  CHECK(sent_after(5000, 5) == "");
  // A single byte, not even a whole frame header, counts as a sign of life. Without it, the next
  // call would come 10,000 ms after the ping and send another.
  REQUIRE(connection.Receive(BytesOf("x")) == 0);
  CHECK(sent_after(5000, 5) == "");
  CHECK(sent_after(1, 5) == "PingFrame(0,0)");
}
