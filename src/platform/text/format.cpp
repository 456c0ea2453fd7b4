#include "platform/text/format.h"

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

#include "platform/text/text.h"

namespace tarn::platform {

namespace {

enum class Size { kDefault, kShort, kLong, k64 };

struct Directive {
  bool left = false;
  bool prefix = false;
  bool zeros = false;
  int width = 0;
  int precision = -1;
  Size size = Size::kDefault;
  char kind = 0;  // 0 when the format ended within the directive
};

// Bounded well above the buffer, so that no number in a format overflows.
int TakeNumber(const char** at) {
  int number = 0;
  for (; **at >= '0' && **at <= '9'; ++*at)
    if (number < kFormatCapacity) number = number * 10 + (**at - '0');
  return number;
}

Directive TakeDirective(const char** at) {
  Directive directive;
  for (;; ++*at) {
    if (**at == '-')
      directive.left = true;
    else if (**at == '#')
      directive.prefix = true;
    else if (**at == '0')
      directive.zeros = true;
    else
      break;
  }
  directive.width = TakeNumber(at);
  if (**at == '.') {
    ++*at;
    directive.precision = TakeNumber(at);
  }
  if (std::strncmp(*at, "I64", 3) == 0) {
    directive.size = Size::k64;
    *at += 3;
  } else if (**at == 'h' || **at == 'l') {
    directive.size = **at == 'h' ? Size::kShort : Size::kLong;
    ++*at;
  }
  directive.kind = **at;
  if (directive.kind != 0) ++*at;
  return directive;
}

class Output {
 public:
  explicit Output(char (&out)[kFormatCapacity]) : out_(out) {}

  void Put(std::string_view text) {
    size_t room = kFormatCapacity - 1 - length_;
    size_t count = text.size() < room ? text.size() : room;
    std::memcpy(out_ + length_, text.data(), count);
    length_ += count;
  }

  void Repeat(char c, int count) {
    for (; count > 0 && length_ < kFormatCapacity - 1; --count) out_[length_++] = c;
  }

  int End() {
    out_[length_] = 0;
    return static_cast<int>(length_);
  }

 private:
  char* out_;
  size_t length_ = 0;
};

void PutPadded(const Directive& directive, std::string_view sign, std::string_view text, Output* output) {
  int padding = directive.width - static_cast<int>(sign.size() + text.size());
  bool zeros = directive.zeros && !directive.left;
  if (!directive.left && !zeros) output->Repeat(' ', padding);
  output->Put(sign);
  if (zeros) output->Repeat('0', padding);
  output->Put(text);
  if (directive.left) output->Repeat(' ', padding);
}

void PutNumber(const Directive& directive, uint64_t value, bool negative, Output* output) {
  bool hexadecimal = directive.kind != 'd' && directive.kind != 'i' && directive.kind != 'u';
  const char* digits = directive.kind == 'x' ? "0123456789abcdef" : "0123456789ABCDEF";
  unsigned base = hexadecimal ? 16 : 10;
  std::string text;
  do text.insert(text.begin(), digits[value % base]);
  while (value /= base);
  if (directive.precision > static_cast<int>(text.size()))
    text.insert(0, directive.precision - text.size(), '0');
  std::string_view sign = negative ? "-" : "";
  if (directive.prefix && hexadecimal) sign = directive.kind == 'x' ? "0x" : "0X";
  PutPadded(directive, sign, text, output);
}

void PutText(const Directive& directive, std::string_view text, Output* output) {
  if (directive.precision >= 0) text = text.substr(0, directive.precision);
  PutPadded(directive, "", text, output);
}

void PutWideText(const Directive& directive, const char16_t* text, int length, Output* output) {
  std::string narrow(length * 3, 0);
  narrow.resize(length == 0
                    ? 0
                    : WideCharToMultiByte(CodePage::kUtf8, text, length, narrow.data(),
                                          static_cast<int>(narrow.size()), ConvertOption::kReplaceInvalid));
  PutText(directive, narrow, output);
}

bool TakesWide(const Directive& directive) {
  bool upper = directive.kind == 'S' || directive.kind == 'C';
  return directive.size == Size::kLong || (upper && directive.size != Size::kShort);
}

}  // namespace

int FormatText(char (&out)[kFormatCapacity], const char* format, va_list arguments) {
  Output output(out);
  for (const char* at = format; *at != 0;) {
    if (*at != '%') {
      const char* end = at + std::strcspn(at, "%");
      output.Put({at, static_cast<size_t>(end - at)});
      at = end;
      continue;
    }
    ++at;
    Directive directive = TakeDirective(&at);
    switch (directive.kind) {
      case 0:
        break;
      case 'd':
      case 'i': {
        int64_t value = directive.size == Size::k64 ? va_arg(arguments, int64_t) : va_arg(arguments, int);
        if (directive.size == Size::kShort) value = static_cast<int16_t>(value);
        uint64_t magnitude = value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
        PutNumber(directive, magnitude, value < 0, &output);
        break;
      }
      case 'u':
      case 'x':
      case 'X': {
        uint64_t value =
            directive.size == Size::k64 ? va_arg(arguments, uint64_t) : va_arg(arguments, unsigned);
        if (directive.size == Size::kShort) value = static_cast<uint16_t>(value);
        PutNumber(directive, value, false, &output);
        break;
      }
      case 'p':
        directive.precision = 16;
        PutNumber(directive, reinterpret_cast<uintptr_t>(va_arg(arguments, void*)), false, &output);
        break;
      case 'c':
      case 'C': {
        int value = va_arg(arguments, int);
        char16_t wide = static_cast<char16_t>(value);
        char narrow = static_cast<char>(value);
        if (TakesWide(directive))
          PutWideText(directive, &wide, 1, &output);
        else
          PutText(directive, {&narrow, 1}, &output);
        break;
      }
      case 's':
      case 'S':
        if (TakesWide(directive)) {
          const char16_t* text = va_arg(arguments, const char16_t*);
          PutWideText(directive, text, text ? static_cast<int>(std::char_traits<char16_t>::length(text)) : 0,
                      &output);
        } else {
          const char* text = va_arg(arguments, const char*);
          PutText(directive, text ? text : "", &output);
        }
        break;
      default:  // "%%", and what is no directive stands for itself
        output.Put({&directive.kind, 1});
    }
  }
  return output.End();
}

}  // namespace tarn::platform
