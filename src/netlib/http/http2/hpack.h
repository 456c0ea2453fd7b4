// HPACK: the header fields of HTTP/2, compressed (RFC 7541). Each direction of a connection has a table of the last fields,
// which both sides keep in step; so every block has to be decoded, also one that nobody wants.
//
//   HpackTable sent, received;
//   HpackEncodeHeaders(headers, "authorization, cookie", sent, &block);
//   if (HpackDecodeHeaders(block, received, &room, &headers) != HpackResult::kGood) …
#pragma once

#include <deque>
#include <string>
#include <string_view>
#include <vector>

#include "netlib/formats/http/response.h"

namespace tarn {

class HpackTable {
 public:
  static constexpr int kUsualLimit = 4096;

  struct Field {
    std::string_view name;
    std::string_view value;
  };

  // The indices begin with 1: first the fields that every table has, then the others, newest first.
  bool Has(uint32_t index) const;
  Field Get(uint32_t index) const;                                          // index 0 is an empty field
  uint32_t FindExact(std::string_view name, std::string_view value) const;  // 0: none
  uint32_t FindName(std::string_view name) const;

  void Insert(const HeaderPair& field);
  int Size() const { return size_; }  // as RFC 7541, 4.1 counts
  int Limit() const { return limit_; }
  // The other side's encoder has said so. A limit for one's own has to be announced: the next block does it.
  void SetLimit(int limit);

  void WriteLimits(std::string* block);

 private:
  void Trim();

  std::deque<HeaderPair> fields_;
  int size_ = 0;
  int limit_ = kUsualLimit;
  int lowest_limit_ = kUsualLimit;  // since the last announcement
  bool has_new_limit_ = false;
};

// Appends a block. What `unindexed` lists, with commas between the names, doesn't enter the table.
void HpackEncodeHeaders(const std::vector<HeaderPair>& headers, std::string_view unindexed, HpackTable& table,
                        std::string* block);

enum class HpackResult { kGood, kBadBlock, kTooLarge };
// Little data can mean many headers: `room` is what they may take, counted as in a table, and what is left of it.
HpackResult HpackDecodeHeaders(std::string_view block, HpackTable& table, size_t* room,
                               std::vector<HeaderPair>* headers);

// The bits of the first byte in front of the prefix are the pattern.
void HpackEncodeInteger(uint32_t value, int prefix_bits, uint8_t pattern, std::string* out);

}  // namespace tarn
