/*
 * Converts text between code pages and UTF-16: UTF-8 and the two UTF-16 byte orders by its own
 * code, other code pages through iconv. The two public functions check the arguments, resolve the
 * system code page, work out the length and pick a conversion. The conversion hands its result to
 * an Output, which counts, writes and remembers an overflow, and whose Result() becomes the return
 * value. Errors end in Fail() instead, and by then the caller's buffer may already hold the front
 * of the text.
 */
#include "platform/text/text.h"

#include <iconv.h>

#include <algorithm>
#include <cerrno>
#include <string>
#include <string_view>
#include <type_traits>

#include "platform/errors.h"
#include "platform/text/unicode.h"

namespace tarn::platform {

namespace {

constexpr char32_t kReplacement = 0xFFFD;

// Code pages whose converter has another name here than "CP" and the number.
struct ConverterRow {
  int code_page;
  const char* name;
};
// No row for UTF-8 or the two UTF-16 pages, which never get as far as a converter.
constexpr ConverterRow kConverters[] = {
    {37, "IBM037"},          {708, "ASMO-708"},       {936, "GBK"},
    {950, "BIG5"},           {1361, "JOHAB"},         {10000, "MACINTOSH"},
    {10007, "MAC-CYRILLIC"}, {10017, "MAC-UK"},       {10029, "MAC-CENTRALEUROPE"},
    {10079, "MAC-IS"},       {12000, "UTF-32LE"},     {12001, "UTF-32BE"},
    {20106, "DIN_66003"},    {20107, "SEN_850200_B"}, {20108, "NS_4551-1"},
    {20127, "US-ASCII"},     {20261, "T.61-8BIT"},    {20269, "ISO6937"},
    {20866, "KOI8-R"},       {20932, "EUC-JP"},       {21866, "KOI8-U"},
    {28591, "ISO-8859-1"},   {28592, "ISO-8859-2"},   {28593, "ISO-8859-3"},
    {28594, "ISO-8859-4"},   {28595, "ISO-8859-5"},   {28596, "ISO-8859-6"},
    {28597, "ISO-8859-7"},   {28598, "ISO-8859-8"},   {28599, "ISO-8859-9"},
    {28603, "ISO-8859-13"},  {28605, "ISO-8859-15"},  {38598, "ISO-8859-8"},
    {50220, "ISO-2022-JP"},  {50221, "CSISO2022JP"},  {50225, "ISO-2022-KR"},
    {51936, "EUC-CN"},       {51949, "EUC-KR"},       {54936, "GB18030"},
    {65000, "UTF-7"},        {20273, "IBM273"},       {20277, "IBM277"},
    {20278, "IBM278"},       {20280, "IBM280"},       {20284, "IBM284"},
    {20285, "IBM285"},       {20290, "IBM290"},       {20297, "IBM297"},
    {20420, "IBM420"},       {20423, "IBM423"},       {20424, "IBM424"},
    {20871, "IBM871"},       {20880, "IBM880"},       {20905, "IBM905"},
    {21025, "IBM1025"},
};

// For 932 no row matches and the name is "CP932". An unknown number gets a name too: it is
// iconv_open() that refuses it, and the callers turn that into kInvalidParameter.
std::string ConverterName(int code_page) {
  for (const ConverterRow& row : kConverters)
    if (row.code_page == code_page) return row.name;
  return "CP" + std::to_string(code_page);
}

// Owns one iconv handle, which keeps a shift state between calls; a conversion that skips bad
// input must therefore go on with the same object.
class Converter {
 public:
  Converter(const std::string& to, const std::string& from) : handle_(iconv_open(to.c_str(), from.c_str())) {}
  ~Converter() {
    if (IsOpen()) iconv_close(handle_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;

  bool IsOpen() const { return handle_ != reinterpret_cast<iconv_t>(-1); }

  // Converts as far as it gets. False when the input is broken or unmappable at the front of *input.
  bool Convert(std::string_view* input, std::string* output) {
    // iconv asks for a pointer to char* but does not write to the input.
    char* in = const_cast<char*>(input->data());
    size_t in_left = input->size();
    bool whole = true;
    do {
      char buffer[512];
      char* out = buffer;
      size_t out_left = sizeof buffer;
      size_t result = iconv(handle_, &in, &in_left, &out, &out_left);
      // A full buffer is progress, not an error: the loop goes round with an empty one. errno
      // counts only after a result of -1, since success need not clear it.
      whole = result != static_cast<size_t>(-1) || errno == E2BIG;
      output->append(buffer, sizeof buffer - out_left);
    } while (whole && in_left > 0);
    // Not after a failure, so that the caller can skip the bad input and go on in the state the
    // text was in.
    if (whole) {  // back to the first shift state
      char buffer[16];
      char* out = buffer;
      size_t out_left = sizeof buffer;
      iconv(handle_, nullptr, nullptr, &out, &out_left);
      output->append(buffer, sizeof buffer - out_left);
    }
    input->remove_prefix(input->size() - in_left);
    return whole;
  }

 private:
  iconv_t handle_;
};

// Where a conversion puts its result: counts always, writes while there is room.
template <typename Unit>
class Output {
 public:
  // A capacity of 0 or less only measures, and units is then left alone.
  Output(Unit* units, int capacity, unsigned options)
      : units_(units), capacity_(capacity < 0 ? 0 : capacity), cut_(options & ConvertOption::kCutToFit) {}

  // False when the conversion need not go on.
  bool Put(const Unit* units, int count) {
    if (capacity_ > 0) {
      // All the units or none, so a character is not split. The subtraction avoids count_ + count,
      // which could pass the largest int.
      if (count > capacity_ - count_) {
        overflowed_ = true;
        return false;
      }
      for (int i = 0; i < count; ++i) units_[count_ + i] = units[i];
    }
    count_ += count;
    return true;
  }

  // A run of ASCII, unit by unit, as far as it fits.
  template <typename From>
  bool PutAscii(const From* units, int count) {
    // Unlike Put(), this may take a part, as ASCII can be cut anywhere.
    int fitting = capacity_ > 0 ? std::min(count, capacity_ - count_) : count;
    if (capacity_ > 0) std::copy(units, units + fitting, units_ + count_);
    count_ += fitting;
    overflowed_ = fitting < count;
    return !overflowed_;
  }

  // With kCutToFit an overflow is no failure. Take "ab" and U+1F600, units D83D DE00, with room
  // for 3. From UTF-8 the pair comes in one Put(), does not fit, and the result is 2. From UTF-16
  // bytes D83D comes alone and is written, so count_ is 3 and the check for half a pair brings the
  // result to 2.
  int Result() const {
    if (!overflowed_) return count_;
    if (cut_) return EndsInHalfAPair() ? count_ - 1 : count_;
    SetLastError(SystemError::kInsufficientBuffer);
    return 0;
  }

 private:
  // Asked only after an overflow, which needs a capacity, so units_ is a real buffer here.
  bool EndsInHalfAPair() const {
    return sizeof(Unit) == sizeof(char16_t) && count_ > 0 && (units_[count_ - 1] & 0xFC00) == 0xD800;
  }

  Unit* units_;
  int capacity_;
  bool cut_;
  int count_ = 0;
  bool overflowed_ = false;
};

bool PutUtf16(char32_t character, Output<char16_t>* output) {
  char16_t units[2];
  return output->Put(units, EncodeUtf16(character, units));
}

bool PutUtf8(char32_t character, Output<char>* output) {
  char bytes[4];
  return output->Put(bytes, EncodeUtf8(character, bytes));
}

// How many units at the front are ASCII. Most texts are nothing else.
template <typename Unit>
size_t AsciiRun(std::basic_string_view<Unit> text) {
  constexpr size_t kBlock = 16;
  size_t run = 0;
  for (; run + kBlock <= text.size(); run += kBlock) {
    std::make_unsigned_t<Unit> all = 0;
    for (size_t i = 0; i < kBlock; ++i) all |= text[run + i];
    // Or-ing the block keeps any bit from 0x80 up, so one test covers 16 units. The loop below
    // then finds the exact place in at most 15 steps.
    if (all >= 0x80) break;
  }
  while (run < text.size() && static_cast<std::make_unsigned_t<Unit>>(text[run]) < 0x80) ++run;
  return run;
}

int Fail(int error) {
  SetLastError(error);
  return 0;
}

// Alternates between a run of ASCII and one other character. A run shorter than the text means
// that something is left, as TakeUtf8() needs. Bad bytes are replaced one by one: "a" and then E2
// 82, a sequence cut short, gives "a" and two U+FFFD.
int Utf8ToWide(std::string_view text, Output<char16_t>* output, unsigned options) {
  for (;;) {
    size_t run = AsciiRun(text);
    if (!output->PutAscii(text.data(), static_cast<int>(run)) || run == text.size()) break;
    text.remove_prefix(run);
    char32_t character = TakeUtf8(&text);
    if (character == kInvalidCharacter) {
      if (!(options & ConvertOption::kReplaceInvalid)) return Fail(SystemError::kNoUnicodeTranslation);
      character = kReplacement;
    }
    if (!PutUtf16(character, output)) break;
  }
  return output->Result();
}

// The same loop the other way. Only a lone surrogate is invalid here, and its replacement takes
// three bytes, EF BF BD.
int WideToUtf8(std::u16string_view text, Output<char>* output, unsigned options) {
  for (;;) {
    size_t run = AsciiRun(text);
    if (!output->PutAscii(text.data(), static_cast<int>(run)) || run == text.size()) break;
    text.remove_prefix(run);
    char32_t character = TakeUtf16(&text);
    if (character == kInvalidCharacter) {
      if (!(options & ConvertOption::kReplaceInvalid)) return Fail(SystemError::kNoUnicodeTranslation);
      character = kReplacement;
    }
    if (!PutUtf8(character, output)) break;
  }
  return output->Result();
}

// The two UTF-16 "code pages": the bytes are the units.
int Utf16BytesToWide(std::string_view text, bool big_endian, Output<char16_t>* output) {
  // An odd last byte is left out. Bytes 41 30 give 0x3041, or 0x4130 when big-endian.
  for (size_t i = 0; i + 1 < text.size(); i += 2) {
    unsigned char low = text[i + (big_endian ? 1 : 0)], high = text[i + (big_endian ? 0 : 1)];
    char16_t unit = static_cast<char16_t>(low | high << 8);
    if (!output->Put(&unit, 1)) break;
  }
  return output->Result();
}

int WideToUtf16Bytes(std::u16string_view text, bool big_endian, Output<char>* output) {
  for (char16_t unit : text) {
    char low = static_cast<char>(unit & 0xFF), high = static_cast<char>(unit >> 8);
    char bytes[] = {big_endian ? high : low, big_endian ? low : high};
    // Both bytes or neither, so an overflow never leaves half a unit.
    if (!output->Put(bytes, 2)) break;
  }
  return output->Result();
}

// Converts the whole text before output sees any of it: a failure here writes nothing to the
// caller's buffer, and measuring costs as much as converting.
int ConvertedToWide(int code_page, std::string_view text, Output<char16_t>* output, unsigned options) {
  // The byte order is named because plain "UTF-16" would put a byte order mark in front.
  Converter converter("UTF-16LE", ConverterName(code_page));
  if (!converter.IsOpen()) return Fail(SystemError::kInvalidParameter);
  std::string bytes;
  while (!converter.Convert(&text, &bytes)) {
    if (!(options & ConvertOption::kReplaceInvalid)) return Fail(SystemError::kNoUnicodeTranslation);
    // One byte is skipped for each U+FFFD, which is appended in little-endian order like the rest,
    // and the converter tries again from the next byte.
    text.remove_prefix(1);
    bytes.append("\xFD\xFF", 2);
  }
  return Utf16BytesToWide(bytes, false, output);
}

int WideToConverted(int code_page, std::u16string_view text, Output<char>* output) {
  Converter converter(ConverterName(code_page), "UTF-16LE");
  if (!converter.IsOpen()) return Fail(SystemError::kInvalidParameter);
  std::string_view input(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
  std::string bytes;
  while (!converter.Convert(&input, &bytes)) {
    // What iconv left, seen as units again: with 6 bytes left of 5 units, the rest starts at 5 - 3
    // = 2. TakeUtf16() then tells whether the character to skip is one unit or a pair, so that a
    // pair gives a single "?".
    std::u16string_view rest = text.substr(text.size() - input.size() / sizeof(char16_t));
    size_t before = rest.size();
    TakeUtf16(&rest);
    input.remove_prefix((before - rest.size()) * sizeof(char16_t));
    std::string_view mark("?\0",
                          sizeof(char16_t));  // as the code page has it, and in its present shift state
    converter.Convert(&mark, &bytes);
  }
  // One Put() for everything: a buffer that is too small gets nothing rather than a part.
  output->Put(bytes.data(), static_cast<int>(bytes.size()));
  return output->Result();
}

// Must come before code pages are compared or named, since kSystem only stands for another number.
int Resolve(int code_page) {
  return code_page == CodePage::kSystem ? GetACP() : code_page;
}

bool IsUtf16(int code_page) {
  return code_page == CodePage::kUtf16 || code_page == CodePage::kUtf16BigEndian;
}

// A negative length counts the terminator in, which must then exist. UTF-16 is searched in steps
// of two, as a single zero byte may be half of a letter: 41 00 00 00 ends at 2 and gives 4 bytes.
std::string_view WholeText(const char* text, int length, int code_page) {
  if (length >= 0) return {text, static_cast<size_t>(length)};
  if (!IsUtf16(code_page)) return {text, std::char_traits<char>::length(text) + 1};
  size_t end = 0;
  while (text[end] != 0 || text[end + 1] != 0) end += 2;
  return {text, end + 2};
}

}  // namespace

int MultiByteToWideChar(int code_page, const char* text, int length, char16_t* out, int capacity,
                        unsigned options) {
  if (text == nullptr || length == 0) return Fail(SystemError::kInvalidParameter);
  code_page = Resolve(code_page);
  std::string_view whole = WholeText(text, length, code_page);
  // Without a buffer the capacity is ignored and the call measures.
  Output<char16_t> output(out, out ? capacity : 0, options);
  if (code_page == CodePage::kUtf8) return Utf8ToWide(whole, &output, options);
  if (IsUtf16(code_page)) return Utf16BytesToWide(whole, code_page == CodePage::kUtf16BigEndian, &output);
  return ConvertedToWide(code_page, whole, &output, options);
}

int WideCharToMultiByte(int code_page, const char16_t* text, int length, char* out, int capacity,
                        unsigned options) {
  if (text == nullptr || length == 0) return Fail(SystemError::kInvalidParameter);
  code_page = Resolve(code_page);
  std::u16string_view whole(
      text, length >= 0 ? static_cast<size_t>(length) : std::char_traits<char16_t>::length(text) + 1);
  Output<char> output(out, out ? capacity : 0, options);
  if (code_page == CodePage::kUtf8) return WideToUtf8(whole, &output, options);
  if (IsUtf16(code_page)) return WideToUtf16Bytes(whole, code_page == CodePage::kUtf16BigEndian, &output);
  // Takes no options: what the code page lacks, and a lone surrogate too, becomes "?" without
  // being asked for.
  return WideToConverted(code_page, whole, &output);
}

int GetACP() {
  return CodePage::kUtf8;
}

}  // namespace tarn::platform
