#include "netlib/formats/http/byte_range.h"

#include <algorithm>
#include <charconv>

#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn {

namespace {

std::optional<int64_t> ParseNumber(std::string_view text) {
  int64_t number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  const bool is_number = error == std::errc() && end == text.data() + text.size() && text[0] != '-';
  return is_number && number != ByteRange::kEndOfFile ? std::optional(number) : std::nullopt;
}

}  // namespace

std::optional<ByteRange> ParseAskedRange(std::string_view text) {
  text = TrimSpaces(text);
  const size_t dash = std::min(text.find('-'), text.size());
  const std::optional<int64_t> first = ParseNumber(text.substr(0, dash));
  if (!first || dash == text.size()) return std::nullopt;
  if (text.ends_with('-')) return ByteRange{.first = *first};
  const std::optional<int64_t> last = ParseNumber(text.substr(dash + 1));
  return last && *last >= *first ? std::optional(ByteRange{*first, *last}) : std::nullopt;
}

std::optional<ByteRange> ParseContentRange(std::string_view text) {
  constexpr std::string_view kUnit = "bytes ";
  if (!EqualsIgnoreCase(text.substr(0, kUnit.size()), kUnit)) return std::nullopt;
  text = text.substr(kUnit.size(), text.find('/') - kUnit.size());
  return text.ends_with('-') ? std::nullopt : ParseAskedRange(text);
}

}  // namespace tarn
