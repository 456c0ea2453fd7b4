/*
 * Cuts a text at its commas and each item at its equals sign; the numbers are parsed when they are
 * asked for.
 */
#include "netlib/crypto/cipher/options.h"

#include "netlib/base/text/numbers.h"

namespace tarn::crypto {

int32_t CipherOption::Int() const {
  return StrToInt(value.Data());
}

int64_t CipherOption::Int64() const {
  return StrToInt64(value.Data());
}

int SplitCipherOptions(const char* text, std::vector<CipherOption>& options) {
  options.clear();
  PackedStringList items;
  PackedStringList parts;
  if (int error = items.Split(text, ",", true)) return error;
  for (const auto& item : items) {
    if (int error = parts.Split(item.Data(), "=", true)) return error;
    // "A=1=2" has three parts and is dropped without an error.
    if (parts.Count() == 2) options.push_back({*parts.begin(), *(parts.begin() + 1)});
  }
  return 0;
}

}  // namespace tarn::crypto
