// The texts of the storage engines' result codes. They stand here because every component shows them.
#pragma once

#include <string>

namespace tarn {

// Codes -43 to -1 are the container engine's; any other is taken as the system's. Empty when there is no text.
std::string VaultErrorText(int code);

// Codes from 0x48000001 on are the cache's; any other is taken as the system's. Empty when there is no text.
std::string TarnCacheErrorText(int code);

// The system's text for the absolute value of a code; empty for 0 and for a code without a text.
std::string FormatSystemErrorText(int code);

}  // namespace tarn
