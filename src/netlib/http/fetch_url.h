// One request over HTTP, for what a certificate says about itself. It waits for the answer, 10 seconds at most.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

// A GET, or with a body a POST of it; the content type may be null. 0 and the answer's body, else a SocketError or a
// HttpError. Only "http:" addresses, and no redirections.
[[nodiscard]] int HttpFetchUrl(const char* url, const char* content_type, ByteView body, ByteString& answer);

struct HttpError {
  enum : int {
    kBadUrl = 701,
    kBadAnswer = 702,  // no answer of HTTP, one that was cut short, or more than 256 MiB
    kRefused = 703,    // any status but 200
  };
};

}  // namespace tarn
