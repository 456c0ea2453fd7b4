#include "netlib/auth/token_dump.h"

#include <doctest/doctest.h>

#include "netlib/asn1/der_writer.h"
#include "netlib/auth/damaged.h"
#include "netlib/auth/ntlm_messages.h"
#include "netlib/base/encoding/base64.h"

using namespace tarn;
using pki::DerTag;
using pki::DerWriter;

namespace {

std::string Dump(ByteView token, TokenSecrets secrets = TokenSecrets::kShown) {
  std::string log;
  DumpNtlmToken(token, secrets, &log);
  return log;
}

std::string Base64Of(ByteView bytes) {
  String text;
  REQUIRE(Base64Encode(text, bytes.data(), static_cast<int>(bytes.size()), {.line_breaks = true}) == 0);
  return std::string(text.View());
}

// [number] around a value.
template <typename Write>
void Field(DerWriter& writer, int number, Write write) {
  writer.Constructed(DerTag::Explicit(number), write);
}

void NumberField(DerWriter& writer, int number, int value) {
  Field(writer, number, [&] { writer.AppendInt32(value); });
}

// What a browser sends first: SPNEGO around Kerberos's AP-REQ.
String KerberosLogin() {
  constexpr uint8_t kApplication = 0x60, kGeneralString = 0x1B;
  constexpr uint8_t kMutual[] = {0x20, 0, 0, 0};
  DerWriter request;
  request.Constructed(kApplication, [&] {
    request.AppendOid("1.2.840.113554.1.2.2");
    request.AppendEncoded(BytesOf({"\1\0", 2}));
    request.Constructed(kApplication | 14, [&] {
      request.Sequence([&] {
        NumberField(request, 0, 5);
        NumberField(request, 1, 14);
        Field(request, 2, [&] { request.AppendBitString(kMutual); });
        Field(request, 3, [&] {
          request.Constructed(kApplication | 1, [&] {
            request.Sequence([&] {
              NumberField(request, 0, 5);
              Field(request, 1, [&] { request.AppendText("TEST", kGeneralString); });
              Field(request, 2, [&] {
                request.Sequence([&] {
                  NumberField(request, 0, 2);
                  Field(request, 1, [&] {
                    request.Sequence([&] {
                      request.AppendText("HTTP", kGeneralString);
                      request.AppendText("web", kGeneralString);
                    });
                  });
                });
              });
            });
          });
        });
        Field(request, 4, [&] { request.Sequence([&] { NumberField(request, 0, 18); }); });
      });
    });
  });
  DerWriter token;
  token.Constructed(kApplication, [&] {
    token.AppendOid("1.3.6.1.5.5.2");
    Field(token, 0, [&] {
      token.Sequence([&] {
        Field(token, 0, [&] { token.Sequence([&] { token.AppendOid("1.2.840.113554.1.2.2"); }); });
        Field(token, 2, [&] { token.AppendTlv(request.Bytes()); });
      });
    });
  });
  String bytes;
  REQUIRE(token.AssignTo(bytes) == 0);
  return bytes;
}

String Authenticate() {
  const std::u16string user = u"jürgen";
  String token;
  REQUIRE(NtlmAuthenticate{.flags = NtlmFlag::kUnicode,
                           .domain = {},
                           .user = {reinterpret_cast<const uint8_t*>(user.data()), 2 * user.size()},
                           .workstation = {},
                           .lm_response = BytesOf("lm"),
                           .nt_response = BytesOf("nt")}
              .Write(token) == 0);
  return token;
}

}  // namespace

TEST_CASE("every kind of token") {
  String negotiate;
  REQUIRE(NtlmNegotiate{.domain = BytesOf("LAN"), .workstation = {}}.Write(negotiate) == 0);
  const String authenticate = Authenticate(), kerberos = KerberosLogin();
  struct {
    ByteView token;
    std::string text;
  } cases[] = {
      {BytesOf("123"), "Unknown token type.\r\n"},
      {negotiate,
       "Found NTLM token:\r\n\tLength: 43\r\n\tNTLMSSP Signature: NTLMSSP\r\n\tNTLM Message Type: "
       "Negotiate\r\n"
       "\tFlags: 0xa2089207\r\n\tOS Version: Version 0.0 (Build 0); NTLM Current Revision 15\r\n"
       "\tSupplied Domain: LAN\r\n"},
      {authenticate,
       "Found NTLM token:\r\n\tLength: 88\r\n\tNTLMSSP Signature: NTLMSSP\r\n\tNTLM Message Type: "
       "Authenticate\r\n"
       "\tFlags: 0x1\r\n\tOS Version: Version 0.0 (Build 0); NTLM Current Revision 15\r\n\tUser: jürgen\r\n"
       "\tLM/LMv2 Response: 6c6d\r\n\tNTLM/NTLMv2 Response: 6e74\r\n"},
      {kerberos,
       "Found GSS-API token:\r\n\tOID: 1.3.6.1.5.5.2\r\n\tFound SPNEGO token. Init token (NegTokenInit):\r\n"
       "\t\tFound mech types: \r\n\t\t\t1.2.840.113554.1.2.2\r\n"
       "\t\tFound mech token, length is 90. Kerberos KRB_AP_REQ token:\r\n\t\t\tPvno : 5\r\n"
       "\t\t\tNSG Type : AP-REQ (14)\r\n"
       "\t\t\tAPOptions: use-session-key(0) mutual-required(1) 0020000000\r\n\t\t\tTicket: \r\n"
       "\t\t\t\tTkt-vno: 5\r\n\t\t\t\tRealm: TEST\r\n\t\t\t\tPrincipal Name: type(2)\r\n\t\t\t\t\tName: "
       "HTTP\r\n"
       "\t\t\t\t\tName: web\r\n\t\t\tAuthenticator Encryption Type: 18\r\n"},
  };
  CHECK(Dump({}) == "Token is empty.\r\n");
  for (auto& c : cases) CHECK(Dump(c.token) == c.text + "\tRaw Data: " + Base64Of(c.token) + "\r\n");

  const std::string masked = Dump(authenticate, TokenSecrets::kMasked);
  CHECK(
      masked.ends_with("\tUser: jürgen\r\n\tLM/LMv2 Response: ******\r\n\tNTLM/NTLMv2 Response: ******\r\n"
                       "\tRaw Data: ******\r\n"));
}

TEST_CASE("a challenge's names are readable") {
  constexpr char kChallenge[] =
      "NTLMSSP\0\2\0\0\0\2\0\2\0\x30\0\0\0\1\0\x80\0ABCDEFGH\0\0\0\0\0\0\0\0\x14\0\x14\0\x32\0\0\0"
      "S\0\1\0\4\0S\0T\0\7\0\4\0\1\2\3\4\0\0\0\0";
  CHECK(Dump(BytesOf({kChallenge, sizeof kChallenge - 1}))
            .find("\tFlags: 0x800001\r\n\tTarget Name: S\r\n\tChallenge: 4142434445464748\r\n"
                  "\tReserved: 0000000000000000\r\n\tTarget Information: Type: 1 (Server name), Data: ST\t"
                  "Type: 7 (Timestamp), Data: 01020304\t\r\n") != std::string::npos);
}

TEST_CASE("damaged tokens are dumped as far as they go") {
  const String tokens[] = {Authenticate(), KerberosLogin()};
  for (const String& token : tokens)
    test::ForEachDamaged(token, [](ByteView damaged) { CHECK(!Dump(damaged).empty()); });
}
