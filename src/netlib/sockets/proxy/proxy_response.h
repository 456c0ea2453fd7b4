// A proxy's answer to an HTTP request, read as it comes in, in pieces of any size.
//
//   response.Add(data);
//   if (response.HasStatus() && response.Status() != "407") …    // known before the rest
//   if (response.HasEnded()) response = {};                      // for the next one
#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class ProxyResponse {
 public:
  void Add(ByteView data);

  bool HasStatus() const { return part_ != Part::kStatusLine; }
  bool HasEnded() const { return part_ == Part::kEnd; }  // one that opens the tunnel has no body
  bool IsTooLong() const;                                // for a status line and headers

  // What is no HTTP at all counts as a status line.
  const std::string& StatusLine() const { return status_line_; }
  std::string_view Status() const;         // behind the first blank, up to the next
  std::string_view StatusAndText() const;  // from there to the end of the line

  // The schemes of authentication that are offered, with their parameters.
  const std::vector<std::string>& Challenges() const { return challenges_; }

  const std::string& Rest() const { return held_; }  // what came behind it

 private:
  enum class Part { kStatusLine, kHeaders, kBody, kChunkSize, kChunk, kTrailers, kEnd };

  bool Advance();
  bool TakeLine(std::string* line);
  bool ReadStatusLine();
  void ReadHeader(std::string_view line);
  Part PartAfterHeaders() const;
  bool SkipBody(Part next);

  Part part_ = Part::kStatusLine;
  std::string held_;  // received and not looked at yet
  size_t head_size_ = 0;
  std::string status_line_;
  std::vector<std::string> challenges_;
  bool is_chunked_ = false;
  size_t body_left_ = 0;  // or of the chunk
};

}  // namespace tarn
