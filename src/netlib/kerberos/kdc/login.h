// Who logs in to what, and how: the settings of a Kerberos client that its exchange with the KDC is about.
#pragma once

#include <string>
#include <vector>

#include "netlib/kerberos/files/keytab.h"

namespace tarn {

struct KrbLogin {
  KrbLogin() { password.MakeSecure(); }

  std::string user;  // "ann", or with several components "HTTP/web"
  std::string realm;
  std::string service;  // "HTTP/web.example.com"
  String password;
  KrbKeytab keytab;  // stands in for the password when it has a file

  std::vector<uint8_t> enctypes;  // that the client allows, the preferred one first
  uint32_t kdc_options = 0;       // RFC 4120, 5.4.1, the first bit highest
  bool include_pac = false;

  std::string EnctypeNames() const;  // with "," between them
  void TakeSelection();              // the realm, and an unknown service, from the selected key of the keytab
};

}  // namespace tarn
