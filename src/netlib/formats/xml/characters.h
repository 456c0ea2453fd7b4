// What each byte may be in XML. More bytes can be admitted, none taken away.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace tarn::formats {

class XmlCharacters {
 public:
  enum Class : uint8_t {  // a byte may be in several
    kBlank = 1,           // also the form feed
    kNameCharacter = 2,
    kNameStart = 4,
    kEndsText = 8,
    kEndsAttributeName = 16,
    kNumberSign = 32,
    kLeadByte = 64,  // of a Shift-JIS character
  };

  XmlCharacters();
  void Add(std::string_view bytes, Class to);
  void AllowLeadingDigit(bool allow);  // in names
  bool AllowsLeadingDigit() const { return Is('0', kNameStart); }

  bool Is(char c, unsigned classes) const { return classes_[static_cast<uint8_t>(c)] & classes; }
  bool IsBlank(std::string_view text) const;
  bool IsName(std::string_view text) const;  // with a proper start

 private:
  std::array<uint8_t, 256> classes_ = {};
};

}  // namespace tarn::formats
