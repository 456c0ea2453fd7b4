/*
 * Writes bytes as Base64 between a BEGIN and an END line, and reads such blocks back out of longer
 * text. Both encoders use EncodeBlock. PemParse runs a Reader that uses up its text line by line:
 * it skips to a BEGIN line, gathers headers, then takes body lines until one isn't Base64, which
 * must be the END line. The headers of a block stay one text, which PemHeadersParse splits into
 * names and values.
 */
#include "netlib/asn1/pem.h"

#include <algorithm>

#include "netlib/base/encoding/base64.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn::pki {

namespace {

constexpr int kMostDashes = 5;
constexpr std::string_view kLineBreak = "\r\n";

// Blanks make up for missing dashes: 5 give "-----BEGIN X-----", 4 give "---- BEGIN X ----". The
// dashes must not exceed kMostDashes, or the count of blanks turns negative.
std::string FrameLine(std::string_view word, std::string_view label, int dashes) {
  const std::string run(static_cast<size_t>(dashes), '-'),
      blanks(static_cast<size_t>(kMostDashes - dashes), ' ');
  return run + blanks + std::string(word) + std::string(label) + blanks + run + std::string(kLineBreak);
}

// A blank line passes too, and the Reader relies on that in front of a body and within it.
bool IsBase64Line(std::string_view line) {
  for (int padding = 0; padding < 2 && line.ends_with('='); ++padding) line.remove_suffix(1);
  return std::all_of(line.begin(), line.end(), IsBase64Digit);
}

// A line ends at \r, at \n or at both together; the pair goes as one, so it leaves no blank line
// behind.
std::string_view TakeLine(std::string_view& text) {
  const size_t end = std::min(text.find_first_of(kLineBreak), text.size());
  const std::string_view line = TrimSpaces(text.substr(0, end));
  text.remove_prefix(end);
  if (text.starts_with(kLineBreak)) text.remove_prefix(1);
  if (!text.empty()) text.remove_prefix(1);
  return line;
}

// Takes the dashes off a frame line and passes over its first word; false when it is none.
bool ReadFrameLine(std::string_view line, size_t dashes, std::string_view word, std::string_view* rest) {
  const std::string run(dashes, '-');
  if (line.size() < 2 * dashes || !line.starts_with(run) || !line.ends_with(run)) return false;
  line = TrimSpaces(line.substr(dashes, line.size() - 2 * dashes));
  if (!line.starts_with(word)) return false;
  *rest = line.substr(word.size());
  return true;
}

int EncodeBlock(ByteView data, std::string_view label, const PemForm& form, ByteString& out) {
  std::string begin = FrameLine("BEGIN ", label, form.dashes);
  if (form.headers != nullptr) {
    begin += form.headers;
    // Line breaks at the end of the headers are cut, so that one blank line follows them, by which
    // ReadHeaders knows their end.
    begin.erase(begin.find_last_not_of(kLineBreak) + 1);
    begin += "\r\n\r\n";
  }
  String text;
  const Base64Format lines = {.line_breaks = true, .line_length = form.line_length};
  if (int error = text.Append(begin)) return error;
  if (int error = Base64Encode(text, data.data(), static_cast<int>(data.size()), lines)) return error;
  if (int error = text.Append(kLineBreak)) return error;
  if (int error = text.Append(FrameLine("END ", label, form.dashes))) return error;
  // The output is touched last, so a failure above leaves it as it was, and the data may be a view
  // of it.
  return out.Assign(text.View());
}

class Reader {
 public:
  explicit Reader(std::string_view text) : rest_(text) {}

