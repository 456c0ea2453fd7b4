#include "platform/system/child_process.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "platform/errors.h"
#include "platform/files/kept_descriptor.h"

namespace tarn::platform {

namespace {

constexpr int kCannotRun = 127, kEndedBySignal = 128;

void CloseEnd(int* end) {
  if (*end >= 0) CloseKept(std::exchange(*end, -1));
}

std::vector<char*> Pointers(const std::vector<std::string>& texts) {
  std::vector<char*> pointers;
  for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
  pointers.push_back(nullptr);
  return pointers;
}

// Without the C library's part in it, as all that handles descriptors here: nothing but system calls is allowed in the new
// process, as other threads may have held any lock. And a thread with descriptors of its own may do this, whose numbers a
// thread sanitizer would take for the process's.
long Fork(unsigned long end_signal) {
  return syscall(SYS_clone, end_signal, nullptr, nullptr, nullptr, nullptr);
}

// _exit() of a sanitizer would judge the threads that only the parent has: it changes the status, or never ends.
[[noreturn]] void End(int status) {
  for (;;) syscall(SYS_exit_group, status);
}

template <typename Program>
[[noreturn]] void Become(const Program& program, int input, int output) {
  constexpr unsigned kFirstOther = 3;
  const auto put = [](int end, int number) { return syscall(SYS_dup3, end, number, 0) >= 0; };
  const bool is_ready = put(input, STDIN_FILENO) && put(output, STDOUT_FILENO) && put(output, STDERR_FILENO);
  syscall(SYS_close_range, kFirstOther, ~0u, 0);  // what the application has open is its own
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  if (is_ready) execve(program.arguments[0], program.arguments.data(), program.environment.data());
  End(kCannotRun);
}

// A process between us and the program. Its end raises no signal, so that an application which ignores those, or waits for
// all its children, doesn't take the exit code away; a program's own end always does.
template <typename RunProgram>
[[noreturn]] void Supervise(RunProgram run_program) {
  signal(SIGCHLD, SIG_DFL);
  const long program = Fork(SIGCHLD);
  if (program == 0) run_program();
  syscall(SYS_close_range, 0, ~0u, 0);
  int status = 0;
  if (program < 0 || waitpid(static_cast<pid_t>(program), &status, 0) < 0) End(kCannotRun);
  End(WIFEXITED(status) ? WEXITSTATUS(status) : kEndedBySignal + WTERMSIG(status));
}

}  // namespace

ChildProcess::~ChildProcess() {
  uint32_t exit_code;
  if (process_ != 0)
    (void)!Wait(&exit_code);
  else
    Close();
}

void ChildProcess::Close() {
  for (Ends* ends : {&input_, &output_}) {
    CloseEnd(&ends->ours);
    CloseEnd(&ends->its);
  }
}

int ChildProcess::CreatePipes() {
  for (Ends* ends : {&input_, &output_}) {  // sockets, as writing to a closed one needs no signal
    int pair[2];
    if (syscall(SYS_socketpair, AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, pair) != 0)
      return FailWith(ErrorFromErrno(errno));
    *ends = {KeptDescriptor(pair[0]), pair[1]};
    CloseInChildren(ends->ours);
  }
  return 0;
}

// Made ready before there is a new process, which must not take memory.
struct ChildProcess::Program {
  Program(const std::string& path, const std::vector<std::string>& its_arguments,
          std::vector<std::string> its_variables)
      : all(its_arguments), variables(std::move(its_variables)) {
    all.insert(all.begin(), path);
    arguments = Pointers(all);
    environment = Pointers(variables);
  }

