#include "netlib/http/fetch_url.h"

#include <algorithm>
#include <string>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/trust/revocation.h"
#include "platform/clock/times.h"
#include "platform/sockets/sockets.h"

namespace tarn {

namespace {

using platform::Readiness;
using platform::SocketError;

constexpr uint64_t kMilliseconds = 10'000;
constexpr size_t kMostBytes = size_t{256} << 20;

struct Url {
  std::string host, host_and_port, path;
  uint16_t port = 80;
};

bool ParseUrl(std::string_view text, Url* url) {
  constexpr std::string_view kScheme = "http://";
  if (!EqualsIgnoreCase(text.substr(0, kScheme.size()), kScheme)) return false;
  text.remove_prefix(kScheme.size());
  // What a line break would add to the request isn't the certificate's to say.
  if (std::ranges::any_of(text, [](char c) { return static_cast<uint8_t>(c) <= ' ' || c == 0x7F; }))
    return false;
  const size_t end = std::min(text.find_first_of("/?#"), text.size());
  const std::string_view authority = text.substr(0, end);
  std::string_view path = text.substr(end, text.find('#', end) - end);
  url->path = path.starts_with('/') ? std::string(path) : "/" + std::string(path);
  url->host_and_port = authority;
  const size_t bracket = authority.starts_with('[') ? authority.find(']') : authority.npos;
  const size_t colon = authority.find(':', bracket == authority.npos ? 0 : bracket);
  url->host = authority.substr(0, colon);
  if (bracket != authority.npos) url->host = authority.substr(1, bracket - 1);
  if (colon != authority.npos)
    url->port = static_cast<uint16_t>(StrToInt(std::string(authority.substr(colon + 1)).c_str()));
  return !url->host.empty() && url->port != 0;
}

class Connection {
 public:
  Connection() = default;
  ~Connection() {
    if (socket_ != platform::kNoSocket) platform::CloseSocket(socket_);
  }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  int Open(const Url& url) {
    platform::SocketAddress address;
    address.port = url.port;
    if (int error = platform::LookUpIPv4(url.host.c_str(), &address.ipv4)) {
      address.family = platform::AddressFamily::kIPv6;
      if (platform::LookUpIPv6(url.host.c_str(), &address.ipv6) != 0) return error;
    }
    if (int error = platform::OpenSocket(address.family, platform::SocketKind::kStream, &socket_))
      return error;
    if (int error = platform::SetNonBlocking(socket_)) return error;
    const int error = platform::Connect(socket_, address);
    if (error != 0 && error != SocketError::kWouldBlock && error != SocketError::kInProgress) return error;
    if (int late = Wait(Readiness::kWritable)) return late;
    int pending = 0;
    if (int failure = platform::GetSocketOption(socket_, platform::SocketOption::kPendingError, &pending))
      return failure;
    return pending;
  }

  int Write(std::string_view bytes) {
    while (!bytes.empty()) {
      int sent = 0;
      const int count = static_cast<int>(std::min<size_t>(bytes.size(), 1 << 20));
      const int error = platform::Send(socket_, bytes.data(), count, &sent);
      if (error != 0 && error != SocketError::kWouldBlock) return error;
      if (error != 0)
        if (int late = Wait(Readiness::kWritable)) return late;
      bytes.remove_prefix(static_cast<size_t>(sent));
    }
    return 0;
  }

  // Up to the end of the other side's data.
  int ReadAll(std::string& bytes) {
    char buffer[65536];
    for (;;) {
      int received = 0;
      const int error = platform::Receive(socket_, buffer, sizeof buffer, &received);
      if (error == SocketError::kWouldBlock) {
        if (int late = Wait(Readiness::kReadable)) return late;
        continue;
      }
      if (error != 0) return error;
      if (received == 0) return 0;
      if (bytes.size() > kMostBytes) return HttpError::kBadAnswer;
      bytes.append(buffer, static_cast<size_t>(received));
    }
  }

 private:
  int Wait(unsigned wanted) {
    for (;;) {
      const uint64_t now = platform::GetTickCount64();
      if (now >= deadline_) return SocketError::kTimedOut;
      unsigned ready = 0;
      const int error = platform::PollSocket(socket_, wanted, static_cast<int>(deadline_ - now), &ready);
      if (error != 0 && error != SocketError::kInterrupted) return error;
      if (ready != 0) return 0;
    }
  }

  platform::SocketHandle socket_ = platform::kNoSocket;
  const uint64_t deadline_ = platform::GetTickCount64() + kMilliseconds;
};

// RFC 9112, 2 to 6. An answer to HTTP/1.0 comes in one piece and ends with the connection.
int ParseAnswer(std::string_view bytes, ByteString& answer) {
  const size_t end = bytes.find("\r\n\r\n");
  if (!bytes.starts_with("HTTP/") || end == bytes.npos) return HttpError::kBadAnswer;
  const std::string head(bytes.substr(0, end));
  const std::string_view body = bytes.substr(end + 4);
  const size_t blank = head.find(' ');
  if (blank == head.npos || StrToInt(head.c_str() + blank + 1) != 200) return HttpError::kRefused;
  if (const char* length = StrIStrA(head.c_str(), "\r\nContent-Length:")) {
    length += sizeof "\r\nContent-Length:" - 1;
    while (*length == ' ') ++length;
    if (StrToInt64(length) != static_cast<int64_t>(body.size())) return HttpError::kBadAnswer;
  }
  return answer.Assign(body);
}

}  // namespace

int HttpFetchUrl(const char* text, const char* content_type, ByteView body, ByteString& answer) {
  Url url;
  Connection connection;
  std::string bytes;
  if (!ParseUrl(text, &url)) return HttpError::kBadUrl;
  std::string request = (body.empty() ? "GET " : "POST ") + url.path +
                        " HTTP/1.0\r\nHost: " + url.host_and_port + "\r\nConnection: close\r\n";
  if (content_type != nullptr) request += "Content-Type: " + std::string(content_type) + "\r\n";
  if (!body.empty()) request += "Content-Length: " + std::to_string(body.size()) + "\r\n";
  request += "\r\n";
  request += TextOf(body);
  if (int error = connection.Open(url)) return error;
  if (int error = connection.Write(request)) return error;
  if (int error = connection.ReadAll(bytes)) return error;
  return ParseAnswer(bytes, answer);
}

int pki::DownloadForRevocation(const char* url, const char* content_type, ByteView body, ByteString& answer) {
  return HttpFetchUrl(url, content_type, body, answer);
}

}  // namespace tarn
