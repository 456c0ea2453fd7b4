#include "netlib/tls/channel/credentials.h"

#include "netlib/crypto/hash_names.h"
#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/tls/base/errors.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/channel/security_library.h"
#include "netlib/tls/channel/status_texts.h"
#include "platform/securechannel/secure_channel.h"

namespace tarn::tls {

using platform::CredentialUse;

SspiCredential::~SspiCredential() {
  const platform::SecurityFunctions* table = LoadSecurityLibrary();
  if (table != nullptr && handle_) table->free_credentials(&handle_);
}

size_t GetSupportedAlgorithms(std::string_view enabled_cipher_suites, std::span<uint32_t> algorithms) {
  size_t count = 0;
  for (std::string_view name : TlsListItems(enabled_cipher_suites, ';'))
    if (count < algorithms.size() && crypto::CapiAlgIdFromName(std::string(name).c_str(), &algorithms[count]))
      ++count;
  return count;
}

int AcquirePlatformCredentials(bool for_server, const TlsSettings& settings,
                               const PlatformSettings& platform_settings,
                               std::shared_ptr<const SspiCredential>* credentials, std::string* error_text) {
  constexpr uint32_t kAllVersions = 0x3FFC;
  constexpr size_t kMostAlgorithms = 32;
  const platform::SecurityFunctions* table = LoadSecurityLibrary();
  if (table == nullptr) {
    *error_text = kNoSecurityLibraryText;
    return TlsResult::kNoSecurityLibrary;
  }

  platform::CryptoHandle certificate = 0;
  SspiCredential::Key key{.provider = platform_settings.provider,
                          .for_server = for_server,
                          .protocols = settings.enabled_protocols,
                          .cipher_strength = platform_settings.cipher_strength,
                          .cipher_suites = settings.enabled_cipher_suites,
                          .uses_default_credentials = platform_settings.uses_default_credentials,
                          .sends_root = platform_settings.sends_root,
                          .allows_renegotiation = settings.allow_renegotiation};
  if (key.provider.empty()) key.provider = platform::kSecureChannelName;
  if (pki::CertificateOwnerBase* own = settings.own_certificate.get()) {
    String text;
    if (int error = own->platform_form.Prepare(own->list, text)) {
      *error_text = text.View();
      return error;
    }
    certificate = own->platform_form.Certificate();
    key.certificate = platform::CertContextBytes(certificate);
  }
  if (settings.reuse_session && *credentials != nullptr && (*credentials)->Matches(key)) return 0;

  uint32_t algorithms[kMostAlgorithms];
  const bool has_tls13 = (key.protocols & TlsProtocolMask::kTls13) == TlsProtocolMask::kTls13;
  platform::SecureChannelOptions options{
      .version = has_tls13 ? 5u : 4u,
      .protocols = has_tls13 ? ~key.protocols & kAllVersions : key.protocols,
      .minimum_strength = static_cast<uint32_t>(key.cipher_strength),
      .certificate = certificate,
      .sends_root = key.sends_root,
      .picks_certificate = key.uses_default_credentials,
      .allows_renegotiation = key.allows_renegotiation};
  options.algorithms = {algorithms, GetSupportedAlgorithms(key.cipher_suites, algorithms)};
  std::shared_ptr<SspiCredential> made(new SspiCredential);
  const platform::SecurityStatus status = table->acquire_credentials(
      key.provider.c_str(), for_server ? CredentialUse::kInbound : CredentialUse::kOutbound, nullptr,
      &options, &made->handle_);
  if (status != 0) {
    *error_text = "Could not acquire security credentials: error " + HexText(status) + ".";
    return TlsResult::kNoCredentials;
  }
  made->key_ = std::move(key);
  *credentials = std::move(made);
  return 0;
}

}  // namespace tarn::tls
