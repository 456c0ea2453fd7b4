#include "netlib/pki/x509/name_text.h"

#include <algorithm>

#include "netlib/asn1/object_id.h"
#include "netlib/base/encoding/unicode_bytes.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/scan.h"
#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/x509/name_attributes.h"
#include "netlib/pki/x509/name_reader.h"

namespace tarn::pki {

namespace {

struct Synonym {
  std::string_view name, short_name;
};
constexpr Synonym kSynonyms[] = {{"ST", "S"}, {"EMAIL", "E"}, {"EMAILADDRESS", "E"}, {"TITLE", "T"}};

constexpr std::string_view kIa5Attributes[] = {
    "1.2.840.113549.1.9.1",        // e-mail address
    "0.9.2342.19200300.100.1.25",  // domain component
    "0.9.2342.19200300.100.1.3",   // mail
    "1.2.840.113549.1.9.2",        // unstructured name
};

void ReplaceAll(std::string& text, std::string_view from, std::string_view to) {
  for (size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size())
    text.replace(at, from.size(), to);
}

// Only quotes that the value needed were no part of it.
std::string Unquoted(std::string value) {
  if (value.size() < 2 || value.front() != '"' || value.back() != '"') return value;
  std::string inner = value.substr(1, value.size() - 2);
  if (!DnValueNeedsQuoting(inner)) return value;
  ReplaceAll(inner, "\\\"", "\"");
  return inner;
}

std::string_view WithoutSynonym(std::string_view type) {
  for (const Synonym& synonym : kSynonyms)
    if (type == synonym.name) return synonym.short_name;
  return type;
}

bool IsPrintable(char c) {
  return (c >= '0' && c <= '9') || (ToLowerAscii(c) >= 'a' && ToLowerAscii(c) <= 'z') ||
         std::string_view(" '()+,-./:=?").find(c) != std::string_view::npos;
}

void WriteValue(std::string_view oid, std::string_view value, DerWriter& writer) {
  const bool is_ia5 = std::ranges::find(kIa5Attributes, oid) != std::end(kIa5Attributes);
  const bool is_ascii =
      std::all_of(value.begin(), value.end(), [](char c) { return static_cast<uint8_t>(c) < 0x80; });
  if (is_ia5 && is_ascii) return writer.AppendText(value, DerTag::kIa5String);
  if (std::all_of(value.begin(), value.end(), IsPrintable))
    return writer.AppendText(value, DerTag::kPrintableString);
  int units = 0;
  if (Utf8ToUtf16(nullptr, &units, value.data(), static_cast<int>(value.size())))
    return writer.AppendText(value, DerTag::kUtf8String);
  std::string wide;
  for (char c : value) wide += {'\0', c};
  writer.AppendText(wide, DerTag::kBmpString);
}

// The next part of a name that is put into its canonical form: "=", ",", a quoted text or a plain one. Empty at the
// end, and where a quote isn't closed.
std::string_view DnNextToken(std::string_view& rest) {
  if (rest.empty()) return {};
  if (rest.front() == '=' || rest.front() == ',') {
    const std::string_view token = rest.substr(0, 1);
    rest.remove_prefix(1);
    return token;
  }
  const bool is_quoted = rest.front() == '"';
  size_t end = is_quoted ? 1 : 0;
  for (; end < rest.size(); ++end) {
    if (rest[end] == '\\')
      ++end;
    else if (is_quoted ? rest[end] == '"' : rest[end] == ',' || rest[end] == '=')
      break;
  }
  end = std::min(end, rest.size());
  if (is_quoted && end++ == rest.size()) return {};
  const std::string_view token = TrimSpaces(rest.substr(0, end));
  rest.remove_prefix(end);
  return token;
}

std::string CanonicalType(std::string_view type) {
  constexpr std::string_view kPrefix = "OID.";
  if (type.starts_with(kPrefix) && IsOidText(type.substr(kPrefix.size()))) type.remove_prefix(kPrefix.size());
  std::string name(DnAttributeTable(type));
  std::transform(name.begin(), name.end(), name.begin(), [](char c) { return ToUpperAscii(c); });
  name = WithoutSynonym(name);
  return name == "S" ? "ST" : name;  // the one long name that is the usual one
}

std::string Comparable(std::string_view text) {
  std::string canonical = DnStringParse(text);
  return canonical.empty() ? std::string(text) : canonical;
}

}  // namespace

std::vector<DnPair> DnTextToPairs(std::string_view text) {
  std::vector<DnPair> pairs;
  std::string type, value;
  bool in_value = false, in_quotes = false;
  auto end_pair = [&] {
    pairs.push_back({DnAttributeShortName(type), Unquoted(std::move(value))});
    type.clear();
    value.clear();
    in_value = false;
  };
  for (char c : text) {
    if (!in_value) {
      if (c == '=')
        in_value = true;
      else if (c != ' ')
        type += c;
    } else if (c == ',' && !in_quotes) {
      end_pair();
    } else {
      if (c == '"' && !value.ends_with('\\')) in_quotes = !in_quotes;
      value += c;
    }
  }
  if (in_value) end_pair();
  return pairs;
}

void DnTextToDer(std::string_view text, DerWriter& writer) {
  writer.Sequence([&] {
    for (const DnPair& pair : DnTextToPairs(text)) {
      const std::string oid = DnAttributeShortName(WithoutSynonym(pair.type));
      if (!IsOidText(oid)) return writer.Fail(Error::kRefused);
      writer.Constructed(DerTag::kSet, [&] {
        writer.Sequence([&] {
          writer.AppendOid(oid);
          WriteValue(oid, pair.value, writer);
        });
      });
    }
  });
}

std::string DnStringParse(std::string_view text) {
  std::vector<DnPair> pairs;
  while (!text.empty()) {
    const std::string_view type = DnNextToken(text);
    if (DnNextToken(text) != "=") return {};
    const std::string_view value = DnNextToken(text);
    pairs.push_back({CanonicalType(type), std::string(value)});
    if (!text.empty() && DnNextToken(text) != ",") return {};
  }
  std::stable_sort(pairs.begin(), pairs.end(), [](const DnPair& a, const DnPair& b) {
    return a.type != b.type ? a.type < b.type : a.value < b.value;
  });
  std::string canonical;
  for (const DnPair& pair : pairs) {
    if (!canonical.empty()) canonical += ',';
    canonical += pair.type + '=' + pair.value;
  }
  return canonical;
}

bool DnEquals(std::string_view a, std::string_view b) {
  return Comparable(a) == Comparable(b);
}

}  // namespace tarn::pki
