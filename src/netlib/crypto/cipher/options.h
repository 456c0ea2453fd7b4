// The options text of a cipher's setup: "FeedbackSize=8, AESXTSInitialTweak=5".
#pragma once

#include <cstdint>
#include <vector>

#include "netlib/base/text/packed_string_list.h"

namespace tarn::crypto {

struct CipherOption {
  PackedStringList::Entry name;
  PackedStringList::Entry value;

  bool Is(const char* other) const { return name.EqualsIgnoreCase(other); }
  int32_t Int() const;
  int64_t Int64() const;
};

// In their order; a later one overrides an earlier one. What is not a name and a value is left out.
[[nodiscard]] int SplitCipherOptions(const char* text, std::vector<CipherOption>& options);

}  // namespace tarn::crypto
