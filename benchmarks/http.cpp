// Our HTTP client beside libcurl: both ask the same nginx on this machine, over a connection that stays.
#include <arpa/inet.h>
#include <curl/curl.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "netlib/http/http_client.h"
#include "timing.h"

namespace {

void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

class Nginx {
 public:
  Nginx() {
    char name[] = "/tmp/http-benchmark-XXXXXX";
    Require(mkdtemp(name) != nullptr, "mkdtemp");
    folder_ = name;
    std::ofstream(folder_ + "/large") << std::string(256 << 20, 'x');
    std::ofstream(folder_ + "/small") << std::string(1024, 'x');
    std::ofstream(folder_ + "/nothing");
    std::ofstream config(folder_ + "/conf");
    if (getuid() == 0) config << "user root;\n";
    config << "daemon off; master_process off; pid " << folder_ << "/pid; events {}\nhttp { access_log off;\n"
           << "keepalive_requests 100000000; client_body_buffer_size 64k;\n";
    for (const char* use : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
      config << use << "_temp_path " << folder_ << "/temporary;\n";
    config << "server { listen 127.0.0.1:" << kPort << "; root " << folder_ << ";\n"
           << "location /chunked { alias " << folder_
           << "/large; add_after_body /nothing; addition_types *; }\n"
           << "location /post { return 200 '" << std::string(1024, 'x') << "'; } } }\n";
    config.close();
    process_ = fork();
    if (process_ == 0) {
      execlp("nginx", "nginx", "-p", name, "-e", "stderr", "-c", (folder_ + "/conf").c_str(), nullptr);
      _exit(127);
    }
    for (int i = 0; i < 500 && !Listens(); ++i) usleep(10'000);
    Require(Listens(), "nginx");
  }
  ~Nginx() {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
    std::filesystem::remove_all(folder_);
  }
  std::string Url(const char* path) const { return "http://127.0.0.1:" + std::to_string(kPort) + path; }

 private:
  static constexpr int kPort = 18199;

  static bool Listens() {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(kPort);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const bool listens = connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(socket);
    return listens;
  }

  std::string folder_;
  pid_t process_ = 0;
};

class Counter : public tarn::CallerStream {
 public:
  int Read(void*, int) override { return -1; }
  int Write(const void*, int count) override { return bytes += count, count; }
  void Release() override {}
  int64_t Length() override { return 0; }
  int64_t Seek(int64_t, int) override { return -1; }

  int64_t bytes = 0;
};

class Ours {
 public:
  Ours() {
    const char* result = nullptr;
    for (const char* setting : {"KeepAlive=True", "AllowHTTPCompression=0"})
      Require(client_.ConfigText(setting, &result) == 0, "a setting");
    client_.Sink().stream = &counter_;
    client_.Sink().closes_stream = false;
  }
  int64_t Ask(const std::string& url, const std::string& body) {
    counter_.bytes = 0;
    client_.Body().data = body;
    const int error = body.empty() ? client_.SetRequestUrlAndGet(url) : client_.SetRequestUrlAndPost(url);
    Require(error == 0, "our request");
    return counter_.bytes;
  }

 private:
  tarn::HttpClient client_;
  Counter counter_;
};

class Theirs {
 public:
  Theirs() : curl_(curl_easy_init()) {
    curl_write_callback count = [](char*, size_t size, size_t items, void* bytes) {
      *static_cast<int64_t*>(bytes) += static_cast<int64_t>(size * items);
      return size * items;
    };
    curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, count);
    curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &bytes_);
  }
  ~Theirs() { curl_easy_cleanup(curl_); }
  int64_t Ask(const std::string& url, const std::string& body) {
    bytes_ = 0;
    curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
    if (!body.empty()) {
      curl_easy_setopt(curl_, CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
      curl_easy_setopt(curl_, CURLOPT_COPYPOSTFIELDS, body.c_str());
    }
    Require(curl_easy_perform(curl_) == CURLE_OK, "libcurl's request");
    return bytes_;
  }

 private:
  CURL* curl_;
  int64_t bytes_ = 0;
};

// By turns, since other work on the machine comes and goes; the best of each counts.
void Compare(const char* what, const std::string& url, const std::string& body, int64_t size, int calls,
             int rounds) {
  Ours ours;
  Theirs theirs;
  double best[2] = {1e300, 1e300};
  for (int round = 0; round < rounds; ++round) {
    best[0] = std::min(best[0], NanosecondsPer(
                                    calls, [&] { Require(ours.Ask(url, body) == size, "our answer"); }, 1));
    best[1] =
        std::min(best[1], NanosecondsPer(
                              calls, [&] { Require(theirs.Ask(url, body) == size, "libcurl's answer"); }, 1));
  }
  PrintBeside(what, best[0], best[1]);
}

}  // namespace

int main() {
  curl_global_init(CURL_GLOBAL_ALL);
  Nginx nginx;
  Compare("256 MiB with a length", nginx.Url("/large"), "", 256 << 20, 1, 15);
  Compare("256 MiB in chunks", nginx.Url("/chunked"), "", 256 << 20, 1, 15);
  Compare("1 KiB answers", nginx.Url("/small"), "", 1024, 500, 30);
  Compare("answers to 1 KiB posts", nginx.Url("/post"), std::string(1024, 'x'), 1024, 500, 30);
}
