// Our HTTP client beside libcurl: both ask the same servers on this machine, over connections that stay.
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
#include <vector>

#include "netlib/http/http_client.h"
#include "timing.h"

namespace {

// Serves a temporary folder through nginx and nghttpd as child processes, and times the same
// requests to them by our client and by libcurl. The folder is made before the servers, so it is
// also destroyed after them, when nothing reads from it any more. Compare keeps one client of each
// kind through its rounds and lets them take turns. Bodies are counted and not stored, and a count
// that differs from the expected size ends the program.
void Require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "%s failed\n", what);
  std::exit(1);
}

// A program that serves on this machine as long as the object lives.
class Server {
 public:
  // The command is taken by value, so its strings can give the writable pointers that execvp
  // wants, and they live until the child has used them. The null pointer ends the list.
  Server(int port, std::vector<std::string> command) : port_(port) {
    std::vector<char*> arguments;
    for (std::string& argument : command) arguments.push_back(argument.data());
    arguments.push_back(nullptr);
    process_ = fork();
    if (process_ == 0) {
      execvp(arguments[0], arguments.data());
      // Reached only if execvp failed. _exit leaves without running the exit handlers or flushing
      // the buffers copied from the parent.
      _exit(127);
    }
    // The child needs time to open its port: up to 500 tries with 10 ms between them, so about 5
    // seconds, before the check below gives up.
    for (int i = 0; i < 500 && !Listens(); ++i) usleep(10'000);
    Require(Listens(), arguments[0]);
  }
  ~Server() {
    // waitpid returns once the process is gone, so the folder can be removed afterwards.
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  std::string Url(const char* path) const { return "http://127.0.0.1:" + std::to_string(port_) + path; }

 private:
  bool Listens() const {
    // A socket is made for each try and closed again; only whether the connection succeeds
    // matters.
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port_));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    const bool listens = connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
    close(socket);
    return listens;
  }

  const int port_;
  pid_t process_ = 0;
};

// What is served, and how nginx does it.
class Folder {
 public:
  static constexpr int kNginxPort = 18199;

  Folder() {
    char name[] = "/tmp/http-benchmark-XXXXXX";
    Require(mkdtemp(name) != nullptr, "mkdtemp");
    path_ = name;
    // These unnamed streams are closed at the end of their statements, and config at the end of
    // the constructor, so the files are complete before a server starts.
    std::ofstream(path_ + "/large") << std::string(256 << 20, 'x');
    std::ofstream(path_ + "/small") << std::string(1024, 'x');
    std::ofstream(path_ + "/nothing");
    std::ofstream config(path_ + "/conf");
    // mkdtemp gives access to the owner alone, so nginx started by root is told to use root for
    // its work as well.
    if (getuid() == 0) config << "user root;\n";
    // Without a daemon or a master process nginx stays in the one process that Server forked, so
    // killing that one is enough.
    config << "daemon off; master_process off; pid " << path_ << "/pid; events {}\nhttp { access_log off;\n"
           << "keepalive_requests 100000000; client_body_buffer_size 64k;\n";
    // Keeps nginx's temporary files inside this folder, which the destructor removes as a whole.
    for (const char* use : {"client_body", "proxy", "fastcgi", "uwsgi", "scgi"})
      config << use << "_temp_path " << path_ << "/temporary;\n";
    // Adding a body after the file means that nginx can't announce a length and has to send
    // chunks. The added file is empty, so the answer is still exactly 256 MiB.
    config << "server { listen 127.0.0.1:" << kNginxPort << "; root " << path_ << ";\n"
           << "location /chunked { alias " << path_
           << "/large; add_after_body /nothing; addition_types *; }\n"
           << "location /post { return 200 '" << std::string(1024, 'x') << "'; } } }\n";
  }
  ~Folder() { std::filesystem::remove_all(path_); }
  const std::string& Path() const { return path_; }

 private:
  std::string path_;
};

class Counter : public tarn::CallerStream {
 public:
  int Read(void*, int) override { return -1; }
  // Reports the whole count as written, so that the transfer goes on, while the bytes themselves
  // are dropped.
  int Write(const void*, int count) override { return bytes += count, count; }
  void Release() override {}
  int64_t Length() override { return 0; }
  int64_t Seek(int64_t, int) override { return -1; }

