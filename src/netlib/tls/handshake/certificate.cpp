#include <algorithm>

#include "netlib/asn1/pem.h"
#include "netlib/crypto/one_shot.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/pki/holder/signing.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/peer_validation.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/names.h"
#include "netlib/tls/keys/prf.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;
using pki::CertificateOwnerBase;
using pubkey::KeyContainer;

// ---- The own certificate.

// A client shows one only when it can prove it by a signature that the server takes.
void ChooseClientSignature(TlsEngine& engine) {
  const CertificateOwnerBase* own = engine.settings.own_certificate.get();
  TlsSignature signature;
  if (own == nullptr || own->list.CurrentKey() == nullptr || !own->HasPrivateKey()) return;
  const TlsSigner signer = {*own->list.CurrentKey(), engine.pending.version, engine.pending.Prf(),
                            engine.settings.tls13_signature_algorithms};
  if (TlsChooseSignature(signer, engine.notes.peer_schemes, &signature)) engine.notes.signature = signature;
}

// The certificate and those above it, without the last one when that needs no other: whoever trusts it has it.
std::vector<String> OwnChain(TlsEngine& engine) {
  const CertificateOwnerBase& own = *engine.settings.own_certificate;
  const pki::ChainSources sources = {.further_files = engine.settings.ca_certificates};
  pki::TrustPath path;
  String error_text;
  (void)pki::WinCertBuildChain(own.list, sources, engine.settings.security_flags, path, error_text);
  std::vector<String> chain;
  for (const pki::PathCertificatePtr& item : path.certificates) chain.push_back(item->certificate.der);
  const bool ends_itself =
      !path.certificates.empty() && path.certificates.back()->subject == path.certificates.back()->issuer;
  if (chain.empty()) chain.push_back(own.list.CurrentCertificate()->der);
  if (chain.size() > 1 && ends_itself) {
    chain.pop_back();
  } else if (chain.size() == 1 && !ends_itself) {
    engine.FireError(TlsResult::kNoOwnChain, "Could not get certificate chain for our certificate");
  }
  return chain;
}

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

int ReadChain(TlsEngine& engine, ByteView body, std::vector<ByteView>* chain) {
  const bool is_tls13 = engine.progress.is_tls13;
  WireReader reader(body);
  if (is_tls13) reader.List(1);  // the request's context
  WireReader list(reader.List(3));
  if (!reader.IsWhole()) return FailDecoding(engine);
  while (!list.IsAtEnd()) {
    chain->push_back(list.List(3));
    if (chain->back().empty()) return FailDecoding(engine);
    if (!is_tls13) continue;
    TlsExtensionList extensions;
    if (!ParseExtensionItems(list.List(2), &extensions) || list.HasFailed()) return FailDecoding(engine);
    if (int error = TlsCheckExtensions(engine, extensions, {})) return error;
  }
  return list.IsWhole() ? 0 : FailDecoding(engine);
}

int FailWithoutCertificate(TlsEngine& engine) {
  if (engine.is_client) return FailDecoding(engine);
  return engine.Fail(engine.progress.is_tls13 ? TlsAlert::kCertificateRequired : TlsAlert::kHandshakeFailure,
                     TlsResult::kHandshakeFailed,
                     "Client did not send any certificates and SSLAuthenticateClients is true");
}

// What the check of a chain asks of an engine. The error that refuses the peer is kept for the engine's end, which alone
// sends the alert.
class PeerCheck : public pki::PeerValidationEngine {
 public:
  explicit PeerCheck(TlsEngine& engine) : engine_(engine) {}

  const std::string& RefusalText() const { return refusal_; }

