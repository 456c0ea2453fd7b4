// Security contexts and their messages, with both ends here. gss_peers.cpp has those with another implementation.

#include "netlib/kerberos/gss/gss_context.h"

#include <doctest/doctest.h>

#include "netlib/auth/damaged.h"
#include "netlib/base/bytes/endian.h"
#include "netlib/base/text/hex.h"
#include "netlib/kerberos/gss/tickets.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"
#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/test_kdc.h"
#include "netlib/kerberos/written_files.h"
#include "platform/clock/times.h"

using namespace tarn;
using platform::ManualClock;
using test::TestKdc;

namespace {

// Somebody who has just logged in, and the service that he comes to.
struct Ends {
  // Gives the service a keytab with the very key that the KDC seals its tickets with, as version
  // 1. It goes through a file, so that Load is the same as for a real service.
  Ends() {
    TestKdc::SetUser(&login);
    const std::string entry = test::KeytabEntry(
        {TestKdc::kRealm, "service", 1, kdc.service_key.enctype, std::string(kdc.service_key.bytes.View())});
    REQUIRE(keytab.Load(test::Write(folder_, "keytab", "\5\2" + entry).c_str()) == 0);
  }

  // Runs a whole login without a network: the exchange says whether it needs another request, and
  // the KDC object answers each in place. The result is the token for the service. A further call
  // starts the initiator afresh, so a reply to an earlier token no longer fits it.
  String LogIn() {
    KdcExchange exchange(client, client, login);
    String request, token;
    exchange.Reset();
    while (exchange.NeedsRequest()) {
      REQUIRE(exchange.BuildRequest(request) == 0);
      REQUIRE(exchange.TakeReply(BytesOf(kdc.Answer(request))) == 0);
    }
    initiator.Reset();
    REQUIRE(exchange.BuildGssToken(initiator, token) == 0);
    return token;
  }
  // One full handshake. The acceptor has to go first, as its reply is what completes the
  // initiator; afterwards both can wrap and sign for each other.
  void Establish() {
    String reply;
    REQUIRE(acceptor.GssParseApReq(LogIn(), keytab, {}, reply) == 0);
    REQUIRE(initiator.GssParseApRep(reply) == 0);
  }

  TestKdc kdc;
  KerberosClient client;
  KrbLogin login;
  // Built from client, which therefore has to be declared above it.
  GssContext initiator{client};
  // The acceptor reports its errors here, apart from those of the client.
  ComponentBase service;
  GssContext acceptor{service};
  KrbKeytab keytab;

 private:
  // A member rather than a local of the constructor, since a test opens the keytab again by its
  // FileName.
  platform::TempFolder folder_;
};

// Folds both outcomes into one string for comparing: the result, or the error's number and text,
// as in "702 Not supported".
std::string Set(KerberosClient& client, const std::string& text) {
  const char* result = "";
  const int error = client.ConfigText(text.c_str(), &result);
  return error != 0 ? std::to_string(error) + " " + client.LastErrorText() : result;
}

}  // namespace

