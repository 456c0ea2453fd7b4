#include "netlib/formats/xml/input.h"

#include <algorithm>

#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/text_helpers.h"

namespace tarn::formats {

namespace {

constexpr const char* kNames[] = {"ASCII", "UTF-8", "UTF-16LE", "UTF-16BE", "UTF-32LE", "UTF-32BE"};

constexpr uint32_t kByteOrderMark = 0xFEFF, kSwappedMark = 0xFFFE;

constexpr bool IsContinuation(char c) {
  return (c & 0xC0) == 0x80;
}
constexpr bool IsLead(char c) {
  return (c & 0xC0) == 0xC0;
}

// How many bytes a sequence has, by its first one.
constexpr size_t SequenceLength(char lead) {
  uint8_t byte = lead;
  return byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : 2;
}

constexpr bool IsHighSurrogate(uint32_t unit) {
  return (unit & 0xFFFFFC00) == 0xD800;
}
constexpr bool IsLowSurrogate(uint32_t unit) {
  return (unit & 0xFFFFFC00) == 0xDC00;
}

}  // namespace

void XmlInput::Reset() {
  text_.clear();
  dropped_ = position = 0;
  encoding_ = kAscii;
  partial_.clear();
  high_surrogate_ = 0;
}

void XmlInput::SetEncoding(std::string_view name) {
  bool keeps_order = (EqualsIgnoreCase(name, "UTF-16") && IsUtf16()) ||
                     (EqualsIgnoreCase(name, "UTF-32") && encoding_ >= kUtf32Little);
  if (keeps_order || EqualsIgnoreCase(name, kNames[encoding_])) return;
  text_ += partial_;
  partial_.clear();
  encoding_ = kAscii;
  for (int encoding = kUtf8; encoding <= kUtf32Big; ++encoding)
    if (EqualsIgnoreCase(name, kNames[encoding])) encoding_ = static_cast<EncodingForm>(encoding);
}

const char* XmlInput::Encoding() const {
  return kNames[encoding_];
}

// Moving what is kept costs as much as it is long, so that it is done only when as much goes.
void XmlInput::DropBefore(size_t at) {
  size_t unneeded = at - dropped_;
  if (unneeded < text_.size() - unneeded) return;
  text_.erase(0, unneeded);
  dropped_ = at;
}

void XmlInput::Append(std::string_view bytes) {
  if (encoding_ == kUtf8) return AppendUtf8(bytes);
  if (encoding_ == kAscii) {
    text_ += bytes;
    return;
  }
  const size_t unit_length = encoding_ >= kUtf32Little ? 4 : 2;
  for (char c : bytes) {
    partial_ += c;
    if (partial_.size() < unit_length) continue;
    AppendUnit();
    partial_.clear();
  }
}

// A sequence that breaks off passes as it is, and the byte behind it counts for itself.
void XmlInput::AppendUtf8(std::string_view bytes) {
  while (!bytes.empty()) {
    if (partial_.empty()) {
      size_t ascii = std::find_if(bytes.begin(), bytes.end(), IsLead) - bytes.begin();
      text_ += bytes.substr(0, ascii);
      bytes.remove_prefix(ascii);
      if (bytes.empty()) return;
    } else if (!IsContinuation(bytes[0])) {
      text_ += partial_;
      partial_.clear();
      continue;
    }
    partial_ += bytes[0];
    bytes.remove_prefix(1);
    if (partial_.size() < SequenceLength(partial_[0])) continue;
    uint32_t character = partial_[0] & (0x7F >> partial_.size());
    for (size_t i = 1; i < partial_.size(); ++i) character = character << 6 | (partial_[i] & 0x3F);
    AppendReference(character);
    partial_.clear();
  }
}

void XmlInput::AppendUnit() {
  const char* bytes = partial_.data();
  uint32_t unit = 0;
  switch (encoding_) {
    case kUtf16Little:
      unit = LoadLittle<uint16_t>(bytes);
      break;
    case kUtf16Big:
      unit = LoadBig<uint16_t>(bytes);
      break;
    case kUtf32Little:
      unit = LoadLittle<uint32_t>(bytes);
      break;
    default:
      unit = LoadBig<uint32_t>(bytes);
  }
  if (End() == 0 && IsUtf16() && (unit == kByteOrderMark || unit == kSwappedMark)) {
    if (unit == kSwappedMark) encoding_ = encoding_ == kUtf16Little ? kUtf16Big : kUtf16Little;
    return;
  }
  if (high_surrogate_ != 0 && IsLowSurrogate(unit))
    unit = 0x10000 + ((high_surrogate_ & 0x3FF) << 10) + (unit & 0x3FF);
  else if (high_surrogate_ != 0)
    AppendReference(high_surrogate_);
  high_surrogate_ = IsUtf16() && IsHighSurrogate(unit) ? unit : 0;
  if (high_surrogate_ != 0) return;
  if (unit < 0x80)
    text_ += static_cast<char>(unit);
  else
    AppendReference(unit);
}

void XmlInput::AppendReference(uint32_t character) {
  text_.append("&#").append(std::to_string(character)) += ';';
}

}  // namespace tarn::formats
