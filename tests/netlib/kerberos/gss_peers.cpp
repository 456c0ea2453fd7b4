// Security contexts and messages with another implementation, in both roles.

#include <doctest/doctest.h>

#include <cstdlib>

#include "netlib/base/text/hex.h"
#include "netlib/kerberos/files/keytab.h"
#include "netlib/kerberos/gss/gss_context.h"
#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/krb5_kdc.h"
#include "platform/system/random.h"

using namespace tarn;
using test::Krb5Kdc;
using test::Peer;
using test::PeerListener;
using test::Program;

namespace {

// Starts a Python program that connects back to a port opened here, then talks to it in lines. The
// constructor relies on the order of the members: the listener's port is an argument of the
// program, and Accept waits for that program.
class GssPeer {
 public:
  GssPeer()
      : program_({"/usr/bin/python3",
                  std::string(getenv("TARN_SOURCE_DIR")) + "/tests/netlib/kerberos/gss_peer.py",
                  std::to_string(listener_.Port())}),
        peer_(listener_.Accept()) {}

  // Sends the command with both arguments in hex and returns the answer decoded from hex. An
  // answer that starts with "error" fails the test.
  std::string Ask(const std::string& command, ByteView first = {}, ByteView second = {}) const {
    peer_.Send(command + " " + HexText(first) + " " + HexText(second) + "\n");
    // The answer can arrive in pieces; only the line end tells that it is complete.
    std::string answer;
    while (!answer.ends_with('\n')) answer += peer_.Receive();
    answer.pop_back();
    CAPTURE(command);
    CHECK(!answer.starts_with("error"));
    String bytes;
    REQUIRE(BytesAppendFromHex(bytes, answer.c_str()) == 0);
    return std::string(bytes.View());
  }

 private:
  PeerListener listener_;
  Program program_;
  Peer peer_;
};

// Signed and sealed, both ways, whole and in pieces.
void CheckMessages(const GssPeer& peer, GssContext& context) {
  const std::string message(1000, 'm');
  String token, part, opened;
  REQUIRE(context.GssWrap(BytesOf(message), token) == 0);
  CHECK(peer.Ask("unwrap", token) == message);
  REQUIRE(context.GssGetMic(BytesOf(message), token) == 0);
  CHECK(peer.Ask("verify", BytesOf(message), token) == "right");
  REQUIRE(context.GssUnwrap(BytesOf(peer.Ask("wrap", BytesOf(message))), opened) == 0);
  CHECK(opened == message);
  CHECK(context.GssVerifyMic(BytesOf(peer.Ask("sign", BytesOf(message))), BytesOf(message)) == 0);

  // One byte at a time, then exactly and just over the 16 bytes of an AES block, then the whole
  // message in one final piece.
  for (size_t size : {1, 16, 17, 1000}) {
    CAPTURE(size);
    // The loop stops while text is still left, so the final piece of a message is not empty and
    // comes exactly once. 1000 bytes by 16 are 62 pieces and a final one of 8.
    const auto in_pieces = [size](std::string_view text, auto take) {
      for (; text.size() > size; text.remove_prefix(size)) take(BytesOf(text.substr(0, size)), false);
      take(BytesOf(text), true);
    };
    // Each call yields only its own part of the token, so the parts are collected here.
    token.Clear();
    in_pieces(message, [&](ByteView chunk, bool final) {
      REQUIRE(context.GssWrapBlock(chunk, final, part) == 0);
      REQUIRE(token.AppendBytes(part) == 0);
    });
    CHECK(peer.Ask("unwrap", token) == message);
    in_pieces(message,
              [&](ByteView chunk, bool final) { REQUIRE(context.GssGetMicBlock(chunk, final, token) == 0); });
    CHECK(peer.Ask("verify", BytesOf(message), token) == "right");

    opened.Clear();
    // The answer is a temporary that in_pieces only views; it lives until this whole statement
    // ends.
    in_pieces(peer.Ask("wrap", BytesOf(message)), [&](ByteView chunk, bool final) {
      REQUIRE(context.GssUnwrapBlock(chunk, final, part) == 0);
      REQUIRE(opened.AppendBytes(part) == 0);
    });
    CHECK(opened == message);
    const std::string mic = peer.Ask("sign", BytesOf(message));
    in_pieces(message, [&](ByteView chunk, bool final) {
      // The MIC goes along whole with every piece; only the message is divided.
      REQUIRE(context.GssVerifyMicBlock(BytesOf(mic), chunk, final) == 0);
    });
  }
}

// The numbers of messages begin just below 2^31: KrbRandomUInt31 takes them from these.
const std::vector<uint8_t> kHighNumbers(4096, 0xFF);

}  // namespace

TEST_CASE("contexts and messages with another implementation") {
  Krb5Kdc kdc;
  // Has to come before the peer and kinit start, as they inherit these variables. In "echo secret
  // | kinit" those that Run puts in front reach only the echo.
  kdc.UseHere();
  kdc.Admin("addprinc -pw secret ann\naddprinc -randkey HTTP/localhost\nktadd -k " + kdc.Path("keytab") +
            " HTTP/localhost");
  kdc.Start();
  // Leaves ann's ticket in the cache, from which the peer starts its own context further down.
  kdc.Run("echo secret | kinit ann");
  GssPeer peer;
  for (const char* enctype : {"aes128-cts-hmac-sha1-96", "aes256-cts-hmac-sha1-96",
                              "aes128-cts-hmac-sha256-128", "aes256-cts-hmac-sha384-192"}) {
    CAPTURE(std::string(enctype));
    KerberosClient client;
    const char* result = "";
    client.SetTimeout(10);
    REQUIRE(client.SetRemoteHost("127.0.0.1") == 0);
    REQUIRE(client.SetRemotePort(kdc.Port()) == 0);
    REQUIRE(client.ConfigText((std::string("EncryptionTypes=") + enctype).c_str(), &result) == 0);
    client.SetUser("ann@TEST.LAN");
    client.SetSpn("HTTP/localhost");
    REQUIRE(client.SetPassword("secret") == 0);
    String token;
    {
      // The scripted numbers apply only inside this block, to the login that picks the first
      // message number; what follows draws real ones again.
      platform::ScriptedRandom random(kHighNumbers);
      REQUIRE(client.Authenticate() == 0);
    }
    REQUIRE(client.GetAuthToken(token) == 0);
    REQUIRE(client.Context().GssParseApRep(BytesOf(peer.Ask("accept", token))) == 0);
    CHECK(peer.Ask("who") == "ann@TEST.LAN");
    CheckMessages(peer, client.Context());
  }

  // The roles change: the peer begins, and this side accepts with the key that kadmin wrote to the
  // keytab.
  ComponentBase owner;
  GssContext context(owner);
  KrbKeytab keytab;
  String reply;
  REQUIRE(keytab.Load(kdc.Path("keytab").c_str()) == 0);
  const std::string request = peer.Ask("init HTTP/localhost");
  {
    platform::ScriptedRandom random(kHighNumbers);
    const int error = context.GssParseApReq(BytesOf(request), keytab, {}, reply);
    // Before the REQUIRE, so that the reason is reported when that one ends the test.
    CHECK(owner.LastErrorText() == std::string());
    REQUIRE(error == 0);
  }
  // The same command with the reply completes the context that the peer began.
  peer.Ask("init HTTP/localhost", reply);
  CheckMessages(peer, context);
}
