// CertificateVerify: a signature over the handshake proves that a certificate is the sender's own.
#include "netlib/pki/holder/signing.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/keys/prf.h"

namespace tarn::tls {

namespace {

using pki::CertificateOwnerBase;
using pubkey::KeyContainer;

// Builds what is signed or verified. Sign passes its own role as by_client and Verify passes the
// opposite one, so that a signature made by one side cannot pass for the other's.
int SignedContent(const TlsEngine& engine, bool by_client, String& content) {
  // Up to TLS 1.2 the raw transcript is the content, and hashing it is left to the signature step.
  if (!engine.progress.is_tls13) return content.Assign(ByteView(engine.transcript));
  // This makes 64 spaces, 9 + 6 + 18 characters of text and a zero byte, 98 bytes in all; a
  // 32-byte transcript hash brings the content to 130. The zero is added as a string of length one
  // because a literal would end at it.
  const std::string start = std::string(64, ' ') + "TLS 1.3, " + (by_client ? "client" : "server") +
                            " CertificateVerify" + std::string(1, '\0');
  String hash;
  if (int error = TlsHashWithPrfHash(engine.pending, engine.transcript, hash)) return error;
  if (int error = content.Assign(start)) return error;
  return content.AppendBytes(hash);
}

// SSL 3.0 has a digest of its own; all but RSA sign its second half, which is SHA-1's.
int Ssl3Digest(const TlsEngine& engine, const KeyContainer& key, String& digest) {
  // The digest is 16 bytes of MD5 followed by 20 of SHA-1, so cutting the first 16 from its 36
  // bytes leaves the SHA-1 part.
  constexpr int kMd5Length = 16;
  if (int error = Ssl3HandshakeMac({}, engine.pending.master_secret, engine.transcript, digest)) return error;
  if (key.kind != KeyContainer::kRsa) digest.DeleteFront(kMd5Length);
  return 0;
}

// Needs own_certificate to be set. SSL 3.0 content is already a digest, so it goes to the key
// directly and not through TlsSign.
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

// False also covers a failure to build the content, so the caller has one refusal for both cases.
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

int SendCertificateVerify(TlsEngine& engine) {
  // Without a chosen signature there is nothing to prove, and leaving the message out counts as
  // success.
  if (!engine.notes.signature) return 0;
  const TlsSignature& signature = *engine.notes.signature;
  String bytes;
  if (int error = Sign(engine, signature, bytes)) return error;
  WireWriter body;
  // The scheme is on the wire from TLS 1.2 on. Older versions send just the signature with its
  // two-byte length.
  if (engine.pending.version >= TlsVersion::kTls12) body.Number(static_cast<uint32_t>(signature.scheme), 2);
  body.List(2, bytes);
  engine.notes.own_signature_name =
      TlsSignatureText(engine.pending.version, *engine.settings.own_certificate->list.Current(), signature);
  return engine.SendHandshakeMessage(TlsMessageType::kCertificateVerify, body.View());
}

int OnCertificateVerify(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("CertificateVerify message received");
  WireReader reader(message.body);
  // Zero stands for "no scheme sent" in older versions, where TlsFindSignature has only the
  // version and the certificate to go by.
  const int scheme = engine.pending.version >= TlsVersion::kTls12 ? static_cast<int>(reader.Number(2)) : 0;
  const ByteView bytes = reader.List(2);
  // Checked once after both reads, so a short field and trailing bytes end in the same decode
  // error.
  if (!reader.IsWhole()) return engine.Fail(TlsAlert::kDecodeError);
  const pki::CertRef& certificate = *engine.pending.peer_certificate->list.Current();
  // A client holds the server to the schemes of its own hello, a server holds the client to those
  // of its certificate request.
  const std::vector<uint16_t>& offered =
      engine.is_client ? engine.offer.signature_schemes : engine.notes.requested_schemes;
  TlsSignature signature;
  if (!TlsFindSignature(engine.pending.version, scheme, certificate, offered, &signature))
    return engine.Fail(TlsAlert::kIllegalParameter);
  if (!Verify(engine, signature, bytes)) {
    engine.FireSSLStatus("Could not validate client certificate verify message");
    return engine.Fail(TlsAlert::kDecryptError, TlsResult::kHandshakeFailed,
                       "Could not verify certificate verify signature");
  }
  // Recorded after the signature has been verified, so a refused one leaves no name behind.
  engine.notes.peer_signature_name = TlsSignatureText(engine.pending.version, certificate, signature);
  return 0;
}

}  // namespace tarn::tls
