// HttpClient: what comes in. HTTP/1.1 is cut into its parts by ResponseReader; OnResponseHeader, DeliverBody and EndResponse
// are the same for every way in which an answer comes.

#include <algorithm>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"

namespace tarn {

namespace {

constexpr const char* kOtherPartText = "The server has sent another part of the file than was asked for.";

}  // namespace

void HttpClient::BeginResponse() {
  response_ = {};
  reader_.Begin();
  decoder_.Start(ContentDecoder::Coding::kNone);
  sink_.text.clear();
  delivered_ = cookies_received_ = 0;
  awaits_response_ = has_answer_begun_ = has_response_ended_ = false;
  failure_ = {};
}

int HttpClient::OnDataIn(ByteView data, bool) {
  if (http2_) return OnHttp2Data(data);
  if (!awaits_response_) {  // nobody has asked
    CloseConnection();
    return 0;
  }
  has_answer_begun_ = true;
  if (int error = reader_.Read(&data)) return FailResponse(error, reader_.ErrorText());
  if (!reader_.HasEnded()) return 0;
  is_spoilt_ = is_spoilt_ || !data.empty();
  return EndResponse();
}

int HttpClient::OnDisconnected(int code) {
  if (awaits_response_) {
    const int http2_error = has_answer_begun_ ? HttpError::kCutShort : 0;
    const int error = http2_ ? http2_error : reader_.OnConnectionEnd(code == 0);
    const char* text = http2_ ? ResponseReader::kCutShortText : reader_.ErrorText();
    error != 0 ? FailResponse(error, text) : EndResponse();
  }
  return TransferClient::OnDisconnected(code);
}

int HttpClient::OnStatusLine(std::string_view line) {
  LogText(2, "Response Received");
  response_ = {};
  response_.SetStatusLine(line);
  LogText(2, "Status Line: " + response_.status_line);
  const bool is_interim = response_.status >= 100 && response_.status < 200;
  if (!is_interim || response_.status == HttpStatus::kSwitchingProtocols) FireStatus(response_);
  return response_.status;
}

int HttpClient::OnHeaderLine(std::string_view line) {
  response_.header_text.append(line).append("\r\n");
  if (ShownLogLevel() >= 3) LogText(3, std::string(line), "ResponseHeaders");
  return OnResponseHeader(HttpSplitHeaderLine(line));
}

int HttpClient::OnResponseHeader(const HeaderPair& header) {
  const auto& [name, value] = header;
  const auto is = [&name = name](const char* known) { return EqualsIgnoreCase(name, known); };
  response_.headers.Add(header);
  const int result = FireHeader(name, value);
  if (response_.has_head) return result;  // what comes behind the body changes nothing any more
  if (is("Content-Length")) {
    response_.SetLength(value);
  } else if (is("Content-Type")) {
    response_.content_type = value;
  } else if (is("Content-Range")) {
    response_.range = ParseContentRange(value);
  } else if (is("Location")) {
    if (settings_.follow_redirects != 0) response_.location = value;
  } else if (is("Transfer-Encoding")) {
    if (EqualsIgnoreCase(value, "chunked"))
      response_.is_chunked = true;
    else if (!EqualsIgnoreCase(value, "identity"))
      response_.has_unknown_coding = true;
  } else if (is("Content-Encoding") && settings_.allows_compression) {
    using Coding = ContentDecoder::Coding;
    if (ListHas("gzip,x-gzip", value)) decoder_.Start(Coding::kGzip);
    if (EqualsIgnoreCase(value, "deflate")) decoder_.Start(Coding::kDeflate);
    if (value.find(',') != value.npos) decoder_.Start(Coding::kSeveral);
  } else if (is("Set-Cookie")) {
    Cookie cookie = ParseSetCookie(value, url_.host);
    FireSetCookie(cookie);
    if (++cookies_received_ <= CookieList::kMostOfOneResponse) cookies_.Set(std::move(cookie));
  } else if (is("WWW-Authenticate")) {
    login_.TakeChallenge(value);
  } else if (is("Proxy-Authenticate")) {
    proxy_login_.TakeChallenge(value);
  }
  return result;
}

int HttpClient::OnHeadEnd(ResponseReader::Framing* framing, int64_t* length) {
  using Framing = ResponseReader::Framing;
  response_.has_head = true;
  if (!ExpectsBody()) {
    *framing = Framing::kNoBody;
    return 0;
  }
  if (response_.has_unknown_coding)
    return FailResponse(HttpError::kBadChunks, "The response has a Transfer-Encoding that is not supported.");
  const bool is_unmeasured = !response_.is_chunked && response_.length == HttpResponse::kUnknownLength;
  if (is_unmeasured && response_.status == HttpStatus::kPartialContent && response_.range)
    response_.length = response_.range->Size();
  *length = response_.length;
  *framing = response_.is_chunked                               ? Framing::kChunked
             : response_.length == HttpResponse::kUnknownLength ? Framing::kUntilClose
                                                                : Framing::kLength;
  if (!response_.IsRedirect()) {
    FireStartTransfer(Direction::kReceiving);
  } else if (!response_.is_chunked && response_.length != 0) {
    *framing = Framing::kNoBody;  // nobody reads it, and a new connection is quicker
    is_spoilt_ = true;
  }
  return 0;
}

// The whole file, unless a part of it was asked for; null for several.
std::optional<ByteRange> HttpClient::AskedPart() const {
  const std::string range = AskedRange();
  if (range.empty()) return ByteRange{};
  return ParseAskedRange(range, response_.range ? response_.range->total : ByteRange::kEndOfFile);
}

// A short file may end before the part that was asked for does.
bool HttpClient::IsWithin(const ByteRange& asked) const {
  const bool is_measured = !response_.is_chunked && response_.length != HttpResponse::kUnknownLength;
  return is_measured && !decoder_.IsUsed() && response_.length <= asked.Size();
}

// What is added to a file, or to a stream that stands somewhere in it, has to be the part that was asked for: servers may
// send everything instead.
bool HttpClient::IsPartWanted() const {
  const bool adds = sink_.file_name.empty() ? sink_.stream != nullptr : sink_.appends;
  if (method_ != kGet || !response_.IsSuccess()) return true;
  const bool is_part = response_.status == HttpStatus::kPartialContent;
  if (AskedRange().empty()) return !is_part || !response_.range || response_.range->first == 0;
  if (!adds) return true;
  const std::optional<ByteRange> asked = AskedPart();
  if (!is_part) return asked == ByteRange{} || (asked && asked->first == 0 && IsWithin(*asked));
  if (!asked) return true;
  const bool is_readable = asked->first == 0 || !decoder_.IsUsed();  // from the middle nothing can be decoded
  return is_readable && response_.range && response_.range->Answers(*asked) &&
         response_.length <= response_.range->Size();
}

// A server may send less of a file than was asked for, in an answer that is itself complete. What it compresses on the way
// has an end of its own.
bool HttpClient::IsPartWhole() const {
  if (response_.status != HttpStatus::kPartialContent || !response_.range || !ExpectsBody()) return true;
  if (!decoder_.IsUsed() && response_.received != response_.range->Size()) return false;
  const std::optional<ByteRange> asked = AskedPart();
  return !asked || !response_.range->IsCut(*asked);
}

int HttpClient::DeliverBody(ByteView data) {
  if (response_.IsRedirect()) return 0;
  if (response_.received == 0 && !IsPartWanted()) return FailResponse(HttpError::kFailed, kOtherPartText);
  response_.received += static_cast<int64_t>(data.size());
  if (!decoder_.IsUsed()) return DeliverDecoded(data);
  const int error = decoder_.Decode(data, [this](ByteView bytes) { return DeliverDecoded(bytes); });
  return error == ContentDecoder::kBadData ? FailResponse(HttpError::kFailed, "Could not decompress content.")
                                           : error;
}

int HttpClient::DeliverDecoded(ByteView data) {
  if (AwaitsBody()) return 0;
  delivered_ += static_cast<int64_t>(data.size());
  if (most_body_bytes_ > 0 && delivered_ > most_body_bytes_)
    return FailResponse(HttpError::kFailed, "Response is too large.");
  if (ShownLogLevel() >= 3) LogText(3, std::string(TextOf(data)), "ResponseBody");
  if (int error = sink_.Write(data, response_.IsSuccess())) return FailResponse(error, sink_.ErrorText());
  if (response_.status == HttpStatus::kUnauthorized || response_.status == HttpStatus::kProxyUnauthorized)
    return 0;
  constexpr int64_t kHighest = 100;
  const int percent = response_.length > 0
                          ? static_cast<int>(std::min(response_.received * 100 / response_.length, kHighest))
                          : -1;
  FireTransfer(Direction::kReceiving, response_.received, percent, data);
  return 0;
}

// Whether the server has refused the request without its body. Some then wait for the rest of it, and not for a request.
bool HttpClient::MayHaveLeftBody() const {
  constexpr int64_t kReadAhead = 16384;
  const bool goes_on = (response_.status == HttpStatus::kUnauthorized && login_.IsConnections()) ||
                       (response_.status == HttpStatus::kProxyUnauthorized && proxy_login_.IsConnections());
  const int64_t length = body_.Length();
  const bool is_long = length == RequestBody::kUnknownLength || length > kReadAhead;
  return !http2_ && !response_.IsSuccess() && !goes_on && SendsBody() && is_long;
}

// The whole answer is there: only now does a file count as written, and compressed data as complete.
int HttpClient::EndResponse() {
  if (response_.received == 0 && !IsPartWanted()) return FailResponse(HttpError::kFailed, kOtherPartText);
  if (!decoder_.IsWhole()) return FailResponse(HttpError::kFailed, "Could not decompress content.");
  if (!IsPartWhole()) return FailResponse(HttpError::kCutShort, ResponseReader::kCutShortText);
  // It may be an empty one.
  const bool has_body = response_.has_head && response_.IsSuccess() && ExpectsBody() && !AwaitsBody();
  if (int error = has_body ? sink_.Begin() : 0) return FailResponse(error, sink_.ErrorText());
  if (int error = sink_.Close()) return FailResponse(error, sink_.ErrorText());
  awaits_response_ = false;
  has_response_ended_ = true;
  const bool is_asked_again = !response_.has_head && MayAskAgain();
  if (!response_.IsRedirect() && !is_asked_again) FireEndTransfer(Direction::kReceiving);
  // What follows is the application's.
  const bool is_taken_over = response_.status == HttpStatus::kSwitchingProtocols;
  if (is_taken_over) AcceptData(false);
  is_spoilt_ = is_spoilt_ || MayHaveLeftBody();
  if (!settings_.keeps_alive || !waits_ || (is_spoilt_ && !is_taken_over)) CloseConnection();
  is_spoilt_ = is_spoilt_ || is_taken_over;
  if (!waits_) body_.Close();
  return 0;
}

int HttpClient::FailResponse(int code, const char* text) {
  if (failure_.code != 0) return code;  // whoever found it has told it
  failure_ = {code, text ? text : LastErrorText()};
  awaits_response_ = false;
  (void)sink_.Close();
  // Else the end of the connection has said it.
  const bool is_news = !waits_ || (IsConnected() && !MayAskAgain());
  CloseConnection();
  if (is_news) OnError(code, std::string(failure_.text).c_str());  // the handler may begin another request
  return code;
}

}  // namespace tarn
