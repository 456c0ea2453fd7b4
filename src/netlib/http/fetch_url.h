// One request over HTTP, for what a certificate says about itself.
#pragma once

#include "netlib/base/text/string.h"

namespace tarn {

// A GET, or with a body a POST of it; the content type may be null. 0 and the answer's body, at most 256 MiB; or an error
// (HttpError, SocketResult, platform::SocketError). After 10 seconds it ends, whatever the server does. Redirections and
// the system's proxy are followed.
[[nodiscard]] int HttpFetchUrl(const char* url, const char* content_type, ByteView body, ByteString& answer);

}  // namespace tarn
