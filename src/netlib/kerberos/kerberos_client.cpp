// KerberosClient: one login after the other.

#include "netlib/kerberos/kerberos_client.h"

#include <utility>

#include "netlib/auth/sspi_auth.h"
#include "netlib/base/encoding/base64.h"
#include "netlib/base/text/numbers.h"
#include "netlib/kerberos/files/ccache.h"
#include "netlib/kerberos/files/krb5_config.h"
#include "netlib/kerberos/gss/gss_context.h"
#include "netlib/kerberos/kdc/kdc_exchange.h"
#include "netlib/kerberos/kdc/kdc_transport.h"
#include "netlib/sockets/errors.h"

namespace tarn {

KerberosClient::KerberosClient()
    : login_(std::make_unique<KrbLogin>()),
      krb5_config_(std::make_unique<Krb5Config>()),
      context_(std::make_unique<GssContext>(*this)),
      exchange_(std::make_unique<KdcExchange>(*this, *this, *login_)),
      channel_(std::make_unique<KerberosTcpChannel>([this](ByteView reply) { OnDataIn(reply, "", 0); },
                                                    [this] { return GoesOn(); })) {
  constexpr int kTimeout = 60, kKerberosPort = 88;
  SetTimeout(kTimeout);
  absolute_timeout_ = true;  // each answer has so long from its request on, whatever else comes in
  (void)SetEncryptionTypes("*");
  (void)SetRemotePort(kKerberosPort);
  (void)SetUseConnection(true);  // errors aren't signed: only the KDC's address may send them
}

KerberosClient::~KerberosClient() = default;

void KerberosClient::SetUser(std::string_view principal) {
  const size_t at = principal.find('@'), slash = principal.find('/');
  const auto behind = [&](size_t place) { return principal.substr(place + 1); };
  if (at != principal.npos) {
    login_->user = principal.substr(0, at);
    login_->realm = behind(at);
  } else if (slash != principal.npos) {
    login_->user = behind(slash);
    login_->realm = principal.substr(0, slash);
  } else {
    login_->user = principal;
    login_->realm.clear();
  }
}

int KerberosClient::SetPassword(std::string_view password) {
  return login_->password.Assign(password);
}

void KerberosClient::SetSpn(std::string_view service) {
  login_->service = service;
}

int KerberosClient::SetKeytabFile(const char* name) {
  return login_->keytab.Load(name);
}

bool KerberosClient::HasKeytabFile() const {
  return !login_->keytab.FileName().empty();
}

int KerberosClient::SetUseTcp(bool on) {
  if (IsActive()) return SetError(KerberosError::kInvalid, "TCP cannot be enabled. UDP is already in use.");
  use_tcp_ = on;
  return 0;
}

void KerberosClient::SetIncludePac(bool on) {
  login_->include_pac = on;
}

int KerberosClient::AuthenticateWithRetries() {
  if (int error = ResolveKdc()) return error;
  const int first_error = Authenticate();
  if (first_error == 0 || max_auth_retry_count_ <= 0) return first_error;
  const std::string text = LastErrorText();
  for (int i = 0; i < max_auth_retry_count_ && GoesOn(); ++i)
    if (Authenticate() == 0) return 0;
  return SetError(first_error, text.c_str());
}

int KerberosClient::AuthenticateByPassword() {
  KrbKeytab keytab = std::exchange(login_->keytab, {});
  std::string cache = std::exchange(credentials_cache_file_, {});
  const int error = AuthenticateWithRetries();
  login_->keytab = std::move(keytab);
  credentials_cache_file_ = std::move(cache);
  return error;
}

int KerberosClient::ResolveKdc() {
  if (krb5_config_->file_name.empty()) return 0;
  if (login_->realm.empty()) login_->realm = krb5_config_->default_realm;
  if (!GetRemoteAddress().empty()) return 0;
  const KrbRealm* realm = krb5_config_->FindRealm(login_->realm);
  if (realm == nullptr || realm->kdcs.empty()) return 0;
  const std::string& kdc = realm->kdcs[0];
  const size_t colon = kdc.find(':');
  if (int error = SetRemoteHost(kdc.substr(0, colon).c_str())) return error;
  return colon != kdc.npos ? SetRemotePort(StrToInt(kdc.c_str() + colon + 1)) : 0;
}

int KerberosClient::Authenticate() {
  if (uses_platform_api_) return GetTokenViaSspi();
  if (is_running_) return SetError(KerberosError::kBusy, "Busy performing other action.");
  is_running_ = true;
  int error = Begin();
  if (error == 0) {
    error = Run();
    const std::string text = LastErrorText();
    const int end_error = End();
    if (error != 0) SetError(error, text.c_str());
    if (error == 0) error = end_error;
  }
  is_running_ = false;
  if (error != 0) return error;
  ClearLastError();
  LogLine(1, "Authentication complete", "Info");
  return 0;
}

// Up to the open socket.
int KerberosClient::Begin() {
  interrupt_requested_ = false;
  failure_ = 0;
  exchange_->Reset();
  context_->Reset();
  gss_token_.Clear();
  const std::string address = GetRemoteAddress();
  if (address.empty()) return SetError(KerberosError::kInvalid, "Invalid KDC host");
  LogLine(1, std::string("Transport Protocol: ") + (use_tcp_ ? "TCP" : "UDP"), "Info");
  LogLine(1, "Starting authentication", "Info");
  ClearLastError();
  LogLine(1,
          "Authentication Info:\r\n\tKDC: " + address + ":" + std::to_string(GetRemotePort()) +
              "\r\n\tSPN: " + login_->service + "\r\n\tUser: " + login_->user,
          "Info");
  const KrbKeytab& keytab = login_->keytab;
  if (!keytab.Entries().empty())
    LogLine(1,
            "Using Keytab file (version: " + std::to_string(keytab.Version()) +
                ", entries count: " + std::to_string(keytab.Entries().size()) + ")",
            "Info");
  if (!credentials_cache_file_.empty()) {
    if (int error = TakeCredential()) return error;
  } else if (login_->user.empty() || login_->realm.empty()) {
    return SetError(KerberosError::kNoUser, "Invalid username.");
  }
  return use_tcp_ ? 0 : SetActive(true);
}

int KerberosClient::TakeCredential() {
  KrbCredential credential;
  if (int error =
          LoadCcache(*this, *this, credentials_cache_file_, {login_->user, login_->realm}, &credential))
    return error;
  SetUser(credential.client);
  exchange_->StartWith(credential);
  LogLine(1, "Kerberos Credentials Cache file is set, AS-Req will not be sent.", "Info");
  return 0;
}

int KerberosClient::Run() {
  String request;
  while (exchange_->NeedsRequest()) {
    if (int error = exchange_->BuildRequest(request)) return error;
    if (int error = SendRequest(request)) return error;
    while (exchange_->AwaitsReply())
      if (int error = WaitForReply()) return error;
  }
  return exchange_->BuildGssToken(*context_, gss_token_);
}

int KerberosClient::SendRequest(ByteView request) {
  if (!use_tcp_) {
    ArmTimeout();
    return Send(request);
  }
  const int error = channel_->SendFramed(request, {GetRemoteAddress(), GetRemotePort(), GetTimeout()});
  return error != 0 ? SetError(error, channel_->LastErrorText()) : 0;
}

// One round. What arrived in it counts, also when the time is over by now.
int KerberosClient::WaitForReply() {
  const int tcp_error = use_tcp_ ? channel_->Wait() : 0;
  const bool goes_on = use_tcp_ || WaitEvents(WaitSlice());
  if (failure_ != 0) return SetError(failure_, failure_text_.c_str());
  if (!exchange_->AwaitsReply()) return 0;
  if (tcp_error != 0) return SetError(tcp_error, channel_->LastErrorText());
  if (use_tcp_ && interrupt_requested_) return SetError(SocketResult::kWaitInterrupted, "Interrupted.");
  return goes_on ? 0 : SocketResult::kWaitInterrupted;
}

bool KerberosClient::WaitEvents(int milliseconds) {
  if (!GoesOn()) Interrupt();
  return UdpSocket::WaitEvents(milliseconds);
}

int KerberosClient::End() {
  channel_->EndRequest();
  interrupt_requested_ = false;
  return IsActive() ? SetActive(false) : 0;
}

int KerberosClient::OnDataIn(ByteView data, const char*, int) {
  if (failure_ != 0 || !exchange_->AwaitsReply()) return 0;
  failure_ = exchange_->TakeReply(data);
  failure_text_ = LastErrorText();  // the time may be over before the login sees it
  return 0;
}

// The platform finds the KDC by itself.
int KerberosClient::GetTokenViaSspi() {
  constexpr char kPackage[] = "Kerberos";
  SspiAuth platform;
  std::string user;
  if (!login_->user.empty()) user = login_->realm + "\\" + login_->user;
  int error = platform.SetCredentials(kPackage, user, std::string(login_->password.View()));
  if (error == 0) error = platform.GetToken({.scheme = kPackage, .target = login_->service}, gss_token_);
  return error != 0 ? SetError(error, platform.ErrorText().c_str()) : 0;
}

int KerberosClient::GetAuthToken(ByteString& token) const {
  if (!encode_auth_token_) return gss_token_.CopyTo(token);
  token.Clear();
  return Base64Encode(token, gss_token_.Data(), gss_token_.Length());
}

}  // namespace tarn
