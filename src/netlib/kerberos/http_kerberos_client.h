// The Kerberos client of somebody who has a log of his own, which gets its lines.
//
//   class HttpClient : …, private KerberosLogOwner { HttpKerberosClient kerberos_{*this}; … };
#pragma once

#include "netlib/kerberos/kerberos_client.h"

namespace tarn {

class KerberosLogOwner {
 public:
  virtual int KerberosLogLevel() const = 0;
  virtual int FireLog(int level, const char* text, const char* type) = 0;

 protected:
  ~KerberosLogOwner() = default;
};

class HttpKerberosClient : public KerberosClient {
 public:
  explicit HttpKerberosClient(KerberosLogOwner& owner) : owner_(owner) {}

  int LogLine(int level, const std::string& text, const char* category) override;

 protected:
  int LogPacket(Direction direction, const std::string& description) override;

 private:
  KerberosLogOwner& owner_;
};

}  // namespace tarn
