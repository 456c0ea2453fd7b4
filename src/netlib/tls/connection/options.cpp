/*
 * Translates a transport's options into the settings of the library's engine and of the platform's
 * channel, and checks them before there is a connection. SettingsOf and PlatformSettingsOf read
 * the options as they stand at the call, so CheckProvider, which may take TLS 1.3 out of them, has
 * to run first. LoadCertificate stands apart because SettingsOf leaves the own certificate to its
 * caller.
 */
#include "netlib/tls/connection/options.h"

#include "netlib/pki/formats/store_type.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pki/holder/certificate_properties.h"
#include "netlib/tls/base/errors.h"
#include "netlib/tls/channel/security_library.h"

namespace tarn {

int CheckTransportList(std::string_view setting, std::string_view text, std::string* error_text) {
  // The setting's name picks the parser, and whatever isn't one of the two signature lists is read
  // as groups. Only the first parser is given error_text; the others answer just a code.
  if (setting == "TLS12SignatureAlgorithms") return tls::ParseSignatureAlgorithms(text, error_text);
  if (setting == "TLS13SignatureAlgorithms") return tls::ParseSignatureSchemes(text);
  return tls::ParseSupportedGroups(text, setting != "TLS12SupportedGroups");
}

// When no certificate is chosen, *pem becomes empty and the answer is 0. After an error it keeps
// what it had.
int ReadCertificate(ComponentBase& component, const CertificateChoice& choice, std::string* pem) {
  std::shared_ptr<pki::CertificateOwnerBase> loaded;
  if (int error = tls::LoadCertificate(component, choice, &loaded)) return error;
  String text;
  if (loaded != nullptr)
    if (int error = pki::EncodedText(*loaded->list.Current(), text)) return error;
  *pem = text.View();
  return 0;
}

namespace tls {

namespace {

// "a" and "b" give "a;b". With one side empty there is no separator, so the list gets no empty
// entry.
std::string Joined(const std::string& one, const std::string& other) {
  return one.empty() || other.empty() ? one + other : one + ";" + other;
}

}  // namespace

TlsSettings SettingsOf(const TransportOptions& options) {
  const SecuritySettings& security = options.security;
  TlsSettings settings;
  // Assigns the base part alone. It has to come before the next line, which joins two of the
  // fields copied here.
  static_cast<TransportSettings&>(settings) = options.transport;
  settings.ca_certificates = Joined(settings.ca_certificates, settings.ca_certificate_files);
  settings.enabled_protocols = static_cast<uint32_t>(security.enabled_protocols);
  settings.security_flags = static_cast<uint32_t>(security.security_flags);
  settings.SetEnabledCipherSuites(security.enabled_cipher_suites);
  // "example.org." becomes "example.org"; with the dot, the name would not match the one in a
  // certificate.
  settings.server_name = options.server_name;
  // No certificate has the root's dot.
  if (settings.server_name.ends_with('.')) settings.server_name.pop_back();
  settings.alpn_protocols = options.alpn_protocols;
  settings.dh_group_bits = static_cast<int>(options.dh_group_bits);
  settings.reuse_session = security.reuse_session;
  settings.allow_renegotiation = security.enable_renegotiation;
  settings.authenticate_clients = options.authenticates_clients;
  settings.accepted_certificate = options.accepted_certificate;
  settings.accepts_by_default = options.accepts_by_default;
  return settings;
}

PlatformSettings PlatformSettingsOf(const TransportOptions& options) {
  return {.provider = options.security.provider,
          .cipher_strength = options.security.cipher_strength,
          .sends_root = options.security.include_certificate_chain,
          .uses_default_credentials = options.security.use_default_credentials,
          .parses_server_certificate = options.parses_server_certificate,
          .connection_id = options.connection_id};
}

int CheckProvider(ComponentBase& component, const TransportOptions& options) {
  // The options are const but their security is not: what is dropped below changes the settings
  // that the caller's options refer to, and later calls see it.
  SecuritySettings& security = options.security;
  if (security.UsesInternalEngine()) {
    std::string text;
    const int error = CheckSslProtocols(static_cast<uint32_t>(security.enabled_protocols), &text);
    return error != 0 ? component.SetError(error, text.c_str()) : 0;
  }
  constexpr int kBothTls13 = SecuritySettings::kBothTls13;
  // Only the whole mask counts as asking for TLS 1.3 here; with a part of it the settings stay as
  // they are.
  if ((security.enabled_protocols & kBothTls13) != kBothTls13 || PlatformHasTls13()) return 0;
  if (!options.transport.ignore_unsupported_versions)
    return component.SetError(TlsResult::kInvalidSetting,
                              "TLS1.3 is not supported on the current version of Windows.");
  security.enabled_protocols &= ~kBothTls13;
  security.protocols_need_internal_engine = false;
  return 0;
}

int CheckCipherSuites(ComponentBase& component, const TransportOptions& options) {
  std::string text;
  // The same list is parsed for whichever side will do the TLS, so the answer depends on
  // UsesInternalEngine at this moment.
  const int error = ParseSslEnabledCipherSuites(options.security.UsesInternalEngine(),
                                                options.security.enabled_cipher_suites, &text);
  return error != 0 ? component.SetError(error, text.c_str()) : 0;
}

int LoadCertificate(ComponentBase& component, const CertificateChoice& choice,
                    std::shared_ptr<pki::CertificateOwnerBase>* loaded) {
  // Emptied first, so that null goes with an error as well as with "none chosen"; only the code
  // tells them apart.
  loaded->reset();
  // In a system store the subject makes the choice, since the store alone names no certificate.
  // Elsewhere the store's content is enough.
  const bool is_given =
      pki::StoreType::IsSystemStore(choice.store_type) ? !choice.subject.empty() : !choice.store.empty();
  if (!is_given) return 0;
  auto owner = std::make_shared<pki::CertificateOwnerBase>();
  if (int error = owner->SetStore(choice.store_type, choice.store, choice.password, choice.subject))
    return component.SetError(error, owner->LastErrorText());
  *loaded = std::move(owner);
  return 0;
}

}  // namespace tls

}  // namespace tarn
