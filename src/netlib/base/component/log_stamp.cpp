#include "netlib/base/component/log_stamp.h"

#include "platform/files/times.h"

namespace tarn {

int FormatLogTimestamp(int64_t number, ByteString& out, bool local_time) {
  platform::SystemTime now = local_time ? platform::GetLocalTime() : platform::GetSystemTime();
  return out.Format("[%lld][%04d/%02d/%02d %02d:%02d:%02d] ", number, now.year, now.month, now.day, now.hour,
                    now.minute, now.second);
}

}  // namespace tarn
