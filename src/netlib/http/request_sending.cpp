// HttpClient: sending a request with its body, and waiting for the answer.

#include <algorithm>
#include <charconv>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"

namespace tarn {

namespace {

constexpr int kUploadRefused = -1;  // the server has answered, and it wants no more of the body
constexpr int kPlainPiece = 65536;
constexpr int kDefaultChunk = 16384;

}  // namespace

void HttpClient::SendHead() {
  LogText(3, "Sending Headers");
  unsent_ = BuildRequestHead();
  unsent_head_ = unsent_.size();
  if (settings_.captures_request) sent_headers_ = unsent_;
  if (settings_.traces)
    FireTransfer(Direction::kSending, static_cast<int64_t>(unsent_.size()), -1, BytesOf(unsent_));
  if (ShownLogLevel() >= 3) LogText(3, MaskAuthorizationHeader(unsent_), "RequestHeaders");
}

int HttpClient::SendBody() {
  const bool has_body = SendsBody();
  sent_body_.clear();
  if (has_body) LogText(3, "Preparing PostData");
  if (has_body || settings_.fires_empty_starts) FireStartTransfer(Direction::kSending);
  if (has_body) LogText(3, "Sending Body");
  if (const ByteView memory = BytesOf(body_.Memory()); has_body && settings_.traces && !memory.empty())
    FireTransfer(Direction::kSending, static_cast<int64_t>(memory.size()), -1, memory);
  const int chunk =
      settings_.sends_chunked && settings_.chunk_size >= 1 ? settings_.chunk_size : kDefaultChunk;
  int error = 0;
  ByteView piece;
  for (int64_t sent = 0; has_body && error == 0;) {
    if (int failure = body_.Next(sends_chunked_ ? chunk : kPlainPiece, &piece))
      return SetError(failure, body_.ErrorText());
    if (piece.empty()) break;
    error = SendPiece(piece);
    sent += static_cast<int64_t>(piece.size());
    if (error == 0) error = OnUploadProgress(sent);
  }
  if (error == 0) error = EndBody();
  if (has_body || settings_.fires_empty_starts) FireEndTransfer(Direction::kSending);
  piece_.clear();
  if (error == 0 || error == SocketResult::kWaitInterrupted) return error;
  return http2_ ? AnswerInsteadOfHttp2(error) : AnswerInsteadOf(error);
}

int HttpClient::SendPiece(ByteView data) {
  piece_ = TextOf(data);
  if (settings_.captures_request) sent_body_ += TextOf(data);
  if (ShownLogLevel() >= 3) LogText(3, std::string(TextOf(data)), "RequestBody");
  return http2_ ? SendHttp2Data(data) : SendWithFraming(data);
}

// What belongs together leaves together: behind a head that travels alone, the body would wait until the other side has
// acknowledged it.
int HttpClient::SendWithFraming(ByteView data) {
  if (unsent_.empty() && !sends_chunked_) return SendAll(data, true);
  if (sends_chunked_) {
    char digits[20];
    const auto [end, error] = std::to_chars(digits, std::end(digits), data.size(), 16);
    unsent_.append(digits, static_cast<size_t>(end - digits)).append("\r\n");
  }
  unsent_ += TextOf(data);
  if (sends_chunked_) unsent_ += "\r\n";
  return SendUnsent();
}

int HttpClient::SendUnsent() {
  secrets_ = SecretsIn(std::string_view(unsent_).substr(0, std::exchange(unsent_head_, 0)));
  const int error = SendAll(BytesOf(unsent_), true);
  secrets_.clear();
  unsent_.clear();
  return error;
}

int HttpClient::EndBody() {
  if (http2_) {
    http2_->EndData();
    return SendHttp2Frames();
  }
  if (SendsBody() && sends_chunked_) unsent_ += "0\r\n\r\n";
  return SendUnsent();
}

int HttpClient::OnSendProgress(int64_t) {
  const bool is_refused = http2_ ? has_response_ended_ : response_.has_head && !response_.IsSuccess();
  return is_refused ? kUploadRefused : 0;
}

int HttpClient::OnUploadProgress(int64_t sent) {
  constexpr int64_t kHighest = 99;
  const int64_t whole = std::max({body_.Length(), sent, int64_t{1}});
  FireTransfer(Direction::kSending, sent, static_cast<int>(std::min(sent * 100 / whole, kHighest)), {});
  return sent == body_.Length() ? 0 : OnSendProgress(sent);
}

// The server has refused the rest of the body, or has gone. What it said counts; but an upload that was cut is no success.
int HttpClient::AnswerInsteadOf(int send_error) {
  const std::string text = LastErrorText();
  is_spoilt_ = true;
  unsent_.clear();
  if (int error = SendRequestLoop(); error == SocketResult::kWaitInterrupted) return error;
  if (response_.has_head && !response_.IsSuccess()) return 0;
  return SetError(send_error, text.c_str());
}

int HttpClient::SendRequestLoop() {
  LogText(2, "Request Sent");
  if (!waits_) return 0;
  while (awaits_response_ && IsConnected())
    if (!WaitEvents(WaitSlice())) return SocketResult::kWaitInterrupted;
  if (aborts_) return SocketResult::kWaitInterrupted;
  return failure_.code == 0 ? 0 : SetError(failure_.code, failure_.text.c_str());
}

}  // namespace tarn
