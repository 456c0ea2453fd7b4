// A login from a password to the token for a web server, by this library and by libgssapi, at the same KDC on the loopback.
#define DOCTEST_CONFIG_IMPLEMENT
#include <gssapi/gssapi_krb5.h>

#include <cstdio>

#include "netlib/kerberos/kerberos_client.h"
#include "netlib/kerberos/krb5_kdc.h"  // after the line above
#include "timing.h"

using namespace tarn;

namespace {

// Times complete logins at a KDC that it starts itself, first through libgssapi and then through
// this library over UDP and over TCP. Each login makes its client or credential anew and gives it
// up at the end, so no login profits from the one before. The libgssapi time is measured once and
// printed beside both of ours.
void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

// The settings have to be in place before AuthenticateWithRetries, and the token is fetched only
// after that has succeeded. User, password and service must match the principals that main
// creates.
void LogInWithOurs(const std::string& config, const char* types, bool uses_tcp) {
  KerberosClient client;
  const char* result = "";
  String token;
  Require(client.ConfigText(("Krb5Config=" + config).c_str(), &result) == 0, "Krb5Config");
  Require(client.ConfigText((std::string("EncryptionTypes=") + types).c_str(), &result) == 0,
          "EncryptionTypes");
  Require(client.SetUseTcp(uses_tcp) == 0 && client.SetPassword("secret") == 0, "settings");
  client.SetUser("ann@TEST.LAN");
  client.SetSpn("HTTP/localhost");
  Require(client.AuthenticateWithRetries() == 0, client.LastErrorText());
  Require(client.GetAuthToken(token) == 0, "token");
}

// The caller owns the returned name and has to release it.
gss_name_t ImportName(const char* text) {
  OM_uint32 minor = 0;
  gss_name_t name = GSS_C_NO_NAME;
  gss_buffer_desc buffer = {std::strlen(text), const_cast<char*>(text)};
  Require(gss_import_name(&minor, &buffer, GSS_KRB5_NT_PRINCIPAL_NAME, &name) == GSS_S_COMPLETE, "name");
  return name;
}

void LogInWithGssapi() {
  OM_uint32 minor = 0;
  gss_name_t user = ImportName("ann@TEST.LAN"), service = ImportName("HTTP/localhost@TEST.LAN");
  // 6 is the length of the password without its terminating zero.
  gss_buffer_desc password = {6, const_cast<char*>("secret")}, token = GSS_C_EMPTY_BUFFER;
  gss_OID_set_desc mechanisms = {1, const_cast<gss_OID>(gss_mech_krb5)};
  gss_cred_id_t credential = GSS_C_NO_CREDENTIAL;
  gss_ctx_id_t context = GSS_C_NO_CONTEXT;
  Require(gss_acquire_cred_with_password(&minor, user, &password, 0, &mechanisms, GSS_C_INITIATE, &credential,
                                         nullptr, nullptr) == GSS_S_COMPLETE,
          "credential");
  // With mutual authentication the initiator still waits for the server's answer, so
  // CONTINUE_NEEDED is the success expected here: the token is made, and no server is asked.
  Require(gss_init_sec_context(&minor, credential, &context, service, const_cast<gss_OID>(gss_mech_krb5),
                               GSS_C_MUTUAL_FLAG, 0, GSS_C_NO_CHANNEL_BINDINGS, GSS_C_NO_BUFFER, nullptr,
                               &token, nullptr, nullptr) == GSS_S_CONTINUE_NEEDED,
          "context");
  // Everything acquired above is released inside the measured call, so repeated logins don't pile
  // up memory.
  gss_release_buffer(&minor, &token);
  gss_delete_sec_context(&minor, &context, GSS_C_NO_BUFFER);
  gss_release_cred(&minor, &credential);
  gss_release_name(&minor, &user);
  gss_release_name(&minor, &service);
}

}  // namespace

int main() {
  doctest::Context context;  // the KDC's header wants one
  context.setAsDefaultForAssertsOutOfTestCases();
  test::Krb5Kdc kdc;
  kdc.UseHere();
  // The KDC demands preauthentication for the user, so a login must prove the password before it
  // gets a ticket. The service gets a random key, as nothing here has to decrypt the token.
  kdc.Admin("addprinc -pw secret +requires_preauth ann\naddprinc -randkey HTTP/localhost");
  kdc.Start();
  const std::string config = kdc.Path("krb5.conf");
  constexpr int kLogins = 50;
  const double theirs = NanosecondsPer(kLogins, LogInWithGssapi);
  // Only our client is given this type here; libgssapi chooses by its own configuration.
  constexpr char kType[] = "aes256-cts-hmac-sha1-96";
  PrintBeside("a login over UDP", NanosecondsPer(kLogins, [&] { LogInWithOurs(config, kType, false); }),
              theirs);
  PrintBeside("a login over TCP", NanosecondsPer(kLogins, [&] { LogInWithOurs(config, kType, true); }),
              theirs);
}
