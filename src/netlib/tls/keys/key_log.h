// The file with which a capture of the connection can be decrypted (SSLKeyLogFile).
#pragma once

#include "netlib/base/bytes/byte_view.h"

namespace tarn::tls {

// Appends a line, to a file that only its owner may read when it is new. 4 when it can't be opened, 8 when its end isn't
// found, 7 when writing fails.
int WriteKeyLogLine(const char* file, const char* label, ByteView client_random, ByteView secret);

}  // namespace tarn::tls
