// The HTTP client: requests with their redirects, logins, cookies and proxies, one after the other.
//
//   HttpClient client;
//   client.SetTimeout(30);
//   if (int error = client.SetUrl("http://www.example.org/a")) return error;          // LastErrorText says why
//   if (int error = client.DoRequest(HttpClient::kGet)) return error;                 // any status but 2xx, too
//   Use(client.Sink().text);
//
// A body that the server cut short, a file that can't be written, a login that was refused: each is an error. With "Append=1"
// and Request().range a download goes on where it ended, and an answer with anything but that part is an error, too.
// Settings are made by Config ("FollowRedirects=1"). With KeepAlive the connection stays for the next request to the same
// server, unless the login or the settings have changed. One thread at a time; DoRequest(kInterrupt) and Interrupt may come
// from any.
//
// Where to find what: url.h (URLs), request_target.cpp (SetUrl, and which connection a request takes), authorization.cpp and
// cookies.h (what it takes along), request_head.cpp, request_sending.cpp, response_events.cpp (what comes in),
// response_flow.cpp (what follows from it); http2_request.cpp has what is different over HTTP/2, http2/connection.h the
// protocol itself; wininet_request.cpp asks the platform instead, on the thread of wininet_thread.h. What they read goes to
// OnResponseHeader, DeliverBody, and EndResponse or FailResponse.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "netlib/formats/http/response.h"
#include "netlib/formats/http/response_reader.h"
#include "netlib/http/body_sink.h"
#include "netlib/http/content_decoder.h"
#include "netlib/http/cookies.h"
#include "netlib/http/http2/connection.h"
#include "netlib/http/login.h"
#include "netlib/http/request_body.h"
#include "netlib/http/route.h"
#include "netlib/http/settings.h"
#include "netlib/http/url.h"
#include "netlib/sockets/tcp/transfer_client.h"

namespace tarn {

class HttpKerberosClient;
struct WinInetQuestion;

class HttpClient : public TransferClient, private ResponseReader::Events, private Http2Connection::Events {
 public:
  enum Method : int {
    kInterrupt = 0,  // ends the request that runs: it returns kWaitInterrupted
    kGet = 1,
    kPost = 2,
    kHead = 3,
    kReset = 4,  // forgets the URL, logins, cookies and everything else of the last request; settings stay
    kPut = 5,
    kDelete = 6,
    kPatch = 7,
  };
  enum class Direction { kSending = 0, kReceiving = 1 };

  HttpClient();
  ~HttpClient() override;

  // Looks for the platform's own functions for HTTP and proxies, once for the process; without, everything is done here.
  static void StaticInit();
  static void StaticDestroy();
  static bool HasWinInet();

  int Config(ConfigSetting& setting, const char** result) override;
  bool WaitEvents(int milliseconds) override;

  int SetUrl(std::string_view url);
  int DoRequest(int method);
  int SetRequestUrlAndGet(std::string_view url);
  int SetRequestUrlAndPost(std::string_view url);

  // Each changes the login of the next request. A scheme that is new forgets the old one's user and password.
  int SetAuthScheme(AuthScheme scheme);
  int SetUser(std::string_view user);
  int SetPassword(std::string_view password);
  void SetAuthorization(std::string_view value);  // the whole value, as the application has it
  int SetProxyAuthScheme(AuthScheme scheme);
  void SetVerb(std::string_view verb) { verb_ = verb; }  // instead of the method's own

  // Takes the proxy that the system's settings have for the URL.
  int SetProxyAutoDetect(bool on);

  // What Negotiate uses with UseInternalKerberos, or once it has a keytab.
  HttpKerberosClient& Kerberos();

  HttpRequest& Request() { return request_; }
  RequestBody& Body() { return body_; }
  BodySink& Sink() { return sink_; }
  CookieList& Cookies() { return cookies_; }
  const HttpResponse& Response() const { return response_; }
  const HttpUrl& Url() const { return url_; }
  // A longer body, decoded, is an error. 0: no limit.
  void SetMostBodyBytes(int64_t most) { most_body_bytes_ = most; }

 protected:
  // The events. A result other than 0 ends the request with it.
  virtual int FireHeader(const std::string& /*name*/, const std::string& /*value*/) { return 0; }
  virtual void FireSetCookie(const Cookie& /*cookie*/) {}
  virtual void FireRedirect(const std::string& /*location*/, bool* /*accept*/) {}
  virtual void FireStatus(const HttpResponse& /*response*/) {}
  virtual void FireStartTransfer(Direction) {}
  virtual void FireEndTransfer(Direction) {}
  // The percentage is -1 where nobody knows the whole.
  virtual void FireTransfer(Direction, int64_t /*bytes*/, int /*percent*/, ByteView /*data*/) {}

