// Sessions that a later connection can take up, without certificates.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "netlib/tls/record/direction.h"

namespace tarn::pki {
class CertificateOwnerBase;
}

namespace tarn::tls {

struct TlsSessionEntry {
  int version = 0;
  int suite = 0;
  bool has_extended_master_secret = false;
  String session_id;
  TlsSecret secret;         // the master secret, with TLS 1.3 the resumption secret
  std::string server_name;  // a client resumes only with the same one
  std::string terms;        // on which a client and its server accepted each other
  std::shared_ptr<pki::CertificateOwnerBase> peer_certificate;  // which proved the peer then

  int64_t peer_checked = 0;  // when

  // With a ticket.
  String ticket, ticket_nonce;
  uint32_t age_add = 0;
  int64_t lifetime = 0;  // seconds

  int64_t created = 0;  // as TlsOwner::Now

  // With a ticket until that has run out, else when there are id and secret.
  bool IsUsable(int64_t now) const;
  uint32_t TicketAge(int64_t now) const;  // as a hello tells it
};

// What a server remembers of its clients, for all its connections. Any thread may call anything here.
class SessionCache {
 public:
  static constexpr size_t kLimit = 200;

  // Beyond the limit all that can't be used any more go, else the oldest one.
  void Add(TlsSessionEntry entry, int64_t now);
  // Nothing for an unknown id, and for one that has run out, which goes.
  std::optional<TlsSessionEntry> Find(ByteView session_id, int64_t now);
  void Forget(ByteView session_id);
  size_t Count();

 private:
  void Evict(int64_t now);

  std::mutex mutex_;  // guards the entries
  std::vector<TlsSessionEntry> entries_;
};

}  // namespace tarn::tls
