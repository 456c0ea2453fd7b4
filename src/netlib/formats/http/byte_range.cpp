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

// Of a size that isn't told, the end that was asked for counts.
bool ByteRange::IsCut(const ByteRange& asked) const {
  const int64_t end = total == kEndOfFile ? asked.last : std::min(asked.last, total - 1);
  return end != kEndOfFile && last < end;
}

std::optional<ByteRange> ParseAskedRange(std::string_view text, int64_t total) {
  text = TrimSpaces(text);
  const size_t dash = std::min(text.find('-'), text.size());
  if (dash == 0) {
    const std::optional<int64_t> count = ParseNumber(text.substr(1));
    if (!count || total == ByteRange::kEndOfFile) return std::nullopt;
    return ByteRange{.first = std::max<int64_t>(total - *count, 0)};
  }
  const std::optional<int64_t> first = ParseNumber(text.substr(0, dash));
  if (!first || dash == text.size()) return std::nullopt;
  if (text.ends_with('-')) return ByteRange{.first = *first};
  const std::optional<int64_t> last = ParseNumber(text.substr(dash + 1));
  return last && *last >= *first ? std::optional(ByteRange{*first, *last}) : std::nullopt;
}

std::optional<ByteRange> ParseContentRange(std::string_view text) {
  constexpr std::string_view kUnit = "bytes ";
  if (!EqualsIgnoreCase(text.substr(0, kUnit.size()), kUnit)) return std::nullopt;
  text.remove_prefix(kUnit.size());
  const size_t slash = std::min(text.find('/'), text.size());
  std::optional<ByteRange> range = ParseAskedRange(text.substr(0, slash));
  if (!range || range->last == ByteRange::kEndOfFile) return std::nullopt;
  const std::optional<int64_t> total = ParseNumber(TrimSpaces(text.substr(std::min(slash + 1, text.size()))));
  if (total && *total <= range->last) return std::nullopt;  // RFC 9110, 14.4
  range->total = total.value_or(ByteRange::kEndOfFile);
  return range;
}

}  // namespace tarn
