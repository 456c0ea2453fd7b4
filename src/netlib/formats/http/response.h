// What a server has answered, whichever way the answer came: HTTP/1.1 reads it line by line, HTTP/2 from its frames, the
// platform has it ready.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "netlib/formats/http/byte_range.h"

namespace tarn {

using HeaderPair = std::pair<std::string, std::string>;  // name and value

// The name ends at the first ":" that isn't in quotes. One that begins with a blank goes on with the line before it, and
// has no name. Control characters that would end a line elsewhere become blanks.
HeaderPair HttpSplitHeaderLine(std::string_view line);

// RFC 9110, 5.5: what would end a line becomes a blank.
std::string WithoutLineEnds(std::string_view text);
// Whether a value stands in a list with commas; in any case.
bool ListHas(std::string_view list, std::string_view value);

class ResponseHeaderList {
 public:
  void Add(const HeaderPair& header);  // without a name it continues the last one
  void Clear() { headers_.clear(); }

  // Whether a header has a value, alone or between commas; in any case.
  bool Has(std::string_view name, std::string_view value) const;
  const std::vector<HeaderPair>& All() const { return headers_; }

 private:
  std::vector<HeaderPair> headers_;
};

struct HttpStatus {
  enum : int {
    kSwitchingProtocols = 101,
    kNoContent = 204,
    kPartialContent = 206,
    kFound = 302,
    kSeeOther = 303,
    kNotModified = 304,
    kUseProxy = 305,
    kUnauthorized = 401,
    kProxyUnauthorized = 407,
  };
};

const char* HttpReasonPhrase(int status);  // "Not Found"

struct HttpResponse {
  static constexpr int64_t kUnknownLength = -1;

  std::string status_line;
  std::string version;
  int status = 0;
  std::string reason;

  ResponseHeaderList headers;
  std::string header_text;  // the lines as received
  std::string content_type;
  std::optional<ByteRange> range;   // of the file, that the body is
  int64_t length = kUnknownLength;  // of the body, as announced
  bool has_bad_length = false;      // two that differ: neither counts
  bool is_chunked = false;
  bool has_unknown_coding = false;  // of the transfer: nobody here can read it
  std::string location;             // only when redirects are followed
  bool has_head = false;            // all of it
  int64_t received = 0;             // of the body, on the wire

  bool IsSuccess() const;
  bool IsRedirect() const { return status >= 300 && status < 400 && !location.empty(); }
  bool HasNoBody() const;
  bool EndsConnection() const;  // the server closes it behind this answer
  void SetStatusLine(std::string_view line);
  void SetLength(std::string_view value);
};

}  // namespace tarn
