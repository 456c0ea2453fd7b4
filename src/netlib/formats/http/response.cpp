#include "netlib/formats/http/response.h"

#include <algorithm>
#include <charconv>

#include "netlib/base/text/numbers.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

std::string WithoutLineEnds(std::string_view text) {
  std::string clean(text);
  std::ranges::replace_if(
      clean, [](char c) { return c == '\r' || c == '\n' || c == 0; }, ' ');
  return clean;
}

bool ListHas(std::string_view list, std::string_view value) {
  while (!list.empty()) {
    const std::string_view item = list.substr(0, list.find(','));
    if (EqualsIgnoreCase(TrimSpaces(item), value)) return true;
    list.remove_prefix(std::min(item.size() + 1, list.size()));
  }
  return false;
}

namespace {

std::string_view WithoutBlanksAround(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(" \t"), text.size()));
  return text.substr(0, text.find_last_not_of(" \t") + 1);
}

}  // namespace

HeaderPair HttpSplitHeaderLine(std::string_view line) {
  if (line.empty()) return {};
  if (static_cast<uint8_t>(line[0]) <= ' ') return {"", WithoutLineEnds(line.substr(1))};
  bool is_quoted = false;
  const auto colon = std::ranges::find_if(line, [&](char c) {
    if (c == '"') is_quoted = !is_quoted;
    return c == ':' && !is_quoted;
  });
  const auto end = static_cast<size_t>(colon - line.begin());
  const std::string_view value = WithoutBlanksAround(line.substr(std::min(end + 1, line.size())));
  return {WithoutLineEnds(line.substr(0, end)), WithoutLineEnds(value)};
}

void ResponseHeaderList::Add(const HeaderPair& header) {
  if (!header.first.empty()) {
    headers_.push_back(header);
    return;
  }
  if (headers_.empty()) return;
  std::string& last = headers_.back().second;
  if (!last.empty()) last += ' ';
  last += header.second;
}

bool ResponseHeaderList::Has(std::string_view name, std::string_view value) const {
  return std::ranges::any_of(headers_, [&](const HeaderPair& header) {
    return EqualsIgnoreCase(header.first, name) && ListHas(header.second, value);
  });
}

bool HttpResponse::IsSuccess() const {
  return (status >= 200 && status < 300) || status == HttpStatus::kSwitchingProtocols;
}

bool HttpResponse::HasNoBody() const {
  return status == HttpStatus::kNoContent || status == HttpStatus::kNotModified ||
         status == HttpStatus::kSwitchingProtocols;
}

bool HttpResponse::EndsConnection() const {
  return headers.Has("Connection", "close") ||
         (version == "HTTP/1.0" && !headers.Has("Connection", "keep-alive"));
}

void HttpResponse::SetStatusLine(std::string_view line) {
  status_line = WithoutLineEnds(line);
  const size_t first = std::min(line.find(' '), line.size());
  version = line.substr(0, first);
  line.remove_prefix(std::min(first + 1, line.size()));
  const size_t second = std::min(line.find(' '), line.size());
  status = StrToInt(std::string(line.substr(0, second)).c_str());
  reason = WithoutLineEnds(line.substr(std::min(second + 1, line.size())));
}

void HttpResponse::SetLength(std::string_view value) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), number);
  const bool is_number = error == std::errc() && end == value.data() + value.size() && value[0] != '-';
  if (!is_number || (length != kUnknownLength && length != number)) has_bad_length = true;
  length = has_bad_length ? kUnknownLength : number;
}

const char* HttpReasonPhrase(int status) {
  struct Phrase {
    int status;
    const char* text;
  };
  static constexpr Phrase kPhrases[] = {
      {100, "Continue"},
      {101, "Switching Protocols"},
      {102, "Processing"},
      {200, "OK"},
      {201, "Created"},
      {202, "Accepted"},
      {203, "Non-Authoritative Information"},
      {204, "No Content"},
      {205, "Reset Content"},
      {206, "Partial Content"},
      {207, "Multi-Status"},
      {300, "Multiple Choices"},
      {301, "Moved Permanently"},
      {302, "Found"},
      {303, "See Other"},
      {304, "Not Modified"},
      {305, "Use Proxy"},
      {306, "Switch Proxy"},
      {307, "Temporary Redirect"},
      {400, "Bad Request"},
      {401, "Unauthorized"},
      {402, "Payment Required"},
      {403, "Forbidden"},
      {404, "Not Found"},
      {405, "Method Not Allowed"},
      {406, "Not Acceptable"},
      {407, "Proxy Authentication Required"},
      {408, "Request Timeout"},
      {409, "Conflict"},
      {410, "Gone"},
      {411, "Length Required"},
      {412, "Precondition Failed"},
      {413, "Request Entity Too Large"},
      {414, "Request-URI Too Long"},
      {415, "Unsupported Media Type"},
      {416, "Requested Range Not Satisfiable"},
      {417, "Expectation Failed"},
      {421, "There are too many connections from your internet address"},
      {422, "Unprocessable Entity"},
      {423, "Locked"},
      {424, "Failed Dependency"},
      {425, "Unordered Collection"},
      {426, "Upgrade Required"},
      {449, "Retry With"},
      {451, "Unavailable For Legal Reasons"},
      {500, "Internal Server Error"},
      {501, "Not Implemented"},
      {502, "Bad Gateway"},
      {503, "Service Unavailable"},
      {504, "Gateway Timeout"},
      {505, "HTTP Version Not Supported"},
      {506, "Variant Also Negotiates"},
      {507, "Insufficient Storage"},
      {509, "Bandwidth Limit Exceeded"},
      {510, "Not Extended"},
  };
  const auto* found = std::ranges::find(kPhrases, status, &Phrase::status);
  return found == std::end(kPhrases) ? "Unknown" : found->text;
}

}  // namespace tarn
