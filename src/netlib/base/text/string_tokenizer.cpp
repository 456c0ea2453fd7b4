#include "netlib/base/text/string_tokenizer.h"

#include <algorithm>
#include <cstring>

namespace tarn {

int StringTokenizer::Set(const char* text, int length, const char* delimiters) {
  position_ = 0;
  has_ended_ = false;
  skip_leading_ = true;
  honour_quotes_ = false;
  if (int error = text_.Assign(length, text ? text : "")) return error;
  return delimiters_.AssignSz(delimiters);
}

int StringTokenizer::SetText(const char* text, const char* delimiters) {
  return Set(text, text ? static_cast<int>(std::strlen(text)) : 0, delimiters);
}

const char* StringTokenizer::NextToken() {
  while (skip_leading_ && IsAtDelimiter()) ++position_;
  if (position_ >= text_.Length()) {
    has_ended_ = true;
    return "";
  }
  char* const start = text_.Data() + position_;
  for (; position_ < text_.Length(); ++position_) {
    if (honour_quotes_) SkipQuoted();
    if (!IsAtDelimiter()) continue;
    text_.Data()[position_++] = 0;
    break;
  }
  return start;
}

bool StringTokenizer::IsAtDelimiter() const {
  return position_ < text_.Length() &&
         delimiters_.View().find(text_.Data()[position_]) != std::string_view::npos;
}

// From an opening quote to behind the closing one, and on, as another quoted stretch may follow at once.
// Without a closing quote that is the end of the text.
void StringTokenizer::SkipQuoted() {
  const std::string_view text = text_.View();
  size_t next = position_;
  while (next < text.size() && (text[next] == '"' || text[next] == '\'')) {
    const char quote = text[next++];
    while (next < text.size() && text[next] != quote) next += text[next] == '\\' ? 2 : 1;
    ++next;
  }
  position_ = static_cast<int>(std::min(next, text.size()));
}

}  // namespace tarn
