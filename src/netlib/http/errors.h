// What an HTTP request ends with, besides the codes of the connection (SocketResult, platform::SocketError).
#pragma once

#include "netlib/formats/http/response_reader.h"
#include "netlib/http/http2/errors.h"

namespace tarn {

struct HttpError {
  enum : int {
    kProtocol = Http2Error::kProtocol,
    kBadFrameSize = Http2Error::kBadFrameSize,
    kBusy = 143,
    kFailed = 151,  // a status that isn't a success, or an answer that can't be used
    kBadUrl = 152,
    kBadScheme = 153,  // of the URL, or of the authentication to a proxy
    kProxyFailed = 157,
    kNoHttp2 = 161,
    kStreamReset = Http2Error::kStreamReset,
    kBadChunks = ResponseReader::kBadChunks,
    kCutShort = ResponseReader::kCutShort,
    kBadVersion = 202,
    kFileFailed = 302,
    kTooManyRedirects = 310,
  };
};

}  // namespace tarn
