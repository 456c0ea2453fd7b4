// Tunnels through proxies that nobody here wrote, to a server that speaks first.

#include <doctest/doctest.h>
#include <sanitizer/lsan_interface.h>
#include <sys/mman.h>
#include <sys/stat.h>

#include <cstdlib>
#include <fstream>

#include "netlib/kerberos/krb5_kdc.h"
#include "netlib/sockets/peer.h"
#include "netlib/sockets/program.h"
#include "netlib/sockets/test_client.h"
#include "platform/files/temp_folder.h"

using namespace tarn;
using test::KeptPort;
using test::Peer;
using test::PeerListener;
using test::Program;
using test::RunUntil;
using test::TestClient;

namespace {

// Runs one tunnel from start to end, then a refused login, for a proxy that listens already.
// ConnectTo only starts the connection; RunUntil drives the client through the proxy's handshake.
// The proxy's own connection to the server completes in the listen queue, so it can be accepted
// after the client says it is connected.
void CheckTunnel(int proxy_port, const char* firewall_type, const char* host, const char* setting = "") {
  PeerListener server;
  TestClient client;
  client.Set(setting);
  client.Set("FirewallHost=127.0.0.1");
  client.Set(("FirewallPort=" + std::to_string(proxy_port)).c_str());
  client.Set(firewall_type);
  client.Set("FirewallUser=ann");
  client.Set("FirewallPassword=secret");
  REQUIRE(client.ConnectTo(server.Port(), host) == 0);
  RunUntil(client, [&] { return client.IsConnected(); });
  Peer peer = server.Accept();
  peer.Send("hello");
  RunUntil(client, [&] { return client.received == "hello|"; });
  REQUIRE(client.Send(BytesOf("thanks")) == 0);
  CHECK(peer.Receive() == "thanks");
  // The server's end has to pass through the proxy before the client sees it, hence the wait. Only
  // the end of the log is compared, so whatever was logged during the handshake doesn't matter.
  peer.Close();
  RunUntil(client, [&] { return !client.IsOpen(); });
  CHECK(client.log.ends_with("connected 0\nFirewall host disconnected. 0\ndisconnected 0\n"));

  // The same client tries again with its remote host and port unchanged. Nothing is accepted at
  // the server this time: the failure must come as a connected event with code 118.
  client.Set("FirewallPassword=wrong");
  client.log.clear();
  REQUIRE(client.ConnectSocket(true) == 0);
  RunUntil(client, [&] { return client.log.find("connected 118") != std::string::npos; });
}

// What squid leaves behind when it is ended at once.
struct SharedMemory {
  // The name given to squid with -n, from which the names of its segments are built. For
  // "test4000" the first one is "/test4000-cf__metadata.shm".
  std::string service;
  ~SharedMemory() {
    for (const char* part : {"metadata", "queues", "readers"})
      shm_unlink(("/" + service + "-cf__" + part + ".shm").c_str());
  }
};

// Squid, for whom a program judges the logins of a scheme.
void CheckSquid(const std::string& scheme, const std::string& judge, const char* firewall_type,
                const char* setting) {
  // The order of these locals counts, because they are destroyed in reverse: squid is killed and
  // waited for first, then its shared memory is unlinked, then the folder and the port are given
  // up.
  const KeptPort kept_port;
  const int port = kept_port.Number();
  const platform::TempFolder folder;
  const std::string path = folder.Host("squid.conf");
  // The stream is a temporary that closes at the end of this statement, so the configuration is
  // complete on disk before squid starts.
  std::ofstream(path) << "http_port 127.0.0.1:" << port
                      << "\npid_filename none\ncache_log /dev/null\naccess_log none\ncache deny all\n"
                         "pinger_enable off\ncoredump_dir /\n"
                      << "auth_param " << scheme << " program " << judge << "\nauth_param " << scheme
                      << " children 1 startup=1\n"
                         "acl known proxy_auth REQUIRED\nhttp_access allow CONNECT known\n";
  const SharedMemory memory{"test" + std::to_string(port)};
  // With -N squid stays in the foreground instead of forking a daemon, so the process that Program
  // kills is squid itself.
  Program proxy({"/usr/sbin/squid", "-N", "-n", memory.service, "-f", path});
  proxy.AwaitPort(port);
  CheckTunnel(port, firewall_type, "127.0.0.1", setting);
}

}  // namespace

TEST_CASE("squid, which wants NTLM") {
  CheckSquid(
      "ntlm",
      "/usr/bin/ntlm_auth --configfile=/dev/null --helper-protocol=squid-2.5-ntlmssp --password=secret",
      "FirewallType=4", "UseSystemSSPI=False");
}

TEST_CASE("squid, which wants Kerberos") {
  __lsan::ScopedDisabler gss_ntlmssp;  // may be asked, too, and never gives back what it has of libcrypto
  test::Krb5Kdc kdc;
  const std::string keytab = kdc.Path("keytab");
  // The name and password are those that CheckTunnel gives the client. The service principal has a
  // random key, which the helper can get only from the keytab.
  kdc.Admin("addprinc -pw secret ann");
  kdc.Admin("addprinc -randkey HTTP/127.0.0.1");
  kdc.Admin("ktadd -k " + keytab + " HTTP/127.0.0.1");
  kdc.Start();
  kdc.UseHere();
  // Another user needs both: search permission on the folder and read permission on the keytab in
  // it.
  REQUIRE(chmod(kdc.Path("").c_str(), 0755) == 0);  // squid has a user of its own
  REQUIRE(chmod(keytab.c_str(), 0644) == 0);
  CheckSquid("negotiate",
             "/usr/lib/squid/negotiate_kerberos_auth -k " + keytab + " -s HTTP/127.0.0.1@TEST.LAN",
             "FirewallType=5", "UseSystemSSPI=True");
}

TEST_CASE("tinyproxy, which wants a password") {
  // An array that can be written to, since mkstemp puts the final name in it. The descriptor is
  // closed at once; the empty file stays and is filled by name below.
  char path[] = "/tmp/tunnel-test-XXXXXX";
  close(mkstemp(path));
  const KeptPort kept_port;
  const int port = kept_port.Number();
  std::ofstream(path) << "Port " << port << "\nListen 127.0.0.1\nMaxClients 5\nBasicAuth ann secret\n";
  {
    // The inner block ends the proxy before its configuration file is removed.
    Program proxy({"tinyproxy", "-d", "-c", path});
    proxy.AwaitPort(port);
    CheckTunnel(port, "FirewallType=1", "localhost");
  }
  unlink(path);
}

TEST_CASE("microsocks, which wants a password") {
  // Declared before the program, so the port stays reserved until the program is gone.
  const KeptPort kept_port;
  const int port = kept_port.Number();
  Program proxy({"microsocks", "-i", "127.0.0.1", "-p", std::to_string(port), "-u", "ann", "-P", "secret"});
  proxy.AwaitPort(port);
  CheckTunnel(port, "FirewallType=3", "*127.0.0.1");  // "localhost" may mean ::1 there
}
