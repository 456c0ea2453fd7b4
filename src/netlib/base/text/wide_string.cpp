#include "netlib/base/text/wide_string.h"

#include <algorithm>

#include "netlib/base/errors.h"
#include "platform/system/guid.h"
#include "platform/text/text.h"

namespace tarn {

namespace {

constexpr char16_t kSeparator = u'\\';

std::u16string_view ViewOf(const char16_t* text, int count = -1) {
  if (text == nullptr) return {};
  return count < 0 ? std::u16string_view(text) : std::u16string_view(text, count);
}

}  // namespace

WideString& WideString::operator=(const WideString& other) {
  if (this == &other) return *this;
  owned_ = other.View();
  borrowed_ = nullptr;
  return *this;
}

void WideString::Assign(const char16_t* text, bool copy) {
  if (copy || text == nullptr || *text == 0) {
    owned_ = std::u16string(ViewOf(text));  // by way of a copy: the text may be a part of this one
    borrowed_ = nullptr;
  } else {
    borrowed_ = text;
    borrowed_length_ = -1;
  }
}

void WideString::AssignN(int count, const char16_t* text) {
  owned_ = std::u16string(ViewOf(text, count));
  borrowed_ = nullptr;
}

int WideString::FromNarrow(const char* text) {
  std::u16string wide;
  if (text != nullptr && *text != 0) {
    int units = platform::MultiByteToWideChar(platform::CodePage::kSystem, text, -1, nullptr, 0);
    if (units == 0) return Error::kConversionFailed;
    wide.resize(units);
    platform::MultiByteToWideChar(platform::CodePage::kSystem, text, -1, wide.data(), units);
    wide.pop_back();
  }
  owned_ = std::move(wide);
  borrowed_ = nullptr;
  return 0;
}

std::u16string_view WideString::View() const {
  if (borrowed_ == nullptr) return owned_;
  if (borrowed_length_ < 0)
    borrowed_length_ = static_cast<int>(std::char_traits<char16_t>::length(borrowed_));
  return {borrowed_, static_cast<size_t>(borrowed_length_)};
}

const char16_t* WideString::CharsFrom(int position) const {
  return position < 0 || position > Length() ? nullptr : Text() + position;
}

std::u16string& WideString::Owned() {
  if (borrowed_ != nullptr) {
    owned_ = View();
    borrowed_ = nullptr;
  }
  return owned_;
}

void WideString::Concat3(const char16_t* a, int a_count, const char16_t* b, int b_count, const char16_t* c,
                         int c_count) {
  std::u16string joined(View());
  joined.append(ViewOf(a, a_count)).append(ViewOf(b, b_count)).append(ViewOf(c, c_count));
  owned_ = std::move(joined);
  borrowed_ = nullptr;
}

void WideString::AppendStrings(const WideString* a, const WideString* b, const WideString* c) {
  auto text = [](const WideString* string) { return string ? string->Text() : nullptr; };
  auto length = [](const WideString* string) { return string ? string->Length() : 0; };
  Concat3(text(a), length(a), text(b), length(b), text(c), length(c));
}

void WideString::ReplaceChar(char16_t from, char16_t to) {
  if (View().find(from) == std::u16string_view::npos) return;
  std::u16string& text = Owned();
  std::replace(text.begin(), text.end(), from, to);
}

void WideString::Replace(const char16_t* old_text, const char16_t* new_text) {
  std::u16string_view old_view = ViewOf(old_text), text = View();
  if (old_view.empty()) return;
  std::u16string result;
  for (size_t found; (found = text.find(old_view)) != text.npos; text.remove_prefix(found + old_view.size()))
    result.append(text.substr(0, found)).append(ViewOf(new_text));
  result.append(text);
  owned_ = std::move(result);
  borrowed_ = nullptr;
}

bool WideString::Erase(int position, int count) {
  if (position < 0 || position >= Length() || count <= 0) return false;
  Owned().erase(position, count);
  return true;
}

void WideString::Truncate(int length) {
  if (length >= 0 && length < Length()) Owned().resize(length);
}

void WideString::NewGuid(const uint8_t* bytes) {
  platform::Guid guid;
  if (bytes != nullptr)
    std::copy_n(bytes, guid.size(), guid.begin());
  else
    guid = platform::CoCreateGuid();
  std::u16string text = platform::StringFromGUID2(guid);
  owned_ = text.substr(1, text.size() - 2);
  borrowed_ = nullptr;
}

void WideString::AssignNormalizedPath(const char16_t* text) {
  Assign(text, true);
  ReplaceChar(u'/', kSeparator);
}

bool WideString::AppendSeparator() {
  if (IsEmpty() || View().back() == kSeparator) return false;
  Owned() += kSeparator;
  return true;
}

bool WideString::RemoveTrailingSeparator() {
  if (Length() < 2 || View().back() != kSeparator) return false;
  Owned().pop_back();
  return true;
}

void WideString::AppendBounded(char16_t* buffer, int capacity, const char16_t* text, int count) {
  int length = static_cast<int>(std::char_traits<char16_t>::length(buffer));
  int room = capacity - length - 1;
  if (count < 0 || count > room) count = room;
  for (int i = 0; text != nullptr && i < count && text[i] != 0; ++i) buffer[length++] = text[i];
  buffer[length] = 0;
}

void WideString::AppendTo(char16_t* buffer, int capacity) const {
  AppendBounded(buffer, capacity, Text(), Length());
}

bool WideEndsWith(const char16_t* text, const char16_t* suffix) {
  return ViewOf(text).ends_with(ViewOf(suffix));
}

std::u16string WideEraseCopy(const char16_t* text, int position, int count) {
  WideString copy(text);
  return copy.Erase(position, count) ? copy.Text() : std::u16string();
}

void FormatHex64(WideString& out, uint64_t value, bool trim) {
  std::u16string digits(16, u'0');
  for (size_t i = digits.size(); i > 0; value >>= 4) digits[--i] = u"0123456789ABCDEF"[value & 15];
  if (trim) digits.erase(0, std::min(digits.find_first_not_of(u'0'), digits.size() - 1));
  out = WideString(std::u16string_view(digits));
}

void PathJoin(WideString& path, int count, const char16_t* const* parts) {
  for (int i = 0; i < count; ++i) {
    WideString part;
    part.AssignNormalizedPath(parts[i]);
    bool part_begins = part.View().starts_with(kSeparator);
    if (part_begins && path.View().ends_with(kSeparator))
      part.Erase(0, 1);
    else if (!part_begins)
      path.AppendSeparator();
    path.AppendStrings(&part);
  }
}

void PathSplitFirst(WideString* first, WideString* rest, const char16_t* path) {
  WideString whole;
  whole.AssignNormalizedPath(path);
  std::u16string_view text = whole.View();
  size_t separator = text.find(kSeparator);
  bool has_first = separator != text.npos && separator > 0;
  if (first) *first = has_first ? WideString(text.substr(0, separator)) : WideString(kSeparator);
  if (rest) *rest = WideString(separator == text.npos ? text : text.substr(separator + 1));
}

}  // namespace tarn
