// What a client's hello has in it, and what a server makes of one.
#include "netlib/tls/handshake/hello.h"
#include "script.h"

using namespace tarn;
using namespace tarn::tls;

namespace {

// The first hello of a client with changed settings; the bytes have to stay.
struct FirstHello : Side {
  ClientHelloInfo hello;

  template <typename Change>
  explicit FirstHello(Change change) : Side(TlsEngine::kClient) {
    change(engine.settings);
    // Nine bytes stand before the hello's body: five of the record's header and four of the
    // message's. If Start fails, hello stays empty and the test looks at the error instead.
    if (engine.Start() == 0) REQUIRE(hello.Parse(BytesOf(std::string_view(sent).substr(9))) == 0);
  }
  std::vector<int> Extensions() const {
    std::vector<int> types;
    for (const TlsExtension& extension : hello.extensions) types.push_back(extension.type);
    return types;
  }
  std::string Data(int type) const {
    const TlsExtension* extension = hello.Find(type);
    // The word tells a missing extension from one that is there with no data.
    return extension != nullptr ? std::string(TextOf(extension->data)) : "none";
  }
};

}  // namespace

TEST_CASE("a hello has the extensions that its settings ask for, in their order") {
  using Types = std::vector<int>;
  const FirstHello usual([](TlsSettings& settings) { settings.server_name = kHost; });
  CHECK(usual.Extensions() == Types{43, 10, 51, 45, 0, 13, 23, 35});
  TlsExtensionList shares;
  // A key share is laid out like an extension, two bytes of number and two of length before the
  // data, so the same parser serves and the type is the group.
  REQUIRE(ParseExtensionList(usual.hello.Find(51)->data, &shares));
  Types groups;
  for (const TlsExtension& share : shares) groups.push_back(share.type);
  CHECK(groups == Types{29, 23, 24, 256, 257});

  const FirstHello old([](TlsSettings& settings) {
    settings.enabled_protocols = TlsProtocolMask::kTls12;
    // A protocol's length has to fit in one byte, so the name of 256 letters can't be written and
    // is left out. The two others make 3 + 9 = 12 bytes, which is the 0x0C in the data expected
    // below.
    settings.alpn_protocols = "h2, http/1.1," + std::string(256, 'x');
  });
  CHECK(old.Extensions() == Types{10, 11, 13, 16, 23, 0xFF01, 35});
  CHECK(old.Data(16) == std::string("\0\x0C\2h2\x08http/1.1", 14));

  const FirstHello rsa([](TlsSettings& settings) {
    settings.enabled_protocols = TlsProtocolMask::kTls10;
    settings.enabled_cipher_suites = "TLS_RSA_WITH_AES_128_CBC_SHA";
    settings.allow_renegotiation = settings.use_extended_master_secret = false;
  });
  // No suite here uses elliptic curves, so the groups and point formats are gone, and signature
  // algorithms don't exist before TLS 1.2. The ticket extension is left.
  CHECK(rsa.Extensions() == Types{35});
  CHECK(rsa.hello.version == TlsVersion::kTls10);

  const FirstHello no_groups([](TlsSettings& settings) {
    settings.enabled_protocols = TlsProtocolMask::kTls10;
    settings.enabled_cipher_suites =
        "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA;TLS_RSA_WITH_AES_128_CBC_SHA;TLS_ECDH_RSA_WITH_AES_128_CBC_SHA";
    settings.tls12_supported_groups.clear();
  });
  // Without groups neither the ephemeral nor the static ECDH suite could work, so both leave the
  // offer.
  CHECK(no_groups.hello.suites == std::vector<uint16_t>{0x002F});
  CHECK(no_groups.hello.Find(10) == nullptr);

  const FirstHello without([](TlsSettings& settings) {  // a suite for the newest version
    settings.enabled_protocols = TlsProtocolMask::kTls13 | TlsProtocolMask::kTls11;
    settings.enabled_cipher_suites = "TLS_RSA_WITH_AES_128_CBC_SHA";
  });
  // TLS 1.3 is enabled but has no suite, so the highest version falls to the next one enabled that
  // has one, and the extension of versions isn't sent.
  CHECK(without.hello.version == TlsVersion::kTls11);
  CHECK(without.hello.Find(43) == nullptr);

  const FirstHello none([](TlsSettings& settings) { settings.enabled_protocols = TlsProtocolMask::kSsl30; });
  // SSL 3.0 alone isn't enough to start, and the error comes before any byte is sent.
  CHECK(none.error == 278);
  CHECK(none.error_text == "No supported protocol versions enabled");
  CHECK(none.sent.empty());
}

