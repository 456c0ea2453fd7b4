#include "drvsuplib/misc/log.h"

#include <cstdarg>

#include "drvsuplib/misc/event_log_switch.h"
#include "platform/errors.h"
#include "platform/system/process.h"
#include "platform/text/format.h"

namespace tarn {

namespace {

constexpr const char* kSource = "TARN";
constexpr const char* kBuildDate = __DATE__;

class KeepLastError {
 public:
  ~KeepLastError() { platform::SetLastError(error_); }
  int Error() const { return error_; }

 private:
  const int error_ = platform::GetLastError();
};

std::string FileName(const std::string& path) {
  return path.substr(path.find_last_of("/\\") + 1);
}

void Append(std::vector<uint8_t>* data, uint32_t number) {
  for (int shift = 0; shift < 32; shift += 8) data->push_back(static_cast<uint8_t>(number >> shift));
}

void Append(std::vector<uint8_t>* data, const std::string& text) {
  data->insert(data->end(), text.c_str(), text.c_str() + text.size() + 1);
}

}  // namespace

std::string DsLogFormat(const char* format, ...) {
  KeepLastError keep;
  if (!EvtLogIsEnabled()) return {};
  char text[platform::kFormatCapacity];
  va_list arguments;
  va_start(arguments, format);
  platform::FormatText(text, format, arguments);
  va_end(arguments);
  return text;
}

void DsLogWrite(platform::EventType type, const std::string& message, const char* file, int line) {
  KeepLastError keep;
  if (!EvtLogIsEnabled()) return;
  platform::EventLogEntry entry = {kSource, type, message, {}};
  Append(&entry.data, static_cast<uint32_t>(line));
  Append(&entry.data, platform::GetCurrentProcessId());
  Append(&entry.data, kBuildDate);
  Append(&entry.data, FileName(file));
  Append(&entry.data, FileName(platform::ExecutablePath()));
  platform::ReportEvent(entry);
}

void DsLogError(int error, const char* file, int line) {
  DsLogWrite(platform::EventType::kError, DsLogFormat("%d", error), file, line);
}

void DsLogCallFailure(const char* callee, int error, const std::string& extra, const char* caller,
                      const char* file, int line) {
  KeepLastError keep;
  if (error == kLastError) error = keep.Error();
  std::string message =
      extra.empty() ? DsLogFormat("Function %s, called from %s, returned error %d", callee, caller, error)
                    : DsLogFormat("Function %s, called from %s, returned error %d (%s)", callee, caller,
                                  error, extra.c_str());
  DsLogWrite(platform::EventType::kError, message, file, line);
}

}  // namespace tarn
