#include "netlib/base/files/trace_file.h"

#include "platform/text/text.h"

namespace tarn {

int TraceFile::SetFileName(const char* name) {
  std::lock_guard lock(mutex_);
  if (file_.IsOpen()) platform::CloseHandle(&file_);
  if (int error = name_.AssignSz(name)) return error;
  return Open();
}

int TraceFile::SetEnabled(bool enabled) {
  std::lock_guard lock(mutex_);
  enabled_ = enabled;
  return Open();
}

int TraceFile::Write(std::string_view text) {
  std::lock_guard lock(mutex_);
  return enabled_ && file_.IsOpen() ? platform::WriteFile(file_, text.data(), text.size()) : 0;
}

int TraceFile::Open() {
  if (!enabled_ || name_.IsEmpty() || file_.IsOpen()) return 0;
  String wide;
  if (int error = wide.AssignUtf16FromCodePage(name_.Data(), platform::CodePage::kSystem)) return error;
  return platform::CreateFile(
      wide.Utf16(),
      {.access = platform::FileAccess::kWrite, .disposition = platform::Disposition::kCreateAlways}, &file_);
}

}  // namespace tarn
