// A proxy's answer to an HTTP request, read as it comes in, in pieces of any size.
//
//   response.Add(data);
//   if (response.HasStatus() && response.Status() != "407") …    // known before the rest
//   if (response.HasEnded()) response.Begin();                   // the next one
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/formats/http/response.h"
#include "netlib/formats/http/response_reader.h"

namespace tarn {

class ProxyResponse : private ResponseReader::Events {
 public:
  ProxyResponse() { Begin(); }
  void Begin();
  void Add(ByteView data);

  bool HasStatus() const;
  bool HasEnded() const { return reader_.HasEnded(); }  // one that opens the tunnel has no body
  bool IsUnreadable() const { return is_unreadable_; }  // above all too long

  // What is no HTTP at all counts as a status line.
  const std::string& StatusLine() const { return response_.status_line; }
  std::string_view Status() const;         // behind the first blank, up to the next
  std::string_view StatusAndText() const;  // from there to the end of the line

  // The schemes of authentication that are offered, with their parameters.
  std::vector<std::string> Challenges() const;

  const std::string& Rest() const { return rest_; }  // what came behind it

 private:
  int OnStatusLine(std::string_view line) override;
  int OnHeaderLine(std::string_view line) override;
  int OnHeadEnd(ResponseReader::Framing* framing, int64_t* length) override;
  int OnBody(ByteView data) override;

  static constexpr size_t kLongestHead = 65536;

  ResponseReader reader_{*this, kLongestHead};
  HttpResponse response_;
  bool is_http_ = false;
  bool is_unreadable_ = false;
  std::string rest_;
};

}  // namespace tarn
