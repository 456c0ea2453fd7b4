// The messages of a handshake: a handler for each that comes, a sender for each that goes out, by files:
//
//   framing             cuts records into messages, asks the gate, keeps the transcript
//   client_offer        what a client offers
//   client_hello        its hello; ssl2_hello, the same in the form of SSL 2.0
//   client              what it does with the server's hello
//   client_requests     and with what follows
//   client_keys         its side of the key exchange up to TLS 1.2
//   server_choice       what a server can serve
//   server_hello        what it chooses from the offer
//   server              its flights
//   server_keys         its side of the key exchange up to TLS 1.2
//   certificate         Certificate, of both sides
//   certificate_check   whether it is trusted
//   certificate_verify  how it is proved
//   finished            Finished, and what follows it
//   resumption          tickets, and what either side remembers of a session
//
// Handlers are called once the gate has let a message in. All functions answer 0 or the code with which the engine has
// failed; a code that nobody reported yet ends it as an error of its own.
#pragma once

#include "netlib/tls/base/wire.h"
#include "netlib/tls/engine.h"
#include "netlib/tls/handshake.h"

namespace tarn::tls {

struct TlsMessage {
  int type;        // TlsMessageType
  ByteView whole;  // as the transcript has it
  ByteView body;   // behind the header
  bool is_last;    // nothing follows in its record
};

// Forgets the last handshake. The pending state gets this side's random.
[[nodiscard]] int TlsBeginHandshake(TlsEngine& engine);

// Refuses what follows a message in its record when the keys change behind it. For hellos, once the version is chosen.
[[nodiscard]] int TlsCheckRecordEnd(TlsEngine& engine, const TlsMessage& message);

// The one protocol that a server chose.
[[nodiscard]] int TlsTakeAlpn(TlsEngine& engine, ByteView extension);

// Asks whether a chain, each certificate as DER, is trusted, and the owner, who has the last word.
[[nodiscard]] int TlsCheckChain(TlsEngine& engine, pki::CertificateOwnerBase& peer,
                                const std::vector<ByteView>& chain);

// TLS 1.3: the peer's half of the pending key exchange, and the secret of both.
[[nodiscard]] int TlsTakePeerShare(TlsEngine& engine, ByteView value);

// TLS 1.3: refuses extensions that weren't offered, and those that belong into another message.
[[nodiscard]] int TlsCheckExtensions(TlsEngine& engine, const TlsExtensionList& extensions,
                                     std::initializer_list<int> allowed);

// Texts for the log.
inline constexpr char kClientHelloText[] = "ClientHello message received";
inline constexpr char kHelloRequestText[] =
    "HelloRequest message received; server wants to renegotiate connection";
std::string TlsEnabledVersionsText(const TlsSettings& settings);
std::string TlsSelectedVersionText(int version);
std::string TlsSuiteDisplayName(const TlsCipherSuite& suite);

// Random bytes that begin with the time, as hellos and session ids do.
[[nodiscard]] int TlsRandomWithTime(const TlsEngine& engine, int count, ByteString& out);

// Puts the hash of the first hello in its place, as the second one asks for (RFC 8446, 4.4.1).
[[nodiscard]] int TlsRewriteTranscript(TlsEngine& engine, const TlsCipherSuite& suite);

// ---- Client.

// Fills in all but the hello's extensions, which are noted when they are written.
[[nodiscard]] int TlsMakeOffer(TlsEngine& engine);
[[nodiscard]] int SendSecondClientHello(TlsEngine& engine);
[[nodiscard]] int SendClientHelloV2(TlsEngine& engine);
[[nodiscard]] int OnServerHello(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnHelloRetryRequest(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnEncryptedExtensions(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnServerKeyExchange(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnCertificateRequest(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnServerHelloDone(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int OnHelloRequest(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int SendClientKeyExchange(TlsEngine& engine);

// ---- Server.

[[nodiscard]] int OnClientHello(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int SendHelloRetryRequest(TlsEngine& engine);
[[nodiscard]] int SendServerFlight(TlsEngine& engine);
[[nodiscard]] int SendServerKeyExchange(TlsEngine& engine);
[[nodiscard]] int OnClientKeyExchange(TlsEngine& engine, const TlsMessage& message);

// ---- Resumption.

// The settings by which a server's certificate is judged, and the certificate that the client shows. Whoever tightens the
// first gets a new check, and whoever changes the second isn't taken for who he was.
std::string TlsTermsOf(const TlsSettings& settings);
[[nodiscard]] int OnNewSessionTicket(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int SendNewSessionTicket(TlsEngine& engine);
// What can be resumed up to TLS 1.2, at the end of a full handshake.
void TlsRememberSession(TlsEngine& engine);
// A server's look at the offered tickets, with the suite chosen and the hello in the transcript: the first good one becomes
// the notes' pre-shared key. Without one the identity is -1.
[[nodiscard]] int TlsAcceptPreSharedKey(TlsEngine& engine, ByteView extension, int* identity);

// ---- Both.

[[nodiscard]] int SendCertificate(TlsEngine& engine);
[[nodiscard]] int OnCertificate(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int SendCertificateVerify(TlsEngine& engine);
[[nodiscard]] int OnCertificateVerify(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int SendFinished(TlsEngine& engine);
[[nodiscard]] int OnFinished(TlsEngine& engine, const TlsMessage& message);
[[nodiscard]] int AfterFinished(TlsEngine& engine);  // once the message is in the transcript
[[nodiscard]] int OnKeyUpdate(TlsEngine& engine, const TlsMessage& message);

}  // namespace tarn::tls
