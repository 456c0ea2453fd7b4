/*
 * Sends the own certificate chain and takes in the peer's, for both sides and all versions. When
 * sending, a client first looks for a signature the server accepts and sends an empty list if it
 * finds none; a server sends its chain without asking. When receiving, the list is cut into
 * certificates, the first becomes the peer's, the chain is checked, and a client also compares the
 * key with the suite. The flag that lets the gate go on is set after all of this has succeeded.
 */
#include <algorithm>

#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;
using pki::CertificateOwnerBase;
using pubkey::KeyContainer;

// ---- The own certificate.

// A client shows one only when it can prove it by a signature that the server takes.
void ChooseClientSignature(TlsEngine& engine) {
  // Leaves `notes.signature` unset when there is no certificate, no private key or no common
  // scheme. That isn't an error: SendCertificate then sends an empty list.
  const CertificateOwnerBase* own = engine.settings.own_certificate.get();
  TlsSignature signature;
  if (own == nullptr || own->list.CurrentCertificate() == nullptr || !own->HasPrivateKey()) return;
  const TlsSigner signer = {*own->list.Current(), engine.pending.version, engine.pending.Prf(),
                            engine.settings.tls13_signature_algorithms};
  if (TlsChooseSignature(signer, engine.notes.peer_schemes, &signature)) engine.notes.signature = signature;
}

// The certificate and those above it, without the last one when that needs no other: whoever trusts it has it.
std::vector<String> OwnChain(TlsEngine& engine) {
  // The owner must be set and have a current certificate, since both are used without a check.
  const CertificateOwnerBase& own = *engine.settings.own_certificate;
  const pki::ChainSources sources = {.further_files = engine.settings.ca_certificates};
  pki::TrustPath path;
  String error_text;
  (void)pki::WinCertBuildChain(own.list, sources, engine.settings.security_flags, path, error_text);
  std::vector<String> chain;
  for (const pki::PathCertificatePtr& item : path.certificates) chain.push_back(item->certificate.der);
  // Issued under its own name, so no further certificate stands above it.
  const bool ends_itself =
      !path.certificates.empty() && path.certificates.back()->subject == path.certificates.back()->issuer;
  // A path that couldn't be built doesn't stop the handshake: the own certificate goes out, and
  // the peer may know the rest.
  if (chain.empty()) chain.push_back(own.list.CurrentCertificate()->der);
  // A path of own, intermediate and root goes out as own and intermediate. A self-signed
  // certificate that stands alone is kept, or nothing would be left to send.
  if (chain.size() > 1 && ends_itself) {
    chain.pop_back();
  } else if (chain.size() == 1 && !ends_itself) {
    // A warning, not a failure: the handshake goes on with the one certificate.
    engine.FireError(TlsResult::kNoOwnChain, "Could not get certificate chain for our certificate");
  }
  return chain;
}

// A list with a length of three bytes, in which each certificate has such a length of its own. TLS
// 1.3 adds two bytes of extension length behind each.
void WriteChain(const std::vector<String>& chain, bool is_tls13, WireWriter& body) {
  body.List(3, [&] {
    for (const String& der : chain) {
      body.List(3, der);
      if (is_tls13) body.Number(0, 2);  // no extensions
    }
  });
}

// ---- The peer's.

int FailDecoding(TlsEngine& engine) {
  return engine.Fail(TlsAlert::kDecodeError);
}

// Fills `chain` with views into `body`, which must outlive them. An empty list is no error here;
// the caller decides what it means.
int ReadChain(TlsEngine& engine, ByteView body, std::vector<ByteView>* chain) {
  const bool is_tls13 = engine.progress.is_tls13;
  WireReader reader(body);
  if (is_tls13) reader.List(1);  // the request's context
  WireReader list(reader.List(3));
  // Covers the context and the list together, and refuses bytes left behind the list.
  if (!reader.IsWhole()) return FailDecoding(engine);
  while (!list.IsAtEnd()) {
    chain->push_back(list.List(3));
    // The format allows no certificate of zero length.
    if (chain->back().empty()) return FailDecoding(engine);
    if (!is_tls13) continue;
    TlsExtensionList extensions;
    if (!ParseExtensionItems(list.List(2), &extensions) || list.HasFailed()) return FailDecoding(engine);
    if (int error = TlsCheckExtensions(engine, extensions, {})) return error;
  }
  return list.IsWhole() ? 0 : FailDecoding(engine);
}

