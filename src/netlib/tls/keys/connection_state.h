// What both sides know of a connection: with whom, under which suite, and the secrets from which its keys come. An engine
// has two: one protects records now, the other is filled by the running handshake.
#pragma once

#include <memory>

#include "netlib/pki/holder/certificate_owner.h"
#include "netlib/pubkey/dh/dh_key.h"
#include "netlib/tls/base/protocol.h"
#include "netlib/tls/record/direction.h"

namespace tarn::tls {

// One for each side.
struct TlsSecretPair {
  TlsSecret client, server;
};

struct TlsConnectionState {
  bool is_client = true;  // this side
  int version = TlsVersion::kNone;
  const TlsCipherSuite* suite = nullptr;
  String session_id;
  String client_random, server_random;  // 32 bytes each
  bool has_extended_master_secret = false;

  pubkey::DhKey key_exchange;                                   // the own ephemeral key and the peer's
  std::shared_ptr<pki::CertificateOwnerBase> peer_certificate;  // null without
  int64_t peer_checked = 0;  // when that was found to be trusted, as TlsOwner::Now

  TlsSecret master_secret;

  // TLS 1.3. The traffic secrets are those in use last: updates replace them.
  TlsSecretPair handshake_traffic, application_traffic;
  TlsSecret exporter_secret, resumption_secret;

  TlsDirectionState read, write;

  bool IsTls13() const { return version == TlsVersion::kTls13; }
  int Prf() const { return suite == nullptr ? TlsPrfKind::kMd5Sha1 : suite->PrfForVersion(version); }

  void Reset(bool as_client) {
    *this = TlsConnectionState();
    is_client = as_client;
  }
};

}  // namespace tarn::tls