TEST_CASE("a service takes a token when it is the right one") {
  const auto now = platform::GetSystemTimeAsFileTime();
  ManualClock clock(now);
  Ends ends;
  String reply;
  const auto accept = [&](ByteView token) {
    const int error = ends.acceptor.GssParseApReq(token, ends.keytab, {}, reply);
    return error != 0 ? ends.service.LastErrorText() : "";
  };
  CHECK(accept(ends.LogIn()) == std::string());
  CHECK(ends.initiator.GssParseApRep(reply) == 0);

  // An AP-REP repeats the time of the authenticator that it answers. The clock moves on between
  // the logins, so the first reply can't pass for the second.
  const String old_reply = reply;
  clock.Advance(1000);
  CHECK(accept(ends.LogIn()) == std::string());
  CHECK(ends.initiator.GssParseApRep(old_reply) != 0);  // of another login
  CHECK(ends.initiator.GssParseApRep(reply) == 0);

  const String token = ends.LogIn();
  // The token is first 299'000 old and then 301'000, on either side of five minutes in
  // milliseconds.
  clock.Advance(299'000);
  CHECK(accept(token) == std::string());
  clock.Advance(2000);
  CHECK(accept(token) ==
        std::string("Client time and Server time differs by more than the allowable clock skew"));
  ends.kdc.fault.ticket_end = "20200101000000Z";
  CHECK(accept(ends.LogIn()) == std::string("The ticket has expired"));
  // Assigning the whole fault also takes back the ticket_end set above, which would otherwise
  // still be in force.
  ends.kdc.fault = {.ticket_client = "ben"};
  CHECK(accept(ends.LogIn()) == std::string("The ticket and authenticator do not match"));
  // The explicit length 7 keeps the zero byte and what follows it. Read as a C string the name
  // would end there and look like "ann", so it has to be refused as a name.
  ends.kdc.fault = {.ticket_client = std::string_view("ann\0ben", 7)};
  CHECK(accept(ends.LogIn()) == std::string("Invalid PrincipalName"));
}

TEST_CASE("tokens that are cut, changed or from another context") {
  Ends ends, others;
  String reply, message, token, mic;
  const String request = ends.LogIn();
  // Only cuts must fail here: a changed byte may lie where it makes no difference to the result.
  test::ForEachDamaged(request, [&](ByteView damaged) {
    const int error = ends.acceptor.GssParseApReq(damaged, ends.keytab, {}, reply);
    if (damaged.size() < ByteView(request).size()) CHECK(error != 0);
  });
  REQUIRE(ends.acceptor.GssParseApReq(request, ends.keytab, {}, reply) == 0);
  test::ForEachDamaged(String(reply), [&](ByteView damaged) {
    const int error = ends.initiator.GssParseApRep(damaged);
    if (damaged.size() < ByteView(reply).size()) CHECK(error != 0);
  });
  // A new login for both, so that what follows does not depend on the state the damaged tokens
  // left behind.
  ends.Establish();
  others.Establish();
  REQUIRE(ends.initiator.GssWrap(BytesOf("a message"), token) == 0);
  REQUIRE(ends.initiator.GssGetMic(BytesOf("a message"), mic) == 0);
  REQUIRE(ends.acceptor.GssUnwrap(token, message) == 0);
  CHECK(message == "a message");
  CHECK(ends.acceptor.GssVerifyMic(mic, BytesOf("a message")) == 0);
  CHECK(others.acceptor.GssUnwrap(token, message) == KerberosError::kWrongKey);
  CHECK(others.acceptor.GssVerifyMic(mic, BytesOf("a message")) == KerberosError::kWrongKey);
  // Messages are protected as a whole, so here each real change has to be noticed, not just a cut.
  // A view equal to the original is let through, as it would rightly be accepted.
  const auto is_changed = [](ByteView damaged, ByteView whole) {
    return !std::ranges::equal(damaged, whole);
  };
  test::ForEachDamaged(token, [&](ByteView damaged) {
    if (!is_changed(damaged, token)) return;
    CHECK(ends.acceptor.GssUnwrap(damaged, message) != 0);
    CHECK(ends.acceptor.GssUnwrapBlock(damaged, true, message) != 0);
  });
  test::ForEachDamaged(mic, [&](ByteView damaged) {
    if (is_changed(damaged, mic)) CHECK(ends.acceptor.GssVerifyMic(damaged, BytesOf("a message")) != 0);
  });
}

// Who has a ticket can encrypt anything.
TEST_CASE("an authenticator that holds anything") {
  constexpr int kIfRelevant = 1, kEtypeNegotiation = 129;
  ComponentBase owner;
  KrbTicket ticket;
  // The test makes up the session key, so it can seal any plaintext in the way a client with a
  // ticket could.
  ticket.session_key = TestKdc::RandomKey(KrbEnctype::kRc4);
  KrbWriter types, inner, plain;
  // Enctypes in the client's order of preference. Below, 16 is passed over and 23, kRc4, is taken
  // before the 18 behind it.
  types.Sequence([&] {
    for (int type : {16, 23, 18}) types.AppendInt32(type);
  });
  // Writes a list with one typed element: the type in field 0, the value in field 1. It is used
  // twice, since the negotiation list is itself the value of an if-relevant element.
  const auto append_typed = [](KrbWriter& list, int type, ByteView value) {
    list.Sequence([&] { list.Sequence([&] { list.Int(0, type), list.Octets(1, value); }); });
  };
  append_typed(inner, kEtypeNegotiation, types.Bytes());
  plain.Message(KrbTag::kAuthenticator, [&] {
    plain.Int(0, kKrbVersion);
    plain.Text(1, TestKdc::kRealm);
    plain.PrincipalName(2, "ann/of/three", KrbNameType::kPrincipal);
    // Fields 3 and 7, the checksum and the sequence number, are optional and left out.
    plain.Int(4, 5);
    plain.Time(5, KerberosTimeNow());
    plain.Key(6, ticket.session_key);
    plain.Field(8, [&] { append_typed(plain, kIfRelevant, inner.Bytes()); });
  });
  // Encrypts the plaintext correctly however damaged it is. The integrity check then passes, and
  // it is the parser that has to cope with the content.
  const auto read = [&](ByteView plaintext, KrbAuthenticator* authenticator) {
    String ciphertext;
    REQUIRE(KrbEncrypt(ticket.session_key, KrbUsage::kAuthenticator, plaintext, ciphertext, owner) == 0);
    return authenticator->Parse({KrbEnctype::kRc4, -1, ciphertext}, ticket, owner);
  };
  KrbAuthenticator whole;
  REQUIRE(read(plain.Bytes(), &whole) == 0);
  CHECK(whole.client.components == std::vector<std::string>{"ann", "of", "three"});
  CHECK(KrbNegotiatedEnctype(whole.authorization_data) == KrbEnctype::kRc4);
  test::ForEachDamaged(plain.Bytes(), [&](ByteView damaged) {
    KrbAuthenticator authenticator;
    const int error = read(damaged, &authenticator);
    if (damaged.size() < plain.Bytes().size()) CHECK(error != 0);
    (void)KrbNegotiatedEnctype(authenticator.authorization_data);
  });
}

TEST_CASE("the settings by which messages are tried") {
  KerberosClient client;
  // 64 hex digits are the 32 bytes that a key of type 18 needs.
  const std::string key(64, '7'), end = "\r\n";
  // The arguments are lines: enctype, key, sequence number, message in hex. The number -2147483648
  // has to appear as 0x80000000 in the token's 8 bytes, without its sign spreading into the upper
  // half.
  const std::string mic = Set(client, "TestGSSGetMic=18" + end + key + end + "-2147483648" + end + "616263");
  CHECK(mic.starts_with("040404ffffffffff0000000080000000"));  // by the initiator, with the acceptor's key
  CHECK(Set(client, "TestGSSVerifyMic=18" + end + key + end + "616263" + end + mic) == "");
  CHECK(Set(client, "TestGSSVerifyMic=18" + end + key + end + "616264" + end + mic) ==
        "953 Invalid checksum in the MIC Token");

  // The client keeps the unfinished MIC between settings: a block with False yields nothing, the
  // one with True the MIC of all.
  CHECK(Set(client, "TestGSSGetMicBlock=18" + end + key + end + "5" + end + "61" + end + "False") == "");
  const std::string in_blocks =
      Set(client, "TestGSSGetMicBlock=18" + end + key + end + "5" + end + "6263" + end + "True");
  // Checked as "ab" and "c" though it was made from "a" and "bc": where the message is divided
  // must not matter.
  CHECK(Set(client,
            "TestGSSVerifyMicBlock=18" + end + key + end + "6162" + end + in_blocks + end + "False") == "");
  // The MIC came with the first block, so its line may be empty here.
  CHECK(Set(client, "TestGSSVerifyMicBlock=18" + end + key + end + "63" + end + end + "true") == "");

  const std::string token = Set(client, "TestGSSWrap=18" + end + key + end + "1" + end + "616263");
  CHECK(token.starts_with("050406ff000000000000000000000001"));
  CHECK(Set(client, "TestGSSUNWrap=18" + end + key + end + token) == "616263");
  std::string blocks =
      Set(client, "TestGSSWrapBlock=18" + end + key + end + "1" + end + "61" + end + "False");
  blocks += Set(client, "TestGSSWrapBlock=18" + end + key + end + "1" + end + "6263" + end + "True");
  CHECK(Set(client, "TestGSSUNWrap=18" + end + key + end + blocks) == "616263");
  // 20 digits are 10 bytes, which ends inside the header of 16. Nothing can come out yet, and the
  // last block has to return the whole message.
  CHECK(Set(client, "TestGSSUNWrapBlock=18" + end + key + end + blocks.substr(0, 20) + end + "False") == "");
  CHECK(Set(client, "TestGSSUNWrapBlock=18" + end + key + end + blocks.substr(20) + end + "True") ==
        "616263");

  for (const char* setting : {"TestGSSGetMic=", "TestGSSGetMicBlock=", "TestGSSWrapBlock="}) {
    CAPTURE(std::string(setting));
    CHECK(Set(client, setting + ("23" + end + key.substr(32) + end + "1" + end + "61" + end + "True")) ==
          "702 Not supported");
  }
  // Places count hex digits, two to a byte: 4 is byte 2, the flags, and 30 is byte 15, the end of
  // the sequence number. That last change leaves a valid header that differs from the encrypted
  // copy, hence "inconsistent".
  const struct {
    size_t place;
    const char* digits;
    const char* text;
  } cases[] = {
      {0, "04", "953 Invalid Wrap token id"},
      {4, "04", "953 Invalid Wrap token: not sealed"},
      {6, "00", "953 Invalid Wrap token Filler"},
      {8, "01", "953 Wrap token with non-zero EC field is not supported"},
      {14, "1c", "953 Wrap token with non-zero RCC field is not supported"},
      {30, "02", "953 Wrap token contains inconsistent header content"},
      {40, "zz", "953 Integrity check error."},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.text));
    std::string changed = token;
    CHECK(Set(client, "TestGSSUNWrap=18" + end + key + end + changed.replace(c.place, 2, c.digits)) ==
          c.text);
  }
  // 80 digits are 40 bytes, so 24 follow the header. Confounder, header copy and checksum alone
  // take 16 + 16 + 12 = 44.
  CHECK(Set(client, "TestGSSUNWrapBlock=18" + end + key + end + token.substr(0, 80) + end + "True") ==
        "202 Invalid Wrap token: too short");
}

