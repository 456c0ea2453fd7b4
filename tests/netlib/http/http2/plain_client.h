// An HTTP/2 client without TLS, in which clients and servers otherwise agree on the protocol.
#pragma once

#include <doctest/doctest.h>

#include "netlib/http/http_client.h"

namespace tarn::test {

class PlainHttp2Client : public HttpClient {
 public:
  explicit PlainHttp2Client(std::initializer_list<const char*> settings = {}) {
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

 protected:
  std::string_view AlpnAnswer() const override { return "h2"; }
};

}  // namespace tarn::test
