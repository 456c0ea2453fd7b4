/*
 * Turns a JSON Web Key into a key container and back. Parsing first settles the kind of key from
 * "kty", then walks the members: those with a field in the key are decoded into it, and each one
 * is kept as a text attribute too. Export writes the type, curve and numbers from the key itself
 * and then adds the kept members that it hasn't written yet. NumbersOf ties member names to fields
 * for both directions, so a name added there is read, written and left out of the kept ones.
 */
#include "netlib/pki/formats/jwk.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/encoding/date_pattern.h"
#include "netlib/base/text/numbers.h"
#include "netlib/formats/json/component.h"
#include "netlib/pki/errors.h"
#include "netlib/pki/keys/key_encoding.h"
#include "netlib/pubkey/ec/curve_params.h"
#include "netlib/pubkey/records/number_bytes.h"

namespace tarn::pki {

namespace {

using formats::JsonComponent;
using formats::JsonNode;
using formats::JsonType;
using pubkey::EcCurveId;

constexpr std::string_view kAttribute = "JWK_", kOtherPrimes = "oth";
constexpr size_t kMostMembers = 1000;   // each is looked for among all others
// In "JWK_3_nbf" the digit is at index 4 and the name starts at index 6. This holds as long as the
// values of JsonType have one digit.
constexpr size_t kAttributePrefix = 6;  // with the type's digit and a line
// The 3 is part of the name that is looked up, so a date given as a JSON string is kept under
// another name and not found here.
constexpr char kNotBefore[] = "JWK_3_nbf", kNotAfter[] = "JWK_3_exp";

struct KeyType {
  KeyContainer::Kind kind;
  std::string_view name;
};
constexpr KeyType kTypes[] = {
    {KeyContainer::kRsa, "RSA"}, {KeyContainer::kEllipticCurve, "EC"}, {KeyContainer::kEdwards, "OKP"}};

struct Curve {
  int id;
  std::string_view name;
};
constexpr Curve kCurves[] = {
    {EcCurveId::kSecp256r1, "P-256"},
    {EcCurveId::kSecp384r1, "P-384"},
    {EcCurveId::kSecp521r1, "P-521"},
    {EcCurveId::kSecp256k1, "secp256k1"},
    {EcCurveId::kBrainpoolP256r1, "BP-256"},
    {EcCurveId::kBrainpoolP384r1, "BP-384"},
    {EcCurveId::kBrainpoolP512r1, "BP-512"},
    {EcCurveId::kEd25519, "Ed25519"},
    {EcCurveId::kEd448, "Ed448"},
    {EcCurveId::kX25519, "X25519"},
    {EcCurveId::kX448, "X448"},
};

// The pointer leads into the key that was given to NumbersOf, so the key must outlive the list.
struct Number {
  std::string_view name;
  String* value;
  bool is_private;
};
std::vector<Number> NumbersOf(KeyContainer& key) {
  // The names are bound by position and must follow the order of the record's fields; with two of
  // them swapped this would still compile and fill the wrong fields.
  auto& [e, n, p, q, dp, dq, q_inverse, d] = key.rsa;
  if (key.kind == KeyContainer::kRsa)
    return {{"n", &n, false}, {"e", &e, false},  {"d", &d, true},   {"p", &p, true},
            {"q", &q, true},  {"dp", &dp, true}, {"dq", &dq, true}, {"qi", &q_inverse, true}};
  if (key.kind == KeyContainer::kEllipticCurve)
    return {{"x", &key.ec.x, false}, {"y", &key.ec.y, false}, {"d", &key.ec.d, true}};
  return {{"x", &key.edwards.encoded_public_key, false}, {"d", &key.edwards.encoded_private_key, true}};
}

pubkey::EcKeyData& CurveKey(KeyContainer& key) {
  return key.kind == KeyContainer::kEdwards ? key.edwards : key.ec;
}

int ReadCurve(std::string_view name, KeyContainer& key) {
  const auto curve = std::ranges::find(kCurves, name, &Curve::name);
  if (curve == std::end(kCurves)) return PkiError::kUnsupported;
  // The curve must suit the key type: "P-256" in an "OKP" key is refused, as such a key has
  // encoded halves and no x and y numbers.
  if (pubkey::HasEncodedKeys(curve->id) != (key.kind == KeyContainer::kEdwards))
    return PkiError::kUnsupported;
  CurveKey(key).curve_id = curve->id;
  return 0;
}

// A name without a field returns 0, and ReadMembers still keeps it. That includes "crv" in an RSA
// key.
int ReadMember(const std::string& name, std::string_view value, KeyContainer& key) {
  if (name == "crv" && key.kind != KeyContainer::kRsa) return ReadCurve(value, key);
  for (const Number& number : NumbersOf(key))
    if (number.name == name) {
      if (int error = number.value->Assign(value)) return error;
      return Base64Decode(*number.value, {.url_safe = true});
    }
  return 0;
}

int ReadMembers(JsonComponent& json, KeyContainer& key) {
  std::set<std::string> names;
  int position = 0;
  for (const JsonNode* member = json.Root()->FirstChild(); member != nullptr; member = member->Next()) {
    // The member is selected by its position, counted from 1, so its name can hold characters that
    // mean something in a path. The count must advance in step with the node.
    if (int error = json.SetXPath(("/json/[" + std::to_string(++position) + "]").c_str())) return error;
    const std::string value = json.GetValue();
    // A repeated name is refused, since it would be unclear which value counts. Member 1001 is
    // refused as well.
    if (!names.insert(member->name).second || names.size() > kMostMembers) return PkiError::kUnsupported;
    if (int error = ReadMember(member->name, value, key)) return error;
    // The value is kept as it was read, numbers still in Base64. Private members are kept too,
    // which is why WriteKeptMembers has to filter them.
    const std::string attribute =
        std::string(kAttribute) + std::to_string(static_cast<int>(member->type)) + "_" + member->name;
    if (int error = key.SetAttribute(attribute, value)) return error;
  }
  return 0;
}

int ReadCertificates(JsonNode* list, std::vector<X509Certificate>& chain) {
  for (const JsonNode* text = list->FirstChild(); text != nullptr; text = text->Next()) {
    String der;
    if (int error = der.Assign(std::string_view(text->value))) return error;
    // Certificates in "x5c" are in ordinary Base64, unlike the numbers, which use the URL
    // alphabet.
    if (int error = Base64Decode(der)) return error;
    if (int error = X509CertificateParse(der, chain.emplace_back())) return error;
  }
  return 0;
}

// For an "OKP" key the curve alone is looked at, not x.
bool IsComplete(const KeyContainer& key) {
  if (key.kind == KeyContainer::kRsa) return !key.rsa.n.IsEmpty() && !key.rsa.e.IsEmpty();
  return key.kind == KeyContainer::kEllipticCurve ? key.ec.HasPublicKey()
                                                  : pubkey::HasEncodedKeys(key.edwards.curve_id);
}

std::string Quoted(std::string_view text) {
  std::string quoted = "\"";
  for (char c : text) {
    char code[8];
    if (static_cast<uint8_t>(c) < ' ') {
      std::snprintf(code, sizeof code, "\\u%04x", c);
      quoted += code;
      continue;
    }
    if (c == '"' || c == '\\') quoted += '\\';
    quoted += c;
  }
  return quoted + '"';
}

// Values must be finished JSON, so strings go through Quoted first. The opening brace comes with
// the first Add, so Text needs at least one; JwkExport adds "kty" before anything else.
class ObjectText {
 public:
  void Add(std::string_view name, std::string_view value) {
    text_ += (text_.empty() ? "{" : ",") + Quoted(name) + ":" + std::string(value);
  }
  std::string Text() const { return text_ + "}"; }

