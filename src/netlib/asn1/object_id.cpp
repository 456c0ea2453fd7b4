/*
 * Turns the contents of an object identifier into dotted text and back, and checks the form of
 * such text. A number is a run of 7-bit groups with the high bit set on all octets but the last,
 * and the first two numbers share one run as 40 * first + second. Reading works on decimal
 * strings, so size doesn't matter there; writing counts in uint64_t.
 */
#include "netlib/asn1/object_id.h"

#include <algorithm>
#include <string>
#include <vector>

#include "netlib/asn1/errors.h"

namespace tarn::pki {

namespace {

// Reading holds the octet limit against each number and stops quietly at the limit of numbers.
// Writing holds it against the whole contents and fails above either limit.
constexpr size_t kMostOctets = 128, kMostArcs = 256;
constexpr uint32_t kFirstArcs = 40;  // X.690, 8.19.4: the first two numbers share one

bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

// A number of groups of 7 bits, of any size.
std::string DecimalOf(ByteView groups) {
  std::string digits = "0";  // the last one first
  for (uint8_t group : groups) {
    // Multiplies the decimal by 128 and adds the group: 86 48 gives 6, then 6 * 128 + 72 = 840.
    int carry = group & 0x7F;
    for (char& digit : digits) {
      carry += (digit - '0') * 128;
      digit = static_cast<char>('0' + carry % 10);
      carry /= 10;
    }
    for (; carry > 0; carry /= 10) digits.push_back(static_cast<char>('0' + carry % 10));
  }
  std::reverse(digits.begin(), digits.end());
  return digits;
}

// decimal -= subtrahend, which is not larger.
void Subtract(std::string& decimal, int subtrahend) {
  for (size_t i = decimal.size(); i-- > 0 && subtrahend > 0; subtrahend /= 10) {
    int digit = decimal[i] - '0' - subtrahend % 10;
    if (digit < 0) {
      digit += 10;
      // The borrow adds 1 to what the next digit loses: 113 - 80 gives 033, cut to 33 below.
      subtrahend += 10;
    }
    decimal[i] = static_cast<char>('0' + digit);
  }
  decimal.erase(0, std::min(decimal.find_first_not_of('0'), decimal.size() - 1));
}

void AppendSubidentifier(uint64_t value, std::string& out) {
  // Ten groups of 7 bits hold any 64-bit value.
  char groups[10];
  int count = 0;
  do groups[count++] = static_cast<char>(value & 0x7F);
  while ((value >>= 7) > 0);
  while (count > 1) out.push_back(static_cast<char>(groups[--count] | 0x80));
  out.push_back(groups[0]);
}

}  // namespace

int ObjectIdToText(ByteView contents, ByteString& text) {
  std::string result;
  size_t arcs = 0;
  while (!contents.empty() && arcs < kMostArcs) {
    const auto last =
        std::find_if(contents.begin(), contents.end(), [](uint8_t octet) { return octet < 0x80; });
    const size_t length = std::min(static_cast<size_t>(last - contents.begin()) + 1, contents.size());
    if (length > kMostOctets) return Asn1Error::kBadElement;
    std::string number = DecimalOf(contents.first(length));
    if (arcs == 0) {
      // Decided on the text, since a huge number would not fit std::stoi. Below 80 the first
      // number is 0 or 1, so 42 is 1.2; from 80 on it is 2, so 120 is 2.40.
      const bool is_small = number.size() < 2 || (number.size() == 2 && number < "80");
      const int first = is_small ? std::stoi(number) / int{kFirstArcs} : 2;
      Subtract(number, first * int{kFirstArcs});
      result = std::to_string(first);
      ++arcs;
    }
    result += '.' + number;
    ++arcs;
    contents = contents.subspan(length);
  }
  return text.Assign(arcs > 0 ? std::string_view(result) : "0");
}

int ObjectIdFromText(std::string_view text, ByteString& contents) {
  std::vector<uint64_t> arcs = {0};
  for (char c : text) {
    if (!IsDigit(c)) {
      arcs.push_back(0);
      continue;
    }
    arcs.back() = arcs.back() * 10 + static_cast<uint64_t>(c - '0');
    // Checked after each digit, so the uint64_t can't overflow.
    if (arcs.back() > UINT32_MAX) return Asn1Error::kEncodingFailed;
  }
  if (arcs.size() > kMostArcs) return Asn1Error::kEncodingFailed;
  std::string octets;
  if (arcs.size() < 2) {
    octets.push_back(0);
  } else {
    AppendSubidentifier(arcs[0] * kFirstArcs + arcs[1], octets);
    for (size_t i = 2; i < arcs.size(); ++i) AppendSubidentifier(arcs[i], octets);
  }
  if (octets.size() > kMostOctets) return Asn1Error::kEncodingFailed;
  return contents.Assign(std::string_view(octets));
}

// The size of the numbers isn't looked at, so ObjectIdFromText may still refuse a text that
// passes.
bool IsOidText(std::string_view text) {
  const auto is_dot = [](char c) { return c == '.'; };
  if (text.empty() || is_dot(text.front()) || is_dot(text.back())) return false;
  if (!std::all_of(text.begin(), text.end(), [&](char c) { return IsDigit(c) || is_dot(c); })) return false;
  return text.find('.') != text.npos && text.find("..") == text.npos;
}

}  // namespace tarn::pki
