#include "netlib/base/encoding/japanese.h"

#include <cstdint>

namespace tarn {

namespace {

constexpr uint8_t kEscape = 0x1B;

struct SjisPair {
  uint8_t lead;
  uint8_t trail;
};

constexpr uint8_t kFirstKana = 0xA1, kLastKana = 0xDF;
constexpr uint8_t kVoicedMark = 0xDE, kSemiVoicedMark = 0xDF;

// The full-width characters of the half-width bytes 0xA1 to 0xDF (JIS X 0208).
constexpr SjisPair kFullwidthKana[] = {
    {0x81, 0x42}, {0x81, 0x75}, {0x81, 0x76}, {0x81, 0x41}, {0x81, 0x45}, {0x83, 0x92}, {0x83, 0x40},
    {0x83, 0x42}, {0x83, 0x44}, {0x83, 0x46}, {0x83, 0x48}, {0x83, 0x83}, {0x83, 0x85}, {0x83, 0x87},
    {0x83, 0x62}, {0x81, 0x5B}, {0x83, 0x41}, {0x83, 0x43}, {0x83, 0x45}, {0x83, 0x47}, {0x83, 0x49},
    {0x83, 0x4A}, {0x83, 0x4C}, {0x83, 0x4E}, {0x83, 0x50}, {0x83, 0x52}, {0x83, 0x54}, {0x83, 0x56},
    {0x83, 0x58}, {0x83, 0x5A}, {0x83, 0x5C}, {0x83, 0x5E}, {0x83, 0x60}, {0x83, 0x63}, {0x83, 0x65},
    {0x83, 0x67}, {0x83, 0x69}, {0x83, 0x6A}, {0x83, 0x6B}, {0x83, 0x6C}, {0x83, 0x6D}, {0x83, 0x6E},
    {0x83, 0x71}, {0x83, 0x74}, {0x83, 0x77}, {0x83, 0x7A}, {0x83, 0x7D}, {0x83, 0x7E}, {0x83, 0x80},
    {0x83, 0x81}, {0x83, 0x82}, {0x83, 0x84}, {0x83, 0x86}, {0x83, 0x88}, {0x83, 0x89}, {0x83, 0x8A},
    {0x83, 0x8B}, {0x83, 0x8C}, {0x83, 0x8D}, {0x83, 0x8F}, {0x83, 0x93}, {0x81, 0x4A}, {0x81, 0x4B},
};
static_assert(sizeof kFullwidthKana / sizeof kFullwidthKana[0] == kLastKana - kFirstKana + 1);

bool IsLead(uint8_t byte) {
  return (byte >= 0x81 && byte <= 0x9F) || (byte >= 0xE0 && byte <= 0xEF);
}

bool IsTrail(uint8_t byte) {
  return byte >= 0x40 && byte <= 0xFC;
}

bool IsKana(uint8_t byte) {
  return byte >= kFirstKana && byte <= kLastKana;
}

// The full-width form of a kana; *combined tells that the mark behind it has become a part of it.
SjisPair HalfwidthKanaToFullwidth(uint8_t kana, uint8_t next, bool* combined) {
  constexpr uint8_t kU = 0xB3, kKa = 0xB6, kTo = 0xC4, kHa = 0xCA, kHo = 0xCE;
  SjisPair pair = kFullwidthKana[kana - kFirstKana];
  bool takes_both = kana >= kHa && kana <= kHo;
  *combined = true;
  if (next == kVoicedMark && kana == kU) return {0x83, 0x94};
  if (next == kVoicedMark && (takes_both || (kana >= kKa && kana <= kTo)))
    return {pair.lead, static_cast<uint8_t>(pair.trail + 1)};
  if (next == kSemiVoicedMark && takes_both) return {pair.lead, static_cast<uint8_t>(pair.trail + 2)};
  *combined = false;
  return pair;
}

// Appends ISO-2022-JP text and keeps track of its two modes.
class JisWriter {
 public:
  explicit JisWriter(ByteString& out) : out_(out) {}

  [[nodiscard]] int PutKanji(SjisPair pair) {
    if (int error = Switch(true)) return error;
    int low_half = pair.trail < 0x9F;
    int first = (pair.lead - (pair.lead < 0xA0 ? 0x70 : 0xB0)) * 2 - low_half;
    int second = pair.trail - (low_half ? (pair.trail > 0x7F ? 0x20 : 0x1F) : 0x7E);
    char bytes[] = {static_cast<char>(first), static_cast<char>(second)};
    return out_.AppendBytes(bytes, 2);
  }

  [[nodiscard]] int PutPlain(uint8_t byte) {
    if (int error = Switch(false)) return error;
    return out_.AppendBytes(&byte, 1);
  }

  [[nodiscard]] int Switch(bool kanji) {
    if (kanji == in_kanji_) return 0;
    in_kanji_ = kanji;
    return out_.Append(kanji ? "\x1B$B" : "\x1B(B");
  }

 private:
  ByteString& out_;
  bool in_kanji_ = false;
};

SjisPair PairFromJis(uint8_t first, uint8_t second) {
  int lead = ((first + 1) >> 1) + (first < 0x5F ? 0x70 : 0xB0);
  int trail = second + (first % 2 ? (second < 0x60 ? 0x1F : 0x20) : 0x7E);
  return {static_cast<uint8_t>(lead), static_cast<uint8_t>(trail)};
}

}  // namespace

int SjisToJis(ByteString& out, const char* sjis_text) {
  JisWriter writer(out);
  const uint8_t* next = reinterpret_cast<const uint8_t*>(sjis_text);
  while (*next != 0) {
    uint8_t byte = *next++;
    int error = 0;
    if (IsLead(byte)) {
      if (*next == 0) break;
      uint8_t trail = *next++;
      error = IsTrail(trail) ? writer.PutKanji({byte, trail}) : writer.PutPlain(byte);
      if (!error && !IsTrail(trail)) error = writer.PutPlain(trail);
    } else if (IsKana(byte)) {
      bool combined = false;
      error = writer.PutKanji(HalfwidthKanaToFullwidth(byte, *next, &combined));
      if (combined) ++next;
    } else {
      error = writer.PutPlain(byte);
    }
    if (error) return error;
  }
  return writer.Switch(false);
}

int JisToSjis(ByteString& out, const char* jis_text) {
  constexpr uint8_t kFirstGraphic = 0x21;
  bool in_kanji = false;
  const uint8_t* next = reinterpret_cast<const uint8_t*>(jis_text);
  while (*next != 0) {
    uint8_t byte = *next++;
    if (byte == kEscape) {
      uint8_t kind = *next ? *next++ : 0;
      if ((kind == '$' || kind == '(') && *next != 0) ++next;
      in_kanji = kind == '$' || kind == 'K';
      continue;
    }
    if (byte == '\r' || byte == '\n') in_kanji = false;
    int error = 0;
    if (!in_kanji) {
      error = out.AppendBytes(&byte, 1);
    } else if (*next >= kFirstGraphic) {
      SjisPair pair = PairFromJis(byte, *next++);
      error = out.AppendBytes(&pair, 2);
    }
    if (error) return error;
  }
  return 0;
}

}  // namespace tarn
