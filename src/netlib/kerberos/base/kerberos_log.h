// Who the parts of a Kerberos client tell what happens. Why something failed is the last error of their owner, a component.
#pragma once

#include <string>

#include "netlib/base/bytes/byte_view.h"

namespace tarn {

class KerberosLog {
 public:
  // The categories are "Info", "Verbose" and "Debug".
  virtual int LogLine(int level, const std::string& text, const char* category) = 0;

  enum Direction { kSent = 0, kReceived = 1 };
  virtual int LogTraffic(Direction direction, const char* label, ByteView message) = 0;

 protected:
  ~KerberosLog() = default;
};

}  // namespace tarn
