#include "netlib/base/component/log_stamp.h"

#include "netlib/base/component/component_base.h"
#include "netlib/base/files/local_file.h"
#include "platform/clock/times.h"

namespace tarn {

int FormatLogTimestamp(int64_t number, ByteString& out, bool local_time) {
  platform::SystemTime now = local_time ? platform::GetLocalTime() : platform::GetSystemTime();
  return out.Format("[%lld][%04d/%02d/%02d %02d:%02d:%02d] ", number, now.year, now.month, now.day, now.hour,
                    now.minute, now.second);
}

int WriteDebugLine(const ComponentBase& component, std::string_view text) {
  if (!component.WritesLogFile()) return 0;
  String entry;
  if (int error = FormatLogTimestamp(reinterpret_cast<intptr_t>(&component), entry, true)) return error;
  if (int error = entry.Append(text)) return error;
  if (int error = entry.Append("\r\n")) return error;
  LocalFile log;
  if (int error = log.OpenForWrite(component.LogDebugFile())) return error;
  return log.Write(entry.Data(), entry.Length());
}

}  // namespace tarn
