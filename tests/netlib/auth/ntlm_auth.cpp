#include "netlib/auth/ntlm_auth.h"

#include <doctest/doctest.h>

#include "netlib/auth/damaged.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/errors.h"
#include "netlib/base/text/hex.h"
#include "platform/clock/times.h"
#include "platform/system/child_process.h"
#include "platform/system/random.h"

using namespace tarn;

namespace {

String FromHex(const std::string& digits) {
  String bytes;
  REQUIRE(BytesAppendFromHex(bytes, digits.c_str()) == 0);
  return bytes;
}

// MS-NLMP, 4.2.4.3: a server named "Server" of the domain "Domain".
const std::string kTargetInfo =
    "02000c0044006f006d00610069006e0001000c005300650072007600650072000000000000000000";
const std::string kChallenge =
    "4e544c4d53535000020000000c000c003800000033828ae20123456789abcdef0000000000000000"
    "2400240044000000060070170000000f530065007200760065007200" +
    kTargetInfo.substr(0, 72);

// What a new exchange answers.
int Answer(NtlmAuth& auth, ByteView challenge, String* answer) {
  String negotiate;
  REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "HTTP/web"}, negotiate) == 0);
  return auth.GetToken({.scheme = "NTLM", .target = "HTTP/web", .input = challenge}, *answer);
}

// Judges logins without a domain or a server: every user's password is "secret".
class SambaServer {
 public:
  SambaServer() {
    REQUIRE(samba_.CreatePipes() == 0);
    REQUIRE(samba_.Start(
                "/usr/bin/ntlm_auth",
                {"--configfile=/dev/null", "--helper-protocol=squid-2.5-ntlmssp", "--password=secret"}) == 0);
  }
  ~SambaServer() {
    uint32_t exit_code = 0;
    (void)samba_.Wait(&exit_code);
  }

  std::string Ask(const char* request, ByteView token) {
    String text(request);
    REQUIRE(Base64Encode(text, token.data(), static_cast<int>(token.size())) == 0);
    REQUIRE(text.Append("\n") == 0);
    REQUIRE(samba_.Write(text.Data(), static_cast<size_t>(text.Length())) == 0);
    std::string line;
    size_t read = 0;
    for (char c = 0; samba_.Read(&c, 1, &read) == 0 && read == 1 && c != '\n';) line += c;
    return line;
  }

  std::string LogIn(NtlmAuth& auth) {
    String token, challenge;
    REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "web"}, token) == 0);
    const std::string answer = Ask("YR ", token);
    REQUIRE(answer.starts_with("TT "));
    REQUIRE(challenge.Assign(answer.substr(3)) == 0);
    REQUIRE(Base64Decode(challenge) == 0);
    REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "web", .input = challenge}, token) == 0);
    return Ask("KK ", token).substr(0, 2);
  }

 private:
  platform::ChildProcess samba_;
};

}  // namespace

TEST_CASE("the first message") {
  struct {
    const char* user;
    const char* message;
  } cases[] = {
      {"ann", "4e544c4d5353500001000000078208a200000000000000000000000000000000000000000000000f"},
      {"LAN\\a\\b", "4e544c4d5353500001000000079208a203000300280000000000000000000000000000000000000f4c414e"},
  };
  for (auto& c : cases) {
    CAPTURE(c.user);
    NtlmAuth auth;
    String token;
    REQUIRE(auth.SetCredentials("NTLM", c.user, "secret") == 0);
    REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "web"}, token) == 0);
    CHECK(HexText(token) == c.message);
  }
}

