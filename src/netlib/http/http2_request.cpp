// HttpClient: what is different over HTTP/2. The protocol itself is Http2Connection's.

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"

namespace tarn {

namespace {

// RFC 9113, 8.2.2.
bool IsForHttp1Alone(std::string_view name, std::string_view value) {
  if (EqualsIgnoreCase(name, "TE")) return !EqualsIgnoreCase(value, "trailers");
  return ListHas("Connection,Keep-Alive,Proxy-Connection,Transfer-Encoding,Upgrade", name);
}

}  // namespace

std::string_view HttpClient::AlpnAnswer() const {
  return IsSecured() ? GetTlsState()->AlpnProtocol() : std::string_view();
}

// A server that knows nothing of what is offered refuses the handshake.
TransportOptions HttpClient::GetTransportOptions() {
  TransportOptions options = TransferClient::GetTransportOptions();
  if (options.alpn_protocols == "h2" && settings_.allows_http_fallback) options.alpn_protocols += ",http/1.1";
  return options;
}

// The server may speak first.
void HttpClient::BeginHttp2() {
  if (route_.version != "2.0") return;
  const std::string answer(AlpnAnswer());
  if (!answer.empty()) LogText(2, "Received ALPN: " + answer);
  Http2Connection::Events& events = *this;
  if (ListHas(answer, "h2")) http2_ = std::make_shared<Http2Connection>(events, settings_.http2_window_size);
}

int HttpClient::FallBackFromHttp2() {
  if (!settings_.allows_http_fallback)
    return SetError(HttpError::kNoHttp2, "Server does not support HTTP/2 and AllowHTTPFallback is False.");
  if (!url_.IsSecure()) return SetError(HttpError::kNoHttp2, "Plaintext URLs are not supported over HTTP/2.");
  OnConnectionStatus("Server does not support ALPN protocol h2. Falling back to HTTP/1.1", 0);
  negotiated_version_ = "1.1";
  return 0;
}

void HttpClient::SendHttp2Head() {
  const std::vector<HeaderPair> headers = BuildHttp2HeaderList();
  sent_headers_.clear();
  LogText(3, "Sending Headers:");
  for (const auto& [name, value] : headers) {
    const std::string line = name + ": " + value;
    if (ShownLogLevel() >= 3) LogText(3, MaskAuthorizationHeader(line), "RequestHeaders");
    sent_headers_.append(line).append("\r\n");
  }
  has_secret_frames_ = !SecretsIn(sent_headers_).empty();
  http2_->BeginRequest(headers, settings_.http2_unindexed_headers,
                       SendsBody() ? Http2Connection::kHasBody : Http2Connection::kNoBody);
}

std::vector<HeaderPair> HttpClient::BuildHttp2HeaderList() {
  std::string authority = url_.Authority();
  if (url_.IsSecure() && url_.HasDefaultPort()) authority += ":443";
  std::vector<HeaderPair> headers = {{":method", Verb()},
                                     {":scheme", url_.scheme},
                                     {":path", settings_.uses_absolute_uri ? url_.Text() : url_.path},
                                     {":authority", authority}};
  const std::string block = BuildHeaderBlock();
  for (std::string_view rest = block; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find("\r\n"));
    rest.remove_prefix(std::min(line.size() + 2, rest.size()));
    auto [name, value] = HttpSplitHeaderLine(line);
    if (name.empty() || name == "Host" || IsForHttp1Alone(name, value)) continue;
    std::ranges::transform(name, name.begin(), [](char c) { return ToLowerAscii(c); });
    headers.emplace_back(std::move(name), std::move(value));
  }
  return headers;
}

// A small body leaves together with its end.
int HttpClient::SendHttp2Data(ByteView data) {
  constexpr size_t kWorthSending = 16384;
  while (true) {
    if (int stop = OnSendProgress(0)) return stop;
    data = data.subspan(http2_->SendData(data));
    if (data.empty() && http2_->Output().size() < kWorthSending) return 0;
    if (int error = SendHttp2Frames()) return error;
    if (data.empty()) return 0;
    if (!IsConnected()) return platform::SocketError::kNotConnected;
    if (!WaitEvents(WaitSlice())) return SocketResult::kWaitInterrupted;
  }
}

// Everything, whatever comes meanwhile. What there is to say to that waits until the frames under way are out.
int HttpClient::SendHttp2Frames() {
  int error = 0;
  sends_frames_ = true;
  while (error == 0 && !http2_->Output().empty()) {
    const std::string frames = std::exchange(http2_->Output(), {});
    if (std::exchange(has_secret_frames_, false)) secrets_ = {BytesOf(frames)};
    error = SendAll(BytesOf(frames));
    secrets_.clear();
  }
  sends_frames_ = false;
  return error;
}

