// What the messages of a handshake are called in texts.
#pragma once

#include <string>

namespace tarn::tls {

// "ServerHello"; the number for an unknown one.
std::string TlsMessageName(int type);
// As the log of packets has it: "Server Hello", "Unknown (3)".
std::string TlsMessageLogName(int type);

}  // namespace tarn::tls