  std::vector<std::string> all, variables;
  std::vector<char*> arguments, environment;
};

template <typename Run>
int ChildProcess::Start(Program* program, Run run) {
  if (access(program->all[0].c_str(), X_OK) != 0) return FailWith(ErrorFromErrno(errno));
  if (input_.its < 0) {
    input_.its = open("/dev/null", O_RDONLY | O_CLOEXEC);
    output_.its = open("/dev/null", O_WRONLY | O_CLOEXEC);
  }
  input_.its = KeptDescriptor(input_.its);
  output_.its = KeptDescriptor(output_.its);
  sigset_t all_signals, before;
  sigfillset(&all_signals);
  pthread_sigmask(SIG_SETMASK, &all_signals,
                  &before);  // the application's handlers are not for the new process
  const long process = Fork(0);
  if (process == 0) {
    setsid();
    run();
    End(kCannotRun);
  }
  const int error_number = errno;
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  CloseEnd(&input_.its);
  CloseEnd(&output_.its);
  if (process < 0) return FailWith(ErrorFromErrno(error_number));
  process_ = static_cast<int>(process);
  return 0;
}

int ChildProcess::Start(const std::string& path, const std::vector<std::string>& arguments,
                        ChildEnvironment environment) {
  std::vector<std::string> variables = variables_;
  for (char** entry = environ; environment == ChildEnvironment::kOurs && *entry != nullptr; ++entry)
    variables.emplace_back(*entry);
  Program program(path, arguments, std::move(variables));
  return Start(&program, [&] { Supervise([&] { Become(program, input_.its, output_.its); }); });
}

int ChildProcess::StartOnItsOwn(const std::string& path, const std::vector<std::string>& arguments) {
  Program program(path, arguments, variables_);
  const int error = Start(&program, [&] {
    const long process = Fork(SIGCHLD);
    if (process == 0) Become(program, input_.its, output_.its);
    End(process < 0 ? errno : 0);
  });
  if (error != 0) return error;
  int status = 0;
  while (waitpid(process_, &status, __WALL) < 0 && errno == EINTR) continue;
  process_ = 0;
  return WEXITSTATUS(status) == 0 ? 0 : FailWith(ErrorFromErrno(WEXITSTATUS(status)));
}

int ChildProcess::Write(const void* bytes, size_t count) {
  const char* next = static_cast<const char*>(bytes);
  while (count > 0) {
    const ssize_t sent = syscall(SYS_sendto, input_.ours, next, count, MSG_NOSIGNAL, nullptr, 0);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0)
      return FailWith(errno == EPIPE || errno == ECONNRESET ? SystemError::kBrokenPipe
                                                            : ErrorFromErrno(errno));
    next += sent;
    count -= static_cast<size_t>(sent);
  }
  return 0;
}

void ChildProcess::CloseInput() {
  CloseEnd(&input_.ours);
}

int ChildProcess::Read(void* buffer, size_t count, size_t* read) {
  for (*read = 0; *read < count;) {
    char* next = static_cast<char*>(buffer) + *read;
    const ssize_t got = syscall(SYS_recvfrom, output_.ours, next, count - *read, 0, nullptr, nullptr);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0 && errno != ECONNRESET) return FailWith(ErrorFromErrno(errno));
    if (got <= 0) break;
    *read += static_cast<size_t>(got);
  }
  return 0;
}

int ChildProcess::ReceiveFile() {
  char byte;
  iovec data = {&byte, 1};
  alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
  msghdr message = {};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = room;
  message.msg_controllen = sizeof room;
  ssize_t received;
  do received = recvmsg(input_.ours, &message, MSG_CMSG_CLOEXEC);
  while (received < 0 && errno == EINTR);
  const cmsghdr* companion = received > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
  if (companion == nullptr || companion->cmsg_type != SCM_RIGHTS) return -1;
  int file;
  std::memcpy(&file, CMSG_DATA(companion), sizeof file);
  return KeptDescriptor(file);
}

int ChildProcess::Wait(uint32_t* exit_code) {
  Close();
  int status = 0, result;
  do result = waitpid(process_, &status, __WALL);
  while (result < 0 && errno == EINTR);
  process_ = 0;
  if (result < 0) return FailWith(ErrorFromErrno(errno));
  *exit_code =
      static_cast<uint32_t>(WIFEXITED(status) ? WEXITSTATUS(status) : kEndedBySignal + WTERMSIG(status));
  return 0;
}

}  // namespace tarn::platform
