// Text between a code page and UTF-16, under the platform's own function names.
//
//   int units = MultiByteToWideChar(CodePage::kUtf8, name, -1, nullptr, 0);    // measures
//
// A length of -1 means up to the terminator and counts it. A capacity of 0 measures. The result is the
// number of units or bytes, 0 for a failure: the thread's last error then says why (kNoUnicodeTranslation,
// kInsufficientBuffer, kInvalidParameter for an unknown code page). Any thread may call.
#pragma once

namespace tarn::platform {

struct CodePage {
  enum : int {
    kSystem = 0,  // the machine's ANSI code page
    kJapanese = 932,
    kUtf16 = 1200,
    kUtf16BigEndian = 1201,
    kUtf8 = 65001,
  };
};

// What to do instead of failing; may be added up.
struct ConvertOption {
  enum : unsigned {
    kReplaceInvalid = 1,  // broken input becomes U+FFFD, for messages that must not get lost
    kCutToFit = 2,        // to UTF-16 only: what fits the capacity, ending at a whole character
  };
};

int MultiByteToWideChar(int code_page, const char* text, int length, char16_t* out, int capacity,
                        unsigned options = 0);

// A character that the code page lacks becomes "?".
int WideCharToMultiByte(int code_page, const char16_t* text, int length, char* out, int capacity,
                        unsigned options = 0);

// The machine's ANSI code page, which is UTF-8.
int GetACP();

}  // namespace tarn::platform
