#include "netlib/formats/http/response_reader.h"

#include <algorithm>
#include <utility>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/text/numbers.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/http/response.h"

namespace tarn {

void ResponseReader::Begin() {
  part_ = Part::kStatusLine;
  line_.clear();
  head_size_ = 0;
  left_ = 0;
  error_text_ = nullptr;
}

int ResponseReader::Fail(int code, const char* text) {
  error_text_ = text;
  return code;
}

int ResponseReader::Read(ByteView* data) {
  while (!data->empty() && !HasEnded())
    if (int error = Advance(data)) return error;
  return 0;
}

int ResponseReader::Advance(ByteView* data) {
  switch (part_) {
    case Part::kStatusLine:
      if (!line_.empty() || data->front() == 'H') return ReadLine(data);
      part_ = Part::kUntilClose;  // no answer of HTTP at all
      return 0;
    case Part::kBody:
      return ReadBody(data, Part::kEnd);
    case Part::kChunk:
      return ReadBody(data, Part::kChunkEnd);
    case Part::kChunkEnd:
      return ReadChunkEnd(data);
    case Part::kUntilClose: {
      const ByteView body = *data;
      *data = {};
      return events_.OnBody(body);
    }
    default:
      return ReadLine(data);
  }
}

// A line that lies in the block as a whole is not copied.
int ResponseReader::ReadLine(ByteView* data) {
  const std::string_view text = TextOf(*data);
  const size_t end = text.find('\n');
  const size_t taken = std::min(end, text.size() - 1) + 1;
  if (IsInHead()) head_size_ += taken;
  if (std::max(head_size_, line_.size() + taken) > most_head_bytes_)
    return Fail(kHeadTooLarge, kHeadTooLargeText);
  *data = data->subspan(taken);
  if (end == text.npos) {
    line_ += text;
    return 0;
  }
  if (line_.empty()) return OnLine(text.substr(0, end));
  line_ += text.substr(0, end);
  const std::string line = std::exchange(line_, {});
  return OnLine(line);
}

int ResponseReader::OnLine(std::string_view line) {
  const bool has_cr = line.ends_with('\r');
  if (has_cr) line.remove_suffix(1);
  switch (part_) {
    case Part::kStatusLine:
      return OnStatusLine(line);
    case Part::kInterimHeaders:
      if (line.starts_with("HTTP/")) return OnStatusLine(line);
      if (line.empty()) part_ = Part::kStatusLine;
      return 0;
    case Part::kHeaders:
      return line.empty() ? BeginBody() : events_.OnHeaderLine(line);
    case Part::kChunkSize:
      return has_cr ? ReadChunkSize(line) : ReadChunkSize({});
    default:
      if (line.empty()) part_ = Part::kEnd;
      return 0;
  }
}

int ResponseReader::OnStatusLine(std::string_view line) {
  const int status = events_.OnStatusLine(line);
  const bool is_interim = status >= 100 && status < 200 && status != HttpStatus::kSwitchingProtocols;
  part_ = is_interim ? Part::kInterimHeaders : Part::kHeaders;
  return 0;
}

int ResponseReader::BeginBody() {
  Framing framing = Framing::kUntilClose;
  if (int error = events_.OnHeadEnd(&framing, &left_)) return error;
  if (framing == Framing::kLength && left_ == 0) framing = Framing::kNoBody;
  constexpr Part kParts[] = {Part::kEnd, Part::kBody, Part::kChunkSize, Part::kUntilClose};
  part_ = kParts[static_cast<int>(framing)];
  return 0;
}

int ResponseReader::ReadChunkSize(std::string_view line) {
  constexpr size_t kMostDigits = 15;
  const auto is_digit = [](char c) { return HexDigitValue(c) >= 0; };
  const auto end = std::ranges::find_if_not(line, is_digit);
  const std::string digits(line.begin(), end);
  const size_t zeros = std::min(digits.find_first_not_of('0'), digits.size());
  const bool is_size = !digits.empty() && (end == line.end() || *end == ';' || *end == ' ' || *end == '\t');
  if (!is_size || digits.size() - zeros > kMostDigits)  // "0x5" doesn't end the body
    return Fail(kBadChunks, "Illegal or missing hexadecimal sequence in chunked-encoding.");
  left_ = ParseHex64(digits.c_str());
  part_ = left_ == 0 ? Part::kTrailers : Part::kChunk;
  return 0;
}

int ResponseReader::ReadChunkEnd(ByteView* data) {
  constexpr std::string_view kEnd = "\r\n";
  if (data->front() != kEnd[static_cast<size_t>(left_)])
    return Fail(kBadChunks, "Malformed encoding found in chunked-encoding.");
  *data = data->subspan(1);
  if (++left_ == static_cast<int64_t>(kEnd.size())) part_ = Part::kChunkSize;
  return 0;
}

int ResponseReader::ReadBody(ByteView* data, Part next) {
  const auto size = static_cast<size_t>(std::min<uint64_t>(data->size(), static_cast<uint64_t>(left_)));
  const ByteView body = data->first(size);
  *data = data->subspan(size);
  left_ -= static_cast<int64_t>(size);
  if (left_ == 0) part_ = next;
  return events_.OnBody(body);
}

int ResponseReader::OnConnectionEnd(bool is_orderly) {
  const bool is_whole = part_ == Part::kEnd || (part_ == Part::kUntilClose && is_orderly) ||
                        (part_ == Part::kStatusLine && line_.empty());
  const bool is_in_chunks = part_ >= Part::kChunkSize && part_ <= Part::kChunkEnd;
  const bool is_in_trailers = part_ == Part::kTrailers;
  part_ = Part::kEnd;
  if (is_whole || is_in_trailers) return 0;
  if (!is_in_chunks) return Fail(kCutShort, kCutShortText);
  return Fail(kBadChunks,
              "Connection was closed before all chunked data was received. Chunked data is incomplete.");
}

}  // namespace tarn
