#include "netlib/sockets/proxy/proxy_response.h"

#include <algorithm>
#include <utility>

#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

void ProxyResponse::Add(ByteView data) {
  held_.append(data.begin(), data.end());
  while (Advance()) {
  }
}

bool ProxyResponse::IsTooLong() const {
  constexpr size_t kLongestHead = 65536;
  return head_size_ + held_.size() > kLongestHead && !HasEnded();
}

std::string_view ProxyResponse::StatusAndText() const {
  std::string_view line = status_line_;
  line.remove_prefix(std::min(line.find(' '), line.size()));
  line.remove_prefix(std::min(line.find_first_not_of(' '), line.size()));
  return line;
}

std::string_view ProxyResponse::Status() const {
  std::string_view text = StatusAndText();
  return text.substr(0, text.find(' '));
}

// False when more has to come first, and at the end.
bool ProxyResponse::Advance() {
  std::string line;
  switch (part_) {
    case Part::kStatusLine:
      return ReadStatusLine();
    case Part::kHeaders:
      if (!TakeLine(&line)) return false;
      if (line.empty())
        part_ = PartAfterHeaders();
      else
        ReadHeader(line);
      return true;
    case Part::kBody:
      return SkipBody(Part::kEnd);
    case Part::kChunkSize:
      if (!TakeLine(&line)) return false;
      if (line.empty()) return true;  // ends the chunk before
      body_left_ = static_cast<size_t>(std::max(ParseHexInt(line.c_str()), 0));
      part_ = body_left_ == 0 ? Part::kTrailers : Part::kChunk;
      return true;
    case Part::kChunk:
      return SkipBody(Part::kChunkSize);
    case Part::kTrailers:
      if (!TakeLine(&line)) return false;
      if (line.empty()) part_ = Part::kEnd;
      return true;
    default:
      return false;
  }
}

bool ProxyResponse::TakeLine(std::string* line) {
  size_t end = held_.find('\n');
  if (end == held_.npos) return false;
  *line = held_.substr(0, end);
  if (line->ends_with('\r')) line->pop_back();
  held_.erase(0, end + 1);
  head_size_ += end + 1;
  return true;
}

bool ProxyResponse::ReadStatusLine() {
  constexpr std::string_view kProtocol = "HTTP/";
  constexpr size_t kShortest = 10;  // that shows a status
  if (!TakeLine(&status_line_)) {
    if (held_.size() < kShortest || held_.starts_with(kProtocol)) return false;
    status_line_ = std::exchange(held_, {});
  }
  part_ = Part::kHeaders;
  return true;
}

void ProxyResponse::ReadHeader(std::string_view line) {
  std::string_view name = line.substr(0, line.find(':'));
  std::string_view value = line.substr(std::min(name.size() + 1, line.size()));
  value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
  value = value.substr(0, value.find_last_not_of(" \t") + 1);
  if (EqualsIgnoreCase(name, "Content-Length"))
    body_left_ = static_cast<size_t>(std::max<int64_t>(StrToInt64(std::string(value).c_str()), 0));
  else if (EqualsIgnoreCase(name, "Transfer-Encoding"))
    is_chunked_ = EqualsIgnoreCase(value, "Chunked");
  else if (EqualsIgnoreCase(name, "Proxy-Authenticate"))
    challenges_.emplace_back(value);
}

ProxyResponse::Part ProxyResponse::PartAfterHeaders() const {
  if (Status().starts_with('2')) return Part::kEnd;
  if (is_chunked_) return Part::kChunkSize;
  return body_left_ > 0 ? Part::kBody : Part::kEnd;
}

bool ProxyResponse::SkipBody(Part next) {
  size_t skipped = std::min(held_.size(), body_left_);
  held_.erase(0, skipped);
  body_left_ -= skipped;
  if (body_left_ > 0) return false;
  part_ = next;
  return true;
}

}  // namespace tarn
