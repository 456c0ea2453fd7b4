#include "netlib/asn1/asn1_element.h"
#include "netlib/asn1/der_reader.h"
#include "netlib/auth/token_dump.h"
#include "netlib/base/bytes/byte_text.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"

namespace tarn {

using pki::Asn1Element;
using pki::DerTag;

namespace {

constexpr char kLineEnd[] = "\r\n";

// A SEQUENCE whose elements are numbered by tags around them.
class Fields {
 public:
  explicit Fields(ByteView sequence) : sequence_(sequence) { (void)sequence_.ParseChildren(); }

  // What the tag holds; empty when there is no such field.
  ByteView operator[](int number) const {
    for (const Asn1Element& child : sequence_.Children())
      if (child.Tag() == DerTag::Explicit(number)) return child.Contents();
    return {};
  }
  std::string NumberText(int number) const { return std::to_string(Number(number)); }
  int Number(int number) const {
    int32_t value = 0;
    (void)pki::DerGetElement((*this)[number], 0, &value);
    return value;
  }

 private:
  Asn1Element sequence_;
};

void DumpKerberosToken(ByteView contents, std::string* log) {
  constexpr const char* kKinds[] = {"", "KRB_AP_REQ", "KRB_AP_REP", "KRB_ERROR"};
  const ByteView message = contents.subspan(pki::DerTlvLength(contents));  // behind the mechanism
  if (message.size() < 2) return;
  const auto kind = LoadLittle<uint16_t>(message.data());
  if (kind == 0 || kind >= std::size(kKinds)) {
    *log += "Unknown type(" + std::to_string(kind) + ")\r\n";
    return;
  }
  *log += std::string("Kerberos ") + kKinds[kind] + " token:\r\n";
  if (kind == 1) DumpKrbApReq(Asn1Element(message.subspan(2)).Contents(), "\t\t\t", log);
}

void DumpMechanismToken(ByteView token, std::string* log) {
  constexpr std::string_view kKerberos = "1.2.840.113554.1.2.2";
  *log += "\t\tFound mech token, length is " + std::to_string(token.size()) + ". ";
  const ByteView contents = Asn1Element(token).Contents();
  String mechanism;
  if (pki::DerGetElementOid(contents, 0, mechanism) != 0)
    *log += kLineEnd;  // NTLM's messages have no frame
  else if (mechanism == kKerberos)
    DumpKerberosToken(contents, log);
  else
    *log += "\t\tUnknown mech token, OID is " + std::string(mechanism.View()) + kLineEnd;
}

void DumpSpnegoInit(ByteView sequence, std::string* log) {
  const Fields fields(sequence);
  Asn1Element mechanisms(fields[0]);
  if (mechanisms.ParseChildren() == 0) *log += "\t\tFound mech types: \r\n";
  for (const Asn1Element& mechanism : mechanisms.Children()) {
    String text;
    if (pki::DerGetElementOid(mechanism.Der(), 0, text) == 0)
      *log += "\t\t\t" + std::string(text.View()) + kLineEnd;
  }
  ByteView token;
  if (pki::DerGetElementValue(fields[2], 0, &token) == 0) DumpMechanismToken(token, log);
}

}  // namespace

void DumpGssToken(ByteView token, std::string* log) {
  constexpr std::string_view kSpnego = "1.3.6.1.5.5.2";
  *log += "Found GSS-API token:\r\n";
  const ByteView contents = Asn1Element(token).Contents();
  String mechanism;
  if (pki::DerGetElementOid(contents, 0, mechanism) != 0) return;
  *log += "\tOID: " + std::string(mechanism.View()) + kLineEnd;
  if (mechanism != kSpnego) {
    *log += "Unknown token OID.";
    return;
  }
  ByteView sequence;
  uint8_t tag = 0;
  if (pki::DerGetElementValue(contents, 1, &sequence, &tag) != 0) return;
  *log += "\tFound SPNEGO token. ";
  if (tag == DerTag::Explicit(0)) {
    *log += "Init token (NegTokenInit):\r\n";
    DumpSpnegoInit(sequence, log);
  } else {
    *log += tag == DerTag::Explicit(1) ? "Response token (NegTokenTarg).\r\n"
                                       : "Unknown token type (" + std::to_string(tag) + ").\r\n";
  }
}

void DumpKrbApReq(ByteView request, const std::string& prefix, std::string* log) {
  constexpr int kApReq = 14, kError = 30;
  const auto line = [&](const std::string& text) { *log += prefix + text + kLineEnd; };
  const Fields fields(request);
  if (fields[0].empty()) return;
  line("Pvno : " + fields.NumberText(0));
  if (int type = fields.Number(1); type != kApReq) {
    *log += type == kError ? "NSG Type : KRB-ERROR (30)\r\n"
                           : "\t\tNSG Type : Unknown (" + std::to_string(type) + ")\r\n";
    return;
  }
  line("NSG Type : AP-REQ (14)");

  ByteView options;  // with the number of unused bits in front
  if (pki::DerGetElementValue(fields[2], 0, &options) != 0) return;
  if (options.size() < 4) {
    line("APOptions: Unknown");
  } else {
    const uint8_t first = options[options.size() - 4];
    line(std::string("APOptions: use-session-key(") + (first & 0x40 ? '1' : '0') + ") mutual-required(" +
         (first & 0x20 ? '1' : '0') + ") " + HexText(options));
  }

  const Fields ticket(Asn1Element(fields[3]).Contents());
  line("Ticket: ");
  line("\tTkt-vno: " + ticket.NumberText(0));
  line("\tRealm: " + std::string(TextOf(Asn1Element(ticket[1]).Contents())));
  const Fields name(ticket[2]);
  line("\tPrincipal Name: type(" + name.NumberText(0) + ")");
  Asn1Element components(name[1]);
  (void)components.ParseChildren();
  for (const Asn1Element& component : components.Children())
    line("\t\tName: " + std::string(TextOf(component.Contents())));
  line("Authenticator Encryption Type: " + Fields(fields[4]).NumberText(0));
}

}  // namespace tarn
