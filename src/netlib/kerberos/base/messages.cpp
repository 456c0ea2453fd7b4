/*
 * Writes and reads the DER structures that Kerberos messages are made of, and converts its times.
 * KrbWriter wraps each value in a numbered field, with nested lambdas for nested sequences. For
 * reading, KrbFields::Parse splits a sequence into its fields, and the getters then find them by
 * number; KrbEncryptedData and KrbPrincipalName are built on that. Parse has to succeed before a
 * getter is of use.
 */
#include "netlib/kerberos/base/messages.h"

#include <algorithm>
#include <mutex>

#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/asn1/errors.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/encoding/date_pattern.h"

namespace tarn {

using pki::Asn1Error;

namespace {

constexpr char kTimePattern[] = "yyyyMMddHHmmss";

std::string TimeText(int64_t milliseconds) {
  DateFields date;
  String text;
  // Both calls return 0 on success, and a failure of either gives an empty text. The pattern ends
  // with seconds, so 1500 milliseconds become "19700101000001Z".
  const bool is_written = UnixMillisToDateFields(milliseconds, &date) == 0 &&
                          FormatDateTimeByPattern(text, kTimePattern, date) == 0;
  return is_written ? std::string(text.View()) + "Z" : "";
}

}  // namespace

std::vector<std::string_view> KrbNameComponents(std::string_view name) {
  // A slash anywhere wins over an at sign: "a/b@c" gives "a" and "b@c". The components are views
  // of name, whose text must outlive them.
  const char separator = name.find('/') != name.npos ? '/' : '@';
  std::vector<std::string_view> components;
  for (size_t end = name.find(separator); end != name.npos; end = name.find(separator)) {
    components.push_back(name.substr(0, end));
    name.remove_prefix(end + 1);
    // Only the first at sign separates: "a@b@c" gives "a" and "b@c", whereas "a/b/c" gives three
    // components.
    if (separator == '@') break;
  }
  // The rest is added even if empty, so there is at least one component.
  components.push_back(name);
  return components;
}

void KrbWriter::Int(int number, int32_t value) {
  Field(number, [&] { AppendInt32(value); });
}

void KrbWriter::Text(int number, std::string_view text) {
  Field(number, [&] { AppendText(text, DerTag::kGeneralString); });
}

void KrbWriter::Time(int number, std::string_view time) {
  Field(number, [&] { AppendText(time, DerTag::kGeneralizedTime); });
}

void KrbWriter::Octets(int number, ByteView bytes) {
  Field(number, [&] { AppendTlv(bytes); });
}

void KrbWriter::Options(int number, uint32_t bits) {
  uint8_t bytes[4];
  // Kerberos counts flags from the most significant bit, so big-endian order puts flag 0,
  // 0x80000000, at the front of the bit string.
  StoreBig(bytes, bits);
  Field(number, [&] { AppendBitString(bytes); });
}

void KrbWriter::Key(int number, const KrbKey& key) {
  // KrbFields::GetKey reads the same numbers back, 0 for the type and 1 for the bytes.
  Field(number, [&] {
    Sequence([&] {
      Int(0, key.enctype);
      Octets(1, key.bytes);
    });
  });
}

void KrbWriter::EncryptedData(int number, int enctype, ByteView ciphertext) {
  Field(number, [&] { EncryptedData(enctype, ciphertext); });
}

void KrbWriter::EncryptedData(int enctype, ByteView ciphertext) {
  Sequence([&] {
    // Field 1, the optional key version, is left out; KrbEncryptedData::Parse accepts both forms.
    Int(0, enctype);
    Octets(2, ciphertext);
  });
}

void KrbWriter::PrincipalName(int number, std::string_view name, int type) {
  Field(number, [&] {
    Sequence([&] {
      Int(0, type);
      Field(1, [&] {
        Sequence([&] {
          // Each component becomes a string of its own, so "HTTP/host" is written as two and the
          // slash itself is not sent.
          for (std::string_view component : KrbNameComponents(name))
            AppendText(component, DerTag::kGeneralString);
        });
      });
    });
  });
}

int KrbFields::Parse(ByteView der, uint8_t tag) {
  // Lets the object be used again, and leaves no fields of an earlier message behind if this one
  // fails.
  fields_.clear();
  pki::Asn1Element sequence(der);
  // Tag 0 means that der is the sequence itself. Otherwise it must be wrapped in this tag, which
  // is taken off first.
  if (tag != 0) {
    if (sequence.Tag() != tag) return Asn1Error::kBadElement;
    sequence = pki::Asn1Element(sequence.Contents());
  }
  if (sequence.Tag() != DerTag::kSequence) return Asn1Error::kBadElement;
  if (int error = sequence.ParseChildren()) return error;
  // Keeps each field's number as its tag, and as its element what the tag encloses.
  for (pki::Asn1Element field : sequence.Children()) fields_.push_back({field.Tag(), field.Contents()});
  return 0;
}

const KrbFields::Field* KrbFields::Find(int number) const {
  // Should a number occur twice, the first field counts. The pointer is good only until the next
  // Parse.
  const auto found = std::ranges::find(fields_, DerTag::Explicit(number), &Field::tag);
  return found != fields_.end() ? &*found : nullptr;
}

int KrbFields::GetElement(int number, ByteView* element) const {
  const Field* field = Find(number);
  // A missing field is an error here, so optional ones must be asked for with Has first.
  if (field == nullptr) return Asn1Error::kBadElement;
  *element = field->element;
  return 0;
}

int KrbFields::GetInt(int number, int32_t* value) const {
  ByteView element;
  if (int error = GetElement(number, &element)) return error;
  return pki::DerGetElement(element, 0, value);
}

int KrbFields::GetOctets(int number, ByteView* contents) const {
  ByteView element;
  if (int error = GetElement(number, &element)) return error;
  return pki::DerGetElementValue(element, 0, contents);
}

int KrbFields::GetText(int number, std::string* text) const {
  ByteView contents;
  if (int error = GetOctets(number, &contents)) return error;
  *text = TextOf(contents);
  return 0;
}

int KrbFields::GetOptions(int number, ByteView* bits) const {
  ByteView element;
  if (int error = GetElement(number, &element)) return error;
  return pki::DerGetElementBitString(element, 0, bits);
}

int KrbFields::GetKey(int number, KrbKey* key) const {
  ByteView element, bytes;
  KrbFields fields;
  if (int error = GetElement(number, &element)) return error;
  if (int error = fields.Parse(element)) return error;
  if (int error = fields.GetInt(0, &key->enctype)) return error;
  if (int error = fields.GetOctets(1, &bytes)) return error;
  // The type is already stored by now, so after a failure the key may be half filled.
  return key->bytes.Assign(bytes);
}

int KrbEncryptedData::Parse(const KrbFields& message, int number) {
  ByteView sequence;
  if (int error = message.GetElement(number, &sequence)) return error;
  return Parse(sequence);
}

int KrbEncryptedData::Parse(ByteView sequence) {
  KrbFields fields;
  if (int error = fields.Parse(sequence)) return error;
  if (int error = fields.GetInt(0, &enctype)) return error;
  // Without this field key_version keeps the value it had.
  if (fields.Has(1))
    if (int error = fields.GetInt(1, &key_version)) return error;
  // ciphertext is a view that outlives the local fields, so the message's bytes must be kept as
  // long as it is used.
  return fields.GetOctets(2, &ciphertext);
}

int KrbPrincipalName::Parse(const KrbFields& message, int number, ComponentBase& owner) {
  ByteView sequence, names;
  KrbFields fields;
  if (int error = message.GetElement(number, &sequence)) return error;
  if (int error = fields.Parse(sequence)) return error;
  // Exactly the type and the list of names; a sequence with more or fewer fields is refused.
  if (fields.Count() != 2) return owner.SetError(KerberosError::kInvalid, "Invalid PrincipalName");
  if (int error = fields.GetInt(0, &type)) return error;
  if (int error = fields.GetElement(1, &names)) return error;
  pki::Asn1Element list(names);
  if (int error = list.ParseChildren()) return error;
  components.clear();
  for (pki::Asn1Element name : list.Children()) {
    components.emplace_back(TextOf(name.Contents()));
    // A zero byte would cut the name short wherever it is read as a C string.
    if (components.back().find('\0') != std::string::npos)
      return owner.SetError(KerberosError::kInvalid, "Invalid PrincipalName");
  }
  return 0;
}

std::string KrbPrincipalName::Text() const {
  std::string text;
  for (const std::string& component : components) text += component + "/";
  // Takes off the slash after the last component: "HTTP" and "host" give "HTTP/host". Without
  // components there is nothing to take off.
  if (!text.empty()) text.pop_back();
  return text;
}

std::string KerberosTimeNow() {
  return TimeText(GetUnixTimeMillis());
}

bool KerberosTimeToUnixMs(std::string_view time, int64_t* milliseconds) {
  if (!time.ends_with('Z')) return false;
  time.remove_suffix(1);
  DateFields date;
  // The copy is needed for c_str, since a string_view needn't end with a zero. "19700101000001Z"
  // gives 1000.
  return ParseDateTimeByPattern(std::string(time).c_str(), kTimePattern, &date) &&
         DateFieldsToUnixMillis(date, milliseconds) == 0;
}

KrbTimestamp KrbTimestamp::Now() {
  constexpr int64_t kPerSecond = 1'000'000, kPerMillisecond = 1000;
  static std::mutex mutex;  // guards last
  static int64_t last = 0;  // microseconds since 1970
  // The system time counts steps of 100 nanoseconds, so ten make a microsecond.
  const auto now = static_cast<int64_t>((platform::GetSystemTimeAsFileTime() - platform::kUnixEpoch) / 10);
  const std::lock_guard lock(mutex);
  // No two calls in a row give the same time: if last is 5,000,000 and now is the same or slightly
  // less, 5,000,001 is used. If now is 3,000,000, two seconds back, the clock is followed instead.
  const bool is_used = now <= last && last - now < kPerSecond;  // else the clock was set back
  last = is_used ? last + 1 : now;
  // Both parts come from last, so they agree: 1,234,567 gives the text of second 1 and 234,567
  // microseconds.
  return {TimeText(last / kPerMillisecond), static_cast<int32_t>(last % kPerSecond)};
}

}  // namespace tarn
