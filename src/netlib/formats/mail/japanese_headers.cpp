/*
 * Turns Shift_JIS text into ISO-2022-JP encoded words for mail headers, and such words back into
 * Shift_JIS. EncodeJisWord makes a single word of whatever it gets, so its callers decide where to
 * cut, and they step by CharacterLength to keep two-byte characters whole. Header text, phrases
 * and parameters each have their own rules for blanks, quotes and line breaks. Header text and
 * phrases that are ASCII, or for which encoding is off, go to FoldAndEncodeHeader instead.
 */
#include "netlib/formats/mail/japanese_headers.h"

#include "netlib/base/encoding/japanese.h"
#include "netlib/base/text/scan.h"
#include "netlib/formats/mail/header_words.h"
#include "netlib/formats/mail/mail_text.h"

namespace tarn::formats {

namespace {

constexpr std::string_view kWordStart = "=?ISO-2022-JP?", kWordEnd = "?=", kNewLine = "\r\n\t";

// The converter gets a pointer without a length, so a zero byte ends the text for it. Any failure
// is thrown as std::bad_alloc and passes through the callers here.
std::string Converted(std::string_view text, int (*convert)(ByteString&, const char*)) {
  String out;
  if (convert(out, std::string(text).c_str()) != 0) throw std::bad_alloc();
  return std::string(out.View());
}

// The length of the character at a position of a Shift_JIS text, 1 or 2 bytes.
size_t CharacterLength(std::string_view text, size_t at) {
  const uint8_t lead = text[at];
  // Bytes from 0xA1 to 0xDF are single-byte katakana and lie between the two ranges. A lead byte
  // at the very end counts as 1, so that callers never step past the text.
  bool is_lead = (lead >= 0x81 && lead <= 0x9F) || (lead >= 0xE0 && lead <= 0xEF);
  return is_lead && at + 1 < text.size() ? 2 : 1;
}

// Where characters beyond ASCII end, with the blanks between them.
size_t EndOfJapanese(std::string_view text, size_t start) {
  // Stays at `start` if the first character is ASCII, which tells EncodeJisPhrase that there is
  // nothing to encode. It moves only past characters that are not blank, so blanks behind the last
  // of them stay outside the word.
  size_t end = start;
  for (size_t i = start;
       i < text.size() && (!IsAscii(text.substr(i, 1)) || (i > start && IsHeaderBlank(text[i])));) {
    const bool is_blank = IsHeaderBlank(text[i]);
    i += CharacterLength(text, i);
    if (!is_blank) end = i;
  }
  return end;
}

// In pieces that fit a line each.
void AppendJisWords(std::string_view text, std::string* header) {
  size_t longest = 35;  // behind the parameter's name
  // A piece grows by whole characters until it is longer than the limit, so it may pass it by one
  // or two bytes: with two-byte characters only, the first piece has 36 bytes and later ones 46.
  for (size_t start = 0, end = 0; start < text.size(); start = end) {
    while (end < text.size() && end - start <= longest) end += CharacterLength(text, end);
    if (start != 0) *header += kNewLine;
    *header += EncodeJisWord(text.substr(start, end - start));
    longest = 45;
  }
}

}  // namespace

std::string DecodeJisHeaderWords(std::string_view text) {
  constexpr size_t kPrefix = 16;  // "=?ISO-2022-JP?B?"
  const size_t last_end = text.rfind(kWordEnd);
  std::string decoded;
  for (size_t i = 0; i < text.size();) {
    // The last "?=" must lie behind the prefix. This keeps the reads of the encoding letter and
    // its "?" inside the text, and makes sure that the search for the end of the word succeeds.
    const bool is_word = EqualsIgnoreCase(text.substr(i, kWordStart.size()), kWordStart) &&
                         last_end != text.npos && last_end >= i + kPrefix && text[i + kPrefix - 1] == '?';
    const char encoding = is_word ? ToUpperAscii(text[i + kPrefix - 2]) : 0;
    if (encoding != 'B' && encoding != 'Q') {
      decoded += text[i++];
      continue;
    }
    const size_t start = i + kPrefix, end = text.find(kWordEnd, start);
    std::string_view word = text.substr(start, end - start);
    decoded += Converted(encoding == 'B' ? FromBase64(word) : FromQuoted(word), JisToSjis);
    i = end + kWordEnd.size();
    // Blanks and line breaks between this word and the next "=?" are dropped, whatever charset
    // follows. Before other text they stay and are copied as they are.
    const size_t next = text.find_first_not_of(" \t\r\n", i);
    if (next != text.npos && text.substr(next).starts_with("=?")) i = next;
  }
  return decoded;
}

std::string EncodeJisWord(std::string_view sjis_text) {
  return std::string("=?ISO-2022-JP?B?").append(ToBase64(Converted(sjis_text, SjisToJis))).append(kWordEnd);
}

std::string EncodeJisHeaderText(std::string_view text, int line_length, bool encode,
                                const std::string& charset) {
  if (!encode || IsAscii(text)) return FoldAndEncodeHeader(text, line_length, charset);
  constexpr int kOverhead = 50, kShortest = 10;
  // Counted in bytes of the text before encoding: a line length of 76 gives 26, and one of 50 or
  // less gives 10.
  const size_t limit = line_length > kOverhead ? line_length - kOverhead : kShortest;
  const std::string line = OnOneLine(text);
  std::string header, word, gap, blanks;
  bool is_behind_encoded = false;
  // A reader passes over blanks between two encoded words, so those of the text go into the second.
  auto end_word = [&](std::string_view separator) {
    // With no word collected, only the gap grows, as in a run of blanks. The gap is written when
    // the next word comes, so blanks at the end of the text are not written.
    if (!word.empty()) {
      const bool is_encoded = !IsAscii(word);
      // Must see the flag of the word before, so it comes before the update. The gap is still
      // written between the two words, but a reader drops it; the copy inside the word is what
      // remains.
      if (is_encoded && is_behind_encoded) word = blanks + word;
      header.append(gap).append(is_encoded ? EncodeJisWord(word) : word);
      is_behind_encoded = is_encoded;
      word.clear();
      gap.clear();
      blanks.clear();
    }
    gap += separator;
  };
  for (size_t i = 0; i < line.size();) {
    const std::string_view character = std::string_view(line).substr(i, CharacterLength(line, i));
    const char c = character[0];
    i += character.size();
    if (character.size() > 1) {
      // The separator is a fold and no blank is recorded, so the two halves join again when they
      // are read.
      if (word.size() > limit) end_word(kNewLine);
      word += character;
      continue;
    }
    if (c != ',' && !IsHeaderBlank(c) && word.size() < limit) {
      word += c;
      continue;
    }
    // A comma belongs to the word before it and is encoded along with it if that word is not
    // ASCII.
    if (c == ',') word += c;
    const bool is_full = word.size() >= limit;
    end_word(is_full ? kNewLine : IsHeaderBlank(c) ? character : "");
    // Comes after end_word, which clears the blanks of the word before; added earlier, this one
    // would be lost.
    if (IsHeaderBlank(c))
      blanks += c;
    else if (c != ',')
      word += c;
  }
  end_word("");
  return header;
}

std::string EncodeJisPhrase(std::string_view text, int line_length, bool encode, const std::string& charset) {
  if (!encode || IsAscii(text)) return FoldAndEncodeHeader(text, line_length, charset);
  const std::string line = OnOneLine(text);
  std::string phrase;
  for (size_t i = 0, end; i < line.size(); i = end) {
    if (line[i] == '"') {
      // Without a closing quote the quoted part runs to the end of the text. The second byte of a
      // Shift_JIS character is 0x40 or higher, so the search cannot stop inside one.
      end = std::min(line.find('"', i + 1), line.size() - 1) + 1;
      const std::string quoted = line.substr(i, end - i);
      // An encoded word is not recognized inside a quoted string, so the quotes are left out when
      // the content is encoded. ASCII content keeps them.
      phrase += IsAscii(quoted)
                    ? quoted
                    : EncodeJisWord(quoted.substr(1, quoted.size() - (quoted.back() == '"' ? 2 : 1)));
      continue;
    }
    end = EndOfJapanese(line, i);
    if (end == i)
      phrase += line[end++];
    else
      phrase += EncodeJisWord(line.substr(i, end - i));
  }
  return FoldHeader(phrase, line_length);
}

// A Japanese value starts on a new line, for which AppendJisWords sets its first limit. With
// another charset, the value's own length is passed as line length, so no blank ends a piece early
// and parameter.chunk holds for the whole value. Without a charset the bytes go out as they are,
// apart from the escapes.
void EncodeHeaderParameter(const HeaderParameter& parameter, std::string* header) {
  const std::string value = OnOneLine(parameter.value);
  const bool is_ascii = IsAscii(value);
  const bool is_japanese = parameter.is_japanese && !is_ascii;
  header->append(is_japanese ? kNewLine : " ").append(parameter.name).append("=\"");
  if (is_japanese) {
    AppendJisWords(value, header);
  } else if (!is_ascii && !parameter.charset.empty()) {
    *header += FoldAndEncodeHeader(value, static_cast<int>(value.size()), parameter.charset, parameter.chunk);
  } else {
    for (char c : value) {  // the second byte of a character may be a backslash
      // In Shift_JIS the character 表 is 0x95 0x5C, and its second byte equals a backslash; one
      // more in front would split the character. Quotes are escaped in either case.
      if (c == '"' || (c == '\\' && is_ascii)) *header += '\\';
      *header += c;
    }
  }
  *header += '"';
}

}  // namespace tarn::formats