// What can leave at once. An event can't wait for the rest: the server may not read before it is read from.
void HttpClient::FlushHttp2() {
  if (!http2_ || sends_frames_ || http2_->Output().empty() || !IsConnected()) return;
  if (has_secret_frames_) secrets_ = {BytesOf(http2_->Output())};
  (void)Send(BytesOf(http2_->Output()));  // a connection that is gone says so itself
  secrets_.clear();
  http2_->Output().erase(0, static_cast<size_t>(BytesSent()));
  has_secret_frames_ = has_secret_frames_ && !http2_->Output().empty();
}

int HttpClient::OnReadyToSend() {
  FlushHttp2();
  return TransferClient::OnReadyToSend();
}

bool HttpClient::WaitEvents(int milliseconds) {
  if (http2_ && IsConnected()) {
    http2_->PingWhenIdle(settings_.http2_keepalive_interval);
    FlushHttp2();
  }
  return TransferClient::WaitEvents(milliseconds);
}

// A server may answer before it has everything, and then it needs no more. What it said otherwise tells more than the
// failed send.
int HttpClient::AnswerInsteadOfHttp2(int send_error) {
  const bool is_connection_over = send_error == platform::SocketError::kNotConnected;
  FormatNetworkError(send_error);
  const std::string reason = LastErrorText();
  const int result = SendRequestLoop();
  const bool is_answered = response_.has_head || has_response_ended_;  // if only by the connection's end
  if (result != 0 || is_answered || is_connection_over) return result;
  const char* source = body_.stream ? "UploadStream" : body_.file_name.empty() ? "PostData" : "AttachedFile";
  return SetError(HttpError::kFailed, (std::string("Cannot upload ") + source + ": " + reason).c_str());
}

void HttpClient::EndHttp2Request() {
  if (has_response_ended_) {  // or the connection is closed
    http2_->EndRequest();
    FlushHttp2();
  }
  if (waits_ && !settings_.keeps_alive) settings_.http2_keepalive_interval = 0;
}

int HttpClient::OnHttp2Data(ByteView data) {
  const std::shared_ptr<Http2Connection> connection = http2_;  // an event may begin another one
  const bool awaited = awaits_response_;
  if (!awaited) connection->EndRequest();
  const int error = connection->Receive(data);
  if (awaited) has_answer_begun_ = connection->HasAnswer();
  if (error == 0) {
    FlushHttp2();
    return 0;
  }
  if (awaits_response_) return FailResponse(error, connection->ErrorText());
  CloseConnection();
  return 0;
}

int HttpClient::OnHeaderBlock(const std::vector<HeaderPair>& headers) {
  const bool is_head = !response_.has_head;
  if (is_head) {
    const auto status = std::ranges::find(headers, ":status", &HeaderPair::first);
    const int code = status == headers.end() ? 0 : StrToInt(status->second.c_str());
    if (code < 200) return 0;  // an interim answer, or none
    (void)OnStatusLine("HTTP/2.0 " + status->second + " " + HttpReasonPhrase(code));
  }
  for (const HeaderPair& header : headers) {
    if (header.first.empty()) continue;
    const std::string name = WithoutLineEnds(header.first);
    const std::string value = WithoutLineEnds(header.second);
    response_.header_text.append(name).append(": ").append(value).append("\r\n");
    if (ShownLogLevel() >= 3) LogText(3, name + ":" + value, "ResponseHeaders");
    if (int error = OnResponseHeader({name, value})) return error;
  }
  response_.has_head = true;
  if (is_head && ExpectsBody() && !response_.IsRedirect()) FireStartTransfer(Direction::kReceiving);
  return 0;
}

int HttpClient::OnStreamData(ByteView data) {
  const bool has_length = response_.length != HttpResponse::kUnknownLength;
  const bool is_too_long =
      has_length && response_.received + static_cast<int64_t>(data.size()) > response_.length;
  if (!response_.has_head || (is_too_long && ExpectsBody()))
    return FailResponse(HttpError::kProtocol, "PROTOCOL_ERROR");
  return ExpectsBody() ? DeliverBody(data) : 0;
}

int HttpClient::OnStreamEnd() {
  const bool is_whole = !ExpectsBody() || response_.IsRedirect() || response_.received >= response_.length;
  return is_whole ? EndResponse() : FailResponse(HttpError::kCutShort, ResponseReader::kCutShortText);
}

}  // namespace tarn