  int64_t bytes = 0;
};

enum class Version { kHttp11, kHttp2 };

class Ours {
 public:
  explicit Ours(Version version) {
    const char* result = nullptr;
    const char* version_setting = version == Version::kHttp2 ? "HTTPVersion=2.0" : "HTTPVersion=1.1";
    for (const char* setting :
         {"KeepAlive=True", "AllowHTTPCompression=0", "CloseStreamAfterTransfer=False", version_setting})
      Require(client_.ConfigText(setting, &result) == 0, "a setting");
    client_.Sink().stream = &counter_;
  }
  // An empty body selects GET, any other POST. The count starts at zero for each request, so the
  // result is the size of this answer alone.
  int64_t Ask(const std::string& url, const std::string& body) {
    counter_.bytes = 0;
    client_.Body().data = body;
    const int error = body.empty() ? client_.SetRequestUrlAndGet(url) : client_.SetRequestUrlAndPost(url);
    Require(error == 0, "our request");
    return counter_.bytes;
  }

 private:
  class Client : public tarn::HttpClient {
    std::string_view AlpnAnswer() const override { return "h2"; }  // there is no TLS to say so
  };

  Client client_;
  Counter counter_;
};

class Theirs {
 public:
  explicit Theirs(Version version) : curl_(curl_easy_init()) {
    // libcurl takes any other return value than the size it passed as an error. The function
    // captures nothing, so that it converts to a plain pointer; the counter comes through
    // CURLOPT_WRITEDATA.
    curl_write_callback count = [](char*, size_t size, size_t items, void* bytes) {
      *static_cast<int64_t*>(bytes) += static_cast<int64_t>(size * items);
      return size * items;
    };
    curl_easy_setopt(curl_, CURLOPT_WRITEFUNCTION, count);
    curl_easy_setopt(curl_, CURLOPT_WRITEDATA, &bytes_);
    if (version == Version::kHttp11) return;
    // Speaks HTTP/2 from the first byte, since without TLS there is no negotiation to choose it.
    curl_easy_setopt(curl_, CURLOPT_HTTP_VERSION, static_cast<long>(CURL_HTTP_VERSION_2_PRIOR_KNOWLEDGE));
    curl_easy_setopt(curl_, CURLOPT_FRESH_CONNECT,
                     1L);  // libcurl 7.88 fails with its second request without TLS
  }
  ~Theirs() { curl_easy_cleanup(curl_); }
  int64_t Ask(const std::string& url, const std::string& body) {
    bytes_ = 0;
    curl_easy_setopt(curl_, CURLOPT_URL, url.c_str());
    if (!body.empty()) {
      // The size has to be set before COPYPOSTFIELDS, which copies that many bytes at once. The
      // option is read as a long, hence the cast.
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
             int rounds, Version version = Version::kHttp11) {
  Ours ours(version);
  Theirs theirs(version);
  double best[2] = {1e300, 1e300};
  for (int round = 0; round < rounds; ++round) {
    // NanosecondsPer gets a single round, because this loop does the repeating: 30 rounds of 500
    // calls make 15,000 requests for each client.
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
  constexpr int kNghttpdPort = Folder::kNginxPort + 1;
  const Folder folder;
  const std::string config = folder.Path() + "/conf";
  const Server nginx(Folder::kNginxPort, {"nginx", "-p", folder.Path(), "-e", "stderr", "-c", config});
  const Server nghttpd(kNghttpdPort, {"nghttpd", "--no-tls", "-a", "127.0.0.1", "-d", folder.Path(),
                                      std::to_string(kNghttpdPort)});
  Compare("256 MiB with a length", nginx.Url("/large"), "", 256 << 20, 1, 15);
  Compare("256 MiB in chunks", nginx.Url("/chunked"), "", 256 << 20, 1, 15);
  Compare("1 KiB answers", nginx.Url("/small"), "", 1024, 500, 30);
  Compare("answers to 1 KiB posts", nginx.Url("/post"), std::string(1024, 'x'), 1024, 500, 30);
  Compare("256 MiB over HTTP/2", nghttpd.Url("/large"), "", 256 << 20, 1, 15, Version::kHttp2);
}
