// What a KDC, or somebody who plays one, may answer.

#include <doctest/doctest.h>

#include "netlib/asn1/errors.h"
#include "netlib/auth/damaged.h"
#include "netlib/kerberos/files/ccache.h"
#include "netlib/kerberos/gss/gss_context.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"
#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/test_kdc.h"

using namespace tarn;
using test::TestKdc;

namespace {

// A client's side without a network.
struct Login {
  Login() { TestKdc::SetUser(&login); }

  // Carries requests and replies between exchange and kdc until no request is needed or an error
  // ends the loop. Finally it builds a token, so a result of 0 means that the login can be used.
  // The Reset lets one Login run several times.
  int Run(TestKdc& kdc) {
    exchange.Reset();
    String request, token;
    while (exchange.NeedsRequest()) {
      if (int error = exchange.BuildRequest(request)) return error;
      if (int error = exchange.TakeReply(BytesOf(kdc.Answer(request)))) return error;
    }
    GssContext context(client);
    return exchange.BuildGssToken(context, token);
  }

  KerberosClient client;
  KrbLogin login;
  // Declared last because its initializer uses the two members above.
  KdcExchange exchange{client, client, login};
};

// Writes a list with a single entry for the encryption type. Salt and parameters are left out if
// they are empty, which is not the same as sending them with no content.
void AppendEtypeInfo(KrbWriter& writer, int type, int enctype, const char* salt, ByteView parameters = {}) {
  KrbWriter entries;
  entries.Sequence([&] {
    entries.Sequence([&] {
      entries.Int(0, enctype);
      if (*salt != 0) entries.Text(1, salt);
      if (!parameters.empty()) entries.Octets(2, parameters);
    });
  });
  TestKdc::AppendPaData(writer, type, entries.Bytes());
}

constexpr int kEtypeInfo = 11, kEtypeInfo2 = 19;

}  // namespace

TEST_CASE("a login ends with the fault of an answer") {
  // Iteration counts with the high byte first: 0, and 0x00100001 = 1048577.
  constexpr uint8_t kNone[] = {0, 0, 0, 0}, kTooMany[] = {0, 0x10, 0, 1};
  const struct {
    const char* what;
    TestKdc::Fault fault;
    int code;
    const char* text;
    // How many requests the KDC saw: 2 for a plain login, 3 if it first wants proof, 1 if its
    // first answer already ends the login.
    int requests;
  } cases[] = {
      {"nothing", {}, 0, "", 2},
      {"an older answer", {.nonce_offset = 1}, KerberosError::kBadReply, "Error response", 1},
      {"for another service", {.service = "krbtgt/TEST"}, KerberosError::kBadReply, "Error response", 2},
      {"proof wanted, a type and its salt told",
       {.hints = [](KrbWriter& w) { AppendEtypeInfo(w, kEtypeInfo2, KrbEnctype::kRc4, ""); }},
       0,
       "",
       3},
      {"proof wanted without a hint", {.hints = [](KrbWriter&) {}}, 0, "", 3},
      {"a type that nobody offered",
       {.hints = [](KrbWriter& w) { AppendEtypeInfo(w, kEtypeInfo2, KrbEnctype::kDesCbcMd5, ""); }},
       KerberosError::kWrongKey,
       "Cannot find encryption type match with server.",
       1},
      {"no iterations",
       {.padata = [&](KrbWriter& w) { AppendEtypeInfo(w, kEtypeInfo, KrbEnctype::kAes256Sha1, "", kNone); }},
       KerberosError::kUnknownType,
       "Unsupported encryption type.",
       1},
      {"too many iterations",
       {.padata =
            [&](KrbWriter& w) { AppendEtypeInfo(w, kEtypeInfo, KrbEnctype::kAes256Sha1, "", kTooMany); }},
       KerberosError::kUnknownType,
       "Unsupported encryption type.",
       1},
      {"proof wanted for ever",
       {.always_wants_proof = true},
       KerberosError::kRefused,
       "Received KRB-ERROR response. Error Code: 0x19 (KDC_ERR_PREAUTH_REQUIRED). Additional "
       "preauthentication "
       "required.",
       4},
  };
  for (const auto& c : cases) {
    CAPTURE(std::string(c.what));
    Login login;
    TestKdc kdc;
    // The rows with padata carry iteration counts, which RC4 has no use for, so those run with
    // AES.
    kdc.enctype = c.fault.padata ? KrbEnctype::kAes256Sha1 : KrbEnctype::kRc4;
    kdc.fault = c.fault;
    CHECK(login.Run(kdc) == c.code);
    CHECK(login.client.LastErrorText() == std::string(c.text));
    CHECK(kdc.requests == c.requests);
  }
}

