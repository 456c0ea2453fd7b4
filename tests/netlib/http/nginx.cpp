// The same requests to a server that nobody here wrote.

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/sockets/program.h"

using namespace tarn;
using test::KeptPort;
using test::Program;

namespace {

// With a folder of its own that can be read and written over HTTP.
class Nginx {
 public:
  Nginx() : program_(WriteConfig()) { program_.AwaitPort(port_.Number()); }
  ~Nginx() { std::filesystem::remove_all(folder_); }

  std::string Url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_.Number()) + path;
  }
  std::string SecureUrl(const std::string& path) const {
    return "https://localhost:" + std::to_string(secure_port_.Number()) + path;
  }
  std::string File(const char* name) const { return folder_ + "/" + name; }

 private:
  static std::string MakeFolder() {
    char name[] = "/tmp/nginx-test-XXXXXX";
    REQUIRE(mkdtemp(name) != nullptr);
    return name;
  }

  std::vector<std::string> WriteConfig() const {
    const std::string config = File("nginx.conf");
    const std::string make_certificate =
        "openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -addext " +
        std::string("subjectAltName=DNS:localhost -keyout ") + File("key") + " -out " + File("cert") +
        " 2>/dev/null";
    REQUIRE(std::system(make_certificate.c_str()) == 0);
    std::ofstream out(config);
    if (getuid() == 0) out << "user root;\n";
    out << "daemon off; master_process off; pid " << File("pid")
        << "; error_log stderr;\nevents {}\nhttp {\naccess_log off;\n";
    for (const char* use : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
      out << use << "_temp_path " << File("temporary") << ";\n";
    out << "gzip on; gzip_types *; client_max_body_size 2m;\n"
        << "ssl_certificate " << File("cert") << "; ssl_certificate_key " << File("key") << ";\n"
        << "server { listen 127.0.0.1:" << port_.Number() << "; listen 127.0.0.1:" << secure_port_.Number()
        << " ssl; root " << folder_ << "; dav_methods PUT DELETE;\n"
        << "location /to/ { return 302 /a.txt; } } }\n";
    return {"nginx", "-p", folder_, "-e", "stderr", "-c", config};
  }

  const std::string folder_ = MakeFolder();
  const KeptPort port_;
  const KeptPort secure_port_;
  Program program_;
};

}  // namespace

TEST_CASE("files go to nginx and come back") {
  Nginx nginx;
  HttpClient client;
  const char* result = nullptr;
  for (const char* setting : {"KeepAlive=True", "FollowRedirects=1"})
    REQUIRE(client.ConfigText(setting, &result) == 0);
  std::string text;
  while (text.size() < 1'000'000) text += std::to_string(text.size()) + "\n";

  client.Body().data = text;
  for (const char* setting : {"UseChunkedEncoding=False", "UseChunkedEncoding=True"}) {
    CAPTURE(setting);
    REQUIRE(client.ConfigText(setting, &result) == 0);
    REQUIRE(client.SetUrl(nginx.Url("/a.txt")) == 0);
    REQUIRE(client.DoRequest(HttpClient::kPut) == 0);
    REQUIRE(client.SetRequestUrlAndGet(nginx.Url("/to/")) == 0);
    CHECK(client.Sink().text == text);
    CHECK(client.Response().headers.Has("Content-Encoding", "gzip"));
  }
  client.Body().data.append(2 << 20, 'x');
  REQUIRE(client.SetUrl(nginx.Url("/too_large")) == 0);
  CHECK(client.DoRequest(HttpClient::kPut) == HttpError::kFailed);
  CHECK(client.Response().status == 413);
  REQUIRE(client.SetUrl(nginx.Url("/a.txt")) == 0);
  REQUIRE(client.DoRequest(HttpClient::kDelete) == 0);
  CHECK(client.SetRequestUrlAndGet(nginx.Url("/a.txt")) == HttpError::kFailed);
  CHECK(client.LastErrorText() == std::string("HTTP protocol error. 404 Not Found."));
}

TEST_CASE("https, straight and through the tunnel of a proxy") {
  Nginx nginx;
  const KeptPort kept_port;
  const int proxy_port = kept_port.Number();
  std::ofstream(nginx.File("proxy")) << "Port " << proxy_port << "\nListen 127.0.0.1\nBasicAuth ann secret\n";
  Program proxy({"tinyproxy", "-d", "-c", nginx.File("proxy")});
  proxy.AwaitPort(proxy_port);
  std::ofstream(nginx.File("a.txt")) << "hello";
  String certificate;
  REQUIRE(ReadWholeFile(nginx.File("cert").c_str(), certificate) == 0);

  HttpClient client;
  CHECK(client.SetRequestUrlAndGet(nginx.SecureUrl("/a.txt")) ==
        SocketResult::kPeerLeftHandshake);  // who is it?
  const char* result = nullptr;
  const std::string settings[] = {"KeepAlive=True", "SSLCACerts=" + std::string(certificate.View()),
                                  "ProxyUser=ann", "ProxyPassword=secret",
                                  "ProxyPort=" + std::to_string(proxy_port)};
  for (const std::string& setting : settings) REQUIRE(client.ConfigText(setting.c_str(), &result) == 0);
  for (const char* way : {"ProxyServer=", "ProxyServer=127.0.0.1"}) {
    CAPTURE(way);
    REQUIRE(client.ConfigText(way, &result) == 0);
    for (int i = 0; i < 2; ++i) {
      REQUIRE(client.SetRequestUrlAndGet(nginx.SecureUrl("/a.txt")) == 0);
      CHECK(client.Sink().text == "hello");
    }
  }
}
