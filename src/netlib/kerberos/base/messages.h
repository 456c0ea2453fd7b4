// What all Kerberos messages are made of (RFC 4120, 5): a SEQUENCE whose fields stand in explicit tags, one inside an
// application's tag that tells the message.
//
//   KrbWriter writer;
//   writer.Message(KrbTag::kApReply, [&] {
//     writer.Int(0, kKrbVersion);
//     writer.EncryptedData(2, key.enctype, ciphertext);
//   });
//
//   KrbFields reply;
//   if (int error = reply.Parse(bytes, KrbTag::kApReply)) return error;
//   if (int error = reply.GetInt(0, &version)) return error;
//
// Reading gives Asn1Error::kBadElement and kMalformed. What a reader hands out is a part of the bytes that it was given.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/asn1/der_writer.h"
#include "netlib/kerberos/base/enctypes.h"

namespace tarn {

using pki::DerTag;

constexpr int kKrbVersion = 5;

struct KrbTag {
  enum : uint8_t {
    kTicket = DerTag::Application(1),
    kAuthenticator = DerTag::Application(2),
    kTicketPart = DerTag::Application(3),
    kAsRequest = DerTag::Application(10),
    kAsReply = DerTag::Application(11),
    kTgsRequest = DerTag::Application(12),
    kTgsReply = DerTag::Application(13),
    kApRequest = DerTag::Application(14),
    kApReply = DerTag::Application(15),
    kAsReplyPart = DerTag::Application(25),
    kTgsReplyPart = DerTag::Application(26),
    kApReplyPart = DerTag::Application(27),
    kError = DerTag::Application(30),
  };
};
constexpr int KrbMessageType(uint8_t tag) {
  return tag & 0x1F;
}

struct KrbNameType {
  enum : int { kUnknown = 0, kPrincipal = 1, kService = 2 };
};

class KrbWriter : public pki::DerWriter {
 public:
  template <typename Write>
  void Message(uint8_t tag, Write write) {
    Constructed(tag, [&] { Sequence(write); });
  }
  template <typename Write>
  void Field(int number, Write write) {
    Constructed(DerTag::Explicit(number), write);
  }
  void Int(int number, int32_t value);
  void Text(int number, std::string_view text);
  void Time(int number, std::string_view time);
  void Octets(int number, ByteView bytes);
  void Options(int number, uint32_t bits);
  void Key(int number, const KrbKey& key);
  void EncryptedData(int number, int enctype, ByteView ciphertext);
  void EncryptedData(int enctype, ByteView ciphertext);
  void PrincipalName(int number, std::string_view name, int type);
};

class KrbFields {
 public:
  // A SEQUENCE, alone or in a tag that it must have. What follows it is left alone: decrypted messages have padding.
  [[nodiscard]] int Parse(ByteView der, uint8_t tag = 0);

  int Count() const { return static_cast<int>(fields_.size()); }
  bool Has(int number) const { return Find(number) != nullptr; }

  // What stands in the field as a whole element.
  [[nodiscard]] int GetElement(int number, ByteView* element) const;
  [[nodiscard]] int GetInt(int number, int32_t* value) const;
  [[nodiscard]] int GetOctets(int number, ByteView* contents) const;
  [[nodiscard]] int GetText(int number, std::string* text) const;
  [[nodiscard]] int GetOptions(int number, ByteView* bits) const;
  [[nodiscard]] int GetKey(int number, KrbKey* key) const;

 private:
  struct Field {
    uint8_t tag;
    ByteView element;
  };
  const Field* Find(int number) const;

  std::vector<Field> fields_;
};

struct KrbEncryptedData {
  int enctype = KrbEnctype::kNone;
  int key_version = -1;
  ByteView ciphertext;

  [[nodiscard]] int Parse(const KrbFields& message, int number);
  [[nodiscard]] int Parse(ByteView sequence);
};

// Each "/" separates two; in a name without any the first "@" does.
std::vector<std::string_view> KrbNameComponents(std::string_view name);

struct KrbPrincipalName {
  int type = 0;
  std::vector<std::string> components;

  // KerberosError::kInvalid, also for a component with a zero byte: it would be another name to whoever takes it as text.
  [[nodiscard]] int Parse(const KrbFields& message, int number, ComponentBase& owner);
  std::string Text() const;  // with "/"
};

std::string KerberosTimeNow();  // 20240102030405Z
// False when the text is no such time.
[[nodiscard]] bool KerberosTimeToUnixMs(std::string_view time, int64_t* milliseconds);

// The time of an authenticator. Within a process no two are the same, else the second would count as a replay.
struct KrbTimestamp {
  std::string time;
  int32_t microseconds = 0;

  static KrbTimestamp Now();
  bool operator==(const KrbTimestamp&) const = default;
};

}  // namespace tarn