TEST_CASE("a KDC may know the service by another name, but one of another realm isn't the service") {
  Login login;
  login.login.kdc_options = 0x00010000;  // canonicalize
  TestKdc kdc;
  // Accepted because of the option above. Without it, the row "for another service" ends with
  // kBadReply.
  kdc.fault.service = "its/name";
  CHECK(login.Run(kdc) == 0);
  // A krbtgt of another realm is a referral and not a ticket for the service, so it is refused
  // even with the option.
  kdc.fault.service = "krbtgt/OTHER";
  CHECK(login.Run(kdc) == KerberosError::kRefused);
  CHECK(login.client.LastErrorText() == std::string("The KDC refers to another realm: krbtgt/OTHER"));
}

TEST_CASE("who came with a ticket doesn't show his password") {
  Login login;
  TestKdc kdc;
  kdc.fault.always_wants_proof = true;
  KrbCredential credential;
  credential.key = TestKdc::RandomKey(KrbEnctype::kAes256Sha1);
  REQUIRE(credential.ticket.AssignSz("a ticket") == 0);
  login.exchange.Reset();
  login.exchange.StartWith(credential);
  String request;
  REQUIRE(login.exchange.BuildRequest(request) == 0);
  CHECK(login.exchange.TakeReply(BytesOf(kdc.Answer(request))) == KerberosError::kRefused);
  // After a password login the same demand is answered with a proof made from the password. Here
  // the exchange must be over, because one more request could give that proof away.
  CHECK(!login.exchange.NeedsRequest());
}

TEST_CASE("an answer at the wrong time, or none at all") {
  Login login;
  TestKdc kdc;
  String request;
  login.exchange.Reset();
  REQUIRE(login.exchange.BuildRequest(request) == 0);
  const std::string first_reply = kdc.Answer(request);
  // A bad reply must not use up the request. The real first reply is still accepted after these
  // two.
  CHECK(login.exchange.TakeReply({}) == KerberosError::kBadReply);
  CHECK(login.exchange.TakeReply(BytesOf("what?")) == KerberosError::kBadReply);
  REQUIRE(login.exchange.TakeReply(BytesOf(first_reply)) == 0);
  REQUIRE(login.exchange.BuildRequest(request) == 0);
  // The first reply again, now to the second request: it was good once but does not belong here.
  CHECK(login.exchange.TakeReply(BytesOf(first_reply)) == KerberosError::kBadReply);
}

TEST_CASE("answers that are cut or changed") {
  for (bool wants_proof : {false, true})
    for (int after = 0; after < (wants_proof ? 1 : 2); ++after) {
      CAPTURE(wants_proof);
      CAPTURE(after);
      TestKdc kdc;
      if (wants_proof)
        kdc.fault.hints = [](KrbWriter& w) { AppendEtypeInfo(w, kEtypeInfo2, KrbEnctype::kRc4, "salt"); };
      auto login = std::make_unique<Login>();
      String request;
      // Starts the exchange over, delivers the replies before number after and returns that one
      // undelivered, so that the exchange is waiting for it.
      const auto prepare = [&] {
        kdc.requests = 0;
        login->exchange.Reset();
        for (int i = 0;; ++i) {
          REQUIRE(login->exchange.BuildRequest(request) == 0);
          const std::string reply = kdc.Answer(request);
          if (i == after) return reply;
          REQUIRE(login->exchange.TakeReply(BytesOf(reply)) == 0);
        }
      };
      std::string reply = prepare();
      test::ForEachDamaged(BytesOf(reply), [&](ByteView damaged) {
        const int error = login->exchange.TakeReply(damaged);
        // A shortened reply has to fail. One of full length may pass, since not each byte of it
        // matters to the client.
        if (damaged.size() < reply.size()) CHECK(error != 0);
        // An accepted reply has moved the exchange on, so it is brought back to waiting before the
        // next one. The new reply is dropped, as the damaged ones are all made from the first.
        if (!login->exchange.AwaitsReply()) (void)prepare();  // nothing that mattered was changed
      });
    }
}