  int OnConnected(int code) override;
  int OnDisconnected(int code) override;
  int OnDataIn(ByteView data, bool ends_line) override;
  int OnReadyToSend() override;
  int ShownLogLevel() const override { return settings_.log_level; }
  // The protocol that the server has chosen in the TLS handshake, such as "h2".
  virtual std::string_view AlpnAnswer() const;
  TransportOptions GetTransportOptions() override;

 private:
  class KerberosLogin;
  class WinInetThread;
  struct Failure {
    int code = 0;
    std::string text;
  };

  // http_client.cpp
  int RunRequest();
  int Exchange();
  bool MayAskAgain();
  int SendOnce();
  int ResetRequest();
  int ValidateHttpVersion();
  int FinishRequest(int result);
  void DeliverQueuedEvents();
  bool HasBody() const { return method_ == kPost || method_ == kPut || method_ == kPatch; }
  const char* Verb() const;
  void LogText(int level, const std::string& text, const char* type = "Info") override;

  // http_settings.cpp
  int SetVersion(const ConfigSetting& setting);

  // request_target.cpp
  int SetUrlOrLocation(std::string_view text, bool is_redirect);
  int ReadUrl(std::string_view text, bool is_redirect, HttpUrl* url);
  int LimitRedirects(std::string_view location);
  HttpRoute ChooseRoute() const;
  int PrepareConnection();
  bool CanReuseConnection(const HttpRoute& route) const;
  ConnectionLogins LoginsFor(const HttpRoute& route) const;
  int OpenConnection(const HttpRoute& route);
  int PointAt(const HttpRoute& route);
  int UseTunnel(const HttpRoute& route);
  int ConnectWithinDeadline();
  std::function<bool()> GoesOnUntil(uint64_t deadline) const;  // nor may anybody have interrupted it
  int EndTooLate();
  void LogRequest(const HttpRoute& route);
  void CloseConnection();
  void RestoreFirewall();
  void TakeLogin(bool is_redirect, bool is_same_server);
  bool IsElsewhere() const;

  // authorization.cpp
  int BuildAuthorizationHeader(bool log);
  int RenewLogins();
  int OnLoginChanged();
  int OnProxyLoginChanged();
  int BuildBasic(HttpLogin& login, const HttpCredentials& credentials);
  int BuildDigest(HttpLogin& login, const HttpCredentials& credentials, bool with_algorithm);
  int BuildToken(HttpLogin& login, const HttpCredentials& credentials, const std::string& target, bool log);
  int BuildNegotiate(bool log);
  int BuildKerberosToken(const std::string& target);
  int AuthenticateToProxy(bool log);
  std::vector<ByteView> SecretsIn(std::string_view head) const;
  std::string MaskAuthorizationHeader(std::string_view text) const;
  const HttpCredentials& Credentials() const {
    return redirect_login_ ? *redirect_login_ : login_.credentials;
  }
  bool SendsAuthorization() const;

  // request_head.cpp
  bool OverridesMethod() const { return settings_.overrides_method && settings_.version != "2.0"; }
  const char* SentVerb() const;
  std::string RequestTarget() const;
  bool WithholdsBody() const;
  int MeasureBody();
  std::string BuildRequestHead();
  std::string BuildHeaderBlock();
  std::string OtherHeaders() const;
  std::string AskedRange() const;

  // request_sending.cpp
  void SendHead();
  bool SendsBody() const { return HasBody() && !withholds_body_ && (!body_.IsEmpty() || sends_chunked_); }
  int SendBody();
  int SendPiece(ByteView data);
  int SendWithFraming(ByteView data);
  int SendUnsent();
  int EndBody();
  int OnSendProgress(int64_t sent) override;
  int OnUploadProgress(int64_t sent);
  int SendRequestLoop();
  int AnswerInsteadOf(int send_error);

  // http2_request.cpp
  void BeginHttp2();
  int FallBackFromHttp2();
  void SendHttp2Head();
  std::vector<HeaderPair> BuildHttp2HeaderList();
  int SendHttp2Data(ByteView data);
  int SendHttp2Frames();
  void FlushHttp2();
  int AnswerInsteadOfHttp2(int send_error);
  void EndHttp2Request();
  int OnHttp2Data(ByteView data);
  int OnHeaderBlock(const std::vector<HeaderPair>& headers) override;
  int OnStreamData(ByteView data) override;
  int OnStreamEnd() override;

