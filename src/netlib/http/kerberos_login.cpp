// HttpClient: Negotiate with the library's own Kerberos client.

#include "netlib/http/kerberos_login.h"

#include "platform/clock/times.h"

namespace tarn {

HttpKerberosClient& HttpClient::Kerberos() {
  if (kerberos_ == nullptr) kerberos_ = std::make_unique<KerberosLogin>(*this);
  return kerberos_->client;
}

int HttpClient::BuildKerberosToken(const std::string& target) {
  HttpKerberosClient& client = Kerberos();
  if (redirect_login_ || !client.HasKeytabFile())
    if (int error = client.SetPassword(Credentials().password)) return error;
  client.SetSpn(target);
  client.SetUser(Credentials().user);
  client.SetMaxAuthRetryCount(settings_.kerberos_retries);
  client.SetEncodeAuthToken(true);
  if (!is_busy_) interrupt_requested_ = false;  // SetUrl takes a time of its own
  const uint64_t own_deadline = timeout_ > 0 ? platform::GetTickCount64() + timeout_ : 0;
  const platform::LookUpLimit limit(GoesOnUntil(is_busy_ && waits_ ? deadline_ : own_deadline));
  client.SetGoesOn([&limit] { return limit.GoesOn(); });
  // A web server is asked for a ticket only when nothing else names a KDC: it could guess the password from the request.
  int error = client.SetRemoteHost(settings_.kerberos_kdc.c_str());
  if (error == 0) error = client.ResolveKdc();
  if (error == 0 && client.GetRemoteAddress().empty() && !IsElsewhere())
    error = client.SetRemoteHost(url_.host.c_str());
  if (error == 0)
    error = redirect_login_ ? client.AuthenticateByPassword() : client.AuthenticateWithRetries();
  client.SetGoesOn({});
  String token;
  if (error == 0) error = client.GetAuthToken(token);
  if (error != 0) SetError(error, client.LastErrorText());
  if (error != 0) return limit.GoesOn() ? error : EndTooLate();
  login_.authorization = "Negotiate " + std::string(token.View());
  return 0;
}

}  // namespace tarn
