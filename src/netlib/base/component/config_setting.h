// One text given to `Config`, taken apart: "Name=value" sets, "Name" asks, "Name[3]=value" has an index. The value
// may stand in double quotes, which keeps its outer blanks.
#pragma once

#include <string_view>

#include "netlib/base/text/string.h"

namespace tarn {

struct ConfigSetting {
  String name;
  String value;
  String index_text;
  int index = -1;
  bool is_query = false;

  // With `unescape`, "\r", "\n", "\t" and "\" before any other character are read in a quoted value.
  [[nodiscard]] int Parse(const char* text, bool unescape);

  bool Is(std::string_view setting_name) const;  // ignoring case
  bool GetBool() const;                          // TRUE, yes and 1, in any case; all else is false
  int GetInt() const;                            // also TRUE, yes, FALSE, no and 0x...
  int64_t GetInt64() const;                      // also 0x...
  // The value in UTF-16, made when first asked for; null when it is not valid in the code page.
  const char16_t* GetValueUtf16(int code_page);

 private:
  String value_utf16_;
};

}  // namespace tarn
