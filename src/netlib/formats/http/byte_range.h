// Parts of a file, as requests ask for them and answers name them (RFC 9110, 14).
#pragma once

#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>

namespace tarn {

struct ByteRange {
  static constexpr int64_t kEndOfFile = std::numeric_limits<int64_t>::max();

  int64_t first = 0;
  int64_t last = kEndOfFile;
  int64_t total = kEndOfFile;  // the size of the file, which an answer may leave open

  bool operator==(const ByteRange&) const = default;
  int64_t Size() const { return last - first + 1; }
  bool Answers(const ByteRange& asked) const { return first == asked.first && last <= asked.last; }
  // Whether the file has more of what was asked for.
  bool IsCut(const ByteRange& asked) const;
};

// "500-999", "500-", or "-500": where the last bytes begin, only the size tells. Of several parts only the answer says where
// they are.
std::optional<ByteRange> ParseAskedRange(std::string_view text, int64_t total = ByteRange::kEndOfFile);
// "bytes 500-999/1234", the value of Content-Range.
std::optional<ByteRange> ParseContentRange(std::string_view text);

}  // namespace tarn
