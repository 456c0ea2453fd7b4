// The Kerberos client of an HTTP client, made when it is first needed.
#pragma once

#include "netlib/http/http_client.h"
#include "netlib/kerberos/http_kerberos_client.h"

namespace tarn {

class HttpClient::KerberosLogin final : private KerberosLogOwner {
 public:
  explicit KerberosLogin(HttpClient& owner) : owner_(owner) { OnLogLevel(); }

  HttpKerberosClient client{*this};

  void OnLogLevel() {
    constexpr int kShowsPackets = 2;
    client.SetLogKerberosPackets(KerberosLogLevel() >= kShowsPackets);
  }

 private:
  int KerberosLogLevel() const override { return owner_.ShownLogLevel(); }
  int FireLog(int level, const char* text, const char* type) override {
    return owner_.LogAt(level, text, type);
  }

  HttpClient& owner_;
};

}  // namespace tarn