 private:
  std::string text_;
};

int WriteNumbers(KeyContainer& key, bool with_private_key, ObjectText& object) {
  // Numbers of an EC key are written at the full size of the field: for P-256 an x of 31 bytes is
  // brought to 32. RSA numbers go without leading zeros instead, and those of "OKP" keys stay as
  // they are. The key is changed by this, so it must be a working copy.
  const int length = key.kind == KeyContainer::kEllipticCurve ? pubkey::EcCurveFieldSize(key.ec.curve_id) : 0;
  for (const Number& number : NumbersOf(key)) {
    if (number.is_private && !with_private_key) continue;
    if (key.kind == KeyContainer::kRsa) pubkey::StripLeadingZeros(*number.value);
    if (length > 0)
      if (int error = pubkey::BigNumber::FitToLength(length, *number.value)) return error;
    String text;
    if (int error = Base64Encode(text, number.value->Data(), number.value->Length(), {.url_safe = true}))
      return error;
    object.Add(number.name, Quoted(text.View()));
  }
  return 0;
}

// What the key's attributes have and was not written from the key itself.
void WriteKeptMembers(const KeyContainer& key, KeyContainer& written, bool with_private_key,
                      ObjectText& object) {
  // The list has the private names even when just the public key is written. So a kept "d" counts
  // as written and is dropped instead of slipping into a public key.
  const std::vector<Number> numbers = NumbersOf(written);
  for (int i = 0; i < key.attribute_names.Count(); ++i) {
    std::string_view name(key.attribute_names.GetAt(i),
                          static_cast<size_t>(key.attribute_names.GetLengthAt(i)));
    const std::string_view value(key.attribute_values.GetAt(i),
                                 static_cast<size_t>(key.attribute_values.GetLengthAt(i)));
    if (!name.starts_with(kAttribute) || name.size() <= kAttributePrefix) continue;
    const auto type = static_cast<JsonType>(name[kAttribute.size()] - '0');
    name.remove_prefix(kAttributePrefix);
    const bool is_written = name == "kty" || (name == "crv" && key.kind != KeyContainer::kRsa) ||
                            std::ranges::find(numbers, name, &Number::name) != numbers.end();
    if (is_written || (name == kOtherPrimes && !with_private_key)) continue;
    // Strings were kept without quotes and escapes and get them back here. Numbers, lists and the
    // like go out as the text that was kept, and this is how "x5c" gets into the export.
    object.Add(name, type == JsonType::kNull     ? "null"
                     : type == JsonType::kString ? Quoted(value)
                                                 : std::string(value));
  }
}

// Of seconds since 1970, in local time.
String DateText(const KeyContainer& key, const char* attribute, const char* pattern) {
  constexpr int64_t kLastSecond = 253'402'300'799;  // of the year 9999
  String text;
  DateFields date;
  const int64_t seconds = StrToInt64(key.GetAttribute(attribute));
  // The range is checked before the multiplication, so the product can't overflow. A date outside
  // it gives an empty text.
  if (seconds < 0 || seconds > kLastSecond || UnixMillisToDateFields(seconds * 1000, &date) != 0) return text;
  if (UtcFieldsToLocal(&date, true)) (void)FormatDateTime(text, pattern, date);
  return text;
}

}  // namespace

int JwkParse(ByteView text, KeyWithChain& item) {
  JsonComponent json;
  json.options = {.build_dom = true,
                  .keep_input = true,
                  .string_options = JsonComponent::kOmitQuotes | JsonComponent::kResolveEscapes,
                  .value_from_input = true};
  if (int error = json.Input(std::string(TextOf(text)).c_str())) return error;
  // An end_position of 0 is taken as a root that was not closed, so cut-off text is refused even
  // if Input reports no error.
  const bool is_whole = json.Root() != nullptr && json.Root()->end_position != 0;
  // PathExists also selects what it finds, and GetValue below reads that selection. No other path
  // may be looked up in between.
  if (!is_whole || !json.PathExists("/json/kty")) return PkiError::kUnsupported;
  const auto type = std::ranges::find(kTypes, json.GetValue(), &KeyType::name);
  if (type == std::end(kTypes)) return PkiError::kUnsupported;
  // The kind has to be set before the members are read, because NumbersOf and ReadCurve depend on
  // it and "kty" may stand anywhere in the object.
  item.key.kind = type->kind;
  if (int error = ReadMembers(json, item.key)) return error;
  if (!IsComplete(item.key)) return PkiError::kUnsupported;
  return json.PathExists("/json/x5c") ? ReadCertificates(json.Selected(), item.chain) : 0;
}

int JwkExport(const KeyContainer& key, bool with_private_key, ByteString& out) {
  const auto type = std::ranges::find(kTypes, key.kind, &KeyType::kind);
  if (type == std::end(kTypes)) return PkiError::kNoSuchForm;
  KeyContainer written;
  // From here on the numbers come from this copy, so the caller's key stays unchanged; the kept
  // members are still taken from the original.
  if (int error = with_private_key ? CompletePrivateKey(key, written) : key.CopyPublic(written)) return error;
  ObjectText object;
  object.Add("kty", Quoted(type->name));
  if (key.kind != KeyContainer::kRsa) {
    const auto curve = std::ranges::find(kCurves, CurveKey(written).curve_id, &Curve::id);
    if (curve == std::end(kCurves)) return PkiError::kNoSuchForm;
    object.Add("crv", Quoted(curve->name));
  }
  if (int error = WriteNumbers(written, with_private_key, object)) return error;
  WriteKeptMembers(key, written, with_private_key, object);
  return out.Assign(std::string_view(object.Text()));
}

// The call with chain[0] goes to the overload for a certificate, not back to this one. A "nbf"
// that is there but out of range gives an empty text and doesn't fall back to the certificate.
String EffectiveDateText(const KeyWithChain& item, const char* pattern) {
  if (*item.key.GetAttribute(kNotBefore) != 0) return DateText(item.key, kNotBefore, pattern);
  return item.chain.empty() ? String() : EffectiveDateText(item.chain[0], pattern);
}

String ExpirationDateText(const KeyWithChain& item, const char* pattern) {
  if (*item.key.GetAttribute(kNotAfter) != 0) return DateText(item.key, kNotAfter, pattern);
  return item.chain.empty() ? String() : ExpirationDateText(item.chain[0], pattern);
}

}  // namespace tarn::pki
