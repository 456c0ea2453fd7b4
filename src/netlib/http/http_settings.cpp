// HttpClient: the names that Config knows.

#include "netlib/base/component/setting_table.h"
#include "netlib/http/errors.h"
#include "netlib/http/kerberos_login.h"

namespace tarn {

namespace {

using Plain = SettingRow<HttpSettings>;

// Those that are kept as they are given.
constexpr Plain kPlainRows[] = {
    Plain::Field<&HttpSettings::overrides_method>("HTTPMethodOverride"),
    Plain::Field<&HttpSettings::keeps_alive>("KeepAlive"),
    Plain::Field<&HttpSettings::accept_encoding>("AcceptEncoding"),
    Plain::Switch<&HttpSettings::allows_compression>("AllowHTTPCompression"),
    Plain::Field<&HttpSettings::proxy_server>("ProxyServer"),
    Plain::Field<&HttpSettings::proxy_port>("ProxyPort"),
    Plain::Field<&HttpSettings::encodes_url>("EncodeURL"),
    Plain::Field<&HttpSettings::encodes_query>("EncodeQueryString"),
    Plain::Field<&HttpSettings::encodes_redirects>("EncodeRedirectLocation"),
    Plain::Field<&HttpSettings::gets_on_302>("GetOn302Redirect"),
    Plain::Field<&HttpSettings::uses_absolute_uri>("AbsoluteURI"),
    Plain::Field<&HttpSettings::traces>("DebugTrace"),
    Plain::Field<&HttpSettings::keeps_cookies_on_url_change>("DontClearCookiesOnUrlChange"),
    Plain::Field<&HttpSettings::uses_platform_client>("UsePlatformHTTPClient"),
    Plain::Field<&HttpSettings::follow_redirects>("FollowRedirects"),
    Plain::Field<&HttpSettings::sends_chunked>("UseChunkedEncoding"),
    Plain::Field<&HttpSettings::chunk_size>("ChunkSize"),
    Plain::Field<&HttpSettings::posts_after_negotiate>("PostDataAfterNegotiate"),
    Plain::Field<&HttpSettings::allows_same_redirect>("AllowIdenticalRedirectURL"),
    Plain::Field<&HttpSettings::uses_wininet>("UseWinInet"),
    Plain::Field<&HttpSettings::uses_wininet_cookies>("UseWinInetCookies"),
    Plain::Field<&HttpSettings::reads_content_length>("ReadContentLength"),
    Plain::Field<&HttpSettings::allows_http_fallback>("AllowHTTPFallback"),
    Plain::Field<&HttpSettings::http2_unindexed_headers>("HTTP2HeadersWithoutIndexing"),
    Plain::Field<&HttpSettings::uses_internal_kerberos>("UseInternalKerberos"),
    Plain::Field<&HttpSettings::kerberos_kdc>("KerberosKDC"),
    Plain::Field<&HttpSettings::kerberos_retries>("KerberosMaxAuthRetryCount"),
    Plain::Field<&HttpSettings::fires_empty_starts>("AlwaysFireStartTransfer"),
    Plain::Switch<&HttpSettings::converts_host_names>("UseIDNs"),
    Plain::Field<&HttpSettings::http2_window_size>("HTTP2LocalWindowSize"),
    Plain::Switch<&HttpSettings::reuses_digest>("ReuseDigest"),
    Plain::Switch<&HttpSettings::compresses_request>("CompressHTTPRequest"),
    Plain::Field<&HttpSettings::http2_keepalive_interval>("HTTP2KeepaliveInterval"),
    Plain::Field<&HttpSettings::uses_http_proxy_for_https>("FallBackToHTTPProxy"),
    Plain::Field<&HttpSettings::interrupts_immediately>("InterruptImmediately"),
    Plain::Field<&HttpSettings::uses_proxy_script>("UseProxyAutoConfigURL"),
};

}  // namespace

int HttpClient::SetVersion(const ConfigSetting& setting) {
  constexpr const char* kHttp2 = "h2";
  settings_.version = setting.value.View();
  if (int error = ValidateHttpVersion()) return error;
  if (settings_.version == "2.0")
    alpn_extension_ = kHttp2;
  else if (alpn_extension_ == kHttp2)
    alpn_extension_.clear();  // or the server would speak it
  return 0;
}

int HttpClient::Config(ConfigSetting& setting, const char** result) {
  using Client = HttpClient;
  using Row = SettingRow<Client>;
  using Setting = const ConfigSetting;
  static constexpr Row kRows[] = {
      {"TransferredData", nullptr, [](Client& c, Setting&) { return c.sink_.text; }},
      {"ResetTransferredData", nullptr,
       [](Client& c, Setting&) { return c.sink_.text.clear(), std::string(); }},
      {"TransferredHeaders", nullptr, [](Client& c, Setting&) { return c.response_.header_text; }},
      {"StatusLine", nullptr, [](Client& c, Setting&) { return c.response_.status_line; }},
      {"StatusCode", nullptr, [](Client& c, Setting&) { return SettingText(c.response_.status); }},
      {"TransferredRequest",
       [](Client& c, Setting& s) {
         c.settings_.captures_request = s.value.EqualsIgnoreCase("on");
         return 0;
       },
       [](Client& c, Setting&) { return c.sent_body_; }},
      Row::ReadOnly<&Client::sent_headers_>("SentHeaders"),
      {"HTTPVersion", [](Client& c, Setting& s) { return c.SetVersion(s); },
       [](Client& c, Setting&) { return c.settings_.version; }},
      {"UserAgent",
       [](Client& c, Setting& s) {
         c.settings_.user_agent = c.tunnel_.user_agent = s.value.View();
         return 0;
       },
       [](Client& c, Setting&) { return c.settings_.user_agent; }},
      {"MaxTransferredData", [](Client& c, Setting& s) { return c.sink_.most_text = s.GetInt64(), 0; },
       [](Client& c, Setting&) { return SettingText(c.sink_.most_text); }},
      {"TransferredDataLimit", [](Client& c, Setting& s) { return c.sink_.most_text = s.GetInt64(), 0; },
       [](Client& c, Setting&) { return SettingText(c.sink_.most_text); }},
      {"Authorization", [](Client& c, Setting& s) { return c.SetAuthorization(s.value.View()), 0; },
       [](Client& c, Setting&) { return c.login_.authorization; }},
      {"ProxyAuthScheme",
       [](Client& c, Setting& s) { return c.SetProxyAuthScheme(static_cast<AuthScheme>(s.GetInt())); },
       [](Client& c, Setting&) { return SettingText(static_cast<int>(c.proxy_login_.scheme)); }},
      {"ProxyUser",
       [](Client& c, Setting& s) {
         return c.proxy_login_.credentials.user = s.value.View(), c.OnProxyLoginChanged();
       },
       [](Client& c, Setting&) { return c.proxy_login_.credentials.user; }},
      {"ProxyPassword",
       [](Client& c, Setting& s) {
         return c.proxy_login_.credentials.password = s.value.View(), c.OnProxyLoginChanged();
       },
       [](Client& c, Setting&) { return c.proxy_login_.credentials.password; }},
      {"ProxyAuthorization",
       [](Client& c, Setting& s) { return c.proxy_login_.authorization = s.value.View(), 0; },
       [](Client& c, Setting&) { return c.proxy_login_.authorization; }},
      {"IfModifiedSince",
       [](Client& c, Setting& s) { return c.request_.if_modified_since = s.value.View(), 0; },
       [](Client& c, Setting&) { return c.request_.if_modified_since; }},
      {"Append", [](Client& c, Setting& s) { return c.sink_.appends = s.GetBool(), 0; },
       [](Client& c, Setting&) { return SettingText(c.sink_.appends); }},
      {"CreateLocalFileAttributes",
       [](Client& c, Setting& s) { return c.sink_.file_attributes = s.GetInt(), 0; },
       [](Client& c, Setting&) { return SettingText(c.sink_.file_attributes); }},
      Row::Field<&Client::single_line_mode_>("SingleLineMode"),
      {"LocalFile",
       [](Client& c, Setting& s) {
         c.sink_.file_name = s.value.View();
         c.sink_.code_page = c.GetCodePage();
         if (!c.sink_.file_name.empty()) c.sink_.stream = nullptr;
         return 0;
       },
       [](Client& c, Setting&) { return c.sink_.file_name; }},
      {"HttpCookies", [](Client& c, Setting& s) { return c.request_.cookies = s.value.View(), 0; },
       [](Client& c, Setting&) { return c.request_.cookies; }},
      {"MaxRedirectAttempts",
       [](Client& c, Setting& s) { return c.settings_.most_redirects = c.redirects_left_ = s.GetInt(), 0; },
       [](Client& c, Setting&) { return SettingText(c.settings_.most_redirects); }},
      {"BytesTransferred", nullptr, [](Client& c, Setting&) { return SettingText(c.response_.received); }},
      {"OtherHeaders", [](Client& c, Setting& s) { return c.request_.other_headers = s.value.View(), 0; },
       [](Client& c, Setting&) { return c.request_.other_headers; }},
      {"KerberosToken",
       [](Client& c, Setting& s) {
         (void)c.SetAuthScheme(AuthScheme::kProprietary);
         c.login_.authorization = "Negotiate " + std::string(s.value.View());
         return 0;
       },
       nullptr},
      {"Loglevel",
       [](Client& c, Setting& s) {
         c.settings_.log_level = s.GetInt();
         if (c.kerberos_) c.kerberos_->OnLogLevel();
         return 0;
       },
       [](Client& c, Setting&) { return SettingText(c.settings_.log_level); }},
      {"KerberosIncludePAC",
       [](Client& c, Setting& s) {
         c.settings_.uses_internal_kerberos = 1;
         c.settings_.kerberos_includes_pac = s.GetBool();
         c.Kerberos().SetIncludePac(s.GetBool());
         (void)c.Kerberos().SetUseTcp(true);  // such tickets are too large for datagrams
         return 0;
       },
       [](Client& c, Setting&) { return SettingText(c.settings_.kerberos_includes_pac); }},
      Row::ReadOnly<&Client::negotiated_version_>("NegotiatedHTTPVersion"),
  };
  if (auto answer = ApplySetting(kRows, *this, *this, setting, result)) return *answer;
  if (auto answer = ApplySetting(kPlainRows, settings_, *this, setting, result)) return *answer;
  if (setting.Is("KerberosKeytabFile")) {
    const char* text = nullptr;
    const int error = Kerberos().Config(setting, &text);
    if (error != 0) return SetError(error, Kerberos().LastErrorText());
    return setting.is_query ? SetConfigResult(result, text) : 0;
  }
  const int error = TransferClient::Config(setting, result);
  // What the connection was made with, and whom it trusts, may be something else now.
  if (error == 0 && !setting.is_query) is_spoilt_ = true;
  return error;
}

}  // namespace tarn