  // response_events.cpp
  void BeginResponse();
  int OnStatusLine(std::string_view line) override;
  int OnHeaderLine(std::string_view line) override;
  int OnHeadEnd(ResponseReader::Framing* framing, int64_t* length) override;
  int OnBody(ByteView data) override { return DeliverBody(data); }
  int OnResponseHeader(const HeaderPair& header);
  std::optional<ByteRange> AskedPart() const;
  bool IsWithin(const ByteRange& asked) const;
  bool IsPartWanted() const;
  bool IsPartWhole() const;
  bool ExpectsBody() const { return method_ != kHead && !response_.HasNoBody(); }
  int DeliverBody(ByteView data);
  int DeliverDecoded(ByteView data);
  bool MayHaveLeftBody() const;
  int EndResponse();
  int FailResponse(int code, const char* text);

  // response_flow.cpp
  int ProcessResponse(int result, bool* repeats);
  bool AwaitsBody() const;
  void NoteLogins();
  int AnswerChallenge(HttpLogin& login, int code, const std::string& text, bool* repeats);
  int LogInAnew(int code, const std::string& text, bool* repeats);
  bool CanRepeatBody();
  int FollowRedirect(const std::string& text, bool* repeats);

  std::string StatusErrorText() const;

  // wininet_request.cpp
  int RunWinInetRequest();
  int AskWinInet(WinInetQuestion* question);
  int ReadWholeBody(std::string* all);

  // proxy_select.cpp
  bool FindProxyForUrl();
  void ForgetProxy();
  void TakeSystemProxy();

  HttpSettings settings_;
  HttpRequest request_;
  RequestBody body_;
  BodySink sink_;
  CookieList cookies_;
  int64_t most_body_bytes_ = 0;

  std::atomic<bool> is_busy_ = false;
  std::atomic<bool> aborts_ = false;
  bool renews_logins_ = true;  // before the next try
  bool has_logged_in_anew_ = false;
  bool waits_ = true;  // else the timeout is negative: the request only begins, and its events do the rest
  int method_ = kGet;
  std::string verb_;
  std::string negotiated_version_;

  std::string url_text_;  // as it was given
  HttpUrl url_;
  HttpUrl origin_;  // where the application sent the request; a redirect may have led elsewhere
  int redirects_left_ = 20;

  HttpLogin login_;
  bool has_login_of_url_ = false;                  // which is for that server alone
  std::optional<HttpCredentials> redirect_login_;  // that a redirect brought along
  std::unique_ptr<TokenSource> server_tokens_;     // null until it wants some
  HttpLogin proxy_login_;
  bool has_kerberos_token_ = false;
  std::unique_ptr<KerberosLogin> kerberos_;
  bool sends_body_at_once_ = false;  // the server has shown that it wants no login first
  ProxyMode proxy_mode_ = ProxyMode::kAutomatic;
  bool detects_proxy_ = false;
  bool has_found_proxy_ = false;  // for the URL before

  HttpRoute route_;  // of the connection that stands
  ConnectionLogins connection_logins_;
  bool was_used_ = false;                         // by a request before
  bool was_kept_ = false;                         // when the running request began
  bool asks_again_ = false;                       // which is for the last time
  bool is_spoilt_ = false;                        // it can't be used again
  std::optional<FirewallSettings> own_firewall_;  // the application's, while the client connects

  bool withholds_body_ = false;
  bool sends_chunked_ = false;
  std::string unsent_;      // goes out with what follows
  size_t unsent_head_ = 0;  // how much of it is the head
  std::string sent_headers_;
  std::string sent_body_;  // with captures_request

  std::shared_ptr<Http2Connection> http2_;  // null when the connection speaks HTTP/1.1
  bool sends_frames_ = false;               // so that others have to wait
  bool has_secret_frames_ = false;          // among those that wait

  HttpResponse response_;
  ResponseReader reader_{*this};
  ContentDecoder decoder_;
  int64_t delivered_ = 0;  // of the body, decoded
  int cookies_received_ = 0;
  bool awaits_response_ = false;
  bool has_answer_begun_ = false;
  bool has_response_ended_ = false;
  Failure failure_;  // of the response
  std::unique_ptr<WinInetThread> wininet_;
};

}  // namespace tarn
