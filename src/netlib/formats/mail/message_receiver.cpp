/*
 * Takes a message line by line through three states: status lines go to the client, header lines
 * to ProcessHeader, body lines to ProcessBodyLine. ExpectMessage has to come before each message,
 * since it clears the texts and counts and leaves the status state. An empty line moves on to the
 * body, and a lone "." leads back to the status state unless keeps_lone_dot is set. What the
 * headers show about the charset decides whether the body is converted. A result other than 0 is
 * passed up to the caller of ProcessLine.
 */
#include "netlib/formats/mail/message_receiver.h"

#include <algorithm>
#include <new>

#include "netlib/base/encoding/japanese.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/formats/mail/japanese_headers.h"
#include "netlib/formats/mail/mail_text.h"

namespace tarn::formats {

namespace {

constexpr std::string_view kLineEnd = "\r\n";

bool IsDecoded(std::string_view name) {
  for (std::string_view decoded : {"Subject", "From", "To", "Cc", "Reply-To"})
    if (EqualsIgnoreCase(name, decoded)) return true;
  return false;
}

bool HasJisWord(std::string_view value) {
  return value.find("=?iso-2022-jp?") != value.npos || value.find("=?ISO-2022-JP?") != value.npos;
}

}  // namespace

void MessageReceiver::ExpectMessage() {
  state_ = State::kHeaders;
  headers_.clear();
  text_.clear();
  header_bytes_ = body_bytes_ = 0;
  decodes_header_ = is_jis_ = false;
}

int MessageReceiver::ProcessLine(std::string_view line, bool line_ended) {
  if (state_ == State::kStatus) return client_.ProcessStatusLine(line);
  if (state_ == State::kBody) return ProcessBodyLine(line, line_ended);
  // The line end counts although `line` comes without it: "Subject: Hi" adds 11 + 2 = 13.
  header_bytes_ += line.size() + (line_ended ? kLineEnd.size() : 0);
  return line.empty() || line == "." ? EndHeaders(line, line_ended) : ProcessHeader(line, line_ended);
}

// A "." among the headers ends them too. It goes on to ProcessBodyLine, so that a message without
// a body can still end.
int MessageReceiver::EndHeaders(std::string_view line, bool line_ended) {
  if (options_.includes_headers) {
    Accumulate("", true);
    if (int error = Write("", true)) return error;
  }
  state_ = State::kBody;
  client_.FireEndOfHeaders();
  return line.empty() ? 0 : ProcessBodyLine(line, line_ended);
}

int MessageReceiver::ProcessHeader(std::string_view line, bool line_ended) {
  if (options_.accumulates_headers) headers_.append(line).append(line_ended ? kLineEnd : "");
  // A line that goes on with the header before it has no name.
  const size_t colon = IsHeaderBlank(line[0]) ? line.npos : line.find(':');
  std::string_view name = colon == line.npos ? std::string_view() : line.substr(0, colon);
  std::string_view value = colon == line.npos ? line : line.substr(colon + 1);
  // For a value of blanks alone the search gives npos, which std::min turns into the full length,
  // leaving an empty value.
  value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
  std::string decoded(value);
  if (options_.is_japanese) {
    is_jis_ = is_jis_ || HasJisWord(value);
    // A folded line keeps the decision made for its header's first line, so a long Subject is
    // decoded to its end.
    if (!IsHeaderBlank(line[0])) decodes_header_ = IsDecoded(name);
    if (decodes_header_) decoded = DecodeJisHeaderWords(value);
  }
  if (options_.includes_headers) {
    Accumulate(line, line_ended);
    if (int error = Write(line, line_ended)) return error;
  }
  client_.FireHeader(name, decoded);
  return client_.FireRawHeader(name, value);
}

int MessageReceiver::ProcessBodyLine(std::string_view line, bool line_ended) {
  if (line == "." && !options_.keeps_lone_dot) {
    state_ = State::kStatus;
    client_.CompleteMessage();
    client_.FireEndOfMessage();
    return 0;
  }
  // Senders double a dot at the start of a line, so "..a" is really ".a".
  if (line.starts_with('.') && line != ".") line.remove_prefix(1);
  String converted;
  if (is_jis_) {
    // `line` then views `converted`, which therefore has to live until the end of the method. The
    // counts, the output and the client see the converted bytes.
    if (int error = JisToSjis(converted, std::string(line).c_str())) return error;
    line = converted.View();
  }
  body_bytes_ += line.size() + (line_ended ? kLineEnd.size() : 0);
  Accumulate(line, line_ended);
  if (int error = Write(line, line_ended)) return error;
  const int64_t expected = client_.ExpectedSize();
  // More bytes than expected stay at 100: 3000 of 2000 would be 150. An unknown size gives 0.
  const int percent =
      expected > 0 ? static_cast<int>(std::min<int64_t>(body_bytes_ * 100 / expected, 100)) : 0;
  client_.FireTransfer(body_bytes_, percent, line, line_ended);
  return 0;
}

// Running out of memory is reported but doesn't stop the message; the line is still written and
// passed to the client.
void MessageReceiver::Accumulate(std::string_view line, bool line_ended) {
  if (!options_.accumulates_body) return;
  try {
    text_.append(line).append(line_ended ? kLineEnd : "");
  } catch (const std::bad_alloc&) {
    client_.FireError(Error::kOutOfMemory, "Out of memory while accumulating body text.");
  }
}

int MessageReceiver::Write(std::string_view line, bool line_ended) {
  if (options_.output.stream == nullptr &&
      (options_.output.file == nullptr || !options_.output.file->IsOpen()))
    return 0;
  const std::string bytes = std::string(line).append(line_ended ? kLineEnd : "");
  const int error = options_.output.Write(bytes.data(), static_cast<int>(bytes.size()));
  if (error != 0) client_.FireError(error, "Error writing to LocalFile");
  return error;
}

}  // namespace tarn::formats
