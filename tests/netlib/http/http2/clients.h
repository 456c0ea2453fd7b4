// HTTP/2 clients for tests. Without TLS, in which clients and servers otherwise agree on the protocol, one takes it for
// granted.
#pragma once

#include <doctest/doctest.h>

#include <initializer_list>
#include <string>

#include "netlib/http/http_client.h"

namespace tarn::test {

class Http2Client : public HttpClient {
 public:
  explicit Http2Client(std::initializer_list<const char*> settings = {}) {
    Set("HTTPVersion=2.0");
    for (const char* setting : settings) Set(setting);
  }
  void Set(const std::string& setting) {
    const char* result = nullptr;
    REQUIRE(ConfigText(setting.c_str(), &result) == 0);
  }
  std::string Ask(const char* setting) {
    const char* result = nullptr;
    REQUIRE(ConfigText(setting, &result) == 0);
    return result;
  }
};

class PlainHttp2Client : public Http2Client {
 public:
  using Http2Client::Http2Client;

 protected:
  std::string_view AlpnAnswer() const override { return "h2"; }
};

}  // namespace tarn::test
