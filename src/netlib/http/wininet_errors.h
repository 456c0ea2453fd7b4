// What the platform's internet library means by its error numbers.
#pragma once

#include <string>

namespace tarn {

struct WinInetError {
  enum : int { kClientCertificateNeeded = 12044, kUnknownAuthority = 12045 };
};

std::string WinInetErrorText(int code);

}  // namespace tarn
