// What each wrong message is answered with. The alerts, codes and texts stand here as data of their own.
#include "netlib/tls/handshake/hello.h"
#include "netlib/tls/handshake/messages.h"
#include "script.h"

using namespace tarn;
using namespace tarn::tls;
using namespace std::string_literals;

namespace {

constexpr TlsEngine::Role kClient = TlsEngine::kClient, kServer = TlsEngine::kServer;
constexpr uint32_t kOld = TlsProtocolMask::kTls12, kNew = TlsProtocolMask::kTls13,
                   kAll = TlsProtocolMask::kAll;

// Makes a copy, which Hello needs: its fields outlive the message body that they were read from.
std::string Text(ByteView bytes) {
  return std::string(TextOf(bytes));
}
// The width is in bytes, the highest byte first, as everywhere in TLS: Number(51, 2) gives the
// bytes 0 and 0x33.
std::string Number(uint32_t value, int width) {
  WireWriter writer;
  writer.Number(value, width);
  return Text(writer.View());
}
// Puts the length in front, so nested calls build nested vectors: List(2, List(1, "h3")) gives 0,
// 3, 2, 'h', '3'.
std::string List(int width, std::string_view contents) {
  return Number(static_cast<uint32_t>(contents.size()), width) + std::string(contents);
}

// Keeps the message's type and counts its length anew. A changed body therefore arrives as a whole
// message, and the victim has to find the error in its contents. The item must be a handshake
// message.
void SetBody(ScriptItem& item, std::string_view body) {
  item.content = MessageOf(item.Message(), body);
}
std::string BodyOf(const ScriptItem& item) {
  return item.content.substr(4);
}

// A hello of either side, taken apart and put together again.
struct Hello {
  // Decides the layout in both directions: a client sends lists of suites and compressions with a
  // length in front, a server one suite of two bytes and one compression of one byte.
  bool is_client;
  std::string start, session_id, suites, compressions;  // start: version and random; a server's suite is one
  std::vector<std::pair<int, std::string>> extensions;
  // Stays empty when a hello is read. Store puts it behind the extensions, outside their length.
  std::string rest;

