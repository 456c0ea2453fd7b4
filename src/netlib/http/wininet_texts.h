// What the platform's internet library means by its numbers.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

struct WinInetError {
  enum : int { kClientCertificateNeeded = 12044, kUnknownAuthority = 12045 };
};

std::string WinInetErrorText(int code);
// What a request does; null for what is nobody's business.
const char* WinInetStatusText(uint32_t status, const void* detail);

}  // namespace tarn
