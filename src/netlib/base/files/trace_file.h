// A file that a trace is written to. It is made, or emptied, when it is switched on and has a name; from then on
// others can read along. Any thread may call.
#pragma once

#include <mutex>
#include <string_view>

#include "netlib/base/text/string.h"
#include "platform/files/files.h"

namespace tarn {

class TraceFile {
 public:
  [[nodiscard]] int SetFileName(const char* name);  // a new file from here on, none for a null or empty name
  [[nodiscard]] int SetEnabled(bool enabled);
  [[nodiscard]] int Write(std::string_view text);  // nothing happens while it is off or has no name

 private:
  int Open();

  std::mutex mutex_;  // guards all below
  String name_;
  platform::File file_;
  bool enabled_ = false;
};

}  // namespace tarn
