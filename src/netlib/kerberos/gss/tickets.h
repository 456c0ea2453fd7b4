// What a service reads of those who come to it: the ticket that the KDC made for it, and the authenticator by which a client
// shows that the ticket is his. Errors leave a text with the owner where the code alone doesn't say enough.
#pragma once

#include <string>

#include "netlib/kerberos/base/messages.h"
#include "netlib/kerberos/files/keytab.h"

namespace tarn {

struct KrbTicket {
  std::string realm;
  KrbPrincipalName service;

  KrbKey session_key;
  std::string client_realm;
  KrbPrincipalName client;
  std::string start_time, end_time;

  // Decrypts it with the service's key.
  [[nodiscard]] int Parse(ByteView ticket, KrbKeytab& keytab, ComponentBase& owner);
  // Whether it holds at a time, in milliseconds since 1970, give or take the skew: 0 or kInvalid.
  [[nodiscard]] int CheckTimes(int64_t now, int64_t skew, ComponentBase& owner) const;

 private:
  int ParseEncrypted(ByteView plaintext, ComponentBase& owner);
};

struct KrbAuthenticator {
  std::string client_realm;
  KrbPrincipalName client;
  KrbTimestamp timestamp;
  KrbKey subkey;              // without a type when there is none
  String authorization_data;  // encoded; empty when there is none

  [[nodiscard]] int Parse(const KrbEncryptedData& data, const KrbTicket& ticket, ComponentBase& owner);
};

// The type that the client wants the acceptor's subkey to have (RFC 4537), of those that are known here; kNone.
int KrbNegotiatedEnctype(ByteView authorization_data);

}  // namespace tarn
