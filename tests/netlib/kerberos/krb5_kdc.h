// The KDC of another implementation, with a folder, a realm and a port of its own, for as long as the object lives.
#pragma once

#include <doctest/doctest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>

#include "netlib/sockets/program.h"

namespace tarn::test {

class Krb5Kdc {
 public:
  static constexpr char kRealm[] = "TEST.LAN";

  Krb5Kdc() {
    char name[] = "/tmp/krb5-test-XXXXXX";
    REQUIRE(mkdtemp(name) != nullptr);
    folder_ = name;
    const std::string port = std::to_string(Port());
    std::ofstream(Path("krb5.conf"))
        << "[libdefaults]\n  default_realm = TEST.LAN\n"
           "  dns_lookup_kdc = false\n  dns_canonicalize_hostname = false\n  allow_rc4 = true\n"
           "  allow_weak_crypto = true\n"
           "[realms]\n  TEST.LAN = {\n    kdc = 127.0.0.1:"
        << port << "\n  }\n";
    std::ofstream(Path("kdc.conf")) << "[realms]\n  TEST.LAN = {\n    database_name = " << Path("db")
                                    << "\n    key_stash_file = " << Path("stash")
                                    << "\n    acl_file = " << Path("acl")
                                    << "\n    kdc_listen = 127.0.0.1:" << port
                                    << "\n    kdc_tcp_listen = 127.0.0.1:" << port
                                    << "\n    supported_enctypes = aes256-sha1:normal aes128-sha1:normal "
                                       "aes256-sha2:normal aes128-sha2:normal rc4-hmac:normal\n  }\n";
    Run("/usr/sbin/kdb5_util create -s -P master -r TEST.LAN");
  }
  ~Krb5Kdc() {
    program_.reset();
    std::filesystem::remove_all(folder_);
  }
  Krb5Kdc(const Krb5Kdc&) = delete;
  Krb5Kdc& operator=(const Krb5Kdc&) = delete;

  std::string Path(const char* name) const { return folder_ + "/" + name; }
  int Port() const { return port_.Number(); }

  // A command of a shell that knows this KDC.
  void Run(const std::string& command) const {
    CAPTURE(command);
    REQUIRE(std::system((Environment() + " " + command + " >/dev/null 2>&1").c_str()) == 0);
  }
  // Queries, one in a line.
  void Admin(const std::string& queries) const {
    std::ofstream(Path("queries")) << queries << "\n";
    Run("/usr/sbin/kadmin.local -r TEST.LAN < " + Path("queries"));
  }

  void Start() {
    program_ = std::make_unique<Program>(std::vector<std::string>{"env", "KRB5_CONFIG=" + Path("krb5.conf"),
                                                                  "KRB5_KDC_PROFILE=" + Path("kdc.conf"),
                                                                  "/usr/sbin/krb5kdc", "-n"});
    program_->AwaitPort(Port());
  }

  // From here on the machine's own Kerberos knows no other in this process, and in those that it starts.
  void UseHere() const {
    setenv("KRB5_CONFIG", Path("krb5.conf").c_str(), 1);
    setenv("KRB5CCNAME", Path("cache").c_str(), 1);
    setenv("KRB5_KTNAME", Path("keytab").c_str(), 1);
    setenv("KRB5RCACHETYPE", "none", 1);  // keeps nothing outside of the folder
  }

  std::string Environment() const {
    return "KRB5_CONFIG=" + Path("krb5.conf") + " KRB5_KDC_PROFILE=" + Path("kdc.conf") +
           " KRB5CCNAME=" + Path("cache");
  }

 private:
  std::string folder_;
  const KeptPort port_;
  std::unique_ptr<Program> program_;
};

}  // namespace tarn::test
