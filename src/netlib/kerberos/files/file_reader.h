// Reads the big-endian numbers and counted texts of keytabs and credentials caches. Nothing has to be asked after every
// step: once something was missing, all that follows is 0 or empty.
#pragma once

#include <string>
#include <string_view>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"

namespace tarn {

// KRB5CCNAME, KRB5_KTNAME and krb5.conf say in front of a name what it is the name of.
inline std::string_view KrbPathIn(std::string_view name) {
  for (std::string_view kind : {"FILE:", "WRFILE:"})
    if (name.starts_with(kind)) return name.substr(kind.size());
  return name;
}

class KrbFileReader {
 public:
  explicit KrbFileReader(ByteView bytes) : rest_(bytes) {}

  bool IsSound() const { return is_sound_; }
  bool IsAtEnd() const { return rest_.empty(); }
  size_t Left() const { return rest_.size(); }

  ByteView Bytes(size_t count) {
    is_sound_ = is_sound_ && count <= rest_.size();
    if (!is_sound_) return {};
    const ByteView bytes = rest_.first(count);
    rest_ = rest_.subspan(count);
    return bytes;
  }
  template <typename Number>
  Number Get() {
    const ByteView bytes = Bytes(sizeof(Number));
    return is_sound_ ? LoadBig<Number>(bytes.data()) : Number{0};
  }
  // Behind its length, a number of the given type.
  template <typename Length>
  ByteView Counted() {
    return Bytes(Get<Length>());
  }
  template <typename Length>
  std::string CountedText() {
    return std::string(TextOf(Counted<Length>()));
  }

 private:
  ByteView rest_;
  bool is_sound_ = true;
};

}  // namespace tarn