  // Reads the fields in the order in which they are sent. The message comes from an honest engine,
  // so extensions that can't be parsed end the test instead of counting as a violation.
  explicit Hello(const ScriptItem& item) : is_client(item.Message() == TlsMessageType::kClientHello) {
    const std::string body = BodyOf(item);
    WireReader reader(BytesOf(body));
    // Two bytes of version and 32 of random. The last 8 bytes of the random, where a server marks
    // a downgrade, are thus at 26 to 33, which is where some rows write.
    start = Text(reader.Bytes(34));
    session_id = Text(reader.List(1));
    suites = Text(is_client ? reader.List(2) : reader.Bytes(2));
    compressions = Text(is_client ? reader.List(1) : reader.Bytes(1));
    TlsExtensionList found;
    REQUIRE(ParseExtensionList(reader.Rest(), &found));
    for (const TlsExtension& extension : found) extensions.emplace_back(extension.type, Text(extension.data));
  }
  // Adds an empty extension at the end if there is none of this type. The row that sets extension
  // 99 relies on it, since this pushes the ticket out of its last place. A reference is good until
  // the next extension is added.
  std::string& operator[](int type) {
    for (auto& [number, data] : extensions)
      if (number == type) return data;
    return extensions.emplace_back(type, "").second;
  }
  void Remove(int type) {
    std::erase_if(extensions, [&](const auto& extension) { return extension.first == type; });
  }
  // Counts all lengths anew and keeps the order of the extensions, so what was changed in a field
  // is the only thing that differs. Binders of a ticket are copied like other data and not
  // computed again.
  void Store(ScriptItem& item) const {
    std::string all;
    for (const auto& [type, data] : extensions) all += Number(static_cast<uint32_t>(type), 2) + List(2, data);
    SetBody(item, start + List(1, session_id) +
                      (is_client ? List(2, suites) + List(1, compressions) : suites + compressions) +
                      List(2, all) + rest);
  }
};

// The change is a template argument, so each use is a plain function that fits the pointer in
// Violation. Lambdas can be given here because they capture nothing.
template <auto kChange>
void InHello(ScriptItem& item) {
  Hello hello(item);
  kChange(hello);
  hello.Store(item);
}
// For messages that Hello can't take apart; the rows count bytes themselves. In a
// ServerKeyExchange, curve type, group, length and a point of 65 bytes take 1 + 2 + 1 + 65 = 69
// bytes, so 69 is the hash and 70 the kind of signature. In a certificate message of TLS 1.2, byte
// 5 is the lowest of the first entry's length, and one more there makes the entry run past its
// list.
template <auto kChange>
void InBody(ScriptItem& item) {
  std::string body = BodyOf(item);
  kChange(body);
  SetBody(item, body);
}

struct Violation {
  const char* what;
  TlsEngine::Role victim;
  // Set on whichever side is the server, victim or not. A row that must also limit the client does
  // so in prepare.
  uint32_t protocols;  // of the server
  // The second one is needed after a retry, when both the client's hello and the server's come
  // twice.
  int message;         // the first of its kind is changed, a negative number means the second
  void (*change)(ScriptItem&);
  // The name as it stands in the error texts of both sides: the victim reports it as sent, the
  // peer as received.
  const char* alert;
  int code;
  // Rows with UNKOWN_ALERT spell the text out, because the name is the same for 109 and 110 and
  // the number alone tells them apart.
  const char* text;  // null for the usual one
  // Runs when both sides have their settings and before either starts, so it can override what the
  // test has set.
  void (*prepare)(Hostile&) = [](Hostile&) {};
};

using Ext = TlsExtensionType;
using Message = TlsMessageType;

// The client sends a share for x25519 only, which this server doesn't take, so the server must ask
// for another hello.
void Retries(Hostile& script) {
  script.Server().engine.settings.tls13_supported_groups = "ecdhe_secp256r1,ecdhe_secp384r1";
}
// Without a certificate the key exchange isn't signed. A changed point therefore gets as far as
// the check of the point, where otherwise the signature would fail first.
void IsAnonymous(Hostile& script) {
  script.victim.engine.settings.enabled_cipher_suites = script.peer.engine.settings.enabled_cipher_suites =
      "TLS_ECDH_ANON_WITH_AES_128_CBC_SHA";
}
// Unsigned for the same reason, which lets the rows replace prime, generator and public value by
// numbers of their own.
void IsAnonymousDh(Hostile& script) {
  script.victim.engine.settings.enabled_cipher_suites = script.peer.engine.settings.enabled_cipher_suites =
      "TLS_DH_ANON_WITH_AES_128_CBC_SHA";
}
// The server needs an RSA certificate here, as the usual one is for ECDSA. A damaged secret isn't
// reported as such: the handshake goes on, and the first protected record fails to open because
// the keys of the two sides differ.
void IsRsa(Hostile& script) {
  script.Server().engine.settings.own_certificate = Identity("RSA");
  script.victim.engine.settings.enabled_cipher_suites = script.peer.engine.settings.enabled_cipher_suites =
      "TLS_RSA_WITH_AES_128_GCM_SHA256";
}
// Gives both sides an RSA identity, so that the client has a certificate to send and a signature
// to prove it with. The row with PKCS #1 needs this kind of key: 4, 1 names an RSA signature that
// TLS 1.3 doesn't allow in this message.
void AsksClient(Hostile& script) {
  script.Server().engine.settings.authenticate_clients = true;
  for (Side* side : {&script.victim, static_cast<Side*>(&script.peer)})
    side->engine.settings.own_certificate = Identity("RSA");
}
// An ordinary connection comes first, and the session it leaves behind is offered in the scripted
// one.
void HasTicket(Hostile& script) {
  Pair first;
  first.Connect();
  script.Client().engine.session = first.client.engine.session;
  // The first connection had other settings than this client. The terms are taken again from the
  // present ones, so that the session fits the client which is to offer it.
  script.Client().engine.session.terms = TlsTermsOf(script.Client().engine.settings);
}
void HasNoTls13(Hostile& script) {
  script.victim.engine.settings.enabled_protocols = TlsProtocolMask::kTls11 | TlsProtocolMask::kTls12;
}
// One row answers with "h3", which isn't in this list, the other with "h2" twice, where a server
// may name just one protocol.
void OffersAlpn(Hostile& script) {
  script.Client().engine.settings.alpn_protocols = "h2,http/1.1";
}

constexpr char kNoVersion[] =
    "Error during handshake: The client and server cannot communicate, because they do not possess a common "
    "algorithm.";
constexpr char kBadFinished[] = "Could not verify the Finished message received";
constexpr char kBadPsk[] = "Invalid Pre-Shared Key extension";
// Also compared in the test of renegotiation below, there as the whole text and not just its
// beginning.
constexpr char kBadRenegotiation[] = "Invalid EXT_RENEGOTIATION_INFO";

// The victim is the side that receives the changed message. The numbers are those of the handshake
// messages: 1 and 2 are the hellos, 8 the encrypted extensions, 11 a certificate, 12 and 16 the
// key exchange of server and client, 15 the proof of a certificate's key and 20 the Finished. A
// retry is sent as a server's hello, so with Retries a 2 means the retry and -2 the hello that
// follows it.
const Violation kViolations[] = {
    // ---- A client's hello.
    {"session id of 33 bytes", kServer, kAll, 1, InHello<[](Hello& it) { it.session_id.assign(33, 'x'); }>,
     "DECODE_ERROR", 276, nullptr},
    {"half a suite", kServer, kAll, 1, InHello<[](Hello& it) { it.suites += "x"; }>, "DECODE_ERROR", 276,
     nullptr},
    {"no suites", kServer, kAll, 1, InHello<[](Hello& it) { it.suites.clear(); }>, "DECODE_ERROR", 276,
     nullptr},
    {"no compressions", kServer, kAll, 1, InHello<[](Hello& it) { it.compressions.clear(); }>, "DECODE_ERROR",
     276, nullptr},
    {"bytes left over", kServer, kAll, 1, InHello<[](Hello& it) { it.rest = "x"; }>, "DECODE_ERROR", 276,
     nullptr},
    {"a list past its end", kServer, kAll, 1, InHello<[](Hello& it) { it[Ext::kSupportedGroups][1] = 99; }>,
     "DECODE_ERROR", 276, nullptr},
    {"cut short", kServer, kAll, 1, InBody<[](std::string& it) { it.pop_back(); }>, "DECODE_ERROR", 276,
     nullptr},
    {"an empty list of signatures", kServer, kAll, 1,
     InHello<[](Hello& it) { it[Ext::kSignatureAlgorithms] = "\0\0"s; }>, "DECODE_ERROR", 276, nullptr},
    {"a flag with something in it", kServer, kAll, 1,
     InHello<[](Hello& it) { it[Ext::kExtendedMasterSecret] = "x"; }>, "DECODE_ERROR", 276, nullptr},
    {"an extension twice", kServer, kAll, 1,
     InHello<[](Hello& it) { it.extensions.push_back(it.extensions[0]); }>, "ILLEGAL_PARAMETER", 276,
     nullptr},
    {"no common version", kServer, kOld, 1,
     InHello<[](Hello& it) { it[Ext::kSupportedVersions] = "\2\3\1"; }>, "PROTOCOL_VERSION", 276,
     "Negotiate SSL version failed: client wants TLS1.0"},
    {"SSL 2.0 in a new record", kServer, kAll, 1, InHello<[](Hello& it) { it.start[0] = 2; }>,
     "PROTOCOL_VERSION", 278, "SSL 2.0 not supported"},
    {"an old version where only TLS 1.3 serves", kServer, kNew, 1,
     InHello<[](Hello& it) { it.Remove(Ext::kSupportedVersions); }>, "PROTOCOL_VERSION", 278,
     "Could not agree on tls version. Only tls 1.3 is accepted."},
    {"no null compression", kServer, kOld, 1, InHello<[](Hello& it) { it.compressions = "\1"; }>,
     "ILLEGAL_PARAMETER", 278, "Could not agree on a compression method"},
    {"another compression in TLS 1.3", kServer, kNew, 1,
     InHello<[](Hello& it) { it.compressions = "\1\0"s; }>, "ILLEGAL_PARAMETER", 278,
     "Could not agree on a compression method"},
    {"no common suite", kServer, kAll, 1, InHello<[](Hello& it) { it.suites = "\x13\x04"; }>,
     "HANDSHAKE_FAILURE", 278, "Could not agree on a cipher suite"},
    {"no common group", kServer, kNew, 1,
     InHello<[](Hello& it) { it[Ext::kSupportedGroups] = "\0\2\0\x15"s; }>, "HANDSHAKE_FAILURE", 278,
     "Could not agree on a group"},
    {"no common signature", kServer, kNew, 1,
     InHello<[](Hello& it) { it[Ext::kSignatureAlgorithms] = "\0\2\4\1"s; }>, "HANDSHAKE_FAILURE", 276,
     nullptr},
    {"no groups in TLS 1.3", kServer, kNew, 1, InHello<[](Hello& it) { it.Remove(Ext::kSupportedGroups); }>,
     "UNKOWN_ALERT", 276, "Sent fatal alert: UNKOWN_ALERT (109)"},
    {"no shares in TLS 1.3", kServer, kNew, 1, InHello<[](Hello& it) { it.Remove(Ext::kKeyShare); }>,
     "UNKOWN_ALERT", 276, "Sent fatal alert: UNKOWN_ALERT (109)"},
    {"no signatures in TLS 1.3", kServer, kNew, 1,
     InHello<[](Hello& it) { it.Remove(Ext::kSignatureAlgorithms); }>, "UNKOWN_ALERT", 276,
     "Sent fatal alert: UNKOWN_ALERT (109)"},
    {"a ticket without modes", kServer, kNew, 1,
     InHello<[](Hello& it) { it.Remove(Ext::kPskKeyExchangeModes); }>, "UNKOWN_ALERT", 276,
     "Sent fatal alert: UNKOWN_ALERT (109)", HasTicket},
    {"a ticket that isn't last", kServer, kNew, 1, InHello<[](Hello& it) { it[99] = ""; }>,
     "ILLEGAL_PARAMETER", 276, kBadPsk, HasTicket},
    {"two binders for a ticket", kServer, kNew, 1, InHello<[](Hello& it) {
       std::string& data = it[Ext::kPreSharedKey];
       // The identities come first with two bytes of length, and the binders begin behind them.
       // With a length of 1, 4 the identities have 260 bytes and the binders start at 262. The
       // casts keep bytes from 0x80 up from turning negative.
       const size_t binders = 2 + size_t{static_cast<uint8_t>(data[0])} * 256 + static_cast<uint8_t>(data[1]);
       // Keeps the old binder and puts a second one of a single byte behind it, while there is
       // still just one identity.
       data = data.substr(0, binders) + List(2, data.substr(binders + 2) + "\1x");
     }>,
     "ILLEGAL_PARAMETER", 276, kBadPsk, HasTicket},
    {"a second hello in another version", kServer, kAll, -1,
     InHello<[](Hello& it) { it[Ext::kSupportedVersions] = "\2\3\3"; }>, "ILLEGAL_PARAMETER", 276, nullptr,
     Retries},
    {"a second hello with another suite", kServer, kAll, -1,
     InHello<[](Hello& it) { it.suites = "\x13\x03"; }>, "ILLEGAL_PARAMETER", 276, nullptr, Retries},
    {"a second hello without the share", kServer, kAll, -1,
     InHello<[](Hello& it) { it[Ext::kKeyShare] = "\0\0"s; }>, "ILLEGAL_PARAMETER", 276, nullptr, Retries},
    {"verify data of nobody", kServer, kOld, 1,
     InHello<[](Hello& it) { it[Ext::kRenegotiationInfo] = List(1, "twelve bytes"); }>, "HANDSHAKE_FAILURE",
     286, kBadRenegotiation},

    // ---- A server's answer.
    {"a version that is off", kClient, kOld, 2, InHello<[](Hello& it) { it.start[1] = 2; }>,
     "PROTOCOL_VERSION", 276, kNoVersion,
     [](Hostile& script) { script.victim.engine.settings.enabled_protocols = kOld | kNew; }},
    {"TLS 1.2 for a client of TLS 1.3", kClient, kNew, 2,
     InHello<[](Hello& it) { it.Remove(Ext::kSupportedVersions); }>, "PROTOCOL_VERSION", 276, kNoVersion,
     [](Hostile& script) { script.victim.engine.settings.enabled_protocols = kNew; }},
    {"another supported version", kClient, kNew, 2,
     InHello<[](Hello& it) { it[Ext::kSupportedVersions] = "\3\3"; }>, "ILLEGAL_PARAMETER", 276, kNoVersion},
    {"an anonymous suite", kClient, kOld, 2, InHello<[](Hello& it) { it.suites = "\xC0\x18"; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a suite of TLS 1.3 in TLS 1.2", kClient, kOld, 2, InHello<[](Hello& it) { it.suites = "\x13\x01"; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a suite of TLS 1.2 in TLS 1.3", kClient, kNew, 2, InHello<[](Hello& it) { it.suites = "\xC0\x2B"; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"compression", kClient, kOld, 2, InHello<[](Hello& it) { it.compressions = "\1"; }>, "ILLEGAL_PARAMETER",
     276, nullptr},
    {"a protocol that wasn't offered", kClient, kOld, 2,
     InHello<[](Hello& it) { it[Ext::kAlpn] = List(2, List(1, "h3")); }>, "ILLEGAL_PARAMETER", 276, nullptr,
     OffersAlpn},
    {"two protocols", kClient, kOld, 2,
     InHello<[](Hello& it) { it[Ext::kAlpn] = List(2, List(1, "h2") + List(1, "h2")); }>, "ILLEGAL_PARAMETER",
     276, nullptr, OffersAlpn},
    {"a share of another group", kClient, kNew, 2, InHello<[](Hello& it) { it[Ext::kKeyShare][1] = 0x18; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a share of zeros", kClient, kNew, 2,
     InHello<[](Hello& it) { it[Ext::kKeyShare] = "\0\x1D"s + List(2, std::string(32, '\0')); }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a key that nobody offered", kClient, kNew, 2,
     InHello<[](Hello& it) { it[Ext::kPreSharedKey] = "\0\0"s; }>, "UNKOWN_ALERT", 276,
     "Sent fatal alert: UNKOWN_ALERT (110)"},
    {"another key than the offered one", kClient, kNew, 2,
     InHello<[](Hello& it) { it[Ext::kPreSharedKey] = "\0\1"s; }>, "ILLEGAL_PARAMETER", 276, nullptr,
     HasTicket},
    {"another session id in TLS 1.3", kClient, kNew, 2, InHello<[](Hello& it) { it.session_id = "x"; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"the mark of TLS 1.2", kClient, kOld, 2,
     InHello<[](Hello& it) { it.start.replace(26, 8, "DOWNGRD\1"); }>, "ILLEGAL_PARAMETER", 276, nullptr},
    {"the mark of older versions", kClient, kOld, 2,
     InHello<[](Hello& it) { it.start.replace(26, 8, "DOWNGRD\0"s); }>, "ILLEGAL_PARAMETER", 276, nullptr},
    {"the same without TLS 1.3", kClient, TlsProtocolMask::kTls11, Message::kServerHello,
     InHello<[](Hello& it) { it.start.replace(26, 8, "DOWNGRD\0"s); }>, "ILLEGAL_PARAMETER", 276, nullptr,
     HasNoTls13},
    {"no share", kClient, kNew, 2, InHello<[](Hello& it) { it.Remove(Ext::kKeyShare); }>, "UNKOWN_ALERT", 276,
     "Sent fatal alert: UNKOWN_ALERT (109)"},
    {"a retry for a group that has a share", kClient, kNew, 2,
     InHello<[](Hello& it) { it[Ext::kKeyShare] = "\0\x1D"s; }>, "ILLEGAL_PARAMETER", 276, nullptr, Retries},
    {"a retry for nothing", kClient, kNew, 2, InHello<[](Hello& it) { it.Remove(Ext::kKeyShare); }>,
     "ILLEGAL_PARAMETER", 276, nullptr, Retries},
    {"another suite after the retry", kClient, kNew, -2, InHello<[](Hello& it) { it.suites = "\x13\x01"; }>,
     "ILLEGAL_PARAMETER", 276, nullptr, Retries},
    {"another version after the retry", kClient, kNew, -2,
     InHello<[](Hello& it) { it.Remove(Ext::kSupportedVersions); }>, "ILLEGAL_PARAMETER", 276, nullptr,
     Retries},
    {"verify data of nobody", kClient, kOld, 2,
     InHello<[](Hello& it) { it[Ext::kRenegotiationInfo] = List(1, "twelve bytes"); }>, "HANDSHAKE_FAILURE",
     286, kBadRenegotiation},
    {"an encrypted extension that nobody wanted", kClient, kNew, 8,
     InBody<[](std::string& it) { it = List(2, "\0\1\0\1\1"s); }>, "UNKOWN_ALERT", 276,
     "Sent fatal alert: UNKOWN_ALERT (110)"},
    {"an encrypted extension of the hello's", kClient, kNew, 8,
     InBody<[](std::string& it) { it = List(2, "\0\x33\0\0"s); }>, "ILLEGAL_PARAMETER", 276, nullptr},

    // ---- Certificates and signatures.
    {"no server certificate", kClient, kOld, 11, InBody<[](std::string& it) { it = "\0\0\0"s; }>,
     "DECODE_ERROR", 276, nullptr},
    {"no server certificate in TLS 1.3", kClient, kNew, 11, InBody<[](std::string& it) { it = "\0\0\0\0"s; }>,
     "DECODE_ERROR", 276, nullptr},
    {"entries that don't add up", kClient, kOld, 11,
     InBody<[](std::string& it) { it[5] = static_cast<char>(it[5] + 1); }>, "DECODE_ERROR", 276, nullptr},
    {"a certificate that is none", kClient, kOld, 11,
     InBody<[](std::string& it) { it = List(3, List(3, "-----BEGIN CERTIFICATE-----")); }>, "BAD_CERTIFICATE",
     276, nullptr},
    {"a certificate that is refused", kClient, kOld, 11, [](ScriptItem&) {}, "CERTIFICATE_UNKNOWN", 275,
     "Server certificate verification failed. Connection aborted.",
     [](Hostile& script) { script.victim.refuses_all = true; }},
    {"a client's certificate that is refused", kServer, kNew, 11, [](ScriptItem&) {}, "CERTIFICATE_UNKNOWN",
     275, "Client certificate verification failed. Connection aborted.",
     [](Hostile& script) {
       // The server has to ask first, or no certificate would come that it could refuse.
       AsksClient(script);
       script.victim.refuses_all = true;
     }},
    {"no client certificate", kServer, kOld, 11, InBody<[](std::string& it) { it = "\0\0\0"s; }>,
     "HANDSHAKE_FAILURE", 276, "Client did not send any certificates and SSLAuthenticateClients is true",
     AsksClient},
    {"no client certificate in TLS 1.3", kServer, kNew, 11, InBody<[](std::string& it) { it = "\0\0\0\0"s; }>,
     "UNKOWN_ALERT", 276, "Client did not send any certificates and SSLAuthenticateClients is true",
     AsksClient},
    {"a signature with MD5, which wasn't offered", kClient, kOld, 12,
     InBody<[](std::string& it) { it[69] = 1; }>, "ILLEGAL_PARAMETER", 276, nullptr},
    {"a signature of another kind of key", kClient, kOld, 12, InBody<[](std::string& it) { it[70] = 1; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a wrong signature of the key exchange", kClient, kOld, 12,
     InBody<[](std::string& it) { it.back() ^= 1; }>, "DECRYPT_ERROR", 276,
     "Failed to verify key exchange signature"},
    {"a curve of another hash in TLS 1.3", kClient, kNew, 15, InBody<[](std::string& it) { it[0] = 5; }>,
     "ILLEGAL_PARAMETER", 276, nullptr},
    {"a server's wrong proof", kClient, kNew, 15, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "DECRYPT_ERROR", 276, "Could not verify certificate verify signature"},
    {"a client's wrong proof", kServer, kNew, 15, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "DECRYPT_ERROR", 276, "Could not verify certificate verify signature", AsksClient},
    {"a client's wrong proof in TLS 1.2", kServer, kOld, 15, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "DECRYPT_ERROR", 276, "Could not verify certificate verify signature", AsksClient},
    {"PKCS #1 in TLS 1.3", kServer, kNew, 15, InBody<[](std::string& it) { it.replace(0, 2, "\4\1"); }>,
     "ILLEGAL_PARAMETER", 276, nullptr, AsksClient},

    // ---- Keys.
    {"explicit curve parameters", kClient, kOld, 12, InBody<[](std::string& it) { it[0] = 1; }>,
     "ILLEGAL_PARAMETER", 278, nullptr},
    {"a group that wasn't offered", kClient, kOld, 12, InBody<[](std::string& it) { it[2] = 21; }>,
     "ILLEGAL_PARAMETER", 278, nullptr},
    {"a server's point beside the curve", kClient, kOld, 12, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymous},
    {"a client's point beside the curve", kServer, kOld, 16, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymous},
    {"a prime of 1023 bits", kClient, kOld, 12, InBody<[](std::string& it) {
       // Leading zeros don't count for the size: 0x7F has 7 bits and the 127 bytes behind it 1016,
       // together 1023. The field itself is 138 bytes long, so going by its length would let the
       // prime pass. It is an even number too, but the text expected is the one about its size.
       it = List(2, std::string(10, '\0') + "\x7F" + std::string(127, 'x')) + List(2, "\2") + List(2, "\3");
     }>,
     "ILLEGAL_PARAMETER", 286,
     "Received a weak ephemeral Diffie-Hellman key (less than 1024 bits) in Server Key Exchange handshake "
     "message.",
     IsAnonymousDh},
    {"a prime of 8193 bits", kClient, kOld, 12, InBody<[](std::string& it) {
       // One bit in front of 1024 whole bytes makes 8193. In the rows that follow, 'x' is 0x78 and
       // makes an even number, while 'y' is 0x79 and makes an odd one, which gets past that check
       // to the public value.
       it = List(2, "\1" + std::string(1024, 'x')) + List(2, "\2") + List(2, "\3");
     }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymousDh},
    {"an even prime", kClient, kOld, 12,
     InBody<[](std::string& it) { it = List(2, std::string(256, 'x')) + List(2, "\2") + List(2, "\3"); }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymousDh},
    {"a server's public value of 1", kClient, kOld, 12,
     InBody<[](std::string& it) { it = List(2, std::string(256, 'y')) + List(2, "\2") + List(2, "\1"); }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymousDh},
    {"a client's public value of 1", kServer, kOld, 16, InBody<[](std::string& it) { it = List(2, "\1"); }>,
     "ILLEGAL_PARAMETER", 276, nullptr, IsAnonymousDh},
    {"no public value", kServer, kOld, 16, InBody<[](std::string& it) { it = "\0"s; }>, "DECODE_ERROR", 276,
     "Client has no certificate and didn't provide DH keys"},
    {"an RSA secret that doesn't open", kServer, kOld, 16, InBody<[](std::string& it) { it.back() ^= 1; }>,
     "BAD_RECORD_MAC", 2010, "AEAD decrypt failed.", IsRsa},
    {"a short Finished", kClient, kOld, 20, InBody<[](std::string& it) { it.pop_back(); }>, "DECODE_ERROR",
     286, kBadFinished},
    {"a wrong Finished", kClient, kOld, 20, InBody<[](std::string& it) { it[0] ^= 1; }>, "DECRYPT_ERROR", 286,
     kBadFinished},
    {"a wrong Finished in TLS 1.3", kServer, kNew, 20, InBody<[](std::string& it) { it[0] ^= 1; }>,
     "DECRYPT_ERROR", 286, kBadFinished},
    {"a wrong Finished in SSL 3.0", kServer, TlsProtocolMask::kSsl30, 20,
     InBody<[](std::string& it) { it[0] ^= 1; }>, "HANDSHAKE_FAILURE", 286, kBadFinished},
};

}  // namespace

TEST_CASE("each wrong message has its answer, and the connection is over") {
  for (const Violation& row : kViolations) {
    Hostile script(row.victim);
    // Must come before prepare, which in some rows sets the protocols of the victim.
    script.Server().engine.settings.enabled_protocols = row.protocols;
    row.prepare(script);
    // Counts down the messages of the wanted type. For -1 it goes from 2 to 1 at the first hello
    // and to 0 at the second, and that is the one to be changed.
    int left = row.message < 0 ? 2 : 1;
    script.act = [&](size_t, ScriptItem* item) {
      // The order of the conditions matters: the item is null at the end, and the count may go
      // down for messages of the right type only. The item is a copy, so the peer's own engine
      // goes on as if it had sent the honest message.
      if (item != nullptr && item->Message() == std::abs(row.message) && --left == 0) row.change(*item);
      return "";
    };
    script.Run();
    const std::string text = row.text != nullptr ? row.text : "Sent fatal alert: "s + row.alert;
    CAPTURE(row.what);
    CAPTURE(row.victim);
    // Shows that the message to be changed did come. Later ones of the same type take the count
    // below 0, hence no test for equality.
    CHECK(left <= 0);
    CHECK(script.victim.error == row.code);
    // Only the beginning is compared, as the engine may add details behind it.
    CHECK(script.victim.error_text.substr(0, text.size()) == text);
    // The alert has to reach the peer in a form that it can read, also where the records are
    // already protected.
    CHECK(script.peer.error_text == "Received fatal alert: "s + row.alert);
    // The victim must neither have finished the handshake nor have passed on any data.
    CHECK(script.victim.times_done == 0);
    CHECK(script.victim.received.empty());
  }
}

// The client holds a session with the first host and now wants another. The server acts as if that
// session were being resumed, which would spare it the certificate for the new name.
TEST_CASE("a server that was visited once can't pose as another host") {
  Pair first;
  first.SetVersion(kOld);
  // With a cache the server can keep the session under an id, and this id is what the script sends
  // back below.
  first.server.engine.session_cache = std::make_shared<SessionCache>();
  first.Connect();
  Hostile script(kClient);
  script.Server().engine.settings.enabled_protocols = kOld;
  script.victim.engine.session = first.client.engine.session;
  script.victim.engine.settings.server_name = "another.example";
  script.act = [&](size_t position, ScriptItem* item) -> std::string {
    // Item 0 is the server's hello. Repeating the old session's id there is how a server of TLS
    // 1.2 says that it resumes.
    if (position == 0) {
      Hello hello(*item);
      hello.session_id = first.client.engine.session.session_id.View();
      hello.Store(*item);
    }
    // Goes out before item 1, where a resumed handshake would have its ChangeCipherSpec and a full
    // one still has a certificate to come. It is unprotected, as no keys are in use yet.
    return position == 1 ? script.peer.Write(TlsContentType::kChangeCipherSpec, "\1", false) : "";
  };
  script.Run();
  // The client is in a full handshake, so it stops at this message and doesn't take the hello's
  // word for a resumption.
  CHECK(script.victim.error_text == "ChangeCipherSpec");
  CHECK(script.victim.times_done == 0);
}

TEST_CASE("a renegotiation belongs to the handshake before it") {
  struct {
    const char* what;
    // Applied between the two handshakes, so the first one is always a good one. Each side keeps
    // the verify data of both, and changing one copy makes the two sides disagree.
    void (*change)(Pair&);
    bool fails;
  } cases[] = {
      {"nothing", [](Pair&) {}, false},
      {"client's data", [](Pair& pair) { pair.client.engine.client_verify_data.Bytes()[0] ^= 1; }, true},
      {"no data", [](Pair& pair) { pair.client.engine.client_verify_data.Clear(); }, true},
      {"no extension", [](Pair& pair) { pair.client.engine.settings.allow_renegotiation = false; }, true},
      {"server's data", [](Pair& pair) { pair.server.engine.server_verify_data.Bytes()[0] ^= 1; }, true},
  };
  for (auto& c : cases) {
    CAPTURE(c.what);
    Pair pair;
    pair.SetVersion(kOld);
    pair.Connect();
    c.change(pair);
    // Starts the second handshake on the connection that stands; its messages travel under the
    // keys of the first.
    REQUIRE(SendClientHello(pair.client.engine) == 0);
    REQUIRE(pair.client.engine.Flush() == 0);
    pair.Pump();
    CHECK(pair.Talk() == !c.fails);
    // Which side objects depends on the row: the server finds wrong data from the client, and the
    // client wrong data from the server. Where nothing fails, this is the client, with no error.
    const Side& victim = pair.server.error_text == kBadRenegotiation ? pair.server : pair.client;
    CHECK(victim.error_text == (c.fails ? kBadRenegotiation : ""));
    CHECK(victim.error == (c.fails ? 286 : 0));
  }
}

TEST_CASE("where clients need a certificate, neither a ticket nor an anonymous suite takes its place") {
  Pair first, ticket, anonymous;
  first.Connect();
  // The session comes from a server that asked for no certificate, and it is offered to one that
  // does.
  ticket.client.engine.session = first.client.engine.session;
  ticket.server.engine.settings.authenticate_clients = true;
  ticket.Connect();
  CHECK(ticket.server.error_text ==
        "Client did not send any certificates and SSLAuthenticateClients is true");
  // The handshake must not finish on the strength of the ticket.
  CHECK(ticket.server.times_done == 0);

  anonymous.SetVersion(kOld);
  // Both sides have this suite and no other. Anonymous suites leave no room for a client's
  // certificate, so the server has to pass it over and is left with nothing in common.
  anonymous.SetSuites("TLS_ECDH_ANON_WITH_AES_128_CBC_SHA");
  anonymous.server.engine.settings.authenticate_clients = true;
  anonymous.Connect();
  CHECK(anonymous.server.error_text == "Could not agree on a cipher suite");
}

TEST_CASE("a key update has one of two values, and messages have a limit") {
  // The message over the limit is a header alone, type 0x18 and length 4, 0, 1, which is 262145 or
  // one more than 256 KiB. It has to be refused by its length, without waiting for a body. A key
  // update must be the last message in its record, because the keys change behind it.
  struct {
    const char* what;
    // A std::string with its own length, as some of the messages contain zero bytes.
    std::string message;
    const char* alert;
  } cases[] = {
      {"a third value", MessageOf(Message::kKeyUpdate, "\2"), "ILLEGAL_PARAMETER"},
      {"no value", MessageOf(Message::kKeyUpdate, ""), "DECODE_ERROR"},
      {"something behind it", MessageOf(Message::kKeyUpdate, "\0"s) + MessageOf(Message::kKeyUpdate, "\0"s),
       "UNEXPECTED_MESSAGE"},
      {"over 256 KiB", "\x18\4\0\1"s, "DECODE_ERROR"},
      {"an empty record", "", "UNEXPECTED_MESSAGE"}};
  for (auto& c : cases) {
    CAPTURE(c.what);
    Hostile script(kServer);
    script.act = [&](size_t, ScriptItem* item) {
      // The null item marks the end of the handshake. By then Run has given the peer its
      // application keys, so the record opens properly and it is the message inside that is
      // judged.
      return item == nullptr ? script.peer.Write(TlsContentType::kHandshake, c.message, true) : "";
    };
    script.Run();
    // The handshake itself was completed, so the error that follows belongs to the message sent
    // after it.
    CHECK(script.victim.times_done == 1);
    CHECK(script.victim.error == 276);
    CHECK(script.peer.error_text == "Received fatal alert: "s + c.alert);
  }
}
