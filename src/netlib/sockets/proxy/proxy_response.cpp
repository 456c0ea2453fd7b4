#include "netlib/sockets/proxy/proxy_response.h"

#include <algorithm>

#include "netlib/auth/auth_scheme.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

void ProxyResponse::Begin() {
  reader_.Begin();
  response_ = {};
  is_http_ = is_unreadable_ = false;
  rest_.clear();
}

void ProxyResponse::Add(ByteView data) {
  is_unreadable_ = is_unreadable_ || reader_.Read(&data) != 0;
  rest_ += TextOf(data);
}

bool ProxyResponse::HasStatus() const {
  constexpr size_t kShortest = 10;  // that shows a status
  return is_http_ || StatusLine().size() >= kShortest;
}

std::string_view ProxyResponse::StatusAndText() const {
  std::string_view line = StatusLine();
  line.remove_prefix(std::min(line.find(' '), line.size()));
  line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
  return line;
}

std::string_view ProxyResponse::Status() const {
  const std::string_view text = StatusAndText();
  return text.substr(0, text.find(' '));
}

std::vector<std::string> ProxyResponse::Challenges() const {
  std::vector<std::string> challenges;
  for (const auto& [name, value] : response_.headers.All())
    if (EqualsIgnoreCase(name, "Proxy-Authenticate"))
      for (std::string_view challenge : SplitChallenges(value)) challenges.emplace_back(challenge);
  return challenges;
}

int ProxyResponse::OnStatusLine(std::string_view line) {
  response_ = {};
  response_.SetStatusLine(line);
  is_http_ = true;
  return response_.status;
}

int ProxyResponse::OnHeaderLine(std::string_view line) {
  const auto [name, value] = HttpSplitHeaderLine(line);
  response_.headers.Add({name, value});
  if (EqualsIgnoreCase(name, "Content-Length")) response_.SetLength(value);
  if (EqualsIgnoreCase(name, "Transfer-Encoding")) response_.is_chunked = EqualsIgnoreCase(value, "chunked");
  return 0;
}

int ProxyResponse::OnHeadEnd(ResponseReader::Framing* framing, int64_t* length) {
  using Framing = ResponseReader::Framing;
  *length = response_.length;
  const bool has_body = !Status().starts_with('2') && (response_.is_chunked || response_.length > 0);
  *framing = !has_body ? Framing::kNoBody : response_.is_chunked ? Framing::kChunked : Framing::kLength;
  return 0;
}

int ProxyResponse::OnBody(ByteView data) {
  if (!is_http_) response_.status_line += TextOf(data);
  return 0;
}

}  // namespace tarn