TEST_CASE("the responses are those of MS-NLMP, 4.2") {
  const std::vector<uint8_t> random(64, 0xAA);
  const std::string client_challenge = "aaaaaaaaaaaaaaaa";
  struct {
    const char* version;
    bool negotiates;
    bool uses_version_2;
    std::string lm, nt;
  } cases[] = {
      {"1", false, false, "98def7b87f88aa5dafe2df779688a172def11c7d5ccdef13",
       "67c43011f30298a2ad35ece64f16331c44bdbed927841f94"},
      {"1 with session security", true, false, client_challenge + std::string(32, '0'),
       "7537f803ae367128ca458204bde7caf81e97ed2683267232"},
      {"2", true, true, "86c35097ac9cec102554764a57cccc19" + client_challenge,
       "68cd0ab851e51c96aabc927bebef6a1c01010000000000000000000000000000" + client_challenge + "00000000" +
           kTargetInfo},
  };
  for (auto& c : cases) {
    CAPTURE(c.version);
    platform::ScriptedRandom scripted(random);
    platform::ManualClock clock(0);
    NtlmAuth auth;
    String token;
    auth.UseVersion2(c.uses_version_2);
    REQUIRE(auth.SetCredentials("NTLM", "Domain\\User", "Password") == 0);
    if (c.negotiates) REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "web"}, token) == 0);
    REQUIRE(auth.GetToken({.scheme = "NTLM", .target = "web", .input = FromHex(kChallenge)}, token) == 0);
    CHECK(HexText(NtlmField(token, NtlmOffset::kLmResponse)) == c.lm);
    CHECK(HexText(NtlmField(token, NtlmOffset::kNtResponse)) == c.nt);
    CHECK(HexText(NtlmField(token, NtlmOffset::kUser)) == "5500730065007200");
  }
}

TEST_CASE("samba takes the right password and no other") {
  SambaServer samba;
  struct {
    const char* user;
    const char* password;
    const char* verdict;
  } cases[] = {{"ann", "secret", "AF"},
               {"jürgen", "secret", "AF"},
               {"LAN\\ann", "secret", "AF"},
               {"ann", "Secret", "NA"}};
  for (bool uses_version_2 : {false, true}) {
    for (auto& c : cases) {
      CAPTURE(uses_version_2);
      CAPTURE(c.user);
      NtlmAuth auth;
      auth.UseVersion2(uses_version_2);
      REQUIRE(auth.SetCredentials("NTLM", c.user, c.password) == 0);
      CHECK(samba.LogIn(auth) == c.verdict);
    }
  }
}

TEST_CASE("challenges that nobody answers") {
  struct {
    std::string challenge;
    const char* reason;
  } cases[] = {
      {"4e544c4d53535100", "invalid signature"},
      {"4e544c4d5353500001000000", "invalid message type"},
      {kChallenge.substr(0, 62), "invalid length"},
      {"4e544c4d535350000200000000000000000000000002000001234567890123450000000000000000",
       "no charset negotiated"},
      {"4e544c4d535350000200000000000000000000000100000001234567890123450000000000000000",
       "no NTLM version negotiated"},
  };
  NtlmAuth auth;
  REQUIRE(auth.SetCredentials("NTLM", "ann", "secret") == 0);
  for (auto& c : cases) {
    String answer("as it was");
    CHECK(Answer(auth, FromHex(c.challenge), &answer) == Error::kRefused);
    CHECK(auth.ErrorText() ==
          std::string("Could not process server's NTLM authentication token: ") + c.reason + ".");
    CHECK(answer == "as it was");
  }
  String answer;
  REQUIRE(auth.SetCredentials("NTLM", std::string(40'000, 'a'), "secret") == 0);
  CHECK(Answer(auth, FromHex(kChallenge), &answer) == Error::kRefused);  // no field holds that name in UTF-16
  CHECK(auth.SetCredentials("NTLM", "j\xFCrgen", "secret") == Error::kConversionFailed);
}

TEST_CASE("damaged challenges do no harm") {
  NtlmAuth auth;
  auth.UseVersion2(true);
  REQUIRE(auth.SetCredentials("NTLM", "ann", "secret") == 0);
  test::ForEachDamaged(FromHex(kChallenge), [&](ByteView challenge) {
    String answer;
    if (challenge.empty() || Answer(auth, challenge, &answer) != 0) return;
    CHECK(NtlmField(answer, NtlmOffset::kUser).size() == 6);
  });
}

TEST_CASE("a login in version 2 names its TLS connection") {
  const String hash = FromHex("ea05fefecc6b0bd571dbbc5baa3ed45386d0446835f7b74c85621b9983475f95");
  const std::string pair = "0a0010006586e99d81c2fc984e47172fd4dd0310";
  for (bool is_on : {true, false}) {
    NtlmAuth auth;
    String answer;
    auth.UseVersion2(true);
    REQUIRE(auth.SetCredentials("NTLM", "ann", "secret") == 0);
    REQUIRE(auth.GetToken({.scheme = "NTLM",
                           .target = "web",
                           .input = FromHex(kChallenge),
                           .extended_protection = is_on,
                           .channel_binding = "tls-server-end-point:" + std::string(hash.View())},
                          answer) == 0);
    CHECK((HexText(answer).find(pair) != std::string::npos) == is_on);
  }
}
