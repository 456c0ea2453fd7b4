/*
 * A client that has sent its first hello is handed a retry request as a message of its own type,
 * and must either answer with a second hello whose single share is of the named group or end with
 * the expected alert.
 */
#include "netlib/tls/handshake/hello.h"
#include "script.h"

using namespace tarn;
using namespace tarn::tls;

TEST_CASE("a retry request in the form of older drafts leads to a second hello with that group's share") {
  struct {
    const char* what;
    // Given with lengths, since the texts hold zero bytes.
    std::string_view extensions;
    const char* alert;
  } cases[] = {{"a group", {"\0\6\0\x33\0\2\0\x17", 8}, nullptr},
               {"one that has a share", {"\0\6\0\x33\0\2\0\x1D", 8}, "ILLEGAL_PARAMETER"},
               {"no group", {"\0\0", 2}, "ILLEGAL_PARAMETER"},
               {"cut short", {"\0\6\0\x33\0\2\0", 7}, "DECODE_ERROR"}};
  for (auto& c : cases) {
    CAPTURE(c.what);
    Side client(TlsEngine::kClient);
    client.engine.settings.tls13_key_share_groups = "ecdhe_x25519";
    (void)client.engine.Start();
    // Drops the first hello, so that what is parsed below is the second.
    client.sent.clear();
    const std::string message =
        MessageOf(TlsMessageType::kHelloRetryRequest, "\3\4" + std::string(c.extensions));
    String record;
    REQUIRE(TlsWritePlainRecord(TlsContentType::kHandshake, TlsVersion::kTls12, BytesOf(message), record) ==
            0);
    (void)client.Receive(record.View());
    if (c.alert != nullptr) {
      CHECK(client.error_text.find(c.alert) != std::string::npos);
      continue;
    }
    ClientHelloInfo hello;
    // Nine bytes come before the hello's contents: five of record header and four of message
    // header.
    REQUIRE(hello.Parse(BytesOf(std::string_view(client.sent).substr(9))) == 0);
    TlsExtensionList shares;
    REQUIRE(ParseExtensionList(hello.Find(TlsExtensionType::kKeyShare)->data, &shares));
    REQUIRE(shares.size() == 1);
    CHECK(shares[0].type == 0x17);
    (void)client.Receive(record.View());
    CHECK(client.error_text == "HelloRetryRequest");  // once
  }
}
