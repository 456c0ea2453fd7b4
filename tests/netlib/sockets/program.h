// A program that a test has beside it for as long as the object lives.
#pragma once

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <string>
#include <vector>

#include "netlib/sockets/peer.h"

namespace tarn::test {

class Program {
 public:
  explicit Program(std::vector<std::string> arguments) {
    std::vector<char*> texts;
    for (std::string& argument : arguments) texts.push_back(argument.data());
    texts.push_back(nullptr);
    process_ = fork();
    if (process_ == 0) {
      int nowhere = open("/dev/null", O_WRONLY);
      dup2(nowhere, STDOUT_FILENO);
      dup2(nowhere, STDERR_FILENO);
      execvp(texts[0], texts.data());
      _exit(127);
    }
    REQUIRE(process_ > 0);
  }
  ~Program() {
    kill(process_, SIGKILL);
    waitpid(process_, nullptr, 0);
  }
  Program(const Program&) = delete;
  Program& operator=(const Program&) = delete;

  // Waits until it listens.
  void AwaitPort(int port) const {
    constexpr int kTries = 1000;
    sockaddr_in address = Peer::Loopback(port);
    for (int i = 0; i < kTries; ++i) {
      Peer peer(socket(AF_INET, SOCK_STREAM, 0));
      if (connect(peer.Descriptor(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return;
      REQUIRE(waitpid(process_, nullptr, WNOHANG) == 0);  // not installed, or the port was taken
      usleep(10'000);
    }
    FAIL("the program does not listen");
  }

 private:
  pid_t process_;
};

}  // namespace tarn::test
