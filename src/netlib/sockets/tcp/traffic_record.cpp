#include "netlib/sockets/tcp/traffic_record.h"

#include "netlib/base/component/log_stamp.h"
#include "netlib/base/text/hex.h"
#include "netlib/sockets/tcp/tcp_client.h"

namespace tarn {

namespace {

constexpr unsigned kDumpsTraffic = 1;  // of LogDebugOption

// Line breaks other than CR LF have to be written as numbers.
bool HasLoneLineBreak(std::string_view data) {
  for (size_t i = 0; i < data.size(); ++i) {
    if (data[i] == '\r' && (i + 1 == data.size() || data[i + 1] != '\n')) return true;
    if (data[i] == '\n' && (i == 0 || data[i - 1] != '\r')) return true;
  }
  return false;
}

std::string Escaped(std::string_view data, bool binary) {
  std::string text;
  text.reserve(data.size() + data.size() / 8);
  for (char c : data) {
    auto byte = static_cast<uint8_t>(c);
    bool is_line_break = c == '\r' || c == '\n';
    if (byte >= 32 && byte <= 122) {
      if (std::string_view("\"$[\\]").find(c) != std::string_view::npos) text += '\\';
      text += c;
    } else if (is_line_break && !binary) {
      text += c;
    } else {
      text += '\\';
      for (int shift = 6; shift >= 0; shift -= 3) text += static_cast<char>('0' + ((byte >> shift) & 7));
    }
  }
  return text;
}

}  // namespace

std::string MaskedText(ByteView data, const std::vector<ByteView>& secrets) {
  std::string text(data.begin(), data.end());
  for (ByteView secret : secrets)
    for (size_t i = 0; i < data.size(); ++i)
      if (&data[i] >= secret.data() && &data[i] < secret.data() + secret.size()) text[i] = '*';
  return text;
}

int TrafficRecord::Open() {
  client_.record_text_.clear();
  Close();
  if (client_.record_file_name_.empty()) return 0;
  return file_.Create(client_.record_file_name_.c_str(), 0) ? SocketResult::kRecordFileFailed : 0;
}

void TrafficRecord::Close() {
  if (file_.IsOpen()) file_.Close();
}

int TrafficRecord::Add(Direction direction, ByteView data, const std::vector<ByteView>& secrets) {
  bool dumps = (client_.LogDebugOption() & kDumpsTraffic) != 0 && client_.WritesLogFile();
  bool records = file_.IsOpen() || client_.records_to_text_;
  if (!dumps && !records) return 0;
  std::string text = MaskedText(data, secrets);
  if (dumps) (void)Dump(direction, text);
  if (!records) return 0;
  bool binary = HasLoneLineBreak(text);
  std::string entry = direction == Direction::kSent ? "\r\nexpect -exact \""
                      : binary                      ? "\r\nsend -binary \""
                                                    : "\r\nsend -nonewline \"";
  return Write(entry + Escaped(text, binary) + "\"\r\n");
}

int TrafficRecord::Write(std::string_view text) {
  if (file_.IsOpen() && file_.Write(text.data(), static_cast<int>(text.size())) != 0) {
    Close();
    return FileError::kWriteFailed;
  }
  if (client_.records_to_text_) client_.record_text_ += text;
  return 0;
}

int TrafficRecord::Dump(Direction direction, std::string_view data) {
  const char* name = direction == Direction::kReceived ? "RECEIVE" : "SEND";
  int length = static_cast<int>(data.size());
  String entry;
  if (int error = entry.AppendFormatted("------%s------(%d bytes)\r\n", name, length)) return error;
  if (int error = FormatHexDump(entry, data.data(), length, "    ")) return error;
  return WriteDebugLine(client_, entry.View());
}

}  // namespace tarn
