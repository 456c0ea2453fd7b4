// What can be set about requests, as `Config` knows it. DoRequest(kReset) empties HttpRequest and leaves HttpSettings.
#pragma once

#include <cstdint>
#include <string>

namespace tarn {

struct HttpSettings {
  std::string version = "1.1";  // "1.0", "1.1" or "2.0"
  std::string user_agent = "Netforge HTTP Component";
  std::string accept_encoding = "gzip, deflate";
  bool allows_compression = true;  // offers it, and decodes
  bool keeps_alive = false;        // the connection stays for the next request
  int log_level = 1;

  bool overrides_method = false;  // sends "POST" and the method in a header
  bool uses_absolute_uri = false;
  bool encodes_url = false;
  bool encodes_query = true;  // only with the URL
  bool encodes_redirects = false;
  bool converts_host_names = false;  // to their "xn--" form

  int follow_redirects = 0;  // 1 always, 2 only with the same scheme
  int most_redirects = 20;
  bool gets_on_302 = false;  // instead of a POST again
  bool allows_same_redirect = false;
  bool keeps_cookies_on_url_change = false;

  bool sends_chunked = false;
  int chunk_size = 16384;
  bool compresses_request = false;
  bool posts_after_negotiate = true;  // the body waits for the login
  bool reuses_digest = false;
  bool captures_request = false;
  bool traces = false;              // shows FireTransfer what is sent
  bool fires_empty_starts = false;  // also for a request without a body

  std::string proxy_server;
  int proxy_port = 80;
  bool uses_http_proxy_for_https = true;
  bool uses_proxy_script = true;

  bool uses_wininet = false;
  bool uses_wininet_cookies = true;
  bool reads_content_length = false;
  bool uses_platform_client = false;    // kept, and nothing more
  bool interrupts_immediately = true;   // likewise: a request that is interrupted always ends at once
  bool allows_http_fallback = true;     // from HTTP/2
  std::string http2_unindexed_headers;  // names that HTTP/2 doesn't remember, separated by commas
  int http2_window_size = 2097152;
  int http2_keepalive_interval = 0;  // seconds

  int uses_internal_kerberos = 0;
  std::string kerberos_kdc;
  int kerberos_retries = 0;
  bool kerberos_includes_pac = false;
};

struct HttpRequest {
  std::string accept;
  std::string from;
  std::string if_modified_since;
  std::string referer;
  std::string pragma;
  std::string range;
  std::string content_type;
  std::string other_headers;  // whole lines
  std::string cookies;        // instead of the list's, once
};

}  // namespace tarn