  // False at the end, and after a fault.
  bool ReadBlock(PemBlock& block) {
    std::string_view line, label;
    if (!FindBegin(&line)) return false;
    // The END line must have the same number of dashes as is counted here.
    const size_t dashes = std::min(line.find_first_not_of('-'), line.size());
    if (dashes > kMostDashes || !ReadFrameLine(line, dashes, "BEGIN ", &label))
      return Fail("Invalid begin: ", line);
    block.label = TrimSpaces(label);

    // PemParse moves the block away and passes it in again, so what is left in it must go.
    block.body.Clear();
    if (!ReadHeaders(block)) return false;
    for (;;) {
      // A text that ends inside a block stops the reading without a fault.
      if (rest_.empty()) return false;
      line = TakeLine(rest_);
      if (!IsBase64Line(line)) break;
      if (block.body.Append(line) != 0) return false;
    }
    if (Base64Decode(block.body, {.strict = true}) != 0)
      return Fail("Failed to Base64 decode body: ", block.label);
    std::string_view end_label;
    if (!ReadFrameLine(line, dashes, "END ", &end_label) || end_label != block.label)
      return Fail("Invalid end: ", block.label);
    return true;
  }

  const std::string& Fault() const { return fault_; }

 private:
  // Of a block's body nothing is told: it may be a key.
  bool Fail(std::string_view what, std::string_view where) {
    fault_ = std::string(what) + std::string(where);
    return false;
  }

  bool FindBegin(std::string_view* line) {
    constexpr std::string_view kSign = "----";
    while (!rest_.empty()) {
      *line = TakeLine(rest_);
      if (line->starts_with(kSign) && line->ends_with(kSign)) return true;
    }
    return false;
  }

  // A blank line ends them, or the first line that could be of the body, which is then taken.
  bool ReadHeaders(PemBlock& block) {
    std::string& headers = block.headers;
    headers.clear();
    // The first line is looked at through a copy, so that ReadBlock still finds it in rest_ when
    // there are no headers.
    std::string_view ahead = rest_;
    std::string_view line = TakeLine(ahead);
    if (IsBase64Line(line)) return true;
    if (line.find(':') == line.npos) return Fail("Invalid PEM line: ", block.label);
    while (!rest_.empty()) {
      line = TakeLine(rest_);
      if (line.empty()) return true;
      // After a backslash a line continues the header even if it looks like Base64. Otherwise the
      // body has begun, and its first line, already taken from rest_, has to be added here.
      if (!headers.ends_with('\\') && IsBase64Line(line)) return block.body.Append(line) == 0;
      if (!headers.empty()) headers += kLineBreak;
      headers += line;
    }
    return false;
  }

  std::string_view rest_;
  std::string fault_;
};

}  // namespace

int PemEncode(ByteView data, std::string_view label, ByteString& out) {
  return EncodeBlock(data, label, {}, out);
}

int PemArmorEncode(ByteView data, std::string_view label, const PemForm& form, ByteString& out) {
  // No data gives an empty output, whereas PemEncode writes a frame even then.
  if (!data.empty()) return EncodeBlock(data, label, form, out);
  out.Clear();
  return 0;
}

int PemParse(std::string_view text, std::vector<PemBlock>& blocks, std::string* fault) {
  blocks.clear();
  Reader reader(text);
  for (PemBlock block; reader.ReadBlock(block);) blocks.push_back(std::move(block));
  if (fault != nullptr) *fault = reader.Fault();
  // Blocks read before a fault are kept and make this 0, so only the fault text tells that reading
  // stopped early.
  return blocks.empty() ? int{Error::kRefused} : 0;
}

std::vector<PemHeader> PemHeadersParse(std::string_view headers) {
  std::vector<PemHeader> list;
  while (!headers.empty()) {
    const size_t colon = headers.find(':');
    if (colon == headers.npos) break;
    PemHeader& header = list.emplace_back();
    header.name = headers.substr(0, colon);
    headers.remove_prefix(colon + 1);
    headers.remove_prefix(std::min(headers.find_first_not_of(' '), headers.size()));
    for (bool continues = true; continues;) {
      // Lines that end in a backslash are joined without it: "ab\" and "cd" give "abcd". Only \r\n
      // counts as a break, the one ReadHeaders puts between lines.
      std::string_view line = headers.substr(0, headers.find(kLineBreak));
      headers.remove_prefix(std::min(line.size() + kLineBreak.size(), headers.size()));
      continues = line.ends_with('\\') && !headers.empty();
      if (continues) line.remove_suffix(1);
      header.value += line;
    }
  }
  return list;
}

}  // namespace tarn::pki
