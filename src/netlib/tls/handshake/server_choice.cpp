/*
 * Finds out which versions, groups and cipher suites a server can offer a given client, from its
 * settings, its certificate and the client's offer. TlsSelectCipherSuite goes through the offered
 * suites and asks CanServe about each, which in turn leaves older key exchanges to
 * ServesKeyExchange. Nothing here changes the engine.
 */
#include "netlib/tls/handshake/server_choice.h"

#include <algorithm>

#include "netlib/base/text/text_helpers.h"
#include "netlib/tls/base/names.h"

namespace tarn::tls {

namespace {

using Kind = TlsKeyExchangeKind;
using pki::CertificateOwnerBase;
using pubkey::KeyContainer;

bool IsSuiteEnabled(const TlsSettings& settings, const TlsCipherSuite& suite) {
  const std::string& names = settings.enabled_cipher_suites;
  // A '*' anywhere in the list outweighs the names beside it: the defaults are then enabled, and
  // nothing else.
  if (names.find('*') != names.npos) return TlsIsDefaultSuiteName(suite.name);
  return std::ranges::any_of(TlsListItems(names, ';'),
                             [&](std::string_view name) { return EqualsIgnoreCase(name, suite.name); });
}

// Whether the certificate's key serves a suite up to TLS 1.2.
bool ServesKeyExchange(int kind, const KeyContainer& key, const std::vector<uint16_t>& groups) {
  // A key that stays in the platform or on a token only signs.
  const bool is_used_itself = kind == Kind::kRsa || kind == Kind::kEcdhEcdsa || kind == Kind::kEcdhRsa;
  if (is_used_itself && !key.HasPrivateKey()) return false;
  switch (key.kind) {
    case KeyContainer::kRsa:
      return kind == Kind::kRsa || kind == Kind::kDheRsa || (kind == Kind::kEcdheRsa && !groups.empty());
    case KeyContainer::kDsa:
      return kind == Kind::kDheDss;
    case KeyContainer::kEllipticCurve:
      // An ephemeral key can be made in any common group, so one is enough. With a fixed ECDH key
      // the certificate's own curve must be among them.
      if (kind == Kind::kEcdheEcdsa) return !groups.empty();
      return (kind == Kind::kEcdhEcdsa || kind == Kind::kEcdhRsa) &&
             Contains(groups, TlsCurveIndexGroup(key.ec.curve_id));
    default:
      return false;
  }
}

bool CanServe(const TlsEngine& engine, const TlsCipherSuite& suite, int version,
              const std::vector<uint16_t>& groups) {
  if (suite.IsExport() || !suite.Serves(version) || !IsSuiteEnabled(engine.settings, suite)) return false;
  // Comes before the look at the certificate, which these suites don't need. They are out when
  // clients must authenticate, as SendFullFlight sends no request with them.
  if (suite.IsAnonymous())
    return !engine.settings.authenticate_clients &&
           (suite.key_exchange == Kind::kDhAnonymous || !groups.empty());
  const CertificateOwnerBase* own = engine.settings.own_certificate.get();
  // The checks for null must precede the use of the current item below.
  if (own == nullptr || own->list.CurrentCertificate() == nullptr || !own->HasPrivateKey()) return false;
  const pki::CertRef& item = *own->list.Current();
  // Suites of TLS 1.3 don't name a key exchange, so all that counts is whether the key can sign
  // with one of the enabled schemes.
  if (suite.IsTls13())
    return !TlsOwnSignatureSchemes(item, engine.settings.tls13_signature_algorithms).empty();
  // Older versions have no number for its signatures, and it opens no secrets.
  if (TlsIsPssKey(item) && (version < TlsVersion::kTls12 || suite.key_exchange == Kind::kRsa)) return false;
  return ServesKeyExchange(suite.key_exchange, *item.GetKey(), groups);
}

}  // namespace

std::vector<uint16_t> TlsCommonGroups(const TlsEngine& engine, const std::string& setting) {
  std::vector<uint16_t> own, common;
  if (!TlsGroupsFromList(setting, &own)) return {};
  // Keeps the client's order: an offer of 29, 23 against own groups 23, 29 gives 29, 23. A setting
  // that can't be parsed leaves no groups at all.
  std::ranges::copy_if(engine.offer.groups, std::back_inserter(common),
                       [&](uint16_t group) { return Contains(own, group); });
  return common;
}

bool TlsServesTls13(const TlsSettings& settings) {
  const auto serves = [&](uint16_t id) {
    const TlsCipherSuite* suite = TlsFindSuite(id);
    return suite->IsTls13() && IsSuiteEnabled(settings, *suite);
  };
  return settings.IsVersionEnabled(TlsVersion::kTls13) &&
         std::ranges::any_of(TlsSupportedSuiteList(), serves);
}

bool TlsServesVersion(const TlsEngine& engine, int version) {
  // A renegotiation stays with the version of the running connection, whatever the settings say by
  // now.
  if (engine.progress.is_established) return version == engine.current.version;
  return version == TlsVersion::kTls13 ? TlsServesTls13(engine.settings)
                                       : engine.settings.IsVersionEnabled(version);
}

// Stricter than TlsServesTls13, which goes by the settings alone: here the certificate must be
// able to sign for TLS 1.3 too. Groups play no part in that, so none are passed.
bool TlsHasTls13(const TlsEngine& engine) {
  const auto serves = [&](uint16_t id) {
    return CanServe(engine, *TlsFindSuite(id), TlsVersion::kTls13, {});
  };
  return TlsServesTls13(engine.settings) && std::ranges::any_of(TlsSupportedSuiteList(), serves);
}

const TlsCipherSuite* TlsSelectCipherSuite(const TlsEngine& engine, int version) {
  const std::vector<uint16_t> groups = TlsCommonGroups(engine, engine.settings.tls12_supported_groups);
  // The client's preference decides, as the first suite that can be served wins. Numbers that
  // TlsFindSuite doesn't know are passed over, and null means that the two sides have no suite in
  // common.
  for (uint16_t id : engine.offer.suites) {
    const TlsCipherSuite* suite = TlsFindSuite(id);
    if (suite != nullptr && CanServe(engine, *suite, version, groups)) return suite;
  }
  return nullptr;
}

}  // namespace tarn::tls
