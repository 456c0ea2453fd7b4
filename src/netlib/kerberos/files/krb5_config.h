// What a krb5.conf says about realms: the default one, and where each has its KDCs.
//
//   Krb5Config config;
//   if (int error = config.Parse("/etc/krb5.conf")) return error;          // LastErrorText says why
//   if (const KrbRealm* realm = config.FindRealm(config.default_realm)) Ask(realm->kdcs);
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "netlib/base/component/component_base.h"

namespace tarn {

struct KrbRealm {
  std::string name;
  std::string default_domain;
  std::vector<std::string> kdcs;  // "host" or "host:port"
};

struct KrbCapath {
  std::string name;
  std::vector<std::pair<std::string, std::string>> relations;
};

class Krb5Config : public ComponentBase {
 public:
  // Forgets the last file, also when the name is empty or an error is returned. FileError, or kInvalid for a line that
  // isn't one of the format; what stands before it is kept. Sections and keys that aren't known here are passed over.
  [[nodiscard]] int Parse(const char* file_name);

  const KrbRealm* FindRealm(std::string_view name) const;  // ignoring case; null

  std::string file_name;
  std::string default_realm;
  std::vector<KrbRealm> realms;
  std::vector<std::pair<std::string, std::string>> domain_realms;
  std::vector<KrbCapath> capaths;
};

}  // namespace tarn
