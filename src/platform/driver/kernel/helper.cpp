#include "platform/driver/kernel/helper.h"

#include <fcntl.h>
#include <signal.h>
#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <utility>
#include <vector>

#include "platform/error_words.h"
#include "platform/errors.h"

namespace tarn::platform::driver {

namespace {

constexpr const char* kProgram = "fusermount3";

struct Descriptor {
  int number = -1;
  ~Descriptor() { Close(); }
  void Close() {
    if (number >= 0) close(number);
    number = -1;
  }
};

// The program hands the device over as a message's companion. -1 when it ends without.
int ReceiveDevice(int socket) {
  char byte;
  iovec data = {&byte, 1};
  alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
  msghdr message = {};
  message.msg_iov = &data;
  message.msg_iovlen = 1;
  message.msg_control = room;
  message.msg_controllen = sizeof room;
  ssize_t received;
  do received = recvmsg(socket, &message, MSG_CMSG_CLOEXEC);
  while (received < 0 && errno == EINTR);
  const cmsghdr* companion = received > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
  if (companion == nullptr || companion->cmsg_type != SCM_RIGHTS) return -1;
  int device;
  std::memcpy(&device, CMSG_DATA(companion), sizeof device);
  return device;
}

std::string ReadAll(int pipe) {
  std::string text;
  char part[512];
  for (ssize_t count; (count = read(pipe, part, sizeof part)) > 0 || (count < 0 && errno == EINTR);)
    if (count > 0) text.append(part, static_cast<size_t>(count));
  while (text.ends_with('\n')) text.pop_back();
  return text;
}

// fusermount3 offers to wait itself, but looks into the folder before it frees it, as the superuser. He sees nothing of
// what another user mounts for himself.
void StartWaiting(const std::string& folder, HelperMount* mount) {
  int pipe[2];
  if (pipe2(pipe, O_CLOEXEC) != 0) return;
  Descriptor its;
  its.number = pipe[0];
  const char* arguments[] = {"sh", "-c", "cd /; read -r _; exec fusermount3 -u -q -z -- \"$0\"",
                             folder.c_str(), nullptr};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, its.number, STDIN_FILENO);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes,
                           POSIX_SPAWN_SETSID);  // what stops this process's group is not meant for it
  int error = posix_spawnp(&mount->program, arguments[0], &actions, &attributes,
                           const_cast<char**>(arguments), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  mount->line = pipe[1];
  if (error == 0) return;
  mount->program = 0;
  close(std::exchange(mount->line, -1));
}

}  // namespace

int MountByHelper(const std::string& folder, const std::string& options, HelperMount* mount) {
  Descriptor ours, its, words, its_words;
  int sockets[2], pipe[2];
  if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, sockets) != 0)
    return FailWith(ErrorFromErrno(errno));
  ours.number = sockets[0], its.number = sockets[1];
  if (pipe2(pipe, O_CLOEXEC) != 0) return FailWith(ErrorFromErrno(errno));
  words.number = pipe[0], its_words.number = pipe[1];

  const std::string channel = "_FUSE_COMMFD=" + std::to_string(its.number);
  std::vector<char*> environment = {const_cast<char*>(channel.c_str())};
  for (char** entry = environ; *entry != nullptr; ++entry) environment.push_back(*entry);
  environment.push_back(nullptr);
  const bool waits_itself = geteuid() == 0;
  const std::string all_options = waits_itself ? options + ",auto_unmount" : options;
  const char* arguments[] = {kProgram, "-o", all_options.c_str(), "--", folder.c_str(), nullptr};
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_adddup2(&actions, its.number, its.number);  // stays open in the program
  posix_spawn_file_actions_adddup2(&actions, its_words.number, STDERR_FILENO);
  pid_t program;
  int error =
      posix_spawnp(&program, kProgram, &actions, nullptr, const_cast<char**>(arguments), environment.data());
  posix_spawn_file_actions_destroy(&actions);
  if (error != 0)
    return FailWithWords(SystemError::kAccessDenied, std::string(kProgram) + ": " + strerror(error));
  its.Close();
  its_words.Close();
  const int device = ReceiveDevice(ours.number);
  if (device >= 0) {
    *mount = {device, program, std::exchange(ours.number, -1)};
    if (waits_itself) return 0;
    EndHelper(mount);
    StartWaiting(folder, mount);
    return 0;
  }
  std::string said = ReadAll(words.number);
  waitpid(program, nullptr, 0);
  return FailWithWords(SystemError::kAccessDenied, std::move(said));
}

void EndHelper(HelperMount* mount) {
  if (mount->program == 0) return;
  kill(mount->program, SIGKILL);
  waitpid(std::exchange(mount->program, 0), nullptr, 0);
  close(std::exchange(mount->line, -1));
}

void UnmountByHelper(const std::string& folder) {
  const char* arguments[] = {kProgram, "-u", "-q", "-z", "--", folder.c_str(), nullptr};
  pid_t program;
  if (posix_spawnp(&program, kProgram, nullptr, nullptr, const_cast<char**>(arguments), environ) == 0)
    waitpid(program, nullptr, 0);
}

}  // namespace tarn::platform::driver
