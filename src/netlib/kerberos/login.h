// Who logs in to what, and how: the settings of a Kerberos client that its exchange with the KDC is about.
#pragma once

#include <string>
#include <vector>

#include "netlib/kerberos/keytab.h"

namespace tarn {

struct KrbLogin {
  KrbLogin() { password.MakeSecure(); }

  std::string user;  // "ann", or with several components "HTTP/web"
  std::string realm;
  std::string service;  // "HTTP/web.example.com"
  String password;
  KrbKeytab keytab;  // stands in for the password when it has a file

  std::vector<uint8_t> enctypes;  // that the client allows, the preferred one first
  uint32_t kdc_options = 0;       // KrbOption, the first bit of RFC 4120 highest
  bool include_pac = false;

  // The keytab's selection says whose key it is.
  void TakeSelection();
};

}  // namespace tarn
