// The document as an XmlReader reads it: converted to ASCII, with other characters as "&#233;", and kept only as long
// as it is needed. Positions count from the document's start.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "netlib/formats/xml/characters.h"

namespace tarn::formats {

class XmlInput {
 public:
  void Reset();

  void SetEncoding(std::string_view name);
  const char* Encoding() const;
  bool IsUtf16() const { return encoding_ == kUtf16Little || encoding_ == kUtf16Big; }

  void Append(std::string_view bytes);  // a character may go on in the next piece
  void DropBefore(size_t position);

  size_t position = 0;  // of the next byte
  size_t End() const { return dropped_ + text_.size(); }
  bool IsOver() const { return position == End(); }
  size_t FirstKept() const { return dropped_; }
  char At(size_t at) const { return text_[at - dropped_]; }
  char Take() { return At(position++); }
  std::string_view Range(size_t from, size_t to) const {
    return {text_.data() + (from - dropped_), to - from};
  }

  // Both go on to a byte that stops them; false when the input is over first.
  bool SkipWhile(unsigned classes) {
    return Skip([=, this](char c) { return characters.Is(c, classes); });
  }
  bool SkipUntil(unsigned classes) {
    return Skip([=, this](char c) { return !characters.Is(c, classes); });
  }
  template <typename Condition>
  bool Skip(Condition goes_on) {
    const char *at = text_.data() + (position - dropped_), *end = text_.data() + text_.size();
    while (at != end && goes_on(*at)) ++at;
    position = End() - (end - at);
    return at != end;
  }

  XmlCharacters characters;

 private:
  enum EncodingForm : uint8_t { kAscii, kUtf8, kUtf16Little, kUtf16Big, kUtf32Little, kUtf32Big };

  void AppendUtf8(std::string_view bytes);
  void AppendUnit();
  void AppendReference(uint32_t character);

  std::string text_;
  size_t dropped_ = 0;
  EncodingForm encoding_ = kAscii;
  std::string partial_;  // the bytes of a character that is not complete
  uint32_t high_surrogate_ = 0;
};

}  // namespace tarn::formats
