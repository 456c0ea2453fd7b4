/*
 * Starts real programs such as sh, cat and true, and checks their exit codes, their pipes and the
 * errors reported for them. Tests that change a signal handler or a standard stream put it back,
 * since both belong to the whole test program.
 */
#include "platform/system/child_process.h"

#include <doctest/doctest.h>
#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <string>

#include "platform/errors.h"

using namespace tarn::platform;

namespace {

int Run(const std::string& script, uint32_t* exit_code) {
  ChildProcess shell;
  if (int error = shell.Start("/bin/sh", {"-c", script})) return error;
  return shell.Wait(exit_code);
}

}  // namespace

TEST_CASE("a program's exit code reaches us, also in applications that ignore their children") {
  struct {
    const char* script;
    // A program ended by a signal reports 128 plus its number, so signal 9 gives 137. The test of
    // HOME exits with 0 only if our environment is not passed on by default.
    uint32_t exit_code;
  } cases[] = {{"exit 0", 0}, {"exit 42", 42}, {"kill -9 $$", 137}, {"test -z \"$HOME\"", 0}, {"echo x", 0}};
  for (auto handler : {SIG_DFL, SIG_IGN}) {
    // Under SIG_IGN the system discards children's exit codes, so an ordinary wait would find
    // none.
    const auto before = signal(SIGCHLD, handler);
    for (auto& c : cases) {
      CAPTURE(c.script);
      // No program can exit with 1000, so a code that was never stored shows.
      uint32_t exit_code = 1000;
      CHECK(Run(c.script, &exit_code) == 0);
      CHECK(exit_code == c.exit_code);
    }
    signal(SIGCHLD, before);
  }
}

TEST_CASE("what a program reads and writes") {
  ChildProcess cat;
  REQUIRE(cat.CreatePipes() == 0);
  REQUIRE(cat.Start("/bin/cat", {}) == 0);
  const std::string sent = "there and back";
  CHECK(cat.Write(sent.data(), sent.size()) == 0);
  cat.CloseInput();
  std::string got(100, '\0');
  size_t read = 0;
  CHECK(cat.Read(got.data(), got.size(), &read) == 0);
  CHECK(got.substr(0, read) == sent);
}

TEST_CASE("the numbers of closed standard streams stay the program's") {
  const int input = dup(STDIN_FILENO);
  close(STDIN_FILENO);
  ChildProcess cat;
  CHECK(cat.CreatePipes() == 0);
  CHECK(cat.Start("/bin/cat", {}) == 0);
  // New descriptors take the lowest free number, so a careless pipe would now occupy 0.
  CHECK(fcntl(STDIN_FILENO, F_GETFD) == -1);
  dup2(input, STDIN_FILENO);
  close(input);
}

TEST_CASE("writing to a program that has ended is an error") {
  ChildProcess program;
  REQUIRE(program.CreatePipes() == 0);
  REQUIRE(program.Start("/bin/true", {}) == 0);
  int error = 0;
  while (error == 0) error = program.Write("x", 1);  // until it has ended
  CHECK(error == SystemError::kBrokenPipe);
  CHECK(ChildProcess().Start("/missing", {}) == SystemError::kFileNotFound);
}
