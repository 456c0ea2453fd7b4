// The carry-less range coder of PPMd variant I. Both directions answer the model's two questions alike: the one that
// packs knows the next symbol and writes the answer, the one that unpacks reads it.
//
//   Matches   whether the next symbol is the one that a context with a single symbol expects
//   Choose    which of some candidates it is; their number when it is none of them
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace tarn::nfs {

constexpr int kEndOfPath = -1;  // the symbol that no context holds

struct Candidate {
  uint8_t symbol;
  uint8_t frequency;
};

class RangeInterval {
 protected:
  static constexpr int kEstimateBits = 14;

  void Narrow(uint32_t start, uint32_t size) {  // range_ is one unit already
    low_ += start * range_;
    range_ *= size;
  }
  bool HasSettledByte() {
    constexpr uint32_t kTop = 1u << 24, kBottom = 1u << 15;
    if ((low_ ^ (low_ + range_)) < kTop) return true;
    if (range_ >= kBottom) return false;
    range_ = -low_ & (kBottom - 1);
    return true;
  }
  void DropByte() {
    low_ <<= 8;
    range_ <<= 8;
  }

  uint32_t low_ = 0;
  uint32_t range_ = 0xFFFFFFFF;
};

class RangeEncoder : RangeInterval {
 public:
  explicit RangeEncoder(std::string* out) : out_(*out) {}

  void SetNext(int symbol) { symbol_ = symbol; }
  bool IsLost() const { return false; }

  bool Matches(uint8_t expected, uint16_t estimate) {
    range_ >>= kEstimateBits;
    bool matches = expected == symbol_;
    if (matches)
      Narrow(0, estimate);
    else
      Narrow(estimate, (1u << kEstimateBits) - estimate);
    Normalize();
    return matches;
  }

  size_t Choose(std::span<const Candidate> candidates, uint32_t sum, uint32_t escape) {
    uint32_t start = 0;
    size_t i = 0;
    for (; i < candidates.size() && candidates[i].symbol != symbol_; ++i) start += candidates[i].frequency;
    range_ /= sum + escape;
    Narrow(start, i < candidates.size() ? candidates[i].frequency : escape);
    Normalize();
    return i;
  }

  void Finish() {
    for (int i = 0; i < 4; ++i) PutByte();
  }

 private:
  void PutByte() {
    out_.push_back(static_cast<char>(low_ >> 24));
    DropByte();
  }
  void Normalize() {
    while (HasSettledByte()) PutByte();
  }

  std::string& out_;
  int symbol_ = kEndOfPath;
};

class RangeDecoder : RangeInterval {
 public:
  explicit RangeDecoder(std::string_view in) : in_(in) {
    for (int i = 0; i < 4; ++i) TakeByte();
  }

  // The bytes have ended, or are not a coder's: what comes now means nothing.
  bool IsLost() const { return is_lost_; }

  bool Matches(uint8_t, uint16_t estimate) {
    range_ >>= kEstimateBits;
    bool matches = Count() < estimate;
    if (matches)
      Take(0, estimate);
    else
      Take(estimate, (1u << kEstimateBits) - estimate);
    return matches;
  }

  size_t Choose(std::span<const Candidate> candidates, uint32_t sum, uint32_t escape) {
    range_ /= sum + escape;
    uint32_t count = Count(), start = 0;
    if (count >= sum + escape) is_lost_ = true;
    size_t i = 0;
    for (; i < candidates.size() && count >= start + candidates[i].frequency; ++i)
      start += candidates[i].frequency;
    Take(start, i < candidates.size() ? candidates[i].frequency : escape);
    return i;
  }

 private:
  uint32_t Count() {
    if (range_ != 0) return code_ / range_;
    is_lost_ = true;
    return 0;
  }
  void Take(uint32_t start, uint32_t size) {
    code_ -= start * range_;
    Narrow(start, size);
    while (!is_lost_ && HasSettledByte()) {
      DropByte();
      TakeByte();
    }
  }
  void TakeByte() {
    if (in_.empty()) {
      is_lost_ = true;
      return;
    }
    code_ = code_ << 8 | static_cast<uint8_t>(in_.front());
    in_.remove_prefix(1);
  }

  std::string_view in_;
  uint32_t code_ = 0;
  bool is_lost_ = false;
};

}  // namespace tarn::nfs