TEST_CASE("names are told to the server, addresses aren't") {
  struct {
    const char* host;
    // Letters that could be hexadecimal don't make an address, as "beef.cafe" shows, but a plain
    // number such as "12345678" counts as one.
    bool is_told;
  } cases[] = {{"server.example", true}, {"127.0.0.1", false}, {"::1", false},      {"fe80::1", false},
               {"beef.cafe", true},      {"localhost", true},  {"12345678", false}, {"", false}};
  for (auto& c : cases) {
    CAPTURE(c.host);
    const FirstHello hello([&](TlsSettings& settings) { settings.server_name = c.host; });
    CHECK((hello.hello.Find(0) != nullptr) == c.is_told);
    // The name follows five bytes: two for the list's length, one for the kind of name and two for
    // its own length.
    if (c.is_told) CHECK(hello.Data(0).substr(5) == c.host);
  }
}

TEST_CASE("the client's order counts, for versions and for suites") {
  constexpr uint32_t kAll = TlsProtocolMask::kAll, kOld = TlsProtocolMask::kTls12;
  // A server able to do TLS 1.3 ends its random with these eight bytes when it settles for TLS
  // 1.2, so that the client can notice a forced downgrade.
  constexpr std::string_view kMark = "DOWNGRD\1";
  struct {
    const char* what;
    uint32_t protocols;  // of the server
    const char* server_suites;
    std::string_view versions;  // as they stand in the hello; none: no such extension
    std::vector<int> suites;
    int suite;
    // True where the server could have done TLS 1.3 and the client's offer stood in the way. It is
    // false if the server itself couldn't, for want of the protocol, a fitting key or an enabled
    // suite.
    bool is_marked;
    const char* key = "RSA";
  } cases[] = {
      {"RSA first", kOld, "*", "", {0x002F, 0xC02F}, 0x002F, false},
      {"another certificate's suite first", kOld, "*", "", {0xC02B, 0xC02F}, 0xC02F, false},
      {"old client", kAll, "*", "", {0xC02F}, 0xC02F, true},
      {"old version first", kAll, "*", "\3\3\3\4", {0x1301, 0xC02F}, 0xC02F, true},
      {"no suite of TLS 1.3", kAll, "*", "\3\4\3\3", {0x1304, 0xC02F}, 0xC02F, true},
      {"no key for TLS 1.3",
       kAll,
       "TLS_AES_128_GCM_SHA256;TLS_DHE_DSS_WITH_AES_128_CBC_SHA",
       "\3\4\3\3",
       {0x1301, 0x0032},
       0x0032,
       false,
       "DSA"},
      {"no suite of TLS 1.3 enabled",
       kAll,
       "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256",
       "",
       {0xC02F},
       0xC02F,
       false},
      {"by name, in any letters", kOld, "tls_dh_anon_with_aes_128_gcm_sha256", "", {0x00A6}, 0x00A6, false},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    WireWriter writer;
    writer.Bytes(BytesOf("\3\3" + std::string(32, 'r')));
    writer.Number(0, 1);  // no session
    writer.List(2, [&] {
      for (int suite : c.suites) writer.Number(static_cast<uint32_t>(suite), 2);
    });
    // One compression method, the null one. The size is given because the text has a zero byte in
    // it.
    writer.Bytes(BytesOf({"\1\0", 2}));
    writer.List(2, [&] {
      // The extension of groups, number 10, with one entry, 23. Without it the ECDHE suites would
      // have no curve in common.
      writer.Bytes(BytesOf({"\0\x0A\0\4\0\2\0\x17", 8}));
      if (!c.versions.empty()) {
        // The versions have a length of one byte inside the extension's two. They are written in
        // the case's order, which is the client's preference.
        writer.Number(43, 2);
        writer.List(2, [&] { writer.List(1, BytesOf(c.versions)); });
      }
    });
    Side server(TlsEngine::kServer);
    server.engine.settings.enabled_protocols = c.protocols;
    server.engine.settings.enabled_cipher_suites = c.server_suites;
    server.engine.settings.own_certificate = Identity(c.key);
    REQUIRE(server.engine.Start() == 0);
    String record;
    const std::string message = MessageOf(TlsMessageType::kClientHello, TextOf(writer.View()));
    REQUIRE(TlsWritePlainRecord(TlsContentType::kHandshake, TlsVersion::kTls10, BytesOf(message), record) ==
            0);
    CHECK(server.Receive(record.View()) == 0);
    ServerHelloInfo answer;
    // The record's length is in bytes 3 and 4 and covers the message's header of four bytes, which
    // is taken off again. This counts on the ServerHello being alone in its record.
    const size_t length = static_cast<uint8_t>(server.sent[3]) * 256u + static_cast<uint8_t>(server.sent[4]);
    REQUIRE(answer.Parse(BytesOf(std::string_view(server.sent).substr(9, length - 4))) == 0);
    CHECK(answer.suite == c.suite);
    CHECK((TextOf(answer.random.last(8)) == kMark) == c.is_marked);
  }
}
