// A credentials cache as kinit leaves it: a file, or with "DIR:" in front of the name a folder of such files. Names may be as
// KRB5CCNAME has them and klist shows them: "FILE:/tmp/krb5cc_1000", "DIR::/run/caches/tkt1".
//
//   KrbCredential credential;
//   if (int error = LoadCcache(client, log, "/tmp/krb5cc_1000", {"ann", "EXAMPLE.COM"}, &credential)) return error;
//
// Errors are kInvalid, with the owner's last error text, and Error::kReadPastEnd for a file that is cut.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "netlib/kerberos/base/enctypes.h"

namespace tarn {

class KerberosLog;

struct KrbCredential {
  std::string client;  // "ann@EXAMPLE.COM"
  std::string server;
  KrbKey key;
  String ticket;
};

// Anybody when the user is empty, and of any realm when that is.
struct KrbWantedClient {
  std::string_view user, realm;
};

// The ticket-granting ticket of whoever is wanted, or else the first ticket of his.
[[nodiscard]] int LoadCcache(ComponentBase& owner, KerberosLog& log, const std::string& name,
                             const KrbWantedClient& wanted, KrbCredential* credential);

// All that a file has and that can be used.
[[nodiscard]] int ParseCcache(ComponentBase& owner, const std::string& file_name,
                              std::vector<KrbCredential>* credentials);

}  // namespace tarn
