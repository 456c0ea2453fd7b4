// The file with which a capture of the connection can be decrypted (SSLKeyLogFile).
#pragma once

#include "netlib/base/bytes/byte_view.h"

namespace tarn::tls {

// Appends a line, to a file that only its owner may read when it is new. A FileError: kCreateFailed, kSeekFailed or
// kWriteFailed. Any thread may call.
int WriteKeyLogLine(const char* file, const char* label, ByteView client_random, ByteView secret);

}  // namespace tarn::tls
