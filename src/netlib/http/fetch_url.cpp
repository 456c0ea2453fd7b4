/*
 * Runs one request on a client of its own and copies the body out. Limits, body and proxy are set
 * before the request starts, and the first step that fails ends it with its code. The answer is
 * written only in the last step.
 */
#include "netlib/http/fetch_url.h"

#include "netlib/base/bytes/byte_text.h"
#include "netlib/http/http_client.h"
#include "netlib/pki/trust/revocation.h"

namespace tarn {

int HttpFetchUrl(const char* url, const char* content_type, ByteView body, ByteString& answer) {
  constexpr int kSeconds = 10;
  constexpr int64_t kMostBytes = int64_t{256} << 20;
  HttpClient client;
  const char* result = nullptr;
  for (const char* setting : {"FollowRedirects=1", "AbsoluteTimeout=True", "UseIPv6=3"})
    if (int error = client.ConfigText(setting, &result)) return error;
  if (HttpClient::HasWinInet())
    if (int error = client.ConfigText("UseWinInet=True", &result)) return error;
  client.SetTimeout(kSeconds);
  client.SetMostBodyBytes(kMostBytes);
  client.Body().data = TextOf(body);
  if (content_type != nullptr) client.Request().content_type = content_type;
  if (int error = client.SetProxyAutoDetect(true)) return error;
  if (int error = client.SetUrl(url)) return error;
  if (int error = client.DoRequest(body.empty() ? HttpClient::kGet : HttpClient::kPost)) return error;
  return answer.Assign(client.Sink().text);
}

// Gives the pki code its download under the same limits of time and size.
int pki::DownloadForRevocation(const char* url, const char* content_type, ByteView body, ByteString& answer) {
  return HttpFetchUrl(url, content_type, body, answer);
}

}  // namespace tarn
