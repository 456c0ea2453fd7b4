#include "netlib/auth/digest_auth.h"

#include <doctest/doctest.h>

#include "netlib/auth/auth_scheme.h"
#include "platform/system/random.h"

using namespace tarn;

namespace {

constexpr uint8_t kRandom[] = {0x0A, 0x4F, 0x11, 0x3B};

DigestAuth AuthFor(std::string_view challenge, std::string_view body = {}) {
  platform::ScriptedRandom random(kRandom);
  DigestAuth auth;
  auth.user = "Mufasa";
  auth.password = "Circle Of Life";
  REQUIRE(auth.ParseChallenge(challenge) == 0);
  auth.SetRequest("GET", "/dir/index.html", body);
  return auth;
}

}  // namespace

TEST_CASE("a challenge is answered as RFC 2617 has it") {
  // Its own example (3.5) without and with a quality of protection; the last one by hashlib.
  struct {
    const char* challenge;
    const char* parts[2];
  } cases[] = {
      {R"(realm="testrealm@host.com", nonce="dcd98b7102dd2f0e8b11d0f600bfb0c093", opaque="5ccc")",
       {R"(uri="/dir/index.html", response="670fd8c2df070c60b045671b8b24ff02")", R"(, opaque="5ccc")"}},
      {R"(Realm="testrealm@host.com",qop="auth,auth-int",NONCE="dcd98b7102dd2f0e8b11d0f600bfb0c093")",
       {R"(, qop="auth", nc=00000001, cnonce="0a4f113b")", R"(response="6629fae49393a05397450978507c4ef1")"}},
      {R"(realm="a, b", qop="auth-int", algorithm=MD5-sess, nonce="n")",
       {R"(realm="a, b")", R"(response="51256c4cce4965bf310fe9a85d742868")"}},
  };
  for (auto& c : cases) {
    CAPTURE(c.challenge);
    DigestAuth auth = AuthFor(c.challenge, "body");
    std::string value;
    REQUIRE(auth.BuildAuthorization(&value) == 0);
    CAPTURE(value);
    for (const char* part : c.parts) CHECK(value.find(part) != value.npos);
  }
}

TEST_CASE("quotes and backslashes end no text too early") {
  DigestAuth auth = AuthFor(R"(realm="a \"b\"", nonce="n")");
  auth.user = R"(DOMAIN\an"n)";
  std::string value;
  REQUIRE(auth.BuildAuthorization(&value) == 0);
  CHECK(value.starts_with(R"(Digest username="DOMAIN\\an\"n", realm="a \"b\"", nonce="n", )"));
}

TEST_CASE("each request on one challenge is counted") {
  DigestAuth auth = AuthFor(R"(realm="r", nonce="n", qop="auth")");
  std::string first, second;
  REQUIRE(auth.BuildAuthorization(&first, true) == 0);
  REQUIRE(auth.BuildAuthorization(&second) == 0);
  CHECK(first.find(R"(algorithm="md5", qop="auth", nc=00000001, cnonce="0a4f113b")") != first.npos);
  CHECK(second.find(R"(nc=00000002, cnonce="0a4f113b")") != second.npos);
}

TEST_CASE("challenges that can't be answered") {
  DigestAuth auth = AuthFor(R"(realm="r", nonce="known")");
  REQUIRE(auth.ParseChallenge(R"(realm="r", nonce="other", algorithm=SHA-256)") == 0);
  std::string value;
  REQUIRE(auth.BuildAuthorization(&value) == 0);
  CHECK(value.find(R"(nonce="known")") != value.npos);

  REQUIRE(auth.ParseChallenge(R"(realm="r", nonce="n", qop="token")") == 0);
  std::string unchanged = value;
  CHECK(auth.BuildAuthorization(&value) == DigestAuth::kUnknownQop);
  CHECK(auth.ErrorText() == "Digest authentication error: unknown qop value.");
  auth.Reset();
  CHECK(auth.BuildAuthorization(&value) == 0);
  CHECK(value == unchanged);
}

TEST_CASE("one line may have several challenges") {
  const std::vector<std::string_view> challenges = SplitChallenges(
      R"(Basic realm="a, b \", c", charset="UTF-8", Digest nonce = "n", qop="auth,auth-int",NTLM, Negotiate YQ==, Digest qop=auth,auth-int, nonce=m)");
  CHECK(challenges == std::vector<std::string_view>{R"(Basic realm="a, b \", c", charset="UTF-8")",
                                                    R"(Digest nonce = "n", qop="auth,auth-int")", "NTLM",
                                                    "Negotiate YQ==", "Digest qop=auth,auth-int, nonce=m"});
}

TEST_CASE("a challenge may have blanks, and lists without quotes") {
  DigestAuth auth = AuthFor(R"(qop=auth,auth-int, nonce = "n", realm=r)");
  std::string value;
  REQUIRE(auth.BuildAuthorization(&value) == 0);
  for (std::string_view part : {R"(nonce="n")", R"(realm="r")", R"(qop="auth")"}) {
    CAPTURE(part);
    CHECK(value.find(part) != value.npos);
  }
}