TEST_CASE("the settings by which contexts are tried") {
  Ends ends;
  KerberosClient client;
  const String token = ends.LogIn();
  CHECK(Set(client, "TestGSSParseAPReq=" + HexText(token)) == "-1 TODO");  // there is no key to read it with
  // Now the client plays the service, with the key from the keytab file of ends.
  REQUIRE(client.SetKeytabFile(ends.keytab.FileName().c_str()) == 0);
  const std::string reply = Set(client, "TestGSSParseAPReq=" + HexText(token));
  const KrbKey& session_key = ends.initiator.keys.session_key;
  // Then the same client plays the initiator: given the session key of the login, it opens the
  // reply that it has just made and lists the acceptor's subkey and number.
  const std::string answer = Set(client, "TestGSSParseAPRep=" + std::to_string(session_key.enctype) + "\r\n" +
                                             HexText(session_key.bytes) + "\r\n" + reply);
  const GssKeys& keys = client.Context().keys;
  CHECK(answer ==
        "18\r\n" + HexText(keys.acceptor_subkey.bytes) + "\r\n" + std::to_string(keys.acceptor_number));
  CHECK(keys.acceptor_subkey.bytes.Length() == 32);
}

TEST_CASE("the frame of an answer") {
  // The frame adds 13 bytes to the content: 11 for the mechanism's OID and 2 for the token id. So
  // 114 gives 127, the last length that fits in one byte, and 115 gives 128, written 8180. 242
  // gives 255, expected as 8200ff, and 40000 gives 40013, which is 0x9c4d.
  const struct {
    size_t size;
    const char* start;
  } cases[] = {
      {114, "607f06"}, {115, "60818006"}, {242, "608200ff06"}, {243, "6082010006"}, {40000, "60829c4d06"}};
  for (const auto& c : cases) {
    String token;
    REQUIRE(KrbWrapGssToken(KrbTag::kApReply, BytesOf(std::string(c.size, 'x')), token) == 0);
    CHECK(HexText(token).starts_with(c.start));
  }
}