int FailWithoutCertificate(TlsEngine& engine) {
  // A server has to send a certificate where the gate lets the message pass, so an empty list from
  // it is malformed. A client may send one, and is then turned away with the alert of its version.
  if (engine.is_client) return FailDecoding(engine);
  return engine.Fail(engine.progress.is_tls13 ? TlsAlert::kCertificateRequired : TlsAlert::kHandshakeFailure,
                     TlsResult::kHandshakeFailed,
                     "Client did not send any certificates and SSLAuthenticateClients is true");
}

// Whether a server's key can do what the suite wants of it: sign, open the secret, or be half of it.
bool FitsSuite(const TlsEngine& engine, const KeyContainer& key) {
  switch (engine.pending.suite->key_exchange) {
    // A TLS 1.3 suite doesn't say which kind of key signs.
    case Kind::kTls13:
      return true;
    case Kind::kRsa:
    case Kind::kRsaExport:
    case Kind::kDheRsa:
    case Kind::kDheRsaExport:
    case Kind::kEcdheRsa:
      return key.kind == KeyContainer::kRsa;
    case Kind::kDheDss:
    case Kind::kDheDssExport:
      return key.kind == KeyContainer::kDsa;
    case Kind::kEcdheEcdsa:
      // Edwards keys sign under the ECDSA suites as well.
      return key.kind == KeyContainer::kEllipticCurve || key.kind == KeyContainer::kEdwards;
    case Kind::kEcdhEcdsa:
    case Kind::kEcdhRsa:
      // The key is itself the server's half of the exchange, so its curve must be one of the
      // groups this client offered.
      return key.kind == KeyContainer::kEllipticCurve &&
             Contains(engine.offer.groups, TlsCurveIndexGroup(key.ec.curve_id));
    default:
      // Kinds not listed above have no certificate key that would fit.
      return false;
  }
}

int CheckServerKey(TlsEngine& engine, const KeyContainer& key) {
  if (FitsSuite(engine, key)) return 0;
  const bool is_encryption = engine.pending.suite->key_exchange == Kind::kRsa;
  return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kProtocolViolated,
                     is_encryption ? "Public Key Encryption only supported with RSA certificates" : "");
}

}  // namespace

int SendCertificate(TlsEngine& engine) {
  TlsHandshakeNotes& notes = engine.notes;
  if (engine.is_client) ChooseClientSignature(engine);
  // A server has no way to send an empty list, so it counts as having a certificate and needs one
  // in its settings.
  const bool has_certificate = engine.is_client ? notes.signature.has_value() : true;
  WireWriter body;
  // In TLS 1.3 a client's answer has to name the request it belongs to.
  if (engine.progress.is_tls13) body.List(1, notes.certificate_context);
  if (has_certificate) {
    WriteChain(OwnChain(engine), engine.progress.is_tls13, body);
    notes.own_signature_name = pki::KeyParameterName(*engine.settings.own_certificate->list.Current()).View();
  } else {
    // Three zero bytes are a list of length 0. The message still goes out, since the server waits
    // for it after its request.
    body.Number(0, 3);
    engine.FireSSLStatus("Client certificate is not specified.");
  }
  if (int error = engine.SendHandshakeMessage(TlsMessageType::kCertificate, body.View())) return error;
  engine.FireSSLStatus("Certificate sent to peer");
  return 0;
}

int OnCertificate(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("Certificate message received");
  std::vector<ByteView> chain;
  if (int error = ReadChain(engine, message.body, &chain)) return error;
  if (chain.empty()) return FailWithoutCertificate(engine);
  // Shared, as `pending` keeps the peer's certificate beyond this call, while `chain` looks into
  // the message.
  const auto peer = std::make_shared<CertificateOwnerBase>();
  // The peer's own certificate comes first in the list. One whose key can't be read is refused
  // here, which also covers the use of CurrentKey below.
  if (peer->SetPeerCertificate(chain.front()) != 0 || peer->list.CurrentKey() == nullptr)
    return engine.Fail(TlsAlert::kBadCertificate);
  // Set before the chain is checked, so its presence alone doesn't mean that the certificate was
  // accepted; `has_peer_certificate` does.
  engine.pending.peer_certificate = peer;
  if (int error = TlsCheckChain(engine, *peer, chain)) return error;
  engine.pending.peer_checked = engine.Now();
  // In the old versions the suite fixes what a server's key must do. A client's key is used for
  // signing alone, so a server doesn't ask.
  if (engine.is_client)
    if (int error = CheckServerKey(engine, *peer->list.CurrentKey())) return error;
  engine.notes.peer_signature_name = pki::KeyParameterName(*peer->list.Current()).View();
  // Set last: in the old versions the gate's HasServerKeys relies on it before it lets a
  // ServerHelloDone or CertificateRequest pass.
  engine.progress.has_peer_certificate = true;
  return 0;
}

}  // namespace tarn::tls
