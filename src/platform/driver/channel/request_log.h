// For tests: the requests that went to the library, in the order in which they were answered. Nothing is kept unless a
// log lives.
#pragma once

#include <mutex>
#include <vector>

#include "platform/driver/channel/request.h"

namespace tarn::platform::driver {

struct LoggedRequest {
  RequestType type;
  int subtype;
  int status;
};

class RequestLog {
 public:
  RequestLog();
  ~RequestLog();
  RequestLog(const RequestLog&) = delete;
  RequestLog& operator=(const RequestLog&) = delete;

  std::vector<LoggedRequest> Take();  // and begins anew

 private:
  friend void LogRequest(const Request& request, int status);

  std::mutex mutex_;  // guards requests_
  std::vector<LoggedRequest> requests_;
};

void LogRequest(const Request& request, int status);

}  // namespace tarn::platform::driver
