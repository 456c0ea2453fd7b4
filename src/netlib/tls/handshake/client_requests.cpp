// What a server says to its client behind the hello: extensions, and what it would like to have.
#include "netlib/tls/handshake/messages.h"

namespace tarn::tls {

namespace {

using Extension = TlsExtensionType;

int TakeSchemes(TlsEngine& engine, ByteView data) {
  std::vector<int> schemes;
  if (!ParseIntList(data, 2, 2, &schemes) || schemes.empty()) return engine.Fail(TlsAlert::kDecodeError);
  engine.notes.peer_schemes.assign(schemes.begin(), schemes.end());
  return 0;
}

int ReadOldRequest(TlsEngine& engine, ByteView body) {
  WireReader reader(body);
  reader.List(1);  // kinds of certificates
  if (engine.pending.version >= TlsVersion::kTls12) {
    WireReader schemes(reader.List(2));
    while (!schemes.IsAtEnd()) engine.notes.peer_schemes.push_back(static_cast<uint16_t>(schemes.Number(2)));
    if (schemes.HasFailed() || engine.notes.peer_schemes.empty()) return engine.Fail(TlsAlert::kDecodeError);
  }
  reader.List(2);  // issuers
  return reader.IsWhole() ? 0 : engine.Fail(TlsAlert::kDecodeError);
}

int ReadTls13Request(TlsEngine& engine, ByteView body) {
  WireReader reader(body);
  if (int error = engine.notes.certificate_context.Assign(reader.List(1))) return error;
  TlsExtensionList extensions;
  if (!ParseExtensionList(reader.Rest(), &extensions) || reader.HasFailed())
    return engine.Fail(TlsAlert::kDecodeError);
  if (HasTwice(extensions)) return engine.Fail(TlsAlert::kIllegalParameter);
  for (const TlsExtension& extension : extensions)
    if (extension.type != Extension::kSignatureAlgorithms &&
        extension.type != Extension::kSignatureAlgorithmsCert)
      engine.FireSSLStatus("Unknown extention \"" + std::to_string(extension.type) +
                           "\" in the CertificateRequest, ignore it.");
  const TlsExtension* schemes = FindExtension(extensions, Extension::kSignatureAlgorithms);
  return schemes != nullptr ? TakeSchemes(engine, schemes->data) : engine.Fail(TlsAlert::kMissingExtension);
}

}  // namespace

int OnEncryptedExtensions(TlsEngine& engine, const TlsMessage& message) {
  TlsExtensionList extensions;
  if (!ParseExtensionList(message.body, &extensions)) return engine.Fail(TlsAlert::kDecodeError);
  if (int error = TlsCheckExtensions(engine, extensions,
                                     {Extension::kServerName, Extension::kSupportedGroups, Extension::kAlpn}))
    return error;
  std::vector<int> groups;  // that the server would have liked better
  const TlsExtension* supported = FindExtension(extensions, Extension::kSupportedGroups);
  if (supported != nullptr && !ParseIntList(supported->data, 2, 2, &groups))
    return engine.Fail(TlsAlert::kDecodeError);
  const TlsExtension* alpn = FindExtension(extensions, Extension::kAlpn);
  return alpn != nullptr ? TlsTakeAlpn(engine, alpn->data) : 0;
}

int OnCertificateRequest(TlsEngine& engine, const TlsMessage& message) {
  engine.FireSSLStatus("CertificateRequest message received");
  engine.progress.has_certificate_request = true;
  return engine.progress.is_tls13 ? ReadTls13Request(engine, message.body)
                                  : ReadOldRequest(engine, message.body);
}

int OnHelloRequest(TlsEngine& engine, const TlsMessage& message) {
  if (!message.body.empty()) return engine.Fail(TlsAlert::kDecodeError);
  engine.FireSSLStatus(kHelloRequestText);
  engine.is_renegotiating = true;
  return SendClientHello(engine);
}

}  // namespace tarn::tls
