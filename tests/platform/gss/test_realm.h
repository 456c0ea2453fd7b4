// A Kerberos realm "TEST" of the test's own, with MIT's KDC on a free port. While it lives, the process and the programs it
// starts know no other.
//
//   TestRealm realm;
//   realm.Administer("addprinc -pw secret ann\nktadd -k " + realm.PathOf("web.keytab") + " HTTP/localhost\n");
#pragma once

#include <doctest/doctest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <fstream>
#include <memory>
#include <string>

#include "netlib/sockets/program.h"
#include "platform/files/temp_folder.h"
#include "platform/system/child_process.h"

namespace tarn::test {

class TestRealm {
 public:
  // Lines for the realm in kdc.conf and for [libdefaults] in krb5.conf.
  explicit TestRealm(const std::string& kdc_settings = "", const std::string& client_settings = "")
      : port_(PeerListener().Port()) {
    const std::string kdc = "127.0.0.1:" + std::to_string(port_);
    std::ofstream(PathOf("krb5.conf"))
        << ("[libdefaults]\n default_realm = TEST\n dns_lookup_kdc = false\n dns_canonicalize_hostname = "
            "false\n" +
            client_settings + "\n[realms]\n TEST = {\n  kdc = " + kdc + "\n }\n");
    std::ofstream(PathOf("kdc.conf"))
        << ("[realms]\n TEST = {\n  database_name = " + PathOf("principals") +
            "\n  key_stash_file = " + PathOf("stash") + "\n  kdc_listen = " + kdc +
            "\n  kdc_tcp_listen = " + kdc + "\n  " + kdc_settings + "\n }\n");
    chmod(PathOf("").c_str(), 0755);  // servers may run as users of their own
    setenv("KRB5_CONFIG", PathOf("krb5.conf").c_str(), 1);
    setenv("KRB5_KDC_PROFILE", PathOf("kdc.conf").c_str(), 1);
    setenv("KRB5CCNAME", PathOf("tickets").c_str(), 1);
    setenv("KRB5_KTNAME", PathOf("keytab").c_str(), 1);
    setenv("KRB5RCACHETYPE", "none", 1);
    Run("/usr/sbin/kdb5_util", {"create", "-s", "-P", "master"}, "");
    kdc_ = std::make_unique<Program>(std::vector<std::string>{"/usr/sbin/krb5kdc", "-n"});
    kdc_->AwaitPort(port_);
  }

  // Lines for kadmin.local.
  void Administer(const std::string& commands) { Run("/usr/sbin/kadmin.local", {}, commands); }

  int Port() const { return port_; }
  std::string PathOf(const std::string& name) const { return folder_.Host(name); }

 private:
  static void Run(const std::string& program, const std::vector<std::string>& arguments,
                  const std::string& input) {
    platform::ChildProcess process;
    uint32_t exit_code = 0;
    REQUIRE(process.CreatePipes() == 0);
    REQUIRE(process.Start(program, arguments, platform::ChildEnvironment::kOurs) == 0);
    REQUIRE(process.Write(input.data(), input.size()) == 0);
    process.CloseInput();
    char output[4096];
    size_t read = 0;
    while (process.Read(output, sizeof output, &read) == 0 && read > 0) {
    }
    REQUIRE(process.Wait(&exit_code) == 0);
    REQUIRE(exit_code == 0);
  }

  int port_;
  platform::TempFolder folder_;
  std::unique_ptr<Program> kdc_;
};

}  // namespace tarn::test
