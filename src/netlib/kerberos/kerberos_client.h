// Logs in with Kerberos: from a password, a keytab or the cache that kinit left to the token that opens a web server or a
// proxy (RFC 4120 and 4121).
//
//   KerberosClient client;
//   client.SetRemoteHost("kdc.example.com");
//   client.SetUser("ann@EXAMPLE.COM"), client.SetPassword("…"), client.SetSpn("HTTP/web.example.com");
//   if (int error = client.AuthenticateWithRetries()) …                  // LastErrorText says why
//   if (int error = client.GetAuthToken(token)) …
//
// It asks the KDC over UDP, or with UseTCP over TCP, and waits for each answer as long as its timeout says: a minute unless
// it is changed. With the setting Krb5Config the file tells where the KDC is. One thread at a time.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "netlib/kerberos/base/errors.h"
#include "netlib/kerberos/base/kerberos_log.h"
#include "netlib/sockets/udp/udp_socket.h"

namespace tarn {

class GssContext;
class KdcExchange;
class KerberosTcpChannel;
class Krb5Config;
struct KrbLogin;

class KerberosClient : public UdpSocket, public KerberosLog {
 public:
  KerberosClient();
  ~KerberosClient() override;

  // Its own settings and those that all components have; none of the socket's.
  int Config(ConfigSetting& setting, const char** result) override;

  // "ann@EXAMPLE.COM", "EXAMPLE.COM/ann", or without a realm "ann".
  void SetUser(std::string_view principal);
  [[nodiscard]] int SetPassword(std::string_view password);
  void SetSpn(std::string_view service);              // "HTTP/web.example.com"
  [[nodiscard]] int SetKeytabFile(const char* name);  // reads it; its key then takes the password's place
  bool HasKeytabFile() const;

  int SetUseTcp(bool on);  // kInvalid while a login runs
  void SetIncludePac(bool on);
  // Asked again and again while a login waits: once it is false, the login ends as by Interrupt.
  void SetGoesOn(std::function<bool()> goes_on) { goes_on_ = std::move(goes_on); }
  void SetMaxAuthRetryCount(int count) { max_auth_retry_count_ = count; }
  void SetLogKerberosPackets(bool on) { log_kerberos_packets_ = on; }
  void SetEncodeAuthToken(bool on) { encode_auth_token_ = on; }

  // Finds the KDC, and logs in until it works or has been tried often enough. The first failure counts.
  [[nodiscard]] int AuthenticateWithRetries();
  [[nodiscard]] int ResolveKdc();
  [[nodiscard]] int Authenticate();
  // The same with the user's password alone: keytab and cache are left out, which are not for everybody.
  [[nodiscard]] int AuthenticateByPassword();
  // Of the last login, in base64 with EncodeAuthToken.
  [[nodiscard]] int GetAuthToken(ByteString& token) const;

  // What it began with the server, whose answer can be given to GssParseApRep.
  GssContext& Context() { return *context_; }

  bool WaitEvents(int milliseconds) override;
  int LogLine(int level, const std::string& text, const char* category) override;
  int LogTraffic(Direction direction, const char* label, ByteView message) override;

 protected:
  virtual int LogPacket(Direction /*direction*/, const std::string& /*description*/) { return 0; }
  virtual int FireLog(int /*level*/, const std::string& /*text*/, const char* /*category*/) { return 0; }

  int OnDataIn(ByteView data, const char* sender, int port) override;

 private:
  bool GoesOn() const { return !goes_on_ || goes_on_(); }
  int SetEncryptionTypes(std::string_view names);
  int Begin();
  int TakeCredential();
  int Run();
  int SendRequest(ByteView request);
  int WaitForReply();
  int End();
  int GetTokenViaSspi();

  std::unique_ptr<KrbLogin> login_;
  std::unique_ptr<Krb5Config> krb5_config_;
  std::unique_ptr<GssContext> context_;
  std::unique_ptr<KdcExchange> exchange_;
  std::unique_ptr<KerberosTcpChannel> channel_;

  std::function<bool()> goes_on_;
  std::string credentials_cache_file_;
  String gss_token_;
  int max_auth_retry_count_ = 0;
  int failure_ = 0;  // of a reply, until the waiting login sees it
  std::string failure_text_;
  bool is_running_ = false;
  bool use_tcp_ = false;
  bool uses_platform_api_ = false;
  bool log_kerberos_packets_ = false;
  bool encode_auth_token_ = false;
};

}  // namespace tarn
