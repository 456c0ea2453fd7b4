/*
 * Decodes encoded words in mail headers, and encodes and folds header text. On the way in,
 * UnfoldAndDecodeHeader joins the lines and passes them to DecodeHeaderWords, which finds words
 * with ReadWord, gathers the bytes of neighbours and converts them together. On the way out,
 * FoldAndEncodeHeader cuts the text at blanks and has EncodeBWords encode the pieces that are not
 * ASCII, while plain ASCII goes through FoldHeader. Both directions must agree on blanks: those
 * between two encoded words are dropped in decoding, so the encoder puts them inside a word.
 */
#include "netlib/formats/mail/header_words.h"

#include <algorithm>

#include "netlib/base/encoding/code_pages.h"
#include "netlib/base/text/scan.h"
#include "netlib/formats/mail/mail_text.h"
#include "platform/text/text.h"

namespace tarn::formats {

namespace {

constexpr std::string_view kStart = "=?", kEnd = "?=";

// "=?charset?B?text?="
struct Word {
  // This and `text` are views into the header, which must outlive the Word.
  std::string_view charset;
  char encoding;
  std::string_view text;
  size_t end;  // in the header

  // ReadWord has already put the letter in upper case and let only B and Q through.
  std::string Bytes() const { return encoding == 'B' ? FromBase64(text) : FromQuoted(text); }
};

// Reads the word at a position. `last_end` is the last "?=" of the header.
bool ReadWord(std::string_view header, size_t start, size_t last_end, Word* word) {
  if (!header.substr(start).starts_with(kStart)) return false;
  const size_t charset = start + kStart.size(), charset_end = header.find('?', charset);
  if (charset_end == header.npos || header.size() < charset_end + 3 || header[charset_end + 2] != '?')
    return false;
  const size_t text = charset_end + 3;
  const char encoding = ToUpperAscii(header[charset_end + 1]);
  // A "?=" at or behind the start of the text means that the search below must succeed. In
  // "=?UTF-8?B?w6k=?=" the charset ends at 7, the text starts at 10 and last_end is 14, so the
  // word ends at 16.
  if ((encoding != 'B' && encoding != 'Q') || last_end == header.npos || last_end < text) return false;
  // The search starts at the text, so the "?" before a Q text that begins with "=" is not taken
  // for the end of the word.
  const size_t end = header.find(kEnd, text);
  *word = {header.substr(charset, charset_end - charset), encoding, header.substr(text, end - text),
           end + kEnd.size()};
  return true;
}

// The length of the line break before a word that goes on with the one before it.
size_t FoldLength(std::string_view text) {
  for (std::string_view fold : {"\r\n ", "\r\n\t", "\n ", "\n\t"})
    if (text.starts_with(fold)) return fold.size();
  return 0;
}

std::string Convert(const std::string& bytes, std::string_view charset, int target_code_page) {
  // The charset is a view into the header with no zero byte behind it, hence the copy.
  int code_page = CharsetToCodePage(std::string(charset).c_str());
  String converted;
  bool is_converted = target_code_page != kKeepCharset && code_page != kUnknownCodePage &&
                      CodePageConvert(bytes.data(), static_cast<int>(bytes.size()), code_page,
                                      target_code_page, converted) == 0;
  return is_converted ? std::string(converted.View()) : bytes;
}

// How much of the text goes into the next word: whole characters in UTF-8, else up to an ASCII byte if there is one.
size_t ChunkLength(std::string_view text, size_t chunk, bool is_utf8) {
  if (text.size() <= chunk) return text.size();
  // Cuts back to just behind an ASCII byte, where no multi-byte character is left open. If there
  // is none, it stops at two bytes.
  size_t length = chunk;
  if (!is_utf8) {
    while (length > 2 && (text[length - 1] & 0x80) != 0) --length;
    return length;
  }
  auto is_inside = [text](size_t at) { return at < text.size() && (text[at] & 0xC0) == 0x80; };
  while (length > 0 && is_inside(length)) --length;
  // The chunk is smaller than the first character, which is then taken whole. With a chunk of 1, a
  // two-byte character at the start still gives 2, so the caller moves on.
  if (length == 0)
    for (length = 1; is_inside(length);) ++length;
  return length;
}

}  // namespace

// Words directly behind each other or parted by one fold are joined as bytes before they are
// converted, if their charsets are spelled alike. Other words are converted one by one, and the
// blanks between them are held back and dropped.
std::string DecodeHeaderWords(std::string_view text, int target_code_page) {
  const size_t last_end = text.rfind(kEnd);
  std::string decoded, blanks;  // those behind a word count only when no word follows
  bool is_behind_word = false;
  for (size_t i = 0; i < text.size();) {
    Word word, next;
    if (ReadWord(text, i, last_end, &word)) {
      std::string bytes = word.Bytes();
      i = word.end;
      // A character may be split between words of one charset.
      while (ReadWord(text, i + FoldLength(text.substr(i)), last_end, &next) &&
             next.charset == word.charset) {
        bytes += next.Bytes();
        i = next.end;
      }
      decoded += Convert(bytes, word.charset, target_code_page);
      blanks.clear();
      is_behind_word = true;
      continue;
    }
    const char c = text[i++];
    // Held until it is known what follows: an encoded word discards these blanks, other text gets
    // them back in front of it.
    if (is_behind_word && IsSpaceChar(c)) {
      blanks += c;
      continue;
    }
    decoded.append(blanks) += c;
    blanks.clear();
    is_behind_word = false;
  }
  return decoded;
}

// A line break with blanks behind it shrinks to the last of those blanks: "a", CRLF, space, tab,
// "b" becomes "a", tab, "b". A line break without blanks stays as a single line feed, and one with
// only blanks up to the end is dropped with them.
std::string UnfoldAndDecodeHeader(std::string_view text, int target_code_page) {
  std::string line;
  for (size_t i = 0; i < text.size(); ++i) {
    if (!text.substr(i).starts_with("\r\n")) {
      line += text[i];
      continue;
    }
    const size_t next = text.find_first_not_of(" \t", i + 2);
    if (next == text.npos) break;
    line += next == i + 2 ? '\n' : text[next - 1];
    // The loop's own step then lands on the first character that is not blank.
    i = next - 1;
  }
  return DecodeHeaderWords(line, target_code_page);
}

std::string EncodeBWords(std::string_view text, const std::string& charset, int chunk) {
  if (charset.empty()) return std::string(text);
  constexpr int kWordText = 64;  // with the rest of the word and the charset
  // Base64 makes 4 characters of 3 bytes. For "UTF-8" this is (64 - 5) * 3 / 4 = 44 bytes, which
  // take 60 characters, and 72 with the charset and the marks.
  if (chunk <= 0) chunk = (kWordText - static_cast<int>(charset.size())) * 3 / 4;
  const bool is_utf8 = CharsetToCodePage(charset.c_str()) == platform::CodePage::kUtf8;
  std::string words;
  while (!text.empty()) {
    // A very long charset name can make the chunk zero or negative. At least 1 is passed on, so
    // that each round takes something off the text.
    const size_t length = ChunkLength(text, std::max(chunk, 1), is_utf8);
    if (!words.empty()) words += "\r\n ";
    words.append("=?").append(charset).append("?B?").append(ToBase64(text.substr(0, length))).append("?=");
    text.remove_prefix(length);
  }
  return words;
}

std::string FoldHeader(std::string_view text, int line_length) {
  if (line_length == 0) return std::string(text);
  std::string folded;
  int left = line_length;
  for (size_t i = 0; i < text.size(); ++i) {
    const char c = text[i] == '\r' || text[i] == '\n' ? ' ' : text[i];
    // The blank is written behind the line break and so marks the new line as a continuation. With
    // a length of 10, a blank that is the tenth character already starts a new line.
    if (--left < 1 && IsHeaderBlank(c)) {
      // A blank at the very end would otherwise make a line of nothing but a blank.
      if (i + 1 == text.size()) break;
      folded += "\r\n";
      left = line_length;
    }
    folded += c;
  }
  return folded;
}

std::string FoldAndEncodeHeader(std::string_view text, int line_length, const std::string& charset,
                                int chunk) {
  if (charset.empty() || IsAscii(text)) return FoldHeader(text, line_length);
  const std::string line = OnOneLine(text);
  std::string folded, word;
  bool is_behind_word = false;
  // A blank between two encoded words belongs to the second, since a reader passes over those between them.
  auto end_word = [&](int word_chunk) {
    const bool is_ascii = IsAscii(word);
    // Behind an encoded word, the next piece begins with the blank that parted them. The fold
    // stands for that blank before an ASCII piece, which therefore loses its first character; an
    // encoded piece keeps the blank inside.
    if (is_behind_word) folded += "\r\n ";
    if (is_ascii)
      folded += word.substr(is_behind_word ? 1 : 0);
    else
      folded += EncodeBWords(word, charset, word_chunk);
    is_behind_word = !is_ascii;
    word.clear();
  };
  for (size_t i = 0; i < line.size(); ++i) {
    // A piece ends at the first blank after it has reached `line_length` bytes, and in a run of
    // blanks only at the last. With a length of 0 no piece ends early and the whole text is
    // encoded together.
    const bool ends_word = IsHeaderBlank(line[i]) && line_length > 0 &&
                           static_cast<int>(word.size()) >= line_length && i + 1 < line.size() &&
                           !IsHeaderBlank(line[i + 1]);
    if (ends_word) end_word(0);
    // Read after end_word has updated the flag. Behind an ASCII piece the fold replaces the blank;
    // behind an encoded one the blank opens the next piece, as end_word expects.
    if (ends_word && !is_behind_word)
      folded += "\r\n ";
    else
      word += line[i];
  }
  if (!word.empty()) end_word(chunk);
  return folded;
}

}  // namespace tarn::formats