  Settings GetSettings() const override {
    const TlsSettings& settings = engine_.settings;
    return {.is_client = engine_.is_client,
            .security_flags = settings.security_flags,
            .server_name = settings.server_name,
            .signature_algorithms = settings.tls12_signature_algorithms,
            .version = engine_.pending.version,
            .server_ca_certificates = settings.server_ca_certificates,
            .ca_certificates = settings.ca_certificates,
            .excluded_ca_certificates = settings.excluded_ca_certificates,
            .accepts_by_default = settings.accepts_by_default,
            .accepted_certificate = settings.accepted_certificate};
  }
  bool AllowsSignature(const char* hash, const char* signature) const override {
    return TlsSigAlgListContains(engine_.settings.tls12_signature_algorithms, hash, signature);
  }
  int FireSslStatus(const char* text) override {
    engine_.FireSSLStatus(text);
    return engine_.EndCode();
  }
  int FireError(int code, const char* text) override {
    if (has_asked_)
      refusal_ = text;
    else
      engine_.FireError(code, text);
    return engine_.EndCode();
  }
  int ReportError(int code, const char* text) override {
    refusal_ = text;
    return code;
  }
  int FirePeerAuthentication(const char* chain, CertificateOwnerBase& peer, int status, const char* text,
                             bool* accept) override {
    const std::string shown = status == 0 ? text : "[" + std::to_string(status) + "] " + text;
    *accept = *accept || status == 0;
    has_asked_ = true;
    const ByteView der = peer.list.CurrentCertificate()->der;
    engine_.Owner().OnTlsPeerCertificate({der, chain, peer, status, shown.c_str()}, accept);
    return engine_.EndCode();
  }
  void SendAlert(int, int) override {}

 private:
  TlsEngine& engine_;
  bool has_asked_ = false;
  std::string refusal_;
};

uint32_t RevocationFlags(const TlsSettings& settings) {
  using Flag = pki::RevocationFlag;
  uint32_t flags = 0;
  if (settings.check_crl != 0) flags |= settings.check_crl == 1 ? Flag::kCrlSoft : Flag::kCrlHard;
  if (settings.check_ocsp != 0) flags |= settings.check_ocsp == 1 ? Flag::kOcspSoft : Flag::kOcspHard;
  return flags;
}

int CheckChain(TlsEngine& engine, CertificateOwnerBase& peer, const std::vector<ByteView>& chain) {
  const uint32_t flags = RevocationFlags(engine.settings);
  PeerCheck check(engine);
  const bool is_accepted = pki::CertChainValidate(check, peer, chain, flags);
  if (int error = engine.EndCode()) return error;
  if (flags != 0) engine.FireSSLStatus(is_accepted ? "OCSP/CRL check OK." : "OCSP/CRL check failed.");
  if (is_accepted) return 0;
  return engine.Fail(TlsAlert::kCertificateUnknown, TlsResult::kCertificateRefused, check.RefusalText());
}

// Whether a server's key can do what the suite wants of it: sign, open the secret, or be half of it.
bool FitsSuite(const TlsEngine& engine, const KeyContainer& key) {
  switch (engine.pending.suite->key_exchange) {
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
      return key.kind == KeyContainer::kEllipticCurve || key.kind == KeyContainer::kEdwards;
    case Kind::kEcdhEcdsa:
    case Kind::kEcdhRsa:
      return key.kind == KeyContainer::kEllipticCurve &&
             std::ranges::count(engine.offer.groups, TlsCurveIndexGroup(key.ec.curve_id)) != 0;
    default:
      return false;
  }
}

int CheckServerKey(TlsEngine& engine, const KeyContainer& key) {
  if (FitsSuite(engine, key)) return 0;
  const bool is_encryption = engine.pending.suite->key_exchange == Kind::kRsa;
  return engine.Fail(TlsAlert::kIllegalParameter, TlsResult::kProtocolViolated,
                     is_encryption ? "Public Key Encryption only supported with RSA certificates" : "");
}

String ChainText(const std::vector<ByteView>& chain) {
  std::string text;
  for (ByteView der : chain) {
    String block;
    if (pki::PemEncode(der, pki::PemLabel::kCertificate, block) != 0) throw std::bad_alloc();
    if (!text.empty()) text += "\r\n";
    text += block.View();
  }
  return String(text);
}

// ---- What a CertificateVerify signs.

int SignedContent(const TlsEngine& engine, bool by_client, String& content) {
  if (!engine.progress.is_tls13) return content.Assign(ByteView(engine.transcript));
  const std::string start = std::string(64, ' ') + "TLS 1.3, " + (by_client ? "client" : "server") +
                            " CertificateVerify" + std::string(1, '\0');
  String hash;
  if (int error = TlsHashWithPrfHash(engine.pending, engine.transcript, hash)) return error;
  if (int error = content.Assign(start)) return error;
  return content.AppendBytes(hash);
}

// SSL 3.0 has a digest of its own; all but RSA sign its second half, which is SHA-1's.
int Ssl3Digest(const TlsEngine& engine, const KeyContainer& key, String& digest) {
  constexpr int kMd5Length = 16;
  if (int error = Ssl3HandshakeMac({}, engine.pending.master_secret, engine.transcript, digest)) return error;
  if (key.kind != KeyContainer::kRsa) digest.DeleteFront(kMd5Length);
  return 0;
}

