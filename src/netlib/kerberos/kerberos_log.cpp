// What the Kerberos clients log.

#include "netlib/base/text/hex.h"
#include "netlib/kerberos/http_kerberos_client.h"

namespace tarn {

int KerberosClient::LogLine(int level, const std::string& text, const char* category) {
  return level <= LogLevel() ? FireLog(level, text, category) : 0;
}

int KerberosClient::LogTraffic(Direction direction, const char* label, ByteView message) {
  constexpr int kDebugLevel = 3;
  const bool is_debug = LogLevel() >= kDebugLevel;
  String description;
  if (int error = description.AssignSz(label)) return error;
  if (log_kerberos_packets_ || is_debug) {
    if (int error = description.Append("\r\n")) return error;
    if (int error = FormatHexDump(description, message.data(), static_cast<int>(message.size()), ""))
      return error;
  }
  const std::string text(description.View());
  if (int error = LogPacket(direction, text)) return error;
  return LogLine(LogLevel(), (direction == kSent ? "Sent " : "Received ") + text,
                 is_debug ? "Debug" : "Info");
}

int HttpKerberosClient::LogLine(int level, const std::string& text, const char*) {
  if (owner_.KerberosLogLevel() >= level) owner_.FireLog(level, ("[Kerberos] " + text).c_str(), "Kerberos");
  return 0;
}

int HttpKerberosClient::LogPacket(Direction direction, const std::string& description) {
  constexpr int kLevel = 3;
  const std::string text =
      "[Kerberos] Direction: " + std::to_string(direction) + ", Description: " + description;
  if (owner_.KerberosLogLevel() >= kLevel) owner_.FireLog(kLevel, text.c_str(), "Kerberos");
  return 0;
}

}  // namespace tarn
