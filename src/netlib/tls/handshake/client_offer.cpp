// What a client offers, by its settings and by the session that it has.
#include <algorithm>

#include "netlib/base/text/text_helpers.h"
#include "netlib/pki/trust/chain.h"
#include "netlib/pki/trust/path_rules.h"
#include "netlib/pki/x509/times.h"
#include "netlib/tls/base/names.h"
#include "netlib/tls/handshake/key_exchange.h"
#include "netlib/tls/handshake/messages.h"
#include "netlib/tls/handshake/ticket.h"

namespace tarn::tls {

namespace {

// Newest first.
constexpr int kVersions[] = {TlsVersion::kTls13, TlsVersion::kTls12, TlsVersion::kTls11, TlsVersion::kTls10,
                             TlsVersion::kSsl30};

int TakeVersions(TlsEngine& engine) {
  TlsOffer& offer = engine.offer;
  for (int version : kVersions)
    if (engine.progress.is_established ? version == engine.current.version
                                       : engine.settings.IsVersionEnabled(version))
      offer.versions.push_back(static_cast<uint16_t>(version));
  const bool has_tls = !offer.versions.empty() && offer.versions.front() > TlsVersion::kSsl30;
  return has_tls ? 0
                 : engine.Fail(TlsAlert::kNone, TlsResult::kProtocolViolated,
                               "No supported protocol versions enabled");
}

int FailWithoutSuites(TlsEngine& engine) {
  return engine.Fail(TlsAlert::kNone, TlsResult::kProtocolViolated, "No supported cipher suites enabled");
}

int TakeSuites(TlsEngine& engine) {
  TlsOffer& offer = engine.offer;
  offer.suites = TlsBuildOfferedSuites(engine.settings.enabled_cipher_suites, offer.versions.front(),
                                       engine.settings.enabled_protocols);
  // Without a suite for it, TLS 1.3 would be chosen and fail.
  const auto is_tls13 = [](uint16_t id) { return TlsFindSuite(id)->IsTls13(); };
  if (engine.progress.offers_tls13 && std::ranges::none_of(offer.suites, is_tls13)) {
    engine.progress.offers_tls13 = false;
    offer.versions.erase(offer.versions.begin());
  }
  if (offer.suites.empty() || offer.versions.empty()) return FailWithoutSuites(engine);
  offer.version = engine.record_version = std::min<int>(offer.versions.front(), TlsVersion::kTls12);
  return 0;
}

int FailSetting(TlsEngine& engine, std::string_view name) {
  return engine.Fail(TlsAlert::kNone, TlsResult::kHandshakeFailed,
                     "Invalid " + std::string(name) + " value.");
}

int TakeGroups(TlsEngine& engine) {
  const bool is_tls13 = engine.progress.offers_tls13;
  const std::string& names =
      is_tls13 ? engine.settings.tls13_supported_groups : engine.settings.tls12_supported_groups;
  TlsOffer& offer = engine.offer;
  if (!TlsGroupsFromList(names, &offer.groups) || (is_tls13 && offer.groups.empty()))
    return FailSetting(engine, is_tls13 ? "TLS13SupportedGroups" : "TLS12SupportedGroups");
  // No server takes an empty list of groups, nor a suite that needs one of them.
  if (offer.groups.empty())
    std::erase_if(offer.suites, [](uint16_t id) { return TlsFindSuite(id)->IsEllipticCurve(); });
  return offer.suites.empty() ? FailWithoutSuites(engine) : 0;
}

int TakeSignatures(TlsEngine& engine) {
  const TlsSettings& settings = engine.settings;
  std::vector<uint16_t>& schemes = engine.offer.signature_schemes;
  if (!engine.progress.offers_tls13) {
    if (settings.IsVersionEnabled(TlsVersion::kTls12))
      schemes = TlsOfferedPairs(settings.tls12_signature_algorithms);
    return 0;
  }
  return TlsOfferedSchemes(settings.tls13_signature_algorithms, &schemes)
             ? 0
             : FailSetting(engine, "TLS13SignatureAlgorithms");
}

int TakeKeyShares(TlsEngine& engine) {
  std::string wanted = engine.settings.tls13_key_share_groups;
  std::ranges::transform(wanted, wanted.begin(), [](char c) { return ToLowerAscii(c); });
  for (uint16_t group : engine.offer.groups)
    if (wanted.find(TlsGroupName(group)) != wanted.npos)
      if (int error = TlsMakeKeyShare(group, engine.offer.key_shares.emplace_back())) return error;
  return 0;
}

void TakeAlpn(TlsEngine& engine) {
  constexpr size_t kMaxName = 255;
  for (std::string_view name : TlsListItems(engine.settings.alpn_protocols, ','))
    if (name.size() <= kMaxName) engine.offer.alpn.emplace_back(name);
}

// Each resumption may bring a new ticket. Without an end to that, nobody would see that a certificate has run out or was
// revoked (RFC 8446, 4.6.1).
bool WasPeerCheckedLately(const TlsSessionEntry& session, int64_t now) {
  return session.peer_certificate == nullptr ||
         now < session.peer_checked + kTlsTicketLifetime * int64_t{1000};
}

// What today's check could find although the terms are the same.
bool MayBeRefusedNow(const TlsSessionEntry& session, const TlsSettings& settings) {
  if (session.peer_certificate == nullptr) return false;
  if (settings.RevocationFlags() != 0) return true;
  if ((settings.security_flags & pki::ChainFlag::kIgnoreDates) != 0) return false;
  const pki::X509Certificate* const peer[] = {session.peer_certificate->list.CurrentCertificate()};
  String now;
  return pki::TimeTextInSeconds(0, now) != 0 || !pki::IsWithinDates(peer, now.View());
}

bool HasResumableSession(const TlsEngine& engine) {
  const TlsSessionEntry& session = engine.session;
  const TlsSettings& settings = engine.settings;
  return settings.reuse_session && session.IsUsable(engine.Now()) &&
         WasPeerCheckedLately(session, engine.Now()) && session.server_name == settings.server_name &&
         session.terms == engine.offer.terms && Contains(engine.offer.suites, session.suite) &&
         !MayBeRefusedNow(session, settings);
}

int TakeSession(TlsEngine& engine) {
  engine.offer.terms = TlsTermsOf(engine.settings);
  if (!HasResumableSession(engine)) return 0;
  engine.FireSSLStatus("Resuming previous SSL session.");
  engine.offer.session = engine.session;
  return engine.offer.session->session_id.CopyTo(engine.offer.session_id);
}

}  // namespace

int TlsMakeOffer(TlsEngine& engine) {
  if (int error = TakeVersions(engine)) return error;
  if (int error = TakeSuites(engine)) return error;
  if (int error = TakeGroups(engine)) return error;
  engine.FireSSLStatus(TlsSuiteListText(engine.offer.suites));
  if (int error = TakeSignatures(engine)) return error;
  TakeAlpn(engine);
  if (int error = TakeSession(engine)) return error;
  return engine.progress.offers_tls13 ? TakeKeyShares(engine) : 0;
}

std::string TlsEnabledVersionsText(const TlsSettings& settings) {
  std::string text = "Enabling TLS versions: ";
  for (int version : kVersions)
    if (settings.IsVersionEnabled(version))
      text += std::string(TlsVersionName(version)) + (version > TlsVersion::kSsl30 ? " " : "");
  return text;
}

}  // namespace tarn::tls