int Sign(TlsEngine& engine, const TlsSignature& signature, String& bytes) {
  CertificateOwnerBase& own = *engine.settings.own_certificate;
  String content;
  if (engine.pending.version == TlsVersion::kSsl30) {
    if (int error = Ssl3Digest(engine, *own.list.CurrentKey(), content)) return error;
    return pki::SignWithCertificateKey(own, content, signature.hash, false, bytes);
  }
  if (int error = SignedContent(engine, engine.is_client, content)) return error;
  return TlsSign(own, signature, content, bytes);
}

bool Verify(const TlsEngine& engine, const TlsSignature& signature, ByteView bytes) {
  const CertificateOwnerBase& peer = *engine.pending.peer_certificate;
  const pki::CertRef& certificate = *peer.list.Current();
  String content;
  if (engine.pending.version == TlsVersion::kSsl30)
    return Ssl3Digest(engine, *certificate.GetKey(), content) == 0 &&
           pki::VerifyWithCertificateKey(certificate, content, bytes, signature.hash, false) == 0;
  return SignedContent(engine, !engine.is_client, content) == 0 &&
         TlsVerifySignature(peer, signature, content, bytes) == 0;
}

}  // namespace

int SendCertificate(TlsEngine& engine) {
  TlsHandshakeNotes& notes = engine.notes;
  if (engine.is_client) ChooseClientSignature(engine);
  const bool has_certificate = engine.is_client ? notes.signature.has_value() : true;
  WireWriter body;
  if (engine.progress.is_tls13) body.List(1, notes.certificate_context);
  if (has_certificate) {
    WriteChain(OwnChain(engine), engine.progress.is_tls13, body);
    notes.own_signature_name = pki::KeyParameterName(*engine.settings.own_certificate->list.Current()).View();
  } else {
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
  const auto peer = std::make_shared<CertificateOwnerBase>();
  if (peer->SetPeerCertificate(chain.front()) != 0 || peer->list.CurrentKey() == nullptr)
    return engine.Fail(TlsAlert::kBadCertificate);
  engine.pending.peer_certificate = peer;
  engine.pending.peer_chain = ChainText(chain);
  if (int error = CheckChain(engine, *peer, chain)) return error;
  if (engine.is_client)
    if (int error = CheckServerKey(engine, *peer->list.CurrentKey())) return error;
  engine.notes.peer_signature_name = pki::KeyParameterName(*peer->list.Current()).View();
  engine.progress.has_peer_certificate = true;
  return 0;
}

int SendCertificateVerify(TlsEngine& engine) {
  if (!engine.notes.signature) return 0;
  const TlsSignature& signature = *engine.notes.signature;
  String bytes;
  if (int error = Sign(engine, signature, bytes)) return error;
  WireWriter body;
  if (engine.pending.version >= TlsVersion::kTls12) body.Number(static_cast<uint32_t>(signature.scheme), 2);
  body.List(2, bytes);
  engine.notes.own_signature_name =
      pki::SignatureAlgorithmName(*engine.settings.own_certificate->list.Current(), signature.hash,
                                  signature.is_pss)
          .View();
  return engine.SendHandshakeMessage(TlsMessageType::kCertificateVerify, body.View());
}

int OnCertificateVerify(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("CertificateVerify message received");
  WireReader reader(message.body);
  const int scheme = engine.pending.version >= TlsVersion::kTls12 ? static_cast<int>(reader.Number(2)) : 0;
  const ByteView bytes = reader.List(2);
  if (!reader.IsWhole()) return FailDecoding(engine);
  const pki::CertRef& certificate = *engine.pending.peer_certificate->list.Current();
  const std::vector<uint16_t>& offered =
      engine.is_client ? engine.offer.signature_schemes : engine.notes.requested_schemes;
  TlsSignature signature;
  if (!TlsFindSignature(engine.pending.version, scheme, *certificate.GetKey(), offered, &signature))
    return engine.Fail(TlsAlert::kIllegalParameter);
  if (!Verify(engine, signature, bytes)) {
    engine.FireSSLStatus("Could not validate client certificate verify message");
    return engine.Fail(TlsAlert::kDecryptError, TlsResult::kHandshakeFailed,
                       "Could not verify certificate verify signature");
  }
  engine.notes.peer_signature_name =
      pki::SignatureAlgorithmName(certificate, signature.hash, signature.is_pss).View();
  return 0;
}

}  // namespace tarn::tls
