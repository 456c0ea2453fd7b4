// The same requests to a server that nobody here wrote.

#include <doctest/doctest.h>

#include <filesystem>
#include <fstream>

#include "netlib/http/errors.h"
#include "netlib/http/http_client.h"
#include "netlib/sockets/program.h"

using namespace tarn;
using test::PeerListener;
using test::Program;

namespace {

// With a folder of its own that can be read and written over HTTP.
class Nginx {
 public:
  Nginx() : folder_(MakeFolder()), port_(PeerListener().Port()), program_(WriteConfig()) {
    program_.AwaitPort(port_);
  }
  ~Nginx() { std::filesystem::remove_all(folder_); }

  std::string Url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(port_) + path;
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
    std::ofstream out(config);
    if (getuid() == 0) out << "user root;\n";
    out << "daemon off; master_process off; pid " << File("pid")
        << "; error_log stderr;\nevents {}\nhttp {\naccess_log off;\n";
    for (const char* use : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
      out << use << "_temp_path " << File("temporary") << ";\n";
    out << "gzip on; gzip_types *; client_max_body_size 2m;\n"
        << "server { listen 127.0.0.1:" << port_ << "; root " << folder_ << "; dav_methods PUT DELETE;\n"
        << "location /to/ { return 302 /a.txt; } } }\n";
    return {"nginx", "-p", folder_, "-e", "stderr", "-c", config};
  }

  const std::string folder_;
  const int port_;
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
